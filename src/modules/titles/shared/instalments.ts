import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PagamentoParcelaJson } from "#schema/pedido/items_pb.js";
import { addDays, dueDates, type Day } from "../../../core/money/dueDates.ts";
import { fromCents, percentOf, split, toCents, type Cents } from "../../../core/money/money.ts";
import { isCard } from "./paymentTypes.ts";

/** The day of a moment, as people here read it. */
const dayOf = (moment: string): Day => moment.slice(0, 10);

/**
 * The instalments of a payment: due dates that were typed, else those of the method's plan, else monthly ones. Due
 * dates carry noon, so that they stay the same day in every time zone of the country.
 */
export function instalmentsOf(
  amount: Cents,
  count: number,
  today: Day,
  method: Pick<
    PaymentMethodJson,
    "tipoPagamento" | "parcelas" | "taxaAdm" | "taxaValorFixo" | "adquirenteDiasRecebimentoTotal"
  > = {},
  typed: readonly string[] = [],
): PagamentoParcelaJson[] {
  const { parcelas: plan = [], taxaAdm = 0, taxaValorFixo = 0 } = method;
  // A method that was once for cards keeps the days of its acquirer, which nobody sees there any more.
  const acquirerDays = isCard(method.tipoPagamento) ? method.adquirenteDiasRecebimentoTotal : 0;
  const parts = split(amount, Math.max(1, typed.length || count), "first");
  const monthly = dueDates(today, parts.length, 30);
  return parts.map((part, index) => {
    const row = plan[index];
    const usual = parts.length > 1 ? addDays(monthly[index], 30) : addDays(today, Number(acquirerDays ?? 0));
    const day = typed[index] ? dayOf(typed[index]) : row?.dias === undefined ? usual : addDays(today, Number(row.dias));
    return {
      numero: index + 1,
      vencimento: `${day}T12:00:00.000Z`,
      valor: fromCents(part),
      taxaAdmValor: fromCents(percentOf(part, row?.taxa || taxaAdm)),
      taxaValorFixo: fromCents(index === 0 ? toCents(taxaValorFixo) : 0),
    };
  });
}
