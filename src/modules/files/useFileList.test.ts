// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import type { FileManagerService } from "@/core/files/FileManagerService";
import { useAlertStore } from "@/core/stores/alert";
import { fileDate, type FileListProps, listIcon, mergeFile, useFileList } from "./useFileList";

const emit = vi.fn();
const listFiles = vi.fn(async (_: object): Promise<FileJson[]> => []);
/**
 * The empty default answer holds no owner, which makes `remove` take the file out of the list
 * itself.
 */
const POST = vi.fn(async (_path: string, _body: object): Promise<{ data: unknown }> => ({ data: {} }));
/**
 * Only the members these tests reach are given, hence the cast; a test that sends files needs the
 * upload methods too.
 */
const use = (props: FileListProps) =>
  useFileList(props, emit, { listFiles, POST, delete: vi.fn(async () => true) } as unknown as FileManagerService);
/**
 * A `File` takes its size from its contents, so the size is defined over it: one byte can then
 * pose as 2 MB.
 */
const file = (name: string, size = 1, lastModified = 1) =>
  Object.defineProperty(new File(["x"], name, { lastModified }), "size", { value: size });

// A fresh Pinia keeps an alert raised in one test from showing in the next.
beforeEach(() => {
  setActivePinia(createPinia());
  vi.clearAllMocks();
});

it("an owner that is not stored yet has no files, and nobody asks", async () => {
  const files = use({ loadByOwner: true });
  await files.load();
  expect([files.list.value, listFiles.mock.calls]).toEqual([[], []]);
});

it("completes the record's entries and leaves those without an id alone", async () => {
  // The answer's count of 0 replaces the record's 4, whereas the record's own "Nota" stays and the
  // members it lacks are filled in.
  listFiles.mockResolvedValueOnce([{ id: "1", fileName: "a.pdf", fileSize: 9, downloadCount: 0, link: "/x" }]);
  const files = use({ files: [{ id: "1", downloadCount: 4, name: "Nota" }, { path: "p/b.pdf" }] });
  await files.load();
  expect(listFiles).toHaveBeenCalledWith({ ids: ["1"] });
  expect(files.list.value).toEqual([
    expect.objectContaining({ id: "1", name: "Nota", fileName: "a.pdf", fileSize: 9, downloadCount: 0, link: "/x" }),
    { path: "p/b.pdf" },
  ]);
  // The record's snake_case member still goes before the camelCase one of the other side.
  expect(mergeFile({ user_name: "Ana" } as FileJson, { userName: "Bia" }).userName).toBe("Ana");
});

it("takes a file of exactly the limit once, and refuses one byte more", () => {
  const files = use({ maxFileSize: 2048 });
  // 2048 KB are 2,097,152 bytes, so "a" just fits and "b" is one byte over. The third file repeats
  // the first and is skipped; the fourth differs in `lastModified` and counts as another file.
  files.pick([file("a", 2_097_152), file("b", 2_097_153), file("a", 2_097_152), file("a", 2_097_152, 2), "no file"]);
  expect(files.pending.value.map(({ file: { name } }) => name)).toEqual(["a", "a"]);
  expect(useAlertStore().message).toBe('"b" tem 2 MB. Limite: 2 MB.');
});

it("removing one file without an id leaves the others", async () => {
  // Two entries lack an id, so comparing ids alone would take out both.
  const files = use({ parentResource: "pedidos", fileId: "7", files: [{ path: "a" }, { path: "b" }, { id: "c" }] });
  await files.load();
  await files.remove({ path: "a" });
  expect(POST).toHaveBeenCalledWith("/pedidos/7/files/remove", { id: "7", fileIds: [], paths: ["a"] });
  expect(files.list.value).toEqual([{ path: "b" }, expect.objectContaining({ id: "c" })]);
  expect(emit.mock.calls.map(([event]) => event)).toEqual(["files-changed", "file-deleted"]);
});

it("takes the owner that the server answers over", async () => {
  // This answer carries the owner with its files, so the list is replaced by them and not filtered
  // locally, and "owner-updated" is sent as well.
  POST.mockResolvedValueOnce({ data: { pedido: { id: "7", files: [{ id: "c" }] } } });
  const files = use({ parentResource: "pedidos", fileId: "7" });
  await files.remove({ id: "a" });
  expect(files.list.value).toEqual([{ id: "c" }]);
  expect(emit.mock.calls.map(([event]) => event)).toEqual(["files-changed", "owner-updated", "file-deleted"]);
});

it("names and dates", () => {
  expect(["a.PDF", "a.dwg", "a.mp4", "a"].map(listIcon)).toEqual([
    "ri-file-pdf-2-line",
    "ri-ruler-2-line",
    "ri-file-line",
    "ri-file-line",
  ]);
  // The moment is midnight UTC at the turn of the year, which is still 31 December in zones to the
  // west, so both dates are accepted.
  expect([fileDate({ seconds: 1_767_225_600 }), fileDate(0), fileDate("no date")]).toEqual([
    expect.stringMatching(/^(31\/12\/2025|01\/01\/2026), \d\d:\d\d$/),
    "",
    "",
  ]);
});

it("shows no files of the record before when those of the next one do not load", async () => {
  // This object is changed further down, which works because the props are read anew on each load.
  const props: FileListProps = { loadByOwner: true, fileId: "a" };
  const files = use(props);
  listFiles.mockResolvedValueOnce([{ id: "1" }]);
  await files.load();
  // Stays in force for all later calls, unlike the `Once` variant; `clearAllMocks` would not undo
  // it for a test added below.
  listFiles.mockRejectedValue(new Error("Sem conexão"));
  await files.load();
  // The owner is the same, so the list loaded before survives the failure. Once `fileId` changes,
  // it is emptied before reading.
  expect([files.list.value, files.hasFailed.value]).toEqual([[{ id: "1" }], true]);
  props.fileId = "b";
  await files.load();
  expect([files.list.value, files.hasFailed.value]).toEqual([[], true]);
});
