import { reactive } from "vue";
import { type Draft, emptyDraft, hasContent } from "../shared/drafts";
import { discardRecording } from "../shared/recording";

/** What is being written in each conversation: to the customer, and as a note for colleagues. */
export function makeDrafts() {
  const drafts = reactive(new Map<string, Draft>());
  const notes = reactive(new Map<string, Draft>());

  const draftIn = (map: Map<string, Draft>, id: string): Draft => {
    if (!map.has(id)) map.set(id, emptyDraft());
    return map.get(id)!;
  };

  /** What was being written in a case that went into another goes on there. */
  function moveDrafts(from: string, to: string) {
    for (const map of [drafts, notes]) {
      const [own, other] = [map.get(from), map.get(to)];
      map.delete(from);
      if (!own || !hasContent(own)) continue;
      if (!other || !hasContent(other)) map.set(to, own);
      else
        Object.assign(other, {
          ...own,
          ...other,
          text: [other.text, own.text].filter(Boolean).join("\n"),
          attachments: [...other.attachments, ...own.attachments],
        });
    }
  }

  function discardDrafts(id: string) {
    for (const map of [drafts, notes]) {
      const draft = map.get(id);
      if (draft) discardRecording(draft);
      map.delete(id);
    }
  }

  return {
    drafts,
    notes,
    draftOf: (id: string) => draftIn(drafts, id),
    noteOf: (id: string) => draftIn(notes, id),
    hasDraft: (id: string) => [drafts.get(id), notes.get(id)].some((draft) => draft && hasContent(draft)),
    moveDrafts,
    discardDrafts,
  };
}
