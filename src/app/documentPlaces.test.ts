/*
 * Checks that document types and note kinds lead somewhere: the path must be among the routes and
 * the screen among the screens of the module entries. Note kinds keep their path without the
 * leading slash, so the table adds it.
 */
import { expect, it } from "vitest";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { documentTypes } from "@/modules/orders/shared/documentTypes";
import entries from "./moduleEntries";

const modules = Object.values(entries).map((entry) => entry.default);
const paths = new Set(modules.flatMap(({ routes = [] }) => routes.map(({ path }) => path)));
const screens = new Set(modules.flatMap((module) => Object.keys(module.screens ?? {})));

it.each([
  ...documentTypes.map(({ nome, path, screen }) => [nome, path, screen] as const),
  ...Object.values(noteKinds).map(({ titulo, path, screen }) => [titulo, `/${path}`, screen] as const),
])("%s opens at %s and in a window as %s", (_name, path, screen) => {
  expect(paths).toContain(path);
  expect(screens).toContain(screen);
});
