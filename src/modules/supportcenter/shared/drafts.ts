/** What somebody is writing in a conversation: text, files and recording belong together, and to that conversation alone. */
import { OnceKey } from "@/core/services/once";

export interface PendingAttachment {
  name: string;
  format: string;
  size: number;
  /** Content in base64. */
  data: string;
}

export interface RecordingPreview {
  blob: Blob;
  url: string;
  /** Seconds. */
  duracao: number;
  /** Heights of the waveform, 0 to 1. */
  picos: number[];
}

export interface Draft {
  text: string;
  attachments: PendingAttachment[];
  recording?: RecordingPreview;
  /** A voice message is being recorded. */
  isRecording?: boolean;
  /** A message that was sent already, and whose new text is being written. */
  edit?: { id: string; text: string };
  /** What came back, in its order: each may have arrived all the same, its answer alone being lost. */
  returned?: OutgoingMessage[];
}

export const emptyDraft = (): Draft => ({ text: "", attachments: [] });

export const hasContent = ({ text, attachments, recording, isRecording, edit }: Draft): boolean =>
  Boolean(text.trim() || attachments.length || recording || isRecording || edit);

export interface OutgoingMessage {
  content: string;
  attachments: PendingAttachment[];
  once: OnceKey;
}

const isAtStart = (text: string, start: string) => !start || text === start || text.startsWith(`${start}\n`);

/**
 * Takes what stands in the field out of the draft, so that what is typed from now on is the next message. What had come
 * back goes again as the messages that it was, each under its own key.
 */
export function takeMessages(draft: Draft, content: string, attachments: PendingAttachment[]): OutgoingMessage[] {
  // A recording is sent by itself, and the text in the field stays.
  if (!content && !attachments.some((file) => draft.attachments.includes(file)))
    return [{ content, attachments, once: new OnceKey() }];
  const messages: OutgoingMessage[] = [];
  const returned = [...(draft.returned ?? [])];
  let [text, files] = [content, attachments];
  while (
    returned.length &&
    isAtStart(text, returned[0].content) &&
    returned[0].attachments.every((file) => files.includes(file))
  ) {
    const message = returned.shift()!;
    messages.push(message);
    text = text.slice(message.content.length).trimStart();
    files = files.filter((file) => !message.attachments.includes(file));
  }
  // A changed message keeps its idempotency key, by which the server tells whether the first one had arrived.
  if (text || files.length)
    messages.push({ content: text, attachments: files, once: returned[0]?.once ?? new OnceKey() });
  draft.text = "";
  draft.attachments = draft.attachments.filter((file) => !attachments.includes(file));
  draft.returned = undefined;
  return messages;
}

/** Puts back what did not go: behind what came back before it, and before what was written since. */
export function giveBack(draft: Draft, message: OutgoingMessage): void {
  const returned = draft.returned ?? [];
  const before = returned
    .map(({ content }) => content)
    .filter(Boolean)
    .join("\n");
  const isUntouched = isAtStart(draft.text, before);
  const [first, rest] = isUntouched ? [before, draft.text.slice(before.length).replace(/^\n/, "")] : ["", draft.text];
  draft.text = [first, message.content, rest].filter(Boolean).join("\n");
  const files = returned.flatMap(({ attachments }) => attachments);
  draft.attachments = [
    ...draft.attachments.filter((file) => files.includes(file)),
    ...message.attachments,
    ...draft.attachments.filter((file) => !files.includes(file)),
  ];
  draft.returned = isUntouched ? [...returned, message] : [message, ...returned];
}

/** For an earlier try that had arrived after all: keeps only what was added since, as a message of its own. */
export function withoutSent(
  { content, attachments }: OutgoingMessage,
  { content: sent = "", attachments: files = [] }: SentMessage,
): OutgoingMessage {
  const added = content.startsWith(sent) ? content.slice(sent.length) : content;
  const sizes = files.map(({ size }) => Number(size));
  return {
    content: /^\S/.test(added) ? content : added.trimStart(),
    attachments: attachments.filter(({ size }) => !sizes.includes(size)),
    once: new OnceKey(),
  };
}

export interface SentMessage {
  content?: string;
  attachments?: readonly { size?: string | number }[];
}
