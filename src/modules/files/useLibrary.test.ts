// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { FileManagerService } from "@/core/files/FileManagerService";
import { useAlertStore } from "@/core/stores/alert";
import { useNoticeStore } from "@/core/stores/notice";
import { useLibrary } from "./useLibrary";

/**
 * Looks the store up at each call, because beforeEach puts in a new pinia and a store kept from
 * before would belong to the old one.
 */
const notice = () => useNoticeStore().notices.at(-1)?.message;
beforeEach(() => {
  setActivePinia(createPinia());
  // removeSelected stops unless the question is answered with yes.
  window.confirm = () => true;
});

function library(more: object) {
  let stored = [{ id: "a" }, { id: "b" }, { id: "c" }];
  const service = {
    listFiles: vi.fn(async () => stored),
    getStorageUsage: async () => ({}),
    delete: async (id: string) => {
      // A plain error stands for a refusal. One with the code NOT_FOUND would count as deleted
      // instead.
      if (id === "b") throw new Error("não");
      stored = stored.filter((file) => file.id !== id);
    },
    ...more,
  };
  return useLibrary(() => "uploads", service as unknown as FileManagerService);
}

it("shows what is left when one of several is not deleted", async () => {
  const { load, click, removeSelected, files, selection } = library({});
  await load();
  for (const file of files.value) click(file, { ctrlKey: true });
  await removeSelected();
  expect(notice()).toBe("Não foi possível excluir os arquivos.");
  // The failed run loads the list again, which now holds only "b"; the watch on the found files
  // then cuts the selection of three down to that one.
  expect([files.value, selection.value]).toEqual([[{ id: "b" }], [{ id: "b" }]]);
});

it("keeps what arrived when one upload fails", async () => {
  const upload = vi.fn(async ({ name }: File) => {
    if (name === "b") throw new Error("grande demais");
    return { id: name };
  });
  const { load, upload: send, files } = library({ upload });
  await load();
  await send([new File([""], "x"), new File([""], "b"), new File([""], "y")]);
  // Files go one after another and each is put in front, so "y" stands before "x".
  expect(files.value.slice(0, 2)).toEqual([{ id: "y" }, { id: "x" }]);
  expect([notice(), useAlertStore().message]).toEqual(["2 arquivos enviados.", "b: grande demais"]);
});
