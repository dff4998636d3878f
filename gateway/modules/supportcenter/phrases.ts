/** Sentences that operators write often, suggested while they type. */
import type { PhraseJson } from "#schema/supportcenter/operator/operator_pb.js";
import { phraseKey, remember } from "../../../src/modules/supportcenter/shared/phrases.ts";
import type { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";

const OWN = "supportcenter.Phrases";
const TEAM = "supportcenter.TeamPhrase";
/**
 * Limits each user's own list and the team's suggestions, but not the number of team records.
 */
const KEPT = 300;
/**
 * So many different users must have written a sentence before the team sees it. No more ids than
 * that are stored with it.
 */
const USERS = 3;

/** Sentences with digits, addresses or links may be about one customer: they are only suggested to whoever wrote them. */
const isPersonal = (text: string): boolean => /\d|@|https?:|www\.|\.com\b/i.test(text);

const ownOf = ({ store, orgId }: Context, userId: string): PhraseJson[] =>
  (store.get(OWN, orgId, userId)?.data.list ?? []) as PhraseJson[];

export function rememberPhrase(context: Context, text = ""): void {
  const { store, orgId, user } = context;
  const before = ownOf(context, user.id!);
  const after = remember(before, text);
  // Compared by identity: the same array back means that nothing has changed, and then the team's
  // count stays as well.
  if (after === before) return;
  store.put(OWN, orgId, { id: user.id!, data: { list: after.slice(0, KEPT) as JsonObject[] } });
  const key = phraseKey(text);
  if (isPersonal(text) || !key) return;
  // With users [a, b] and uses 2, another use by b gives uses 3 but still two users, so it stays
  // hidden. Once c writes it, it is shared. A fourth user raises only uses.
  const { users = [], uses = 0 } = (store.get(TEAM, orgId, key)?.data ?? {}) as { users?: string[]; uses?: number };
  store.put(TEAM, orgId, {
    id: key,
    data: { text: text.trim(), uses: uses + 1, users: [...new Set([...users, user.id!])].slice(0, USERS) },
  });
}

export function phrasesOf(context: Context): { minhas: PhraseJson[]; equipe: PhraseJson[] } {
  const { store, orgId, user } = context;
  const shared = store
    .list(TEAM, orgId)
    .filter(({ data }) => (data.users as string[]).length >= USERS)
    .map(({ id, data }) => ({ chave: id, text: String(data.text), uses: Number(data.uses) }))
    .sort((a, b) => b.uses - a.uses);
  return { minhas: ownOf(context, user.id!), equipe: shared.slice(0, KEPT) };
}
