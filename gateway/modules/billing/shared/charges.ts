/** Sent charges, by hand or by a plan: one record for each document, even if several went in one message. */
import { MessageSchema, type MessageJson, type StatusJson } from "#schema/apps/message/message_pb.js";
import {
  BillingSchema,
  type BillingHistoryJson,
  type BillingJson,
  type BillingStatusJson,
} from "#schema/billing/billing_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import type { MailFile } from "../../../core/outbox.ts";
import { publicAddress } from "../../../core/pages.ts";
import { newId } from "../../../core/records.ts";
import { followUp } from "../../messages/shared/sending.ts";
import { JUST_NOW } from "../../messages/shared/sentBefore.ts";

/** Leaves out, and names, those who have paid meanwhile, were deleted or have no address. Refuses if nobody is left. */
export function thoseToCharge<Item, Parcel>(
  items: readonly Item[],
  parcelOf: (item: Item) => Parcel,
): { parcels: Parcel[]; falhas: string[] } {
  const parcels: Parcel[] = [];
  const falhas: string[] = [];
  for (const item of items) {
    try {
      parcels.push(parcelOf(item));
    } catch (failure) {
      if (!(failure instanceof Refusal) || failure.status === 403 || items.length === 1) throw failure;
      falhas.push(failure.message);
    }
  }
  if (!parcels.length) throw new Refusal(409, "NADA_A_PAGAR", `Nada foi enviado. ${falhas.join(" ")}`);
  return { parcels, falhas };
}

export const billings = (context: Context) => context.records(BillingSchema);

export type NewCharge = { id: string } & Pick<
  BillingJson,
  "originType" | "originId" | "originNumber" | "contact" | "channel" | "messageId" | "value" | "dueDate" | "paymentLink"
>;

type Plan = { id?: string; name?: string };
const plans = new WeakMap<Context, Plan>();

/** Marks all charges of this context as sent by the plan. */
export const chargeFor = (context: Context, plan: Plan): void => void plans.set(context, plan);

const attached = new WeakMap<Context, MailFile[]>();

/** Attaches files to the next charges that this context sends by e-mail. */
export const attach = (context: Context, files: MailFile[]): void => void attached.set(context, files);
export const attachedTo = (context: Context): MailFile[] | undefined =>
  attached.get(context)?.length ? attached.get(context) : undefined;

const FAILED = "BILLING_STATUS_FAILED";
/** Charges of the document that failed. */
const failedOf = (context: Context, originId = "") => billings(context).list({ match: { originId, status: FAILED } });

/** When this charge was sent, at last: one that had failed is sent again. Only sending names a user; states and claims come by themselves. */
const lastSending = ({ history = [] }: BillingJson): BillingHistoryJson | undefined =>
  history.findLast(({ userId }) => userId);
export const sentAt = (billing: BillingJson): string =>
  lastSending(billing)?.dateTime ?? String(billing.createdAt ?? "");

/** Who has charged this document at this address by a message of the company since then, and not in vain. */
function senderSince(
  context: Context,
  originId: string,
  address: string,
  since: string,
): BillingHistoryJson | undefined {
  const sent = billings(context)
    .list({ match: { originId } })
    .filter(({ messageId, status }) => messageId && status !== FAILED)
    .filter(({ contact }) => contact?.email === address || contact?.phone === address);
  return sent
    .flatMap((billing) => lastSending(billing) ?? [])
    .find(({ userName, dateTime = "" }) => userName && dateTime >= since);
}

/** Whether somebody has charged this document by hand on this day, so that a plan need not do so again. */
export const isChargedByHand = (context: Context, originId: string, address: string, day: Day): boolean =>
  senderSince(context, originId, address, startOf(day)) !== undefined;

/** Refuses what a colleague has just sent to the same address: he had opened the same list. */
export function demandNotJustSent(context: Context, originId: string, address: string, label: string): void {
  if (plans.has(context)) return;
  const last = senderSince(context, originId, address, new Date(Date.now() - JUST_NOW).toISOString());
  if (last && last.userId !== context.caller.user?.id)
    throw new Refusal(409, "JA_COBRADO", `${label}: ${last.userName} acabou de enviar esta cobrança para ${address}.`);
}

/** The id for the document's next charge: that of a failed one, which is then sent again, else a new one. */
export function nextChargeId(context: Context, originId = ""): string {
  // Update this document's charges only, since a plan calls this for thousands.
  settleCharges(context, originId);
  return failedOf(context, originId)[0]?.id ?? newId();
}

/** The button "Já paguei" below a charge. */
export const claimAction = ({ orgId }: Context, id: string) => ({
  text: "Já paguei",
  path: `/ja-paguei/${orgId}/${id}`,
});

/** Address of the page that lists all documents of one message. */
export const jointLink = (context: Context, id: string): string => publicAddress(claimAction(context, id).path);

export const entry = (
  context: Context,
  status: BillingStatusJson,
  description: string,
  dateTime = new Date().toISOString(),
): BillingHistoryJson => ({
  id: newId(),
  status,
  dateTime,
  description,
  userId: context.caller.user?.id,
  userName: plans.has(context) ? "" : context.caller.user?.name,
});

/** What became of a charge by itself, whoever is looking at it. */
export const stateEntry = (...told: Parameters<typeof entry>): BillingHistoryJson => ({
  ...entry(...told),
  userId: "",
  userName: "",
});

/** Stores a sent charge; `id` comes from `nextChargeId`. */
export function recordCharge(context: Context, charge: NewCharge): BillingJson {
  const { user } = context.caller;
  const status: BillingStatusJson = charge.messageId ? "BILLING_STATUS_PENDING" : "BILLING_STATUS_SENT";
  return context.transaction(() => {
    const plan = plans.get(context);
    const again = billings(context).find(charge.id);
    for (const other of failedOf(context, charge.originId))
      if (other.id !== charge.id) billings(context).remove(other.id!);
    if (again)
      return billings(context).update(again.id!, {
        ...again,
        ...charge,
        status,
        billingPlanId: plan?.id,
        billingPlanName: plan?.name,
        history: [...(again.history ?? []), entry(context, status, "Reenviada")],
      });
    return billings(context).create(
      {
        ...charge,
        status,
        createdAt: new Date().toISOString(),
        userId: user?.id,
        userName: user?.name,
        billingPlanId: plan?.id,
        billingPlanName: plan?.name,
        history: [entry(context, status, plan ? `Enviada pelo plano ${plan.name}` : "Enviada à mão")],
      },
      charge.id,
    );
  });
}

const statusOf: Partial<Record<StatusJson, BillingStatusJson>> = {
  STATUS_SENT: "BILLING_STATUS_SENT",
  STATUS_DELIVERED: "BILLING_STATUS_DELIVERED",
  STATUS_READ: "BILLING_STATUS_READ",
  STATUS_FAILED: "BILLING_STATUS_FAILED",
};
const steps: BillingStatusJson[] = [
  "BILLING_STATUS_PENDING",
  "BILLING_STATUS_SENT",
  "BILLING_STATUS_DELIVERED",
  "BILLING_STATUS_READ",
];

/** Updates the state of charges from their messages, for all documents or one. A state only advances, and a claim of payment stays. */
export function settleCharges(context: Context, originId?: string): void {
  const open = billings(context)
    .list({
      match: { status: steps.slice(0, 3), ...(originId && { originId }) },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: 2000,
    })
    .filter(({ messageId }) => messageId);
  if (!open.length) return;
  followUp(context);
  context.transaction(() => {
    for (const billing of open) {
      const message = context.records(MessageSchema).find(billing.messageId!) as MessageJson | undefined;
      const next = message && statusOf[message.status!];
      if (!next || (next !== "BILLING_STATUS_FAILED" && steps.indexOf(next) <= steps.indexOf(billing.status!)))
        continue;
      const last = message.trackingEvents?.at(-1);
      const description = next === "BILLING_STATUS_FAILED" ? (last?.detail ?? "A mensagem não foi entregue.") : "";
      billings(context).update(billing.id!, {
        ...billing,
        status: next,
        history: [...(billing.history ?? []), stateEntry(context, next, description, last?.occurredAt)],
      });
    }
  });
}

/** Days to wait for the money after a customer says that he has paid. */
export const PATIENCE = 5;

/** Documents that were claimed as paid, but whose money has not come in time, with the day of the claim. */
export const unheldClaims = (context: Context, since: Day): Map<string, Day> =>
  new Map(
    billings(context)
      .list({
        match: { status: "BILLING_STATUS_PAYMENT_CLAIMED" },
        conditions: [{ fieldName: "paymentClaim.claimedAt", operator: "GTE", value: startOf(since) }],
      })
      .map(({ originId = "", paymentClaim }) => [originId, dayOf(paymentClaim!.claimedAt!)] as const)
      .filter(([, day]) => day <= addDays(today(), -PATIENCE)),
  );

/** Whether the customer claims to have paid: plans do not charge him for some days, or until a user has charged him again. */
export function isClaimed(context: Context, originId: string): boolean {
  const claims = billings(context).list({ match: { originId, status: "BILLING_STATUS_PAYMENT_CLAIMED" } });
  const last = claims
    .map(({ paymentClaim, createdAt = "" }) => paymentClaim?.claimedAt ?? createdAt)
    .sort()
    .at(-1);
  return (
    last !== undefined &&
    dayOf(last) > addDays(today(), -PATIENCE) &&
    billings(context)
      .list({ match: { originId } })
      .every((billing) => sentAt(billing) <= last)
  );
}

/** The document, with the states of its charges updated from the register. */
export function withCharges(context: Context, order: PedidoJson): PedidoJson {
  if (!order.billing?.history?.length) return order;
  settleCharges(context, order.id);
  const states = new Map(
    billings(context)
      .list({ match: { originId: order.id } })
      .map(({ id, status }) => [id, status]),
  );
  return {
    ...order,
    billing: {
      ...order.billing,
      history: order.billing.history.map((entry) => ({ ...entry, status: states.get(entry.id) ?? entry.status })),
    },
  };
}
