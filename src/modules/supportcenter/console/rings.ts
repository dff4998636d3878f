/** Cases that ring for this operator. */
import { type CaseRow } from "../shared/caseRow";
import { visitorDisplayName } from "../shared/inbox";

export const RING_MS = 30_000;

export interface Ring {
  caseId: string;
  title: string;
  visitorName: string;
  preview: string;
  /** A customer who has waited too long: whoever is free joins. */
  rescue: boolean;
  operatorName: string;
  transferidoPor: string;
  /** Milliseconds; a rescue never ends by itself. */
  expiresAt: number;
}

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- as the hub sends it
export function ringFromEvent(data: any, now: number): Ring | undefined {
  const caseId: string = data?.case_id ?? "";
  if (!caseId) return undefined;
  const rescue = Boolean(data.rescue);
  const expires = Date.parse(data.ring_expires_at ?? "") || now + RING_MS;
  return {
    caseId,
    title: data.title ?? "",
    visitorName: data.visitor_name ?? "",
    preview: data.preview ?? "",
    rescue,
    operatorName: data.operator_name ?? "",
    transferidoPor: data.transferred_by ?? "",
    expiresAt: rescue ? Infinity : expires,
  };
}

/** A customer without an answer, as his case tells it. */
export const rescueOf = (item: CaseRow): Ring => ({
  caseId: item.id,
  title: item.title ?? "",
  visitorName: item.visitorName || visitorDisplayName(item),
  preview: item.lastMessagePreview ?? "",
  rescue: true,
  operatorName: item.operatorName ?? "",
  transferidoPor: "",
  expiresAt: Infinity,
});

/** One for each case: the newest counts. */
export const addRing = (rings: readonly Ring[], ring: Ring): Ring[] => [
  ...rings.filter(({ caseId }) => caseId !== ring.caseId),
  ring,
];

export const isTransfer = ({ pendingOperatorId, pendingDepartmentId }: CaseRow): boolean =>
  Boolean(pendingOperatorId || pendingDepartmentId);

export const takesPart = (
  { operatorId, joinedOperators = [] }: Pick<CaseRow, "operatorId" | "joinedOperators">,
  userId: string,
): boolean => operatorId === userId || joinedOperators.some(({ id }) => id === userId);

/** The rings as the cases tell them; those of cases that are not listed stay until they end. */
export function rebuildRings(rings: readonly Ring[], cases: readonly CaseRow[], userId: string, now: number): Ring[] {
  const byId = new Map(cases.map((item) => [item.id, item]));
  const listed = cases
    .filter(
      (item) =>
        item.ringOperatorId === userId &&
        (!item.operatorId || isTransfer(item)) &&
        Date.parse(item.ringExpiresAt ?? "") > now,
    )
    .map((item): Ring => ({
      caseId: item.id,
      title: item.title ?? "",
      visitorName: item.visitorName || visitorDisplayName(item) || "Visitante",
      preview: item.lastMessagePreview ?? "",
      rescue: false,
      operatorName: item.operatorName ?? "",
      transferidoPor: isTransfer(item) ? item.transferredByName || item.operatorName || "" : "",
      expiresAt: Date.parse(item.ringExpiresAt!),
    }));
  const made = new Set(listed.map(({ caseId }) => caseId));
  const kept = rings.filter(({ caseId, rescue, expiresAt }) => {
    if (made.has(caseId) || expiresAt <= now) return false;
    const item = byId.get(caseId);
    return !item || (rescue && item.rescuing && !takesPart(item, userId));
  });
  return [...listed, ...kept];
}
