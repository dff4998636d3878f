import { readFileSync, globSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";

/** The build looks a shared file up by its place among the styles of whichever component came last, and fails where that differs. */
it("a style file that components share has one place among the styles of all of them", () => {
  const places = new Map<string, Map<number, string>>();
  for (const file of globSync("src/**/*.vue")) {
    const tags = [...readFileSync(file, "utf8").matchAll(/^<style([^>]*)>/gm)];
    for (const [index, [, attributes = ""]] of tags.entries()) {
      const [, source] = /src="(\.[^"]+)"/.exec(attributes) ?? [];
      if (!source) continue;
      const shared = join(dirname(file), source);
      places.set(shared, (places.get(shared) ?? new Map<number, string>()).set(index, file));
    }
  }
  expect(places.size).toBeGreaterThan(5);
  expect([...places].filter(([, found]) => found.size > 1).map(([name, found]) => [name, ...found.values()])).toEqual(
    [],
  );
});
