/** What somebody is writing in a conversation: text, files and recording belong together, and to that conversation alone. */
import { OnceKey } from "@/core/services/once";

export interface PendingAttachment {
  name: string;
  format: string;
  size: number;
  /** In base64. */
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
  /** A message that may have arrived although its answer was lost: the next try is the same one. */
  retry?: { once: OnceKey; text: string };
}

export const emptyDraft = (): Draft => ({ text: "", attachments: [] });

export const hasContent = ({ text, attachments, recording }: Draft): boolean => Boolean(text.trim() || attachments.length || recording);

export interface OutgoingMessage {
  content: string;
  attachments: PendingAttachment[];
  once: OnceKey;
}

/** Takes the message out of the draft, so that what is typed from now on is the next one. */
export function takeMessage(draft: Draft, content: string, attachments: PendingAttachment[]): OutgoingMessage {
  const { retry } = draft;
  draft.text = "";
  draft.attachments = draft.attachments.filter((file) => !attachments.includes(file));
  draft.retry = undefined;
  return { content, attachments, once: retry?.once ?? new OnceKey() };
}

/** Puts back what did not go, before what was written since. */
export function giveBack(draft: Draft, { content, attachments, once }: OutgoingMessage): void {
  draft.text = [content, draft.text].filter(Boolean).join("\n");
  draft.attachments = [...attachments, ...draft.attachments];
  draft.retry = { once, text: content };
}

/** The first try had arrived after all: its words need not go again. */
export const withoutSent = (content: string, sent: string): string => (content.startsWith(sent) ? content.slice(sent.length).trimStart() : content);
