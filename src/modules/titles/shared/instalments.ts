import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PagamentoParcelaJson } from "#schema/pedido/items_pb.js";
import { addDays, dueDates, type Day } from "../../../core/money/dueDates.ts";
import { fromCents, percentOf, split, toCents, type Cents } from "../../../core/money/money.ts";
import { isCard, isPassedOn } from "./paymentTypes.ts";

/** The day of a moment, as people here read it. */
const dayOf = (moment: string): Day => moment.slice(0, 10);

/** What a payment method says of its acquirer: what he keeps, and when he pays. */
export type AcquirerTerms = Pick<
  PaymentMethodJson,
  "tipoPagamento" | "parcelas" | "taxaAdm" | "taxaAntecipacao" | "taxaValorFixo" | "adquirenteDiasRecebimentoTotal"
>;

/** The acquirer's fee for paying instalments before they are due, in percent. */
const advanceFee = ({ tipoPagamento, taxaAntecipacao }: AcquirerTerms): number =>
  isCard(tipoPagamento) ? Number(taxaAntecipacao ?? 0) : 0;

/** What the acquirer keeps of an instalment, in percent; the first instalment has index 0. */
export const feePercent = (method: AcquirerTerms, index: number): number =>
  Number(method.parcelas?.[index]?.taxa || method.taxaAdm || 0) + advanceFee(method);

/** After how many days an instalment is paid; nothing where the method does not say. In advance, all come together. */
export const daysOfPlan = (method: AcquirerTerms, index: number): number | undefined =>
  (advanceFee(method) && method.adquirenteDiasRecebimentoTotal) || method.parcelas?.[index]?.dias;

/**
 * The instalments of a payment: due dates that were typed, else those of the method's plan, else monthly ones. Due
 * dates carry noon, so that they stay the same day in every time zone of the country.
 */
export function instalmentsOf(
  amount: Cents,
  count: number,
  today: Day,
  method: AcquirerTerms = {},
  typed: readonly string[] = [],
): PagamentoParcelaJson[] {
  // A method that was once for cards keeps the days of its acquirer, which nobody sees there any more.
  const acquirerDays = isPassedOn(method.tipoPagamento) ? method.adquirenteDiasRecebimentoTotal : 0;
  const parts = split(amount, Math.max(1, typed.length || count), "first");
  const monthly = dueDates(today, parts.length, 30);
  return parts.map((part, index) => {
    const days = daysOfPlan(method, index);
    const usual = parts.length > 1 ? addDays(monthly[index], 30) : addDays(today, Number(acquirerDays ?? 0));
    const day = typed[index] ? dayOf(typed[index]) : days === undefined ? usual : addDays(today, Number(days));
    return {
      numero: index + 1,
      vencimento: `${day}T12:00:00.000Z`,
      valor: fromCents(part),
      taxaAdmValor: fromCents(percentOf(part, feePercent(method, index))),
      taxaValorFixo: fromCents(index === 0 ? toCents(method.taxaValorFixo) : 0),
    };
  });
}
