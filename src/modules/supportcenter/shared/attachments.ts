/** Files of messages: which of them go, and how their addresses are fetched. */

export interface AttachmentPolicy {
  /** Limit for each file. */
  maxSizeBytes?: number;
  /** Limit for all files of one message. */
  maxTotalBytes?: number;
  maxAttachmentsPerMessage?: number;
  /** "image/png", "image/*" or ".pdf"; an empty list allows everything. */
  allowedMimeTypes?: readonly string[];
}

const MB = 1024 * 1024;
const usual = { maxSizeBytes: 20 * MB, maxAttachmentsPerMessage: 10 };

/** What a message of the support center may carry: the server takes no more in one request. */
export const caseAttachmentPolicy: AttachmentPolicy = { ...usual, maxTotalBytes: 20 * MB };

const megabytes = (bytes: number) => String(Math.round((bytes / MB) * 10) / 10).replace(".", ",");

function isAllowed({ name, type }: PickedFile, allowed: readonly string[]): boolean {
  return (
    allowed.length === 0 ||
    allowed.some((entry) =>
      entry.startsWith(".")
        ? name.toLowerCase().endsWith(entry.toLowerCase())
        : entry.endsWith("/*")
          ? type.startsWith(entry.slice(0, -1))
          : entry === type,
    )
  );
}

interface PickedFile {
  name: string;
  size: number;
  type: string;
}

export function admitAttachments<Picked extends PickedFile>(
  files: readonly Picked[],
  attached: number,
  policy: AttachmentPolicy = {},
  attachedBytes = 0,
): { aceitos: Picked[]; erros: string[] } {
  const most = policy.maxSizeBytes || usual.maxSizeBytes;
  const count = policy.maxAttachmentsPerMessage || usual.maxAttachmentsPerMessage;
  const aceitos: Picked[] = [];
  const erros: string[] = [];
  let total = attachedBytes;
  for (const file of files) {
    if (file.size > most) erros.push(`Arquivo muito grande (limite ${megabytes(most)} MB): ${file.name}`);
    else if (!isAllowed(file, policy.allowedMimeTypes ?? [])) erros.push(`Tipo de arquivo não permitido: ${file.name}`);
    else if (attached + aceitos.length >= count) {
      erros.push(`Máximo de ${count} anexos por mensagem`);
      break;
    } else if (policy.maxTotalBytes && total + file.size > policy.maxTotalBytes) {
      erros.push(
        `Os arquivos da mensagem passam de ${Math.round(policy.maxTotalBytes / MB)} MB juntos. Envie ${file.name} em outra mensagem`,
      );
    } else {
      aceitos.push(file);
      total += file.size;
    }
  }
  return { aceitos, erros };
}

/** Listeners for the frame of a conversation: files let go anywhere over it belong to its message. Text goes where it is dropped. */
export function takesFiles(take: (files: File[]) => unknown) {
  const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files") === true;
  return {
    dragover: (event: DragEvent) => bringsFiles(event) && event.preventDefault(),
    drop(event: DragEvent) {
      if (!bringsFiles(event)) return;
      event.preventDefault();
      take([...event.dataTransfer!.files]);
    },
  };
}

interface Waiter<Value> {
  id: string;
  resolve: (value: Value) => void;
  reject: (reason: unknown) => void;
}

/** Joins the requests for files of one conversation that come in the same moment. */
export function batchedAttachmentLoader<Value>(
  load: (key: string, ids: string[]) => Promise<Record<string, Value>>,
  { maxPorPedido = 50, agenda = (flush: () => void): void => void setTimeout(flush) } = {},
): (key: string, id: string) => Promise<Value> {
  const waiting = new Map<string, Waiter<Value>[]>();

  async function flush(key: string) {
    const all = waiting.get(key) ?? [];
    waiting.delete(key);
    for (let place = 0; place < all.length; place += maxPorPedido) {
      const slice = all.slice(place, place + maxPorPedido);
      try {
        const values = await load(key, [...new Set(slice.map(({ id }) => id))]);
        for (const { id, resolve, reject } of slice) {
          if (Object.hasOwn(values, id)) resolve(values[id]);
          else reject(new Error("anexo não encontrado na conversa"));
        }
      } catch (error) {
        for (const { reject } of slice) reject(error);
      }
    }
  }

  return (key, id) =>
    new Promise((resolve, reject) => {
      const waiter = { id, resolve, reject };
      const others = waiting.get(key);
      if (others) return void others.push(waiter);
      waiting.set(key, [waiter]);
      agenda(() => void flush(key));
    });
}

const icons: [RegExp, string][] = [
  [/pdf/, "file-pdf-2"],
  [/png|jpg|jpeg|gif|webp|image/, "image"],
  [/mp3|ogg|wav|audio/, "file-music"],
  [/mp4|mov|avi|video/, "video"],
  [/xls|sheet|csv/, "file-excel-2"],
  [/doc|word/, "file-word-2"],
];

/** The icon of a file by its format, else its name. */
export function attachmentIcon({ format = "", name = "" }: { format?: string; name?: string }): string {
  const text = (format || name).toLowerCase();
  return `ri-line ri-${icons.find(([words]) => words.test(text))?.[1] ?? "file"}`;
}
