/*
 * Checks the functions behind the file library: filter and order, selection by clicks, and
 * wording. Results are compared as strings of joined ids, so "cab" states both which files come
 * out and in what order.
 */
import { describe, expect, it } from "vitest";
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { countOf, filterFiles, originLabel, selectFile } from "./library";

/**
 * The files differ where the code falls back: a has no `pathTable` and counts as "uploads", b has
 * only a `fileName`, and c has no size and sorts as 0.
 */
const files: FileJson[] = [
  { id: "a", name: "Nota 10", fileExtension: "PDF", fileSize: 5, createdAt: "2026-01-02T00:00:00Z" },
  {
    id: "b",
    fileName: "nota 9.png",
    fileExtension: "png",
    fileSize: 9,
    createdAt: "2026-01-03T00:00:00Z",
    pathTable: "pedido",
  },
  {
    id: "c",
    name: "Foto",
    fileExtension: "jpg",
    path: "2026/NOTA/1",
    createdAt: "2026-01-01T00:00:00Z",
    pathTable: "uploads",
  },
];
const ids = (list: FileJson[]) => list.map(({ id }) => id).join("");
const all = { category: "all", origin: "", search: "", sort: "" };

// The search finds c through its path, not its name. By name, "Foto" comes first, then "nota 9"
// before "Nota 10", as digits compare as numbers.
it.each([
  [{}, "abc"],
  [{ category: "image" }, "bc"],
  [{ origin: "uploads" }, "ac"],
  [{ search: "nOtA" }, "abc"],
  [{ sort: "newest" }, "bac"],
  [{ sort: "name_asc" }, "cba"],
  [{ sort: "size_asc" }, "cab"],
])("%o shows %s", (filter, expected) => expect(ids(filterFiles(files, { ...all, ...filter }))).toBe(expected));

describe("clicks", () => {
  const [a, b, c] = files as [FileJson, FileJson, FileJson];
  // In the "cab" case c was chosen last and a is clicked: c stays in front, then a and b follow in
  // list order.
  it.each([
    ["alone", [b], a, {}, "a"],
    ["on the only one", [a], a, {}, ""],
    ["on one of several", [a, b], a, {}, "a"],
    ["with Ctrl", [a], c, { ctrl: true }, "ac"],
    ["with Ctrl on a chosen one", [a, c], a, { ctrl: true }, "c"],
    ["with Shift", [c], a, { shift: true }, "cab"],
    ["with Shift and nothing chosen", [], b, { shift: true }, "b"],
  ])("%s", (_, selection, file, keys, expected) =>
    expect(ids(selectFile(selection, files, file, keys))).toBe(expected),
  );
});

it("words", () => {
  expect([originLabel(""), originLabel("teamchat_attachments"), originLabel("social_post_media")]).toEqual([
    "Uploads",
    "Chat interno",
    "Social Post Media",
  ]);
  expect([countOf(1, "excluído"), countOf(3, "enviado")]).toEqual(["1 arquivo excluído.", "3 arquivos enviados."]);
});
