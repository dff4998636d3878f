/** What a contract brings less from now on may be paid in cash, for nothing asks for it any more: the word of the day has a month of it. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween } from "../../../src/core/money/dueDates.ts";
import { lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { becomesCourtesy, CONTRACT, POST_PAID } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { orders } from "../orders/shared/orders.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { monthly } from "./revenue.ts";

/** `full`: what a period costs, if not what the document says. */
export const monthOf = ({ contract = {} }: PedidoJson, full = contract.fullPeriodTotal): Cents =>
  monthly(full, contract);

export const tellLess = (context: Context, order: PedidoJson, how: string, amount: Cents): void =>
  tellTakenBack(context, {
    what: `${documentLabel(order)}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}: ${how}, por mês`,
    amount,
    actionUrl: documentPath(order),
    isUsual: true,
  });

/** A contract free of charge needs a release only where the company limits discounts. */
export function tellCourtesy(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const { contract = {}, valorTotal } = order;
  if (!becomesCourtesy(order, before) || !context.caller.user) return;
  tellLess(
    context,
    order,
    "cortesia",
    monthly(contract.fullPeriodTotal || valorTotal, { ...contract, courtesy: false }),
  );
}

/** So many other contracts show for how long a service is usually sold at its price. */
const SHOWN = 20;

/** Somebody signs so many days ahead at most; a later beginning is a pretext. */
const AHEAD = 60;

/** How many months a period lasts, whatever is said of its rhythm. */
function monthsOf({ contract = {}, createdAt }: PedidoJson): number {
  const made = dayOf(createdAt ?? new Date());
  const start = dayOf(contract.previousDueDate ?? contract.startDate ?? made);
  const begin = daysBetween(made, start) > AHEAD ? made : start;
  const days = contract.recurrenceDueDate ? daysBetween(begin, dayOf(contract.recurrenceDueDate)) : 0;
  return Math.max(1, days) / (365 / 12);
}
/** A long month is no longer period. */
const MONTH = 1.1;

/**
 * A new contract or card whose period is far longer than that of others costs a friend a month in place of a year. One that is paid
 * afterwards serves him from its first day on.
 */
export function tellLongPeriods(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  if (!context.caller.user) return;
  const { tipo, contract = {}, servicos = [], valorTotal } = order;
  const isPaid = order.situacao === "FECHADO" && before?.situacao !== "FECHADO";
  const isLonger = !before || monthsOf(order) > monthsOf(before);
  const isBegun = contract.type === POST_PAID ? isLonger : isPaid;
  // The next cards of a holder may be longer than his first one; a contract keeps its rhythm.
  if (!isBegun || (tipo === CONTRACT && contract.renewalNumber)) return;
  const total = toCents(tipo === CONTRACT ? contract.fullPeriodTotal : valorTotal);
  if (tipo === CONTRACT && !total && toCents(valorTotal) && !contract.autoRenewDisabled)
    return tellLess(context, order, "continua sem custar nada", toCents(valorTotal));
  if (monthsOf(order) < MONTH) return;
  const usual = servicos.reduce((sum, { servicoId = "", quantidade }) => {
    const price = context.records(ServicoSchema).find(servicoId)?.valorUnitario;
    const others = orders(context).list({
      match: { tipo, situacao: "FECHADO" },
      conditions: [{ fieldName: "servicos[*].servicoId", value: servicoId }],
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: SHOWN,
    });
    const months = others
      .filter(({ userId, createdAt = "", contract: other }) => {
        // His own of these weeks show nothing: he could have written them for it.
        const isOwn = userId === order.userId && createdAt > addDays(today(), -30);
        return !isOwn && !other?.courtesy;
      })
      .map((other) => Math.round(lineTotal(price, quantidade) / monthsOf(other)))
      .toSorted((a, b) => a - b);
    return sum + (months[Math.floor(months.length / 2)] ?? 0);
  }, 0);
  tellLess(context, order, "período mais longo do que em outras vendas", usual - Math.round(total / monthsOf(order)));
}
