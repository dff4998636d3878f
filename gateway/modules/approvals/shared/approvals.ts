/**
 * Approval by a user with more authority. A module declares with `defineApproval` what may need it, and calls
 * `demandApproval` before the operation; the client asks for the approval and repeats the refused call.
 */
import type { DescMessage } from "@bufbuild/protobuf";
import { type ApprovalJson, ApprovalSchema } from "#schema/approval/approval_pb.js";
import { type Cents, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import type { Store } from "../../../core/store.ts";

export interface ApprovalKind {
  /** Type of approval, and permission key of those who may decide: "vendas.pedido.desconto_pedido". */
  type: string;
  /** What `recordId` names; who has not been refused yet may ask only about records that he may read. */
  record?: DescMessage;
  /**
   * Describes the record for those who decide, from stored data, never from what the user sends; `scope` may hold
   * `percentual` and `limite`.
   */
  describe: (recordId: string, context: Context) => RecordFacts;
  /** So long a request can be decided, and then used; without it an hour, since a customer waits. */
  hours?: number;
  /** An amount or a percentage is approved; without one there is nothing to approve. */
  measured?: boolean;
  /** The customer whose own consent does as well, and what she is asked: a link is mailed to her. */
  owner?: (approval: ApprovalJson) => { personId: string; question: string };
}

export type RecordFacts = Pick<ApprovalJson, "recordLabel" | "recordRoute" | "recordFields" | "recordTable" | "scope">;

export const approvalKinds = new Map<string, ApprovalKind>();

export const defineApproval = (kind: ApprovalKind): void => void approvalKinds.set(kind.type, kind);

interface ApprovalDemand {
  type: string;
  recordId: string;
  /** The question shown to the user. */
  reason: string;
  scope?: Measures;
  /** An approved amount is used up: several payments need not be approved one by one, but no more than it together. */
  isSpent?: boolean;
}

export interface Measures {
  percentual?: number;
  limite?: number;
  valor?: number;
  /** The part of the record, if it has several of the kind, such as one of its payments. */
  parte?: string;
  /** How much of the approved amount was used. */
  usado?: number;
  /** Prices by what they are for: each at most as approved, and nothing else. */
  precos?: Record<string, number>;
}

type Scope = NonNullable<ApprovalJson["scope"]>;

/** What a refused call was about. The approval request is made from this, not from what the user sends. */
export interface Word extends RecordFacts {
  /** The question that was shown to the user. */
  reason: string;
  scope: Scope;
}

const VALID = 60 * 60 * 1000;
const MOST = 2000;
/** Kept in memory, because a refused call is rolled back. After a restart the call is refused once more. */
const words = new WeakMap<Store, Map<string, Word & { until: number }>>();
const keyOf = ({ orgId, caller }: Context, type: string, recordId: string) =>
  JSON.stringify([orgId, caller.user?.id, type, recordId]);

/** The refusal that allows its caller to ask for approval of exactly this. */
export function refusal(context: Context, type: string, recordId: string, word: Word): Refusal {
  const { reason, recordLabel = "" } = word;
  const own = words.get(context.store) ?? new Map<string, Word & { until: number }>();
  words.set(context.store, own);
  const key = keyOf(context, type, recordId);
  own.delete(key);
  own.set(key, { ...word, scope: JSON.parse(JSON.stringify(word.scope)) as Scope, until: Date.now() + VALID });
  for (const [old, { until }] of own) {
    if (until > Date.now() && own.size <= MOST) break;
    own.delete(old);
  }
  const measures = Object.fromEntries(Object.entries(word.scope).filter(([, value]) => typeof value === "number"));
  return new Refusal(403, "APPROVAL_REQUIRED", reason, [
    { reason, metadata: { type, recordId, recordLabel, scope: JSON.stringify(measures) } },
  ]);
}

export function wordOf(context: Context, type: string, recordId: string): Word | undefined {
  const found = words.get(context.store)?.get(keyOf(context, type, recordId));
  if (!found || found.until <= Date.now()) return undefined;
  const { until: _1, ...word } = found;
  return word;
}

export const isExpired = ({ expiresAt }: ApprovalJson): boolean =>
  Boolean(expiresAt) && Date.parse(expiresAt!) <= Date.now();

/** Whether an approval covers what is asked: 10% does not cover 15%, nor R$ 1.000,00 R$ 2.000,00, nor one payment another. */
const covers = (granted: ApprovalJson["scope"], asked: ApprovalDemand["scope"]): boolean =>
  (asked?.parte ?? "") === ((granted as Measures | undefined)?.parte ?? "") &&
  (asked?.percentual ?? 0) <= Number(granted?.percentual ?? 0) &&
  toCents(asked?.valor) + toCents(Number(granted?.usado ?? 0)) <= toCents(Number(granted?.valor ?? 0)) &&
  Object.entries(asked?.precos ?? {}).every(
    ([what, price]) => price <= ((granted as Measures | undefined)?.precos?.[what] ?? -Infinity),
  );

/**
 * Passes for users who may decide themselves or have a valid approval, which it returns; all others are told to ask.
 */
export function demandApproval(
  context: Context,
  { type, recordId, reason, scope, isSpent }: ApprovalDemand,
): ApprovalJson | undefined {
  if (context.canKey(type)) return undefined;
  const match = { status: "STATUS_GRANTED", userId: context.user.id, type, recordId } as const;
  const approvals = context.records(ApprovalSchema);
  const grant = approvals.list({ match }).find((one) => !isExpired(one) && covers(one.scope, scope));
  if (grant) {
    const usado = sum([Number((grant.scope as Measures | undefined)?.usado ?? 0), scope?.valor]);
    if (isSpent) approvals.update(grant.id!, { ...grant, scope: { ...grant.scope, usado } }, { version: false });
    return grant;
  }
  const facts = approvalKinds.get(type)!.describe(recordId, context);
  throw refusal(context, type, recordId, { ...facts, reason, scope: { ...facts.scope, ...scope } as Scope });
}

/** So much of a record, or of a part of it, somebody has agreed to, and need not be told. */
export const agreedOf = (context: Context, type: string, recordId: string, part = ""): Cents =>
  context
    .records(ApprovalSchema)
    .list({ match: { status: "STATUS_GRANTED", type, recordId } })
    .map(({ scope }) => scope as Measures | undefined)
    .reduce((most, scope) => ((scope?.parte ?? "") === part ? Math.max(most, toCents(scope?.valor)) : most), 0);
