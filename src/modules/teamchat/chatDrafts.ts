import { reactive } from "vue";
import { type Draft, emptyDraft } from "../supportcenter/shared/drafts";

/** What is being written belongs to its conversation, and is there again in the chat's own window. */
export function useChatDrafts(keyOf: (id: string) => string) {
  const drafts = reactive(new Map<string, Draft>());

  function draftOf(id: string): Draft {
    if (!drafts.has(id)) drafts.set(id, emptyDraft());
    return drafts.get(id)!;
  }
  function recallDraft(id: string): void {
    const draft = draftOf(id);
    const kept = localStorage.getItem(keyOf(id));
    if (kept !== null || !draft.attachments.length) draft.text = kept ?? "";
  }
  function keepDraft(id: string): void {
    const { text } = draftOf(id);
    if (text) localStorage.setItem(keyOf(id), text);
    else localStorage.removeItem(keyOf(id));
  }

  return { draftOf, recallDraft, keepDraft, forget: () => drafts.clear() };
}
