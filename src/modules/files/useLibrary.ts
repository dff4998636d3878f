/*
 * Holds the state of a file library and the work on it. Loading replaces `files`, from which the
 * filter derives `found` and the page count derives `shown`; whenever `found` changes, the
 * selection is cut to what is still in it. Deleting and uploading both run through the same
 * `work`, whose busy flag the caller can watch. The arrays sit in shallow refs, so they have to be
 * replaced, not changed in place, for the screen to follow.
 */
import { computed, ref, shallowRef, toRef, watch } from "vue";
import type { FileJson, GetStorageUsageResponseJson } from "#schema/filemanager/filemanager_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { FileManagerService } from "@/core/files/FileManagerService";
import { $alert, $showMessage } from "@/core/dialogs";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { countOf, filterFiles, type LibraryFilter, selectFile } from "./library";

/** How many files are rendered at a time. */
const PAGE = 60;

/** The company's files: loaded, filtered, chosen, sent and deleted. */
export function useLibrary(uploadPathTable: () => string, service = new FileManagerService()) {
  const files = shallowRef<FileJson[]>([]);
  const selection = shallowRef<FileJson[]>([]);
  const usage = shallowRef<GetStorageUsageResponseJson>();
  const filter = ref<LibraryFilter>({ category: "all", origin: "", search: "", sort: "newest" });
  const reading = useLoad();
  const work = useWork("", "notice");
  const pages = ref(1);
  // Lives as long as this library, so that the same file picked again later meets the key of its
  // first try.
  const keys = new OnceKeys();

  const found = computed(() => filterFiles(files.value, filter.value));
  // After one call of `more` two pages count, so the first 120 found files are shown.
  const shown = computed(() => found.value.slice(0, pages.value * PAGE));
  watch(found, (list) => {
    pages.value = 1;
    // Compared by id, since a new load brings other objects for the same files.
    const kept = selection.value.filter((file) => list.some(({ id }) => id === file.id));
    // Filtering only takes away, so equal lengths mean that nothing changed and the selection
    // keeps its identity.
    if (kept.length !== selection.value.length) selection.value = kept;
  });

  async function load(): Promise<void> {
    await reading.run(
      () => service.listFiles(),
      (all) => (files.value = all),
      { failed: "Os arquivos não foram carregados." },
    );
    // The list works without the figures of storage.
    usage.value = await service.getStorageUsage().catch(() => usage.value);
  }

  const click = (file: FileJson, { ctrlKey = false, metaKey = false, shiftKey = false }: Partial<MouseEvent> = {}) =>
    (selection.value = selectFile(selection.value, found.value, file, { ctrl: ctrlKey || metaKey, shift: shiftKey }));

  async function removeSelected(): Promise<void> {
    // Keeps the list as it was when the question was put; a click during the deletion replaces the
    // selection but not this.
    const chosen = selection.value;
    const count = chosen.length;
    if (!count || work.isBusy || !window.confirm(`Excluir ${count} arquivo${count > 1 ? "s" : ""}?`)) return;
    let failed = "Não foi possível excluir os arquivos.";
    const discard = async () => {
      // Waits for every deletion, also after a refusal, so that none is still under way when the
      // list is loaded again.
      const results = await Promise.allSettled(chosen.map(({ id }) => service.delete(id)));
      // What a colleague has deleted meanwhile is gone, as asked.
      const failure = results.find(
        (result) => result.status === "rejected" && !hasErrorCode(result.reason, "NOT_FOUND"),
      );
      // Only the first real failure, in the order of the selection, is told and thrown.
      if (failure) {
        const { reason } = failure as PromiseRejectedResult;
        // Such as where a picture is still shown.
        if (hasErrorCode(reason, "IN_USE")) failed += ` ${getErrorMessage(reason)}`;
        throw reason;
      }
      // Reached only when nothing failed, so all the chosen files can go without asking the server
      // for the list.
      files.value = files.value.filter((file) => !chosen.includes(file));
      selection.value = [];
    };
    const isDone = await work.run(discard, {
      done: countOf(count, "excluído"),
      // Read after `discard` has thrown, by when the reason may have been added to the text.
      failed: () => failed,
    });
    // Some of them are gone: only the server knows which.
    if (!isDone) await load();
  }

  async function sendEach(list: readonly File[]): Promise<void> {
    const failures: string[] = [];
    for (const file of list) {
      // Caught for each file, so that one failure does not keep the next ones from being sent.
      try {
        // Idempotency key: picking the file again after a lost answer does not store it twice.
        const once = keys.of(file.name, String(file.size), String(file.lastModified));
        const stored = await service.upload(file, { pathTable: uploadPathTable() || undefined }, once);
        // Shown at once, without waiting for the remaining files.
        files.value = [stored, ...files.value];
      } catch (error) {
        failures.push(`${file.name}: ${getErrorMessage(error, String(error))}`);
      }
    }
    const sent = list.length - failures.length;
    if (sent) $showMessage({ message: countOf(sent, "enviado"), type: "success" });
    // Not awaited, so the upload ends without waiting for the dialog to be closed.
    if (failures.length) void $alert({ title: "Falha ao enviar arquivos", text: failures.join("\n"), icon: "error" });
  }
  const upload = async (list: readonly File[]) => void (list.length && (await work.run(() => sendEach(list))));

  return {
    files,
    found,
    shown,
    selection,
    usage,
    filter,
    busy: toRef(work, "isBusy"),
    isLoading: toRef(reading, "isBusy"),
    fault: toRef(reading, "failure"),
    more: () => pages.value++,
    load,
    click,
    removeSelected,
    upload,
  };
}
