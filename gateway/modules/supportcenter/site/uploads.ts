/** Daily limits for files that visitors upload, for each visitor and for all together. */
import type { CaseAttachmentUploadJson } from "#schema/supportcenter/case/case_pb.js";
import { today } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";

const KIND = "supportcenter.SiteUploads";
const MB = 1024 * 1024;
export const MOST_OF_ONE = 50 * MB;
export const MOST_OF_ALL = 500 * MB;

const tooMuch = (text: string) => new Refusal(429, "TOO_MANY_ATTEMPTS", text);

export function countUploads(
  { store, orgId }: Context,
  visitorId: string,
  files: readonly CaseAttachmentUploadJson[],
): void {
  // Base64 spends 4 characters on 3 bytes, so 4,000 characters count as 3,000 bytes. Padding
  // counts too, which adds at most two bytes to a file.
  const bytes = files.reduce((sum, { base64Content = "" }) => sum + base64Content.length * 0.75, 0);
  if (!bytes) return;
  const day = today();
  const taken = (store.get(KIND, orgId, day)?.data ?? {}) as Record<string, number>;
  // The sum starts at the new bytes, so it already includes this upload. Both limits are
  // inclusive: a visitor with 45 MB may add exactly 5 MB.
  const all = Object.values(taken).reduce((sum, size) => sum + size, bytes);
  const own = (taken[visitorId] ?? 0) + bytes;
  if (own > MOST_OF_ONE)
    throw tooMuch("Você já enviou muitos arquivos hoje. Escreva o que falta, e a equipe diz como mandar o resto.");
  if (all > MOST_OF_ALL) throw tooMuch("O chat não recebe mais arquivos hoje. Escreva a mensagem sem eles.");
  // Comes after both checks, so a refused upload uses up nothing of the quota.
  store.put(KIND, orgId, { id: day, data: { ...taken, [visitorId]: own } });
  // Drops the counts of earlier days, which no check reads again.
  for (const { id } of store.list(KIND, orgId)) if (id < day) store.remove(KIND, orgId, id);
}
