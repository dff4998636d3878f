/** Credit letters in the income statement: they are the customer's money until he buys something with it. */
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import type { Entry, Wanted } from "./earnings.ts";
import { usualPlaces } from "./shared/usualPlaces.ts";

const PRICE = "CARTA_CREDITO";

/** Whether the letter stands for returned goods, or for what a note has changed. */
const isOwed = ({ origem = "" }: CartaCreditoJson) => ["DEVOLUCAO", "NFE"].includes(origem);

/** Whether the letter stands for goods that letters had paid which were given away, such as for worn clothes: nobody has paid for it either. */
function isGivenAgain(context: Context, { numero = 0, origem, origemId = "" }: CartaCreditoJson): boolean {
  const [letters, returns] = [context.records(CartaCreditoSchema), context.records(DevolucaoSchema)];
  const vendaId = origem === "DEVOLUCAO" ? returns.find(origemId)?.vendaId : undefined;
  const { pagamentos = [] } = (vendaId && context.records(PedidoSchema).find(vendaId)) || {};
  const given = pagamentos.filter(({ situacao, cartaCreditoId = "" }) => {
    const letter = situacao === "EFETIVADO" && cartaCreditoId ? letters.find(cartaCreditoId) : undefined;
    // Earlier ones alone: letters may have paid in a circle.
    return letter && letter.numero! < numero && !isCustomersMoney(context, letter);
  });
  if (!given.length) return false;
  const ofSale = returns.list({ match: { vendaId } }).map(({ id }) => id!);
  const back = letters.list({ match: { origem, origemId: ofSale } }).filter((letter) => letter.numero! <= numero);
  return toCents(sum(back.map(({ valor }) => valor))) <= toCents(sum(given.map(({ valorPago }) => valorPago)));
}

/** Whether the company owes what the letter holds. Others were given away: they have neither a price nor another reason. */
export const isCustomersMoney = (context: Context, letter: CartaCreditoJson): boolean =>
  (isOwed(letter) && !isGivenAgain(context, letter)) ||
  Boolean(letter.formaPagamentoId) ||
  context.records(ContasSchema).exists({ match: { origem: PRICE, origemId: letter.id } });

/** Uses of letters that were no sale: payments of titles, and what their holders got back in money. */
function notSold(context: Context, since: string): Set<string> {
  const found = context.records(ContasSchema).iterate({
    conditions: [
      { fieldName: "apuradoAte", fieldType: "DATE_TIME", operator: "GTE", value: since },
      { fieldName: "pagamentos[*].cartaCreditoId", operator: "NOT_NULL" },
    ],
  });
  const paidBack = context.records(ContasSchema).parts(["id"], { match: { origem: PRICE, tipo: "pag" } });
  return new Set([
    ...[...found].flatMap(({ pagamentos = [] }) => pagamentos.map(({ id = "" }) => id)),
    ...Array.from(paidBack, ({ id = "" }) => id),
  ]);
}

export function* letterEntries(context: Context, { start, currency }: Wanted): Generator<Entry> {
  const since = start.toISOString();
  const letters = context.records(CartaCreditoSchema);
  const all = [
    ...letters.list().map((letter) => ({ letter, deletedAt: "" })),
    ...letters.hidden().map(({ data: letter, deletedAt = "" }) => ({ letter, deletedAt })),
  ];
  const places = usualPlaces(context, true);
  let others: Set<string> | undefined;
  for (const { letter, deletedAt } of currency === "BRL" ? all : []) {
    const { numero, historico = [], valor, createdAt = "", pessoa, situacao } = letter;
    const last = [historico.at(-1)?.createdAt, deletedAt, createdAt].reduce<string>((a, b = "") => (a > b ? a : b), "");
    if (last < since || !isCustomersMoney(context, letter)) continue;
    const entry = (accrual: string | undefined, cents: Cents, what: string): Entry => ({
      accrual,
      planoContaId: places.planoContaId ?? "",
      centroCustoId: places.centroCustoId ?? "",
      cents,
      what: `${what}: carta de crédito nº ${numero}`,
      person: pessoa?.nome,
    });
    let [used, given] = [0, 0];
    const give = function* (moment: string | undefined, amount: Cents) {
      if (isOwed(letter) && amount !== given) yield entry(moment, given - amount, "Crédito do cliente");
      given = amount;
    };
    if (!historico.length) yield* give(createdAt, toCents(valor));
    for (const [index, { id = "", createdAt: moment, valorUtilizado, saldoRestante }] of historico.entries()) {
      const use = toCents(valorUtilizado);
      used += use;
      yield* give(index ? moment : createdAt, toCents(saldoRestante) + used);
      const payment = id.replace(/-estorno$/, "");
      if (use && !(others ??= notSold(context, since)).has(payment)) yield entry(moment, use, "Venda paga com crédito");
    }
    if (deletedAt && situacao !== "CANCELADA") yield* give(deletedAt, used);
  }
}
