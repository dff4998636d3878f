/*
 * Takes held files through a refused send, a second try and a repeat, with the upload replaced by
 * a stub that answers with a link made from the file's name.
 */
import { expect, it, vi } from "vitest";
import { FileManagerService } from "@/core/files/FileManagerService";
import type { GalleryMedia } from "./gallery";
import { holdFile, sendHeldFiles } from "./heldFiles";

it("sends chosen files with their record: each once, though the record shows one twice or is refused", async () => {
  const upload = vi
    .spyOn(FileManagerService.prototype, "upload")
    .mockImplementation(async ({ name }) => ({ id: name, link: `/api/filemanager/${name}` }));
  const [first, second] = ["a.png", "b.png"].map((name) => ({
    id: name,
    displayName: name,
    url: holdFile(new File(["x"], name)),
  }));
  // A copy with the same blob address, so both entries lead to one held file.
  const cover: GalleryMedia = { ...first };
  const chosen = { url: "https://x.example/c.png" };
  upload.mockRejectedValueOnce(new Error("Sem conexão"));
  await expect(sendHeldFiles([first, second, chosen, cover], "servico")).rejects.toThrow("Sem conexão");
  await sendHeldFiles([first, second, chosen, cover], "servico");
  await sendHeldFiles([first, second, chosen, cover, null], "servico");
  expect([first, second, chosen, cover].map((entry) => entry!.url)).toEqual([
    "/api/filemanager/a.png",
    "/api/filemanager/b.png",
    "https://x.example/c.png",
    "/api/filemanager/a.png",
  ]);
  // One refused try for a.png, then a.png and b.png once each; the cover waits on the first one's
  // upload.
  expect(upload).toHaveBeenCalledTimes(3);
  // This address was never given out by holdFile.
  await expect(sendHeldFiles([{ url: "blob:gone", displayName: "d.png" }], "servico")).rejects.toThrow(
    'Escolha de novo o arquivo "d.png"',
  );
});
