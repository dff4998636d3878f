/** Online card payments. The charge's id is an idempotency key: a card is charged once, however often a request is repeated or lost. */
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer, type Decision, type Refused } from "../../core/counterparts.ts";
import { newId } from "../../core/records.ts";
import { everyMinute, whileRunning } from "../../core/starting.ts";
import { riskOf } from "./policies.ts";
import {
  changeCharge,
  charges,
  contextOf,
  giveBack,
  hangingCharges,
  isOpen,
  settleCharge,
  withExpiry,
} from "./charges.ts";

/** Data of a card that may be stored. */
export interface CardFacts {
  holderName: string;
  lastFourDigits: string;
  brand: string;
  expMonth: number;
  expYear: number;
  deviceId: string;
  /** Typed by the company's staff, and not by the payer on a payment page. */
  isByStaff?: boolean;
}
interface Approval {
  autorizationCode: string;
  nsu: string;
  tid: string;
}

const gateway = defineCounterpart({
  name: "gateway-cartoes",
  title: "Gateway de cartões",
  refusals: { "05": "Não autorizada pelo banco", "51": "Saldo ou limite insuficiente", "54": "Cartão vencido" },
  decide: ({ expMonth, expYear, lastFourDigits }: CardFacts): Approval | Refused<"05" | "51" | "54"> => {
    if (new Date(expYear, expMonth, 1).getTime() <= Date.now()) return { refused: "54" };
    // Simulates a refusal for cards with this ending.
    if (lastFourDigits === "0051") return { refused: "51" };
    const id = newId();
    return { autorizationCode: id.slice(-6).toUpperCase(), nsu: String(Number.parseInt(id.slice(8, 16), 16)), tid: id };
  },
});

/** Applies the gateway's answer. With `again`, the payer may try another card after a refusal. */
function apply(
  context: Context,
  id: string,
  { answer, refused }: Decision<Approval>,
  again: boolean,
  waited: Pick<TransactionJson, "gatewayResponseTime"> = {},
): TransactionJson {
  return context.transaction(() => {
    const charge = charges(context).get(id);
    if (!isOpen(charge) || charge.paid) {
      // The charge was ended while the card was being charged: refund it at once.
      const isLost = answer && ["TRANSACTION_STATUS_CANCELED", "TRANSACTION_STATUS_EXPIRED"].includes(charge.status!);
      return isLost
        ? giveBack(context, charge, { ...answer, timeout: false }, "A cobrança já estava encerrada.")
        : charge;
    }
    if (refused) {
      const status = again ? charge.status : "TRANSACTION_STATUS_REFUSED";
      return changeCharge(
        context,
        charge,
        { ...waited, status, timeout: false, returnCode: refused.code, transactionReturn: refused.text },
        `Cartão recusado: ${refused.text}`,
      );
    }
    changeCharge(
      context,
      charge,
      { ...answer, ...waited, timeout: false, returnCode: "00", transactionReturn: "Transação autorizada" },
      "Autorizada pelo gateway",
    );
    return settleCharge(context, id);
  });
}

/** Ids of charges whose cards are being charged now. The gateway must not be queried about them yet, since its answer could be incomplete. */
const deciding = whileRunning(new Set<string>());

const checks: ((context: Context, charge: TransactionJson) => void)[] = [];
/** Registers a last check before a card is charged, which refuses what must not be paid any more. */
export const beforeCards = (check: (context: Context, charge: TransactionJson) => void): void =>
  void checks.push(check);

export async function authorize(
  context: Context,
  id: string,
  card: CardFacts,
  again = false,
): Promise<TransactionJson> {
  const stored = charges(context).get(id);
  if (!isOpen(stored) || stored.paid) return stored;
  for (const check of checks) check(context, stored);
  // Mark the charge as sent: the money may be gone now, so until the answer comes, no other payment or change of the cart is allowed.
  changeCharge(context, stored, { timeout: true }, "Enviada ao gateway");
  deciding.add(id);
  try {
    const risk = await riskOf(context, stored, card);
    if (risk) return apply(context, id, { refused: risk }, again);
    const since = Date.now();
    const decision = await gateway.ask(context, id, card);
    return apply(context, id, decision, again, { gatewayResponseTime: Date.now() - since });
  } catch (failure) {
    if (!(failure instanceof NoAnswer)) throw failure;
    const charge = charges(context).get(id);
    const isUnknown = failure.reason === "timeout";
    const transactionReturn = isUnknown
      ? "O gateway ainda não respondeu. Não pague de novo: o resultado chega sozinho."
      : "O gateway está fora do ar. Tente de novo mais tarde.";
    return isOpen(charge)
      ? changeCharge(
          context,
          charge,
          { timeout: isUnknown, transactionReturn },
          isUnknown ? "Sem resposta do gateway" : "Gateway fora do ar",
        )
      : charge;
  } finally {
    deciding.delete(id);
  }
}

/** Queries the gateway for a charge whose answer was lost. */
export async function catchUp(context: Context, stored: TransactionJson): Promise<TransactionJson> {
  // Do not let a charge expire while its answer is awaited: it may have been paid in time.
  if (!stored.timeout || !isOpen(stored)) return withExpiry(context, stored);
  if (deciding.has(stored.id!)) return stored;
  const decision = await gateway.find(context, stored.id!);
  if (decision) return apply(context, stored.id!, decision, true);
  return changeCharge(
    context,
    charges(context).get(stored.id!),
    { timeout: false, transactionReturn: "" },
    "O gateway não conhece esta transação",
  );
}

/** Complete purchases of payers who closed the page before the answer came. */
everyMinute(async (store) => {
  for (const { id, orgId } of hangingCharges(store)) {
    const charge = charges(contextOf(store, orgId, {})).find(id);
    if (!charge?.timeout) continue;
    try {
      await catchUp(contextOf(store, orgId, charge), charge);
    } catch (failure) {
      if (!(failure instanceof NoAnswer)) console.error(failure);
    }
  }
});
