/** Contents of messages' files, fetched once and kept while the conversation is shown. */
import { onScopeDispose, reactive } from "vue";
import { downloadFile, fromBase64 } from "@/core/format/files";
import type { ChatAttachment } from "./chatMessage";

/** What the screen around a chat view can do for it. */
export interface ChatFiles {
  /** The content of a file that not everybody may load. */
  baixaAnexo: (attachment: ChatAttachment) => Promise<Blob>;
}

/**
 * Neither an address nor content came with the message. Only such a file goes through
 * `baixaAnexo`.
 */
const isProtected = ({ url, data }: ChatAttachment) => !url && !data;
const contentOf = ({ data = "", format }: ChatAttachment, usual: string) =>
  new Blob([fromBase64(data)], { type: format || usual });

/**
 * Needs an active Vue scope, since the cleanup hangs on its end. `files` is a function, so `load`
 * asks for the screen's current helper at the moment of a download.
 */
export function useAttachments(files: () => ChatFiles) {
  // Blob addresses by `keyOf`, filled by both `audioSourceUrl` and `load`, so a file known to one
  // is known to the other.
  const addresses = reactive(new Map<string, string>());
  const loading = reactive(new Set<string>());
  const failed = reactive(new Set<string>());
  // Downloads under way. A second request for the same key waits for the first one's promise and
  // does not download again.
  const running = new Map<string, Promise<string>>();

  function keep(key: string, content: Blob): string {
    const address = URL.createObjectURL(content);
    addresses.set(key, address);
    return address;
  }

  // Without id and hash, name and size decide: "foto.jpg 2048". Two files alike in both share one
  // entry in the maps and sets here.
  const keyOf = ({ id, fileHash, name, size }: ChatAttachment) => id || fileHash || `${name} ${size}`;

  // For a protected file this gives "" until `fetchProtectedAttachment` has stored its address; as
  // `addresses` is reactive, a template that calls this then renders again.
  function audioSourceUrl(attachment: ChatAttachment): string {
    if (attachment.url) return attachment.url;
    const known = addresses.get(keyOf(attachment));
    if (known || !attachment.data) return known ?? "";
    try {
      return keep(keyOf(attachment), contentOf(attachment, "audio/webm"));
    } catch {
      // Content that cannot be turned into a blob is handed to the player as a data address, which
      // is not stored.
      return `data:${attachment.format || "audio/webm"};base64,${attachment.data}`;
    }
  }

  // A failed download does not reject: it gives "" and puts the key into `failed`. The next call
  // may try again, because `running` is cleared at the end and `failed` at the start.
  async function load(attachment: ChatAttachment, id: string): Promise<string> {
    loading.add(id);
    failed.delete(id);
    try {
      return keep(id, await files().baixaAnexo(attachment));
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao baixar o anexo:", error);
      failed.add(id);
      return "";
    } finally {
      loading.delete(id);
      running.delete(id);
    }
  }

  async function fetchProtectedAttachment(attachment: ChatAttachment): Promise<string> {
    if (!isProtected(attachment)) return attachment.url;
    const id = keyOf(attachment);
    const known = addresses.get(id);
    if (known) return known;
    const work = running.get(id) ?? load(attachment, id);
    if (!running.has(id)) running.set(id, work);
    return work;
  }

  function save(address: string, name: string) {
    const link = Object.assign(document.createElement("a"), { href: address, download: name || "arquivo" });
    link.click();
  }

  async function openAttachment(attachment?: ChatAttachment): Promise<void> {
    if (!attachment) return;
    if (isProtected(attachment)) {
      const address = await fetchProtectedAttachment(attachment);
      if (address) save(address, attachment.name);
    } else if (attachment.url) {
      // Customers send addresses too; nothing but the web opens.
      if (/^(https?:|\/|blob:)/i.test(attachment.url)) window.open(attachment.url, "_blank", "noopener");
    } else {
      try {
        // Content that came with the message needs no request; a missing format is saved as plain
        // bytes.
        downloadFile(contentOf(attachment, "application/octet-stream"), attachment.name || "arquivo");
      } catch (error) {
        console.warn("[SupportCenter Chat] Falha ao baixar anexo:", error);
      }
    }
  }

  // The browser holds a blob until its address is revoked, so the stored ones are released with
  // the scope.
  onScopeDispose(() => {
    for (const address of addresses.values()) URL.revokeObjectURL(address);
  });

  return { addresses, loading, failed, keyOf, audioSourceUrl, fetchProtectedAttachment, openAttachment };
}
