/** Cards that are charged from afar. Under one charge a card is charged once, whatever is asked again or lost on the way. */
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer, type Decision, type Refused } from "../../core/counterparts.ts";
import { newId } from "../../core/records.ts";
import { everyMinute, whileRunning } from "../../core/starting.ts";
import { riskOf } from "./policies.ts";
import { changeCharge, charges, contextOf, hangingCharges, isOpen, settleCharge, withExpiry } from "./charges.ts";

/** What may be known of a card. */
export interface CardFacts {
  holderName: string;
  lastFourDigits: string;
  brand: string;
  expMonth: number;
  expYear: number;
  deviceId: string;
  /** Somebody of the company has typed it in, and not its owner on a page of payment. */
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
    // By this ending, a refusal can be tried out.
    if (lastFourDigits === "0051") return { refused: "51" };
    const id = newId();
    return { autorizationCode: id.slice(-6).toUpperCase(), nsu: String(Number.parseInt(id.slice(8, 16), 16)), tid: id };
  },
});

/** With `again` the payer may try another card after a refusal. */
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
      // The charge ended while the card was being charged, and nobody else would tell the payer's bank.
      const isLost = answer && ["TRANSACTION_STATUS_CANCELED", "TRANSACTION_STATUS_EXPIRED"].includes(charge.status!);
      return isLost
        ? changeCharge(
            context,
            charge,
            { ...answer, timeout: false, status: "TRANSACTION_STATUS_REFUNDED" },
            "Devolvida: a cobrança já estava encerrada",
          )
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

/** Cards that are being charged at this moment: whoever asks the gateway about them now might hear too little. */
const deciding = whileRunning(new Set<string>());

const checks: ((context: Context, charge: TransactionJson) => void)[] = [];
/** What an area wants to be sure of in the moment before a card is charged; it refuses what must not be paid any more. */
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
  // From here on the money may be gone: until the answer is there, nobody pays otherwise and no cart changes.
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

/** Asks how a charge stands whose answer was lost. */
export async function catchUp(context: Context, stored: TransactionJson): Promise<TransactionJson> {
  // The money may have left in time, even if nobody has heard of it yet.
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

/** A payer who closed the page while his card's answer was on its way has bought nevertheless. */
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
