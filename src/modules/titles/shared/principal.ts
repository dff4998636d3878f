import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { fromCents, toCents, type Cents } from "../../../core/money/money.ts";

export const isBooked = ({ situacao }: PagamentoJson): boolean => situacao !== "CANCELADO";

/** The money of a payment that went to the debt itself, without fine and interest. */
export const moneyFor = ({ valor, valorMulta, valorJuros }: PagamentoJson): Cents =>
  toCents(valor) - toCents(valorMulta) - toCents(valorJuros);

/** How much a payment reduces the title's amount: without fine and interest, but with the discount. */
export const principalOf = (payment: PagamentoJson): Cents => moneyFor(payment) + toCents(payment.valorDesconto);

/** The open part of the title's own amount, even if another title has replaced it. */
export const principalLeft = ({ valor, pagamentos = [] }: ContasJson): Cents =>
  toCents(valor) - pagamentos.filter(isBooked).reduce((sum, payment) => sum + principalOf(payment), 0);

/** What is owed if it is paid later: nothing is let off for early payment then. */
export const owedLater = (title: ContasJson): number =>
  Math.max(Number(title.divida ?? 0), fromCents(principalLeft(title)));
