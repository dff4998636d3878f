/** Open titles of customers with an agreement, until the next invoice collects them. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ConvenioJson } from "#schema/convenio/convenio_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { titles } from "./titles.ts";

/** Titles for the agreement's next invoice that were made up to a day. */
export const openTitles = (context: Context, { id }: ConvenioJson, until?: Day): ContasJson[] =>
  titles(context).list({
    match: { convenioId: id, situacao: "PENDENTE" },
    conditions: until ? [{ fieldName: "createdAt", fieldType: "DATE", operator: "LTE", value: until }] : [],
    orderBy: [{ fieldName: "createdAt" }],
  });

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
