/** Calculates the debt of a title on a day, and how a payment is divided into fine, interest and amount. Cents are rounded half up. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { isBusinessDay } from "../../../core/brazil/holidays.ts";
import { isForeign } from "../../../core/money/currencies.ts";
import { dayOf, today } from "../../../core/money/days.ts";
import { addDays, daysBetween, toBusinessDay, type Day } from "../../../core/money/dueDates.ts";
import {
  fromCents,
  multiply,
  percentOf,
  proportion,
  round,
  sum,
  toCents,
  type Cents,
} from "../../../core/money/money.ts";
import { isBooked, moneyFor, principalLeft, principalOf } from "./principal.ts";
import { isOperators } from "./titleSources.ts";

export { isBooked, moneyFor, principalLeft, principalOf };

/** Whether the "payment" is a reduction without money, such as for returned goods. */
export const isReturn = ({ valor, valorDesconto }: PagamentoJson): boolean =>
  !toCents(valor) && toCents(valorDesconto) > 0;

export interface Debt {
  /** The open part of the title's own amount. */
  open: Cents;
  discount: Cents;
  fine: Cents;
  interest: Cents;
  total: Cents;
  daysLate: number;
}

/** The day after which a title is late: on days without banks, card companies pay nothing. */
export function dueDay(title: ContasJson, day: Day): Day {
  if (!title.vencimento) return day;
  const due = dayOf(title.vencimento);
  return isOperators(title) ? toBusinessDay(due, isBusinessDay) : due;
}

/** The sum of open amount × days since the due date, for the interest, and the number of these days. */
function openSince(
  amount: Cents,
  payments: readonly PagamentoJson[],
  from: Day,
  to: Day,
): { centDays: Cents; days: number } {
  let open = amount;
  let [centDays, days] = [0, 0];
  let start = from;
  const stretch = (end: Day) => {
    const length = Math.max(0, daysBetween(start, end));
    if (open > 0) [centDays, days] = [centDays + open * length, days + length];
    if (length) start = end;
  };
  for (const payment of payments.toSorted((a, b) => (a.dataHora ?? "").localeCompare(b.dataHora ?? ""))) {
    const paidOn = dayOf(payment.dataHora ?? "");
    if (paidOn > to) break;
    stretch(paidOn);
    open -= principalOf(payment);
  }
  stretch(to);
  return { centDays, days };
}

/** The fine is charged once, on the amount that was open at the end of the grace period. */
function fineOf(title: ContasJson, amount: Cents, payments: readonly PagamentoJson[], lastFreeDay: Day): Cents {
  const inTime = payments.filter(({ dataHora }) => dataHora && dayOf(dataHora) <= lastFreeDay);
  const late = amount - inTime.reduce((sum, payment) => sum + principalOf(payment), 0);
  if (late <= 0) return 0;
  return (
    percentOf(late, Number(title.multaPercentual ?? 0) + Number(title.multaDiaPercentual ?? 0)) +
    toCents(title.multaDiaValor)
  );
}

/** Simple interest by the daily amount, else the daily rate, else a thirtieth of the monthly rate. */
function interestOf(title: ContasJson, { centDays, days }: { centDays: Cents; days: number }): Cents {
  if (title.jurosDiaValor) return toCents(title.jurosDiaValor) * days;
  if (title.jurosDiaPercentual) return proportion(centDays, title.jurosDiaPercentual, 100);
  return proportion(centDays, title.jurosMesPercentual, 3000);
}

/** Whether something can no longer be paid in time: what is due on a day without banks can be paid on the next business day. */
export const isPast = (due: string): boolean => toBusinessDay(dayOf(due), isBusinessDay) < today();

/** Whether the title has an online boleto that is not overdue, so that its amount is still right. */
export const hasOnlineBoleto = ({ boletoUrl, boletoVencimento }: ContasJson): boolean =>
  Boolean(boletoUrl && boletoVencimento && !isPast(boletoVencimento));

/** The title's debt on a day, after its payments. */
export function debtOn(title: ContasJson, day: Day = today()): Debt {
  const payments = (title.pagamentos ?? []).filter(isBooked);
  const amount = toCents(title.valor);
  const open = Math.max(0, amount - payments.reduce((sum, payment) => sum + principalOf(payment), 0));
  const due = dueDay(title, day);
  const daysLate = open > 0 ? Math.max(0, daysBetween(due, day)) : 0;
  const debt: Debt = { open, discount: 0, fine: 0, interest: 0, total: open, daysLate };
  if (!open || title.baixadoSistema || title.situacao === "CANCELADO")
    return { ...debt, open: 0, total: 0, daysLate: 0 };

  const lastFreeDay = toBusinessDay(due, isBusinessDay);
  if (day > lastFreeDay) {
    const paid = (member: "valorMulta" | "valorJuros") =>
      payments.reduce((sum, payment) => sum + toCents(payment[member]), 0);
    if (daysLate >= (title.multaDiasAposVencimento || 1)) {
      debt.fine = Math.max(0, fineOf(title, amount, payments, lastFreeDay) - paid("valorMulta"));
    }
    const from = addDays(due, Math.max(0, (title.jurosDiasAposVencimento || 1) - 1));
    debt.interest = Math.max(0, interestOf(title, openSince(amount, payments, from, day)) - paid("valorJuros"));
  } else if (day <= addDays(due, -Number(title.descontoDiasAteVencimento ?? 0))) {
    // What was paid so far came in time as well, so whoever pays in two parts is let off as much as who pays at once.
    const letOff = (list: readonly PagamentoJson[]) => toCents(sum(list.map(({ valorDesconto }) => valorDesconto)));
    const returned = letOff(payments.filter(isReturn));
    const all = percentOf(amount - returned, title.descontoDiaPercentual) + toCents(title.descontoDiaValor);
    debt.discount = Math.max(0, Math.min(open, all - (letOff(payments) - returned)));
  }
  debt.total = open - debt.discount + debt.fine + debt.interest;
  return debt;
}

/** The last day on which the title's discount for early payment holds. */
export const lastDiscountDay = (title: ContasJson): Day =>
  addDays(dueDay(title, today()), -Number(title.descontoDiasAteVencimento ?? 0));

/** The title as if nothing were let off for early payment. */
export const withoutDiscount = ({
  descontoDiaPercentual: _1,
  descontoDiaValor: _2,
  ...title
}: ContasJson): ContasJson => title;

/** While something is let off for early payment: until when, and what is owed afterwards. */
export function earlyOffer(title: ContasJson, day: Day = today()): { until: Day; later: Cents } | undefined {
  const { open, discount } = debtOn(title, day);
  return discount ? { until: lastDiscountDay(title), later: open } : undefined;
}

/** The debt if somebody else, such as the bank, has calculated the `total`. */
export function debtOf(total: Cents, { open, fine, ...debt }: Debt): Debt {
  const charges = Math.max(0, total - open);
  const own = Math.min(fine, charges);
  return { ...debt, open, discount: Math.max(0, open - total), fine: own, interest: charges - own, total };
}

/** Divides a payment: it covers the fine first, then the interest, then the amount. The discount applies only if everything is paid. */
export function divide(paid: Cents, debt: Debt): Pick<PagamentoJson, "valorMulta" | "valorJuros" | "valorDesconto"> {
  const fine = Math.min(paid, debt.fine);
  const interest = Math.min(paid - fine, debt.interest);
  return {
    valorMulta: fromCents(fine),
    valorJuros: fromCents(interest),
    valorDesconto: paid === debt.total ? fromCents(debt.discount) : 0,
  };
}

const plural = (count: number) => `${count} ${count === 1 ? "dia" : "dias"}`;

function dueText(title: ContasJson, day: Day): string {
  if (title.situacao === "CANCELADO") return "Cancelada";
  if (title.baixadoSistema) return "Substituída";
  if (title.situacao === "QUITADO") return "Quitada";
  const due = dueDay(title, day);
  const days = daysBetween(due, day);
  // On a Monday nobody is late with what was due at the weekend.
  if (days >= 0 && day <= toBusinessDay(due, isBusinessDay)) return "Vence HOJE";
  return days > 0 ? `Atrasada ${plural(days)}` : `A vencer em ${plural(-days)}`;
}

/** Converts an amount of the title to reais; 0 if its exchange rate is unknown. */
export const inReais = ({ tipoMoeda, cotacaoMoeda }: ContasJson, amount: number): number =>
  isForeign(tipoMoeda) ? multiply(amount, cotacaoMoeda) : amount;

/** A payment of the title in reais, at the rate of its day. */
export const paidInReais = (title: ContasJson, { valor, cotacaoMoeda }: PagamentoJson): number =>
  inReais(cotacaoMoeda ? { ...title, cotacaoMoeda } : title, Number(valor ?? 0));

/** The current debt in reais, with fine and interest. */
export const owedToday = (title: ContasJson, day?: Day): Cents =>
  toCents(inReais(title, fromCents(debtOn(title, day).total)));

/** Why sums leave out the title: it was cancelled, or another one has replaced it. */
export const leftOut = ({ situacao, baixadoSistema }: ContasJson): string | undefined =>
  situacao === "CANCELADO" ? "canceladas" : baixadoSistema ? "reunidas em outras" : undefined;

/** The title with all calculated members (situation, debt, days overdue) for a day. */
export function settled(title: ContasJson, day: Day = today()): ContasJson {
  const payments = (title.pagamentos ?? []).filter(isBooked);
  const isOff = title.situacao === "CANCELADO" || title.baixadoSistema;
  const debt = debtOn(title, day);
  const situacao = isOff ? title.situacao : debt.open === 0 && payments.length ? "QUITADO" : "PENDENTE";
  const last = payments.reduce((latest, { dataHora = "" }) => (dataHora > latest ? dataHora : latest), "");
  const { dataHoraQuitacao, ultimoPagamentoEm: _, ...rest } = title;
  const paidOff = isOff ? dataHoraQuitacao : situacao === "QUITADO" ? last : undefined;
  const rate = Number(title.cotacaoMoeda ?? 0);
  return {
    ...rest,
    situacao,
    situacaoDias: dueText({ ...title, situacao }, day),
    ...(paidOff && { dataHoraQuitacao: paidOff }),
    ...(last && { ultimoPagamentoEm: last }),
    totalPago: sum(payments.map(({ valor }) => valor)),
    valorAberto: inReais(title, fromCents(debt.open)),
    divida: fromCents(debt.total),
    valorMulta: fromCents(debt.fine),
    valorJuros: fromCents(debt.interest),
    diasAtraso: debt.daysLate,
    valorCotacao: rate
      ? round(isForeign(title.tipoMoeda) ? Number(title.valor ?? 0) * rate : Number(title.valor ?? 0) / rate)
      : 0,
  };
}
