import { computed, ref, shallowRef, watch } from "vue";
import type { FileJson, GetStorageUsageResponseJson } from "#schema/filemanager/filemanager_pb.js";
import { FileManagerService } from "@/core/files/FileManagerService";
import { $alert, $showMessage } from "@/core/dialogs";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { countOf, filterFiles, type LibraryFilter, selectFile } from "./library";

/** So many files are drawn at a time. */
const PAGE = 60;

/** The company's files: loaded, filtered, chosen, sent and deleted. */
export function useLibrary(uploadPathTable: () => string, service = new FileManagerService()) {
  const files = shallowRef<FileJson[]>([]);
  const selection = shallowRef<FileJson[]>([]);
  const usage = shallowRef<GetStorageUsageResponseJson>();
  const filter = ref<LibraryFilter>({ category: "all", origin: "", search: "", sort: "newest" });
  const busy = ref(false);
  const isLoading = ref(true);
  const fault = ref("");
  const pages = ref(1);

  const found = computed(() => filterFiles(files.value, filter.value));
  const shown = computed(() => found.value.slice(0, pages.value * PAGE));
  watch(found, (list) => {
    pages.value = 1;
    const kept = selection.value.filter((file) => list.some(({ id }) => id === file.id));
    if (kept.length !== selection.value.length) selection.value = kept;
  });

  async function load(): Promise<void> {
    isLoading.value = true;
    fault.value = "";
    try {
      files.value = await service.listFiles();
    } catch (error) {
      fault.value = getErrorMessage(error, "Os arquivos não foram carregados.");
    }
    isLoading.value = false;
    // Without it the list works as well.
    usage.value = await service.getStorageUsage().catch(() => usage.value);
  }

  const click = (file: FileJson, { ctrlKey = false, metaKey = false, shiftKey = false }: Partial<MouseEvent> = {}) =>
    (selection.value = selectFile(selection.value, found.value, file, { ctrl: ctrlKey || metaKey, shift: shiftKey }));

  async function removeSelected(): Promise<void> {
    const chosen = selection.value;
    const count = chosen.length;
    if (!count || busy.value || !window.confirm(`Excluir ${count} arquivo${count > 1 ? "s" : ""}?`)) return;
    busy.value = true;
    const results = await Promise.allSettled(chosen.map(({ id }) => service.delete(id)));
    // What a colleague has deleted meanwhile is gone, as asked.
    const failure = results.find((result) => result.status === "rejected" && !hasErrorCode(result.reason, "NOT_FOUND"));
    if (failure) {
      console.error("Erro ao excluir", (failure as PromiseRejectedResult).reason);
      $showMessage({ message: "Não foi possível excluir os arquivos.", type: "error" });
      // Some of them are gone: only the server knows which.
      await load();
    } else {
      files.value = files.value.filter((file) => !chosen.includes(file));
      selection.value = [];
      $showMessage({ message: countOf(count, "excluído"), type: "success" });
    }
    busy.value = false;
  }

  async function upload(list: readonly File[]): Promise<void> {
    if (!list.length || busy.value) return;
    busy.value = true;
    const failures: string[] = [];
    let sent = 0;
    try {
      for (const file of list) {
        try {
          const stored = await service.upload(file, { pathTable: uploadPathTable() || undefined });
          files.value = [stored, ...files.value];
          sent++;
        } catch (error) {
          console.error("Erro no upload:", file.name, error);
          failures.push(`${file.name}: ${getErrorMessage(error, String(error))}`);
        }
      }
      if (sent) $showMessage({ message: countOf(sent, "enviado"), type: "success" });
      if (failures.length) void $alert({ title: "Falha ao enviar arquivos", text: failures.join("\n"), icon: "error" });
    } catch (error) {
      console.error("Erro no upload", error);
      $showMessage({ message: "Não foi possível enviar os arquivos.", type: "error" });
    } finally {
      busy.value = false;
    }
  }

  return {
    files,
    found,
    shown,
    selection,
    usage,
    filter,
    busy,
    isLoading,
    fault,
    more: () => pages.value++,
    load,
    click,
    removeSelected,
    upload,
  };
}
