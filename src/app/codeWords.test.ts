/*
 * Checks that tables of words in core and modules cover the enum codes they translate. Enums come
 * from the generated protobuf modules; source files that mention one of their codes are imported,
 * and their exports are compared with the smallest enum that holds all their codes. Gaps are
 * gathered first and asserted together, so one run shows them all.
 */
import type { DescEnum } from "@bufbuild/protobuf";
import { readFileSync } from "node:fs";
import { createPinia, setActivePinia } from "pinia";
import { beforeAll, expect, it, vi } from "vitest";

const schema = import.meta.glob<Record<string, unknown>>("/schema/gen/**/*_pb.js", { eager: true });
/**
 * Smallest enum first, because the test takes the first match: codes found in an enum of three and
 * in one of ten are checked against the three.
 */
const enums = Object.values(schema)
  .flatMap((module) => Object.values(module))
  .filter((value): value is DescEnum => (value as DescEnum | undefined)?.kind === "enum")
  .map(({ typeName, values }) => ({ typeName, codes: values.map(({ name }) => name) }))
  .sort((one, other) => one.codes.length - other.codes.length);

const known = new Set(enums.flatMap(({ codes }) => codes));
const files = import.meta.glob<Record<string, unknown>>([
  "/src/core/**/*.ts",
  "/src/modules/**/*.ts",
  "!/src/**/*.test.ts",
]);
/**
 * A search of the text picks the files, so that those without a known code are never imported. The
 * slice turns "/src/…" into a path relative to the working directory.
 */
const withCodes = Object.keys(files).filter((file) =>
  readFileSync(file.slice(1), "utf8")
    .match(/\b[A-Z][A-Z0-9_]+\b/g)
    ?.some((word) => known.has(word)),
);

/** Tables that leave codes out on purpose: nobody chooses or sees the others there. */
const partial = ["contractStates", "customFieldTypes", "recordServices", "TEMPLATE_CHANNELS"];

/** A list of choices with their values, or an object with a member for each code. */
const codesOf = (table: unknown): unknown[] =>
  Array.isArray(table)
    ? table.map((entry: { value?: unknown } | null) => entry?.value).filter(Boolean)
    : Object.keys(table ?? {});

beforeAll(() => {
  setActivePinia(createPinia());
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => undefined });
});

it("every table of words knows all codes of its kind", async () => {
  const missing: string[] = [];
  let checked = 0;
  for (const file of withCodes) {
    for (const [name, table] of Object.entries(await files[file]!())) {
      const codes = codesOf(table);
      // A table with fewer than two codes says too little about its kind and is passed over.
      const kind = enums.find((entry) => codes.length > 1 && codes.every((code) => entry.codes.includes(String(code))));
      if (!kind || partial.includes(name)) continue;
      checked++;
      const without = kind.codes.filter(
        (code) => !codes.includes(code) && !/_?(UNSPECIFIED|NAO_ESPECIFICAD[AO])$/.test(code),
      );
      if (without.length) missing.push(`${file}: ${name} has no word for ${without.join(", ")} of ${kind.typeName}`);
    }
  }
  expect(missing).toEqual([]);
  // Without this floor the test would also pass if the globs or the matching found nothing.
  expect(checked).toBeGreaterThan(60);
});
