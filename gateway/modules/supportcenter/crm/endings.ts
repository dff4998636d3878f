/**
 * What is recorded in the external CRM when a conversation ends: one activity and one task. An ending may be refused
 * after they were recorded, such as because the customer has written meanwhile; the next one then brings them up to date.
 */
import type { Context } from "../../../core/context.ts";
import { newId } from "../../../core/records.ts";

const ENDING = "supportcenter.CrmEnding";

/** The name under which the CRM knows what belongs to this ending. */
export function endingOf({ store, orgId }: Context, caseId: string): string {
  const known = store.get(ENDING, orgId, caseId)?.data.reference as string | undefined;
  if (known) return known;
  const reference = newId();
  store.put(ENDING, orgId, { id: caseId, data: { reference } });
  return reference;
}

/** The conversation has ended: if it is reopened, its next ending is another one. */
export function closeEnding({ store, orgId }: Context, caseId: string): void {
  if (store.get(ENDING, orgId, caseId)) store.remove(ENDING, orgId, caseId);
}
