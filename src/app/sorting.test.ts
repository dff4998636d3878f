/*
 * Compares the sorting that list services offer with what the gateway's schema accepts. Source
 * files that mention `findGridColumns` are loaded, and each exported service that can be created
 * alone runs its list once for each sortable column. A replaced `call` records the requested
 * orders, which then go through the gateway's `findPath`. Refused ones are collected, so that one
 * run names them all.
 */
import { readFileSync } from "node:fs";
import { createPinia, setActivePinia } from "pinia";
import { beforeAll, expect, it, vi } from "vitest";
import type { Call } from "#schema/call.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { type AnyService, BaseService } from "@/core/services/BaseService";
import { findPath } from "../../gateway/core/filter.ts";
import { routeOf, services } from "../../gateway/core/schema.ts";

const files = import.meta.glob<Record<string, unknown>>([
  "/src/core/**/*.ts",
  "/src/modules/**/*.ts",
  "!/src/**/*.test.ts",
]);
/**
 * Reading the text first avoids importing the other files. The keys start with a slash:
 * "/src/core/a.ts" becomes "src/core/a.ts", which is found only when the tests run from the
 * project's root.
 */
const withColumns = Object.keys(files).filter((file) =>
  readFileSync(file.slice(1), "utf8").includes("findGridColumns"),
);

/** What the server lists there. */
const listed = new Map(
  services
    .flatMap(({ methods }) => methods)
    .map((method) => {
      // The first list of messages in the output counts as the listed records. A method without
      // one is kept with undefined, and its orders are not checked.
      const { verb, path } = routeOf(method);
      return [
        `${verb} ${path}`,
        method.output.fields.find(({ fieldKind, message }) => fieldKind === "list" && message),
      ];
    }),
);

/**
 * `BaseService` itself does not pass, because its prototype is not an instance of itself; only
 * classes derived from it do.
 */
const isRegister = (value: unknown): value is new () => AnyService =>
  typeof value === "function" && value.prototype instanceof BaseService;

/** The records that the service's list asks for, and the orders in which it asks for them. */
async function askedOf(service: AnyService, fieldName: string) {
  const asked: { record?: Parameters<typeof findPath>[0]; orders: { fieldName?: string }[] }[] = [];
  // Replaced on this one instance, so no request leaves the test. A list may call more than once,
  // hence the array.
  service.call = (async ({ verb, path }: Call<object, object>, request: { filter?: FilterJson }) => {
    const orders = request.filter?.orderBy ?? [];
    asked.push({ record: listed.get(`${verb} ${path}`)?.message, orders });
    return {};
  }) as unknown as AnyService["call"];
  // The empty answer may make the list fail afterwards; by then the request has been recorded,
  // which is all that counts here.
  await service.crudList?.({ orderBy: [{ fieldName, direction: "ASC" }] }).catch(() => undefined);
  return asked;
}

beforeAll(() => {
  setActivePinia(createPinia());
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => undefined });
});

it("lists offer to sort only by what the server can sort by", async () => {
  const refused: string[] = [];
  let checked = 0;
  for (const file of withColumns) {
    for (const [name, Register] of Object.entries(await files[file]!())) {
      if (!isRegister(Register)) continue;
      let service: AnyService;
      try {
        service = new Register();
      } catch {
        continue; // A list inside a record: it needs its parent, and sorts by itself.
      }
      for (const column of service.findGridColumns ?? []) {
        if (column.allowSorting === false) continue;
        for (const { record, orders } of await askedOf(service, column.sortBy ?? column.name)) {
          for (const order of record ? orders : []) {
            checked++;
            try {
              findPath(record!, order);
            } catch {
              refused.push(`${name}: ${column.caption} (${order.fieldName})`);
            }
          }
        }
      }
    }
  }
  expect(refused).toEqual([]);
  // Without this the test would also pass when no column was found at all.
  expect(checked).toBeGreaterThan(300);
});
