/*
 * Keeps the files shown for a record, together with a queue of picked files that are not stored
 * yet. `load` chooses its source from the props, `pick` fills the queue, `send` uploads it entry
 * by entry, and `remove` deletes a stored file; the last two report changes of the list through
 * `emit`. Props are read at the time of each call and not watched, so a new owner shows only after
 * another `load`. Previews hold object URLs, which `drop` frees for one entry and `release` for
 * the whole queue.
 */
import { computed, ref, shallowRef, toRef } from "vue";
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { FileManagerService, formatFileSize, MAX_UPLOAD } from "@/core/files/FileManagerService";
import type { DateValue } from "@/core/format/dates";
import { fieldNameOf } from "@/core/format/text";
import { getErrorMessage } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import { useAlertStore } from "@/core/stores/alert";

export interface FileListProps {
  /** Lists the files that belong to the record `fileId`. */
  loadByOwner?: boolean;
  /** The owner record. */
  fileId?: string;
  /** Files that the host holds, such as the record's own list. */
  files?: FileJson[];
  /** Files to show. */
  fileIds?: string[];
  /** In kilobytes. */
  maxFileSize?: number;
  showImagePreview?: boolean;
  /** Path of the owner's register, such as "pedidos". */
  parentResource?: string;
}

interface OwnerRecord {
  id?: string;
  files?: FileJson[];
  [member: string]: unknown;
}

export interface FileListEmit {
  (event: "files-changed", files: FileJson[]): void;
  (event: "owner-updated", owner: OwnerRecord): void;
  (event: "file-deleted", file: FileJson): void;
}

/** A picked file that is not stored yet. */
interface PendingFile {
  file: File;
  /** Local address of a picture. */
  preview?: string;
  /** Idempotency key: a retry after a lost answer does not store the file twice. */
  once: OnceKey;
}

type Raw = Record<string, unknown>;
/**
 * Zero counts as blank too, so a size of 0 in the record gives way to the file manager's figure.
 */
const isBlank = (value: unknown) => value === undefined || value === null || value === "" || value === 0;
/** Some records have these members in snake_case. */
const member = (file: Raw, name: string) => (isBlank(file[name]) ? file[fieldNameOf(name)] : file[name]);

/** A record's entry, completed by what the file manager knows of the file. */
export function mergeFile(own: FileJson, known: FileJson): FileJson {
  const [mine, theirs] = [own as Raw, known as Raw];
  const merged: Raw = { ...mine };
  // Here the file manager's figure goes before the record's, the reverse of the other members.
  // `??` lets a zero through: 0 known against 4 in the record gives 0.
  merged.downloadCount = theirs.downloadCount ?? theirs.download_count ?? mine.downloadCount ?? 0;
  for (const name of ["createdAt", "userName", "fileExtension", "contentType", "fileSize", "fileName"]) {
    const value = member(mine, name);
    merged[name] = isBlank(value) ? member(theirs, name) : value;
  }
  for (const name of ["link", "name"]) merged[name] = mine[name] || theirs[name];
  return merged as FileJson;
}

/** "23/12/2026, 15:30"; nothing for no date. */
export function fileDate(value: DateValue): string {
  if (!value) return "";
  // An object other than a `Date` is read as a timestamp whose `seconds` may be text; `Date` wants
  // milliseconds, so "2" becomes 2000.
  const seconds = typeof value === "object" && !(value instanceof Date) ? Number(value.seconds) * 1000 : undefined;
  const date = new Date(seconds ?? (value as string | number | Date));
  if (Number.isNaN(date.getTime())) return "";
  return date.toLocaleString("pt-BR", {
    day: "2-digit",
    month: "2-digit",
    year: "numeric",
    hour: "2-digit",
    minute: "2-digit",
  });
}

const listIcons: [icon: string, extensions: RegExp][] = [
  ["ri-file-pdf-2-line", /^pdf$/],
  ["ri-image-line", /^(jpe?g|png|gif|bmp|svg|webp)$/],
  ["ri-archive-line", /^(zip|rar|7z)$/],
  ["ri-file-word-2-line", /^docx?$/],
  ["ri-file-excel-2-line", /^(xlsx?|csv)$/],
  ["ri-ruler-2-line", /^(cad|dwg|dxf)$/],
];
/**
 * Only what follows the last dot counts: "a.tar.gz" gives "gz", and a name without a dot gives an
 * empty string, which matches no icon.
 */
const extensionOf = (name = "") => /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";
export const listIcon = (name?: string): string =>
  listIcons.find(([, pattern]) => pattern.test(extensionOf(name)))?.[0] ?? "ri-file-line";
export const isPicture = (name?: string): boolean => listIcon(name) === "ri-image-line";

/** Entries without an id are compared by their path. */
const isSame = (one: FileJson, other: FileJson) =>
  one.id ? one.id === other.id : !other.id && one.path === other.path;

export function useFileList(props: FileListProps, emit: FileListEmit, service = new FileManagerService()) {
  const list = ref<FileJson[]>([]);
  const pending = shallowRef<PendingFile[]>([]);
  const reading = useLoad();
  const sending = useWork("Falha ao enviar arquivos");
  // The owner at the last `load`, kept to notice when the record has changed.
  let shownOwner = props.fileId;

  // Metadata are an extra: if reading them fails, the entries are shown as the record has them and
  // `hasFailed` is not set.
  async function complete(files: FileJson[]): Promise<FileJson[]> {
    const copies = files.map((file) => ({ ...file }));
    const ids = copies.flatMap(({ id }) => id || []);
    if (!ids.length) return copies;
    try {
      const known = await service.listFiles({ ids });
      // Keeps the record's entries and their order; one that the file manager does not return
      // stays as it is.
      return copies.map((file) => {
        const match = file.id && known.find(({ id }) => id === file.id);
        return match ? mergeFile(file, match) : file;
      });
    } catch (error) {
      console.warn("Não foi possível hidratar metadados do FileManager:", error);
      return copies;
    }
  }

  // The sources in order of precedence are the owner, the host's `files`, then `fileIds`. In the
  // request, `fileIds` carries the owner's id, whereas `ids` carries those of files.
  async function read(): Promise<FileJson[]> {
    const { loadByOwner, fileId, files, fileIds } = props;
    if (loadByOwner) return fileId ? service.listFiles({ fileIds: [fileId] }) : [];
    if (files?.length) return complete(files);
    return fileIds?.length ? service.listFiles({ ids: fileIds }) : [];
  }

  async function load(): Promise<void> {
    const { loadByOwner, fileId, files, fileIds } = props;
    // Files of the record before must not stand under this one.
    if (fileId !== shownOwner) list.value = [];
    shownOwner = fileId;
    // Show the files that the parent has passed, without loading them.
    if (!loadByOwner && files?.length) list.value = files.map((file) => ({ ...file }));
    // Settled before the request, from the props it starts with. Only files looked up by `fileIds`
    // are reported to the host; the other sources are just shown.
    const isFound = !loadByOwner && !files?.length && Boolean(fileIds?.length);
    // If `read` fails, the list stays as the lines above left it.
    await reading.run(read, (found) => {
      list.value = found;
      if (isFound) emit("files-changed", found);
    });
  }

  function pick(files: readonly unknown[] | null | undefined): void {
    if (!files?.length) return console.log("Nenhum arquivo selecionado");
    // Kilobytes become bytes: 2048 gives 2,097,152, and a file of exactly that size passes. A
    // limit of 0 or none means `MAX_UPLOAD`.
    const limit = props.maxFileSize ? props.maxFileSize * 1024 : MAX_UPLOAD;
    for (const file of files) {
      if (!(file instanceof File)) {
        console.log("Arquivo inválido:", file);
        continue;
      }
      if (file.size > limit) {
        const message = `"${file.name}" tem ${formatFileSize(file.size)}. Limite: ${formatFileSize(limit)}.`;
        void useAlertStore().show({ title: "Arquivo muito grande", type: "warning", message });
        continue;
      }
      // Each entry gets its own key, so the same file queued twice would be sent under two keys.
      // Name, size and time of change stand for its identity, as the contents are not read.
      const isKnown = pending.value.some(
        ({ file: other }) =>
          other.name === file.name && other.size === file.size && other.lastModified === file.lastModified,
      );
      if (isKnown) continue;
      const preview = props.showImagePreview && isPicture(file.name) ? URL.createObjectURL(file) : undefined;
      // `pending` is a shallow ref: only a new array is noticed, a push would not be. The key is
      // made once here and stays with the entry through every retry.
      pending.value = [...pending.value, { file, preview, once: new OnceKey() }];
    }
  }

  function drop(entry: PendingFile): void {
    // The browser keeps the file reachable through this address until it is revoked.
    if (entry.preview) URL.revokeObjectURL(entry.preview);
    pending.value = pending.value.filter((other) => other !== entry);
  }

  // False means that the answer held no file list and the caller must update the list itself. An
  // empty `files` array does count and clears the list.
  function takeOwner(owner: OwnerRecord | undefined): boolean {
    if (!owner?.files) return false;
    list.value = [...owner.files];
    emit("files-changed", list.value);
    emit("owner-updated", owner);
    return true;
  }

  /** Sends what was picked, one file after the other: what arrived stays, and what failed waits for another try. */
  async function sendEach(): Promise<void> {
    const { parentResource = "", fileId = "" } = props;
    const failures: string[] = [];
    // Goes over the queue as it stood at the start; files picked meanwhile wait for the next
    // `send`.
    for (const entry of [...pending.value]) {
      try {
        // Without both parts there is no owner to attach to: the file is stored on its own, with
        // `parentResource`, if given, as its `pathTable`.
        if (parentResource && fileId) {
          const owner = await service.uploadToOwner({ parentResource, id: fileId }, [entry.file], entry.once);
          // Only the answer of the record that is still shown counts.
          if (props.fileId === fileId && !takeOwner(owner)) await load();
        } else {
          const stored = await service.upload(entry.file, { pathTable: parentResource || undefined }, entry.once);
          list.value = [...list.value, stored];
          emit("files-changed", list.value);
        }
        // Reached only when the upload did not throw, so a failed entry keeps its place and its
        // key.
        drop(entry);
      } catch (error) {
        failures.push(`${entry.file.name}: ${getErrorMessage(error)}`);
      }
    }
    // Thrown after the loop, so that one failure does not stop the files behind it; the message
    // has an entry for each failed file.
    if (failures.length) throw new Error(failures.join("\n"));
  }
  const send = () => sending.run(sendEach);

  async function remove(file: FileJson): Promise<void> {
    const { parentResource, fileId } = props;
    const takeOut = () => {
      list.value = list.value.filter((other) => !isSame(file, other));
      emit("files-changed", list.value);
    };
    const discard = async () => {
      if (parentResource && fileId) {
        // Sends the id or the path, not both: `{ path: "a" }` gives no `fileIds` and `paths` of
        // ["a"], while an entry with an id is named by that alone.
        const body = { id: fileId, fileIds: file.id ? [file.id] : [], paths: !file.id && file.path ? [file.path] : [] };
        const { data } = await service.POST(`/${parentResource}/${encodeURIComponent(fileId)}/files/remove`, body);
        // The owner may come as `pedido` or as `record`; without its files in the answer, the
        // entry is taken out locally.
        if (!takeOwner(data?.pedido ?? data?.record)) takeOut();
      } else {
        await service.delete(file.id);
        takeOut();
      }
      // Comes last, when the list is already up to date, and is not sent if the deletion threw.
      emit("file-deleted", file);
    };
    await useWork("Falha ao excluir arquivo").run(discard);
  }

  // Frees the preview addresses but leaves the entries queued, whose pictures can then no longer
  // be loaded; it suits the end of the component's life.
  const release = () => pending.value.forEach(({ preview }) => preview && URL.revokeObjectURL(preview));

  return {
    list,
    pending,
    isSending: toRef(sending, "isBusy"),
    hasFailed: computed(() => reading.failure !== ""),
    load,
    pick,
    drop,
    send,
    remove,
    release,
  };
}
