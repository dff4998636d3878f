/** Checks of a charge before it counts: by an anti-fraud service, and by a person. */
import type { ManualReviewJson, TransactionJson } from "#schema/checkout/checkout_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";

/**
 * The answer is either a refusal with a key of refusals, or isSafe. The const assertion keeps
 * "RISCO" a literal type, so it can be matched with that key.
 */
const antifraud = defineCounterpart({
  name: "antifraude",
  title: "Análise de risco",
  refusals: { RISCO: "Recusado pela análise de risco" },
  // Simulates a refusal for cards with this ending.
  decide: ({ lastFourDigits }: { lastFourDigits: string }) =>
    lastFourDigits === "0066" ? { refused: "RISCO" as const } : { isSafe: true },
});

/**
 * May give undefined, so callers have to handle a charge whose method isn't found.
 */
export const methodOf = (context: Context, { paymentMethodId = "" }: TransactionJson): PaymentMethodJson | undefined =>
  context.records(PaymentMethodSchema).find(paymentMethodId);

/** Whether the anti-fraud service checks the charge; missing limits exclude nothing. */
function isAnalysed(
  { antifraudPolicy: policy }: PaymentMethodJson,
  { value = 0, installments = 1, paymentType = "" }: TransactionJson,
): boolean {
  // A method without a policy counts as one whose policy is switched off.
  if (!policy?.enabled) return false;
  const { paymentTypes = [], minAmount, maxAmount, minInstallments, maxInstallments } = policy.criteria ?? {};
  // Both ends are included, and an upper limit of 0 means no limit, like a missing one. From 100
  // to 0 lets 250 through, from 100 to 200 doesn't.
  const isWithin = (number: number, from: unknown, to: unknown) =>
    number >= Number(from ?? 0) && (!Number(to ?? 0) || number <= Number(to));
  return (
    (!paymentTypes.length || paymentTypes.includes(paymentType)) &&
    isWithin(Number(value), minAmount, maxAmount) &&
    isWithin(installments, minInstallments, maxInstallments)
  );
}

/** Whether a person must review the charge: if it reaches the amount or the number of instalments. */
export function reviewFor(method: PaymentMethodJson, charge: TransactionJson): ManualReviewJson | undefined {
  const policy = method.manualReviewPolicy;
  if (!policy?.enabled) return undefined;
  // Zero and missing both mean that the limit isn't set. With neither set, an enabled policy sends
  // each charge to review.
  const [amount, count] = [Number(policy.minAmount ?? 0), Number(policy.minInstallments ?? 0)];
  // One limit reached is enough: with 500 and 6 as limits, a charge of 200 in 6 instalments is
  // due.
  const isDue =
    (!amount && !count) ||
    (amount > 0 && Number(charge.value) >= amount) ||
    (count > 0 && Number(charge.installments ?? 1) >= count);
  // Adds charges below the limits if the anti-fraud criteria cover them. It looks at the criteria,
  // not at what the service answered.
  const isAfterAnalysis = Boolean(policy.requiredAfterAntifraud) && isAnalysed(method, charge);
  return isDue || isAfterAnalysis ? { required: true, status: "MANUAL_REVIEW_STATUS_PENDING" } : undefined;
}

/** Why the card must not be charged; nothing if it may. */
export async function riskOf(
  context: Context,
  charge: TransactionJson,
  card: { lastFourDigits: string; deviceId: string; isByStaff?: boolean },
): Promise<{ code: string; text: string } | undefined> {
  const method = methodOf(context, charge);
  if (!method || !isAnalysed(method, charge)) return undefined;
  // The assertion holds because isAnalysed is true only for an enabled policy. Without a setting,
  // an unanswered analysis holds the payment.
  const { criteria, holdPaymentWhilePending = true } = method.antifraudPolicy!;
  // Comes before the device check, so a sale by staff needs no device id under checkoutOnly.
  if (criteria?.checkoutOnly && card.isByStaff) return undefined;
  if (criteria?.requireDeviceId && !card.deviceId)
    return { code: "APARELHO", text: "O aparelho de quem paga não foi identificado" };
  try {
    // The key contains the card's ending too, so another card tried for the same charge makes a
    // different key.
    return (await antifraud.ask(context, `${charge.id} ${card.lastFourDigits}`, card)).refused;
  } catch (failure) {
    // Only silence of the service is turned into an answer; other errors go on to the caller.
    if (!(failure instanceof NoAnswer)) throw failure;
    return holdPaymentWhilePending
      ? {
          code: "ANALISE",
          text: "A análise de risco não respondeu. O cartão não foi cobrado: tente de novo em instantes",
        }
      : undefined;
  }
}
