/**
 * Consent of a user with more authority. A module declares with `defineApproval` what may need it, and calls
 * `demandApproval` before the operation; the client asks for the consent and sends the refused call again.
 */
import { type ApprovalJson, ApprovalSchema } from "#schema/approval/approval_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import type { Store } from "../../../core/store.ts";

export interface ApprovalKind {
  /** Also the permission key of those who may decide: "vendas.pedido.desconto_pedido". */
  type: string;
  /**
   * What those who decide see of the record. It comes from the record itself, never from the user who asks; `scope`
   * may hold `percentual` and `limite`.
   */
  describe: (recordId: string, context: Context) => RecordFacts;
  /** Consent is given for an amount or a percentage: without one there is nothing to agree to. */
  measured?: boolean;
}

export type RecordFacts = Pick<ApprovalJson, "recordLabel" | "recordRoute" | "recordFields" | "recordTable" | "scope">;

export const approvalKinds = new Map<string, ApprovalKind>();

export const defineApproval = (kind: ApprovalKind): void => void approvalKinds.set(kind.type, kind);

interface ApprovalDemand {
  type: string;
  recordId: string;
  /** The question that the user reads. */
  reason: string;
  scope?: Measures;
}

export interface Measures {
  percentual?: number;
  limite?: number;
  valor?: number;
  /** What of the record is meant, where it has several of the kind, such as one of its payments. */
  parte?: string;
}

type Scope = NonNullable<ApprovalJson["scope"]>;

/** What a refused call was about: who asks for the consent cannot say anything else. */
export interface Word extends RecordFacts {
  /** The question that the user read. */
  reason: string;
  scope: Scope;
}

const VALID = 60 * 60 * 1000;
const MOST = 2000;
/** In memory: a refused call takes back whatever it has stored. After a restart the call is refused once more. */
const words = new WeakMap<Store, Map<string, Word & { until: number }>>();
const keyOf = ({ orgId, caller }: Context, type: string, recordId: string) =>
  JSON.stringify([orgId, caller.user?.id, type, recordId]);

/** The refusal that lets its caller ask for consent, to this and to nothing else. */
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

/** A grant for 10% does not cover 15%, nor one for R$ 1.000,00 R$ 2.000,00, nor one payment's another. */
const covers = (granted: ApprovalJson["scope"], asked: ApprovalDemand["scope"]): boolean =>
  (asked?.parte ?? "") === ((granted as Measures | undefined)?.parte ?? "") &&
  (["percentual", "valor"] as const).every((measure) => (asked?.[measure] ?? 0) <= Number(granted?.[measure] ?? 0));

/** Lets those pass who may decide themselves or hold a grant that still counts. Everybody else is told to ask. */
export function demandApproval(context: Context, { type, recordId, reason, scope }: ApprovalDemand): void {
  if (context.can(type)) return;
  const match = { status: "STATUS_GRANTED", userId: context.user.id, type, recordId } as const;
  const grants = context.records(ApprovalSchema).list({ match });
  if (grants.some((grant) => !isExpired(grant) && covers(grant.scope, scope))) return;
  const facts = approvalKinds.get(type)!.describe(recordId, context);
  throw refusal(context, type, recordId, { ...facts, reason, scope: { ...facts.scope, ...scope } as Scope });
}
