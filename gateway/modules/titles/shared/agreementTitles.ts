/** Open titles of customers with an agreement, until the next invoice collects them. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ConvenioJson } from "#schema/convenio/convenio_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { isBooked, isReturn, principalLeft } from "./debt.ts";
import { titles } from "./titles.ts";

/** Titles for the agreement's next invoice that were made up to a day. */
export const openTitles = (context: Context, { id }: ConvenioJson, until?: Day): ContasJson[] =>
  titles(context).list({
    match: { convenioId: id, situacao: "PENDENTE" },
    conditions: until ? [{ fieldName: "createdAt", fieldType: "DATE", operator: "LTE", value: until }] : [],
    orderBy: [{ fieldName: "createdAt" }],
  });

/** What the customer was charged, without the goods that came back. */
export const kept = (list: readonly ContasJson[]): ContasJson[] =>
  list.flatMap((title) => {
    const back = (title.pagamentos ?? []).filter((payment) => isBooked(payment) && isReturn(payment));
    const valor = sum([title.valor, ...back.map(({ valorDesconto }) => -Number(valorDesconto ?? 0))]);
    return valor > 0 ? { ...title, valor } : [];
  });

/** What an invoice asks for: what was left of each of its titles, less what came back since. */
export const invoiced = (invoice: ContasJson, list: readonly ContasJson[]): ContasJson[] => [
  ...list.map((title) => ({ ...title, valor: fromCents(principalLeft(title)) })),
  ...(invoice.pagamentos ?? [])
    .filter((payment) => isBooked(payment) && isReturn(payment))
    .map(({ dataHora, formaPagamentoNome, valorDesconto }) => ({
      createdAt: dataHora,
      descricao: formaPagamentoNome,
      valor: -Number(valorDesconto),
    })),
];

/** Refuses a sale on account that would exceed the agreement's limit for an invoice. */
export function demandWithinInvoice(context: Context, agreement: ConvenioJson, { pagamentos = [] }: PedidoJson): void {
  const limit = toCents(agreement.limiteValorFatura);
  const own = pagamentos.filter(
    ({ formaPagamentoId, situacao }) =>
      Boolean(formaPagamentoId) && formaPagamentoId === agreement.formaPagamentoId && situacao !== "CANCELADO",
  );
  if (limit <= 0 || !own.length) return;
  const ids = new Set(own.map(({ id }) => id));
  const others = openTitles(context, agreement).filter(({ origemId = "" }) => !ids.has(origemId.replace(/-\d+$/, "")));
  const waiting = others.reduce((sum, { valorAberto }) => sum + toCents(valorAberto), 0);
  const sale = own.reduce((sum, { valorPago }) => sum + toCents(valorPago), 0);
  if (waiting + sale <= limit) return;
  const money = (cents: number) => formataDinheiro(fromCents(cents));
  throw invalid(
    `A fatura do convênio tem o limite de ${money(limit)}: restam ${money(Math.max(0, limit - waiting))}, e esta venda tem ${money(sale)}.`,
    "pagamentos",
  );
}
