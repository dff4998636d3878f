/** What holds for a company as a whole: who made the system, and whether it is open. */
import type { OrgJson } from "#schema/org/org_pb.js";

/** The maker's own organisation. */
export const MAKER = "tavensa";

/** Why the company is closed to everybody, or nothing. */
export function closedBecause({ status, blockedReason, signupReview }: OrgJson): string | undefined {
  if (status !== "STATUS_ACTIVE") return `O acesso a esta empresa está bloqueado. ${blockedReason ?? ""}`.trim();
  const isHeld = signupReview?.reasons?.length && !signupReview.releasedAt;
  return isHeld ? "O cadastro da sua empresa está em análise. Assim que for liberado, você poderá entrar." : undefined;
}
