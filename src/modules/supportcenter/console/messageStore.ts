/** The messages of each conversation, the oldest first. They outlive the selection, so that coming back shows them at once. */
import { shallowReactive } from "vue";
import type { ChatMessage } from "../shared/chatMessage";

/**
 * A page that was just loaded, among what is held already. Where the two have nothing in common, something lies between
 * them that nobody has: then the page alone counts.
 */
export function joinPage(held: readonly ChatMessage[], page: readonly ChatMessage[]): ChatMessage[] {
  const ids = new Set(page.map(({ id }) => id));
  const first = held.findIndex(({ id }) => ids.has(id));
  if (first < 0) return [...page];
  const last = page.at(-1)!.createdAt;
  const newer = held.filter(({ id, createdAt }) => !ids.has(id) && createdAt > last);
  return [...held.slice(0, first), ...page, ...newer];
}

/** Ids grow with time. What was sent without an answer has none of them, and stands by its time. */
const isBefore = (one: ChatMessage, other: ChatMessage) =>
  one.id.length === other.id.length ? one.id < other.id : one.createdAt <= other.createdAt;

export function useMessageStore() {
  const lists = shallowReactive(new Map<string, ChatMessage[]>());
  const get = (caseId: string): ChatMessage[] => lists.get(caseId) ?? [];
  const replace = (caseId: string, messages: readonly ChatMessage[]) => void lists.set(caseId, [...messages]);
  return {
    get,
    replace,
    prepend(caseId: string, older: readonly ChatMessage[]) {
      const held = get(caseId);
      const known = new Set(held.map(({ id }) => id));
      replace(caseId, [...older.filter(({ id }) => !known.has(id)), ...held]);
    },
    append(caseId: string, message: ChatMessage): ChatMessage[] {
      const held = get(caseId);
      // "Camila assumiu" comes after the answer with which she did, and stands before it.
      if (!held.some(({ id }) => id === message.id))
        replace(caseId, held.toSpliced(held.findLastIndex((one) => isBefore(one, message)) + 1, 0, message));
      return get(caseId);
    },
    /** Whether the conversation is held at all: a single new message is no conversation. */
    has: (caseId: string) => lists.has(caseId),
    change(caseId: string, id: string, changes: Partial<ChatMessage>) {
      if (lists.has(caseId))
        replace(
          caseId,
          get(caseId).map((message) => (message.id === id ? { ...message, ...changes } : message)),
        );
    },
    forget: (caseId: string) => void lists.delete(caseId),
  };
}
