/*
 * Searches the module templates for windows that a list button opens but that stand in the
 * record's form, where they could not appear while the list shows. Templates are cut to the
 * f-crud-form, parsed, and split into slots and the rest.
 */
import { readFileSync } from "node:fs";
import { parse } from "vue/compiler-sfc";
import { expect, it } from "vitest";

const files = Object.keys(import.meta.glob("/src/modules/**/*.vue"));

/** What the list's buttons set to true, and what stands in the record's form, which is not there while the list shows. */
function windowsInForm(template: string): string[] {
  // Greedy, so it reaches from the first opening tag to the last closing one.
  const screen = /<f-crud-form\b[\s\S]*<\/f-crud-form>/.exec(template)?.[0] ?? "";
  const { descriptor } = parse(`<template>${screen}</template>`);
  const form = descriptor.template?.ast?.children.find((node) => "tag" in node && node.tag === "f-crud-form");
  const parts = form && "children" in form ? (form.children as { tag?: string; loc: { source: string } }[]) : [];
  // A template with a "#name" is a slot; the other direct children make up the form's own content.
  const isSlot = ({ tag, loc }: (typeof parts)[number]) => tag === "template" && /^<template[^>]*\s#/.test(loc.source);
  const buttons = parts.filter((part) => isSlot(part) && /^<template[^>]*\s#buttons\b/.test(part.loc.source));
  // Only a click written exactly as "name = true" is seen.
  const opened = buttons.flatMap(({ loc }) =>
    [...loc.source.matchAll(/@click="(\w+) = true"/g)].map(([, name]) => name!),
  );
  const shown = parts
    .filter((part) => !isSlot(part))
    .map(({ loc }) => loc.source)
    .join("\n");
  // Matches v-model with or without an argument, such as v-model:visible="open".
  return opened.filter((name) => new RegExp(`v-model(:\\w+)?="${name}"`).test(shown));
}

it("opens no window from a list that stands in the record's form", () => {
  const faults = files.flatMap((file) => {
    const source = readFileSync(file.slice(1), "utf8");
    return source.includes("<f-crud-form") ? windowsInForm(source).map((name) => `${file}: ${name}`) : [];
  });
  expect(faults).toEqual([]);
  // A sample with the fault shows that the search still finds one; otherwise an empty result above
  // could mean that the patterns no longer match.
  const screen =
    '<f-crud-form><template #buttons><b @click="open = true" /></template><div><w v-model="open" /></div></f-crud-form>';
  expect(windowsInForm(screen)).toEqual(["open"]);
});
