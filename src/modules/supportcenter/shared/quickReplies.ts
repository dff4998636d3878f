/** Ready phrases that a shortcut brings. */
import type { QuickReplyJson } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { phraseKey } from "./phrases";

interface QuickReplyGroup {
  atalho: string;
  frases: QuickReplyJson[];
}

/**
 * Replies whose shortcuts differ only in case or accents form one group, headed by the first
 * spelling met. An empty query keeps all that have shortcut and message.
 */
export function groupQuickReplies(replies: readonly QuickReplyJson[], query = ""): QuickReplyGroup[] {
  const wanted = phraseKey(query);
  const groups = new Map<string, QuickReplyGroup>();
  for (const reply of replies) {
    const key = phraseKey(reply.shortcut ?? "");
    if (!key || !reply.message || !key.includes(wanted)) continue;
    const group = groups.get(key) ?? { atalho: reply.shortcut!, frases: [] };
    group.frases.push(reply);
    groups.set(key, group);
  }
  // Shortcuts that begin with the query precede those that merely contain it: for "bo", "bom" gets
  // 0 and "abono" gets 1, though the alphabet says otherwise.
  const begins = (key: string) => (wanted && key.startsWith(wanted) ? 0 : 1);
  return [...groups].sort(([a], [b]) => begins(a) - begins(b) || a.localeCompare(b, "pt-BR")).map(([, group]) => group);
}

/** "/" at the beginning of the field, and what follows it without a blank. */
export const quickReplyQuery = (text: string): string | undefined => /^\/(\S*)$/.exec(text)?.[1];

/** "@" and the letters before the cursor. */
export function mentionQuery(text: string, cursor: number): { query: string; start: number } | undefined {
  const match = /(?:^|\s)@([\p{L}\d]*(?: [\p{L}\d]+)?)$/u.exec(text.slice(0, cursor));
  return match ? { query: match[1], start: cursor - match[1].length - 1 } : undefined;
}
