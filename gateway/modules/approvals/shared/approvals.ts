/**
 * Consent of a user with more authority. A module declares with `defineApproval` what may need it, and calls
 * `demandApproval` before the operation; the client asks for the consent and sends the refused call again.
 */
import { type ApprovalJson, ApprovalSchema } from "#schema/approval/approval_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";

export interface ApprovalKind {
  /** Also the permission key of those who may decide: "vendas.pedido.desconto_pedido". */
  type: string;
  /**
   * What those who decide see of the record. It comes from the record itself, never from the user who asks; `scope`
   * may hold `percentual` and `limite`.
   */
  describe: (recordId: string, context: Context) => RecordFacts;
}

export type RecordFacts = Pick<ApprovalJson, "recordLabel" | "recordRoute" | "recordFields" | "recordTable" | "scope">;

export const approvalKinds = new Map<string, ApprovalKind>();

export const defineApproval = (kind: ApprovalKind): void => void approvalKinds.set(kind.type, kind);

export interface ApprovalDemand {
  type: string;
  recordId: string;
  /** The question that the user reads. */
  reason: string;
  scope?: { percentual?: number; limite?: number; valor?: number };
}

export const isExpired = ({ expiresAt }: ApprovalJson): boolean => Boolean(expiresAt) && Date.parse(expiresAt!) <= Date.now();

/** A grant for 10% does not cover 15%, nor one for R$ 1.000,00 R$ 2.000,00. */
const covers = (granted: ApprovalJson["scope"], asked: ApprovalDemand["scope"]): boolean =>
  (["percentual", "valor"] as const).every((measure) => (asked?.[measure] ?? 0) <= Number(granted?.[measure] ?? 0));

/** Lets those pass who may decide themselves or hold a grant that still counts. Everybody else is told to ask. */
export function demandApproval(context: Context, { type, recordId, reason, scope }: ApprovalDemand): void {
  if (context.can(type)) return;
  const match = { status: "STATUS_GRANTED", userId: context.user.id, type, recordId } as const;
  const grants = context.records(ApprovalSchema).list({ match });
  if (grants.some((grant) => !isExpired(grant) && covers(grant.scope, scope))) return;
  const { recordLabel = "", scope: known } = approvalKinds.get(type)!.describe(recordId, context);
  const metadata = { type, recordId, recordLabel, scope: JSON.stringify({ ...(known as JsonObject), ...scope }) };
  throw new Refusal(403, "APPROVAL_REQUIRED", reason, [{ reason, metadata }]);
}
