/** Data sources of reports on sales. */
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService, type ReportTypeJson } from "#schema/pedido/tools_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addCents, fromCents, round, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { applyConditions } from "../../core/filter.ts";
import { openTo } from "../../core/guards.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { finishedReturnsOf, returnedValues, takenBack, type TakenBack } from "../policies/shared/returns.ts";
import { partsBack, partsOf, type SellersPart } from "../policies/shared/sold.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { forLayout } from "../reports/shared/forLayout.ts";
import { defineSource, readSource } from "../reports/shared/sources.ts";
import { findReport } from "../reports/shared/store.ts";
import { returnedOf } from "../stock/shared/whereabouts.ts";
import { materialsOf } from "./shared/stock.ts";
import { findLetter } from "../titles/shared/creditLetters.ts";
import { titles } from "../titles/shared/titles.ts";
import { listed, orderFilter } from "./orders.rules.ts";
import { COMMISSION, commissionsOf, earnsIn, isCorrected } from "./shared/commissions.ts";
import { orders, visibleSales, visibleTypes } from "./shared/orders.ts";

const sales = (context: Context, filter: FilterJson): Iterable<PedidoJson> =>
  orders(context).iterate({ orderBy: [{ fieldName: "createdAt" }], ...filter });

const oneOf = (fieldName: string, values: readonly string[]): FilterConditionJson => ({
  fieldName,
  operator: "IN",
  value: values.join(","),
});

/** Defines a source without cancelled and merged sales, unless it or the filter asks for them. */
const defineSales = (
  key: string,
  run: (context: Context, filter: FilterJson) => unknown,
  typesOf = (context: Context) => visibleTypes(context, ["ped"]),
  states = ["PENDENTE", "FECHADO"],
): void =>
  defineSource(key, {
    permission: "vendas.pedido.consulta",
    implied: (context, isNamed) => [
      ...(isNamed("tipo") || isNamed("id") ? [] : [oneOf("tipo", typesOf(context))]),
      ...(isNamed("situacao") ? [] : [oneOf("situacao", states)]),
    ],
    // Add the types that the user may see, even if the filter names a type or a document.
    run: (context, filter) =>
      run(context, {
        ...filter,
        conditions: [oneOf("tipo", visibleTypes(context, [])), ...(filter.conditions ?? [])],
      }),
  });

/** Removes members that the user must not see, since the report is sent as text. */
const shownIn = (context: Context, order: PedidoJson): PedidoJson =>
  openTo(context, PedidoSchema, listed(order) as JsonObject) as PedidoJson;

const dates = ["createdAt", "dataHoraFechamento"];

/** The first moment that a filter of days asks for; a day earlier, because of time zones. The filter itself is applied to what is found. */
const startOf = (conditions: readonly FilterConditionJson[]): string => {
  const starts = conditions.flatMap(({ fieldName = "", operator, value = "" }) =>
    dates.includes(fieldName) && operator?.startsWith("G") ? Date.parse(value) || [] : [],
  );
  return new Date(Math.max(0, ...starts.map((start) => start - 86_400_000))).toISOString();
};

/** Returns as negative sales, on their own day, with the seller and customer of the sale. */
function returned(
  context: Context,
  filter: FilterJson,
  rowsOf = (row: PedidoJson, _back: TakenBack) => [row],
): PedidoJson[] {
  const rows = [...takenBack(context, startOf(filter.conditions ?? []), new Date().toISOString())].flatMap((back) => {
    const { at, cents, record, sale = { tipo: "ped", situacao: "FECHADO", pessoa: record.pessoa } } = back;
    const nome = `Devolução nº ${record.numero}: ${sale.pessoa?.nome ?? ""}`.replace(/: $/, "");
    const row = { ...sale, pessoa: { ...sale.pessoa, nome }, createdAt: at, dataHoraFechamento: at };
    return rowsOf({ ...row, valorTotal: fromCents(-cents), divida: 0, comissaoValor: 0 }, back);
  });
  return applyConditions(PedidoSchema, rows as JsonObject[], filter) as PedidoJson[];
}

defineSales("vendas", (context, filter) =>
  [...sales(context, filter), ...returned(context, filter)].map((order) => shownIn(context, order)),
);

type Earns = ReturnType<typeof earnsIn>;

/** Commissions by person, as if only these returns had been made. */
function earnedWith(sale: PedidoJson, back: readonly DevolucaoJson[], earns: Earns): Map<string, Cents> {
  const sums = new Map<string, Cents>();
  for (const { personId, cents } of commissionsOf({ ...sale, valorDevolvido: returnedValues(back) }, earns))
    sums.set(personId, (sums.get(personId) ?? 0) + cents);
  return sums;
}

/** What a return took off the commissions of its sale. */
function unearnedBy(context: Context, { record, sale }: TakenBack, earns: Earns): Map<string, Cents> {
  if (!sale) return new Map();
  const earlier = finishedReturnsOf(context, sale.id!).filter(
    ({ dataHoraFinalizacao = "" }) => dataHoraFinalizacao < record.dataHoraFinalizacao!,
  );
  const after = earnedWith(sale, [...earlier, record], earns);
  return new Map([...earnedWith(sale, earlier, earns)].map(([id, cents]) => [id, cents - (after.get(id) ?? 0)]));
}

/**
 * For each seller whose commission was paid out before the sale was changed: what he got too much or too little, off the day of the sale and
 * onto that of the last change.
 */
function correctionsOf(context: Context, sale: PedidoJson, earns: Earns): PedidoJson[][] {
  const payables = titles(context).list({
    match: { origem: COMMISSION, origemId: sale.id },
    orderBy: [{ fieldName: "createdAt" }],
  });
  const closed = sale.dataHoraFechamento || payables[0]!.createdAt!;
  const isLater = (at = "") => Boolean(at) && dayOf(at) > dayOf(closed);
  const changes = [
    ...(sale.pagamentos ?? []).map(({ dataHoraCancelamento }) => dataHoraCancelamento),
    ...payables.map(({ createdAt }) => createdAt),
  ].filter(isLater);
  const at = changes.toSorted().at(-1);
  if (!at) return [];
  // Returns stand in rows of their own, and have lowered what was still open.
  const earned = [[], finishedReturnsOf(context, sale.id!)].map((back) => earnedWith(sale, back, earns));
  return [...Map.groupBy(payables, ({ pessoaId = "" }) => pessoaId)].flatMap(([id, own]) => {
    const then = addCents(own.filter(({ createdAt }) => !isLater(createdAt)).map(({ valor }) => toCents(valor)));
    const [cents = 0] = earned.map((sums) => (sums.get(id) ?? 0) - then).toSorted((a, b) => Math.abs(a) - Math.abs(b));
    if (!cents) return [];
    const row = {
      ...sale,
      situacao: "FECHADO",
      pessoa: { ...sale.pessoa, nome: `Acerto de comissão: ${sale.pessoa?.nome ?? ""}`.replace(/: $/, "") },
      vendedor: { id, nome: own[0].pessoaNome },
      valorTotal: 0,
      divida: 0,
    };
    return [
      [
        { ...row, createdAt: closed, comissaoValor: fromCents(-cents) },
        { ...row, createdAt: at, dataHoraFechamento: at, comissaoValor: fromCents(cents) },
      ],
    ];
  });
}

/**
 * Sales that were changed after their commissions were paid out, such as cancelled ones. The day of the sale keeps what was paid,
 * and the difference stands on the day of the change: whoever pays by these reports pays nothing twice.
 */
function changedLater(context: Context, filter: FilterJson): PedidoJson[] {
  const { conditions = [] } = filter;
  // Over all days it comes to nothing.
  if (!conditions.some(({ fieldName = "" }) => dates.includes(fieldName))) return [];
  const earns = earnsIn(context);
  const since = { fieldName: "updatedAt", operator: "GTE", value: startOf(conditions) } as const;
  const corrected = titles(context)
    .list({ match: { origem: COMMISSION }, conditions: [since] })
    .filter(isCorrected);
  return [...new Set(corrected.map(({ origemId = "" }) => origemId))]
    .flatMap((id) => orders(context).find(id) ?? [])
    .flatMap((sale) => correctionsOf(context, sale, earns))
    .map((rows) => applyConditions(PedidoSchema, rows as JsonObject[], filter) as PedidoJson[])
    .filter(({ length }) => length === 1)
    .flat();
}

/** Splits a sale or a return into one row for each of its sellers. */
const divided = (
  order: PedidoJson,
  parts: readonly SellersPart[],
  commissions: ReadonlyMap<string, Cents>,
  sign = 1,
): PedidoJson[] =>
  parts.map(({ id, nome, cents }) => ({
    ...order,
    vendedor: { id, nome },
    valorTotal: fromCents(sign * cents),
    comissaoValor: fromCents(sign * (commissions.get(id) ?? 0)),
  }));

/** Splits the days that a filter asks for from the rest, which finds all sales that can have something on these days. */
function splitDays({ conditions = [], ...filter }: FilterJson): {
  onDay: FilterConditionJson[];
  rest: FilterJson;
  /** Those that were joined of others later, and may have been paid before. */
  joined?: FilterJson;
} {
  const { onDay = [], ofSale = [] } = Object.groupBy(conditions, ({ fieldName }) =>
    fieldName === "createdAt" ? "onDay" : "ofSale",
  );
  const since = { fieldName: "updatedAt", operator: "GTE" as const, value: startOf(onDay) };
  // Nothing is paid before it is entered.
  const until = onDay.filter(({ operator, not }) => operator?.startsWith("L") && !not);
  const found = (...more: FilterConditionJson[]): FilterJson => ({
    ...filter,
    conditions: [...ofSale, ...(onDay.length ? [since] : []), ...more],
  });
  const later = until.map((condition) => ({ ...condition, not: true }));
  const hasParts = { fieldName: "pedidosVinculados[*].pagamentoIds", operator: "NOT_NULL" as const };
  return { onDay, rest: found(...until), ...(until.length && { joined: found(...later, hasParts) }) };
}

/**
 * Sales by the day on which they were closed, and their sellers earned something. By the day of entry, a contract's month,
 * which is entered weeks before it is paid, would earn nothing in any month's report.
 */
function soldOn(context: Context, filter: FilterJson): PedidoJson[] {
  const { onDay, rest } = splitDays(filter);
  const rows = [...sales(context, rest)].map((order) => ({
    ...order,
    createdAt: order.dataHoraFechamento ?? order.createdAt,
  }));
  return applyConditions(PedidoSchema, rows as JsonObject[], { conditions: onDay }) as PedidoJson[];
}

function bySeller(context: Context, { conditions = [], ...filter }: FilterJson, found = sales) {
  const { seller = [], sale = [] } = Object.groupBy(conditions, ({ fieldName = "" }) =>
    fieldName.startsWith("vendedor.") ? "seller" : "sale",
  );
  const asked = { ...filter, conditions: sale };
  const earns = earnsIn(context);
  const rows = [
    ...[...found(context, asked)].flatMap((order) => divided(order, partsOf(order), earnedWith(order, [], earns))),
    ...returned(context, asked, (row, back) => divided(row, partsBack(back), unearnedBy(context, back, earns), -1)),
  ];
  return applyConditions(PedidoSchema, rows as JsonObject[], { conditions: seller }) as PedidoJson[];
}

/** All types of documents, since any of them can earn commissions. */
defineSales(
  "vendasVendedores",
  (context, filter) =>
    [...bySeller(context, filter, soldOn), ...changedLater(context, filter)].map((order) => shownIn(context, order)),
  visibleSales,
);

/** For charts: totals by document and by seller, on the same days as the sellers' report. */
defineSales("vendasPainel", (context, filter) => ({
  vendas: [...soldOn(context, filter), ...returned(context, filter)].map(({ situacao, valorTotal, pessoa }) => ({
    situacao,
    valorTotal,
    cidade: pessoa?.endCidade,
  })),
  vendedores: bySeller(context, filter, soldOn).map(({ vendedor, valorTotal }) => ({
    nome: vendedor?.nome,
    valorTotal,
  })),
}));

/** Goods that are sold over the counter, and those that a workshop puts in. */
const sellGoods = (context: Context) => visibleTypes(context, ["ped", "os"]);

function soldProducts(context: Context, filter: FilterJson) {
  const sold = new Map<
    string,
    {
      codigo?: string;
      nome?: string;
      un?: string;
      quantidade: number;
      cents: number;
      voltaram: number;
      returned: number;
    }
  >();
  for (const order of sales(context, filter)) {
    const { produtos = [], valorDevolvido = {} } = order;
    const backOf = returnedOf(context, order);
    for (const {
      id = "",
      produtoId,
      variationProductId,
      codigo,
      nome,
      un,
      quantidade,
      valorTotal,
      descontoRateado,
    } of produtos) {
      const key = variationProductId || produtoId || `avulso ${nome}`;
      const known = sold.get(key) ?? { codigo, nome, un, quantidade: 0, cents: 0, voltaram: 0, returned: 0 };
      const [paid, returned] = [toCents(valorTotal) - toCents(descontoRateado), toCents(valorDevolvido[id])];
      known.quantidade = round(known.quantidade + Number(quantidade ?? 0), 4);
      known.cents += paid;
      known.voltaram = round(known.voltaram + backOf(id), 4);
      known.returned += returned;
      sold.set(key, known);
    }
    // The price of what a service uses up is that of the service.
    for (const { produtoId, codigo, nome, un, quantidade } of materialsOf(context, order)) {
      const known = sold.get(produtoId) ?? { codigo, nome, un, quantidade: 0, cents: 0, voltaram: 0, returned: 0 };
      sold.set(produtoId, { ...known, quantidade: round(known.quantidade + quantidade, 4) });
    }
  }
  return [...sold.values()]
    .toSorted((a, b) => b.cents - a.cents)
    .map(({ cents, returned, voltaram, ...line }) => ({
      ...line,
      valor: fromCents(cents),
      voltaram: voltaram || undefined,
      devolvido: returned ? fromCents(returned) : undefined,
    }));
}
defineSales("vendasProdutos", soldProducts, sellGoods);

/** Whether the payment is store credit for returned goods; its money was received with the sale of those. */
const isExchange = (context: Context, { tipoPagamento, cartaCreditoId = "" }: PedidoPagamentoJson) =>
  tipoPagamento === "CARTA CREDITO" && findLetter(context, cartaCreditoId)?.origem === "DEVOLUCAO";

/** Refunds, as negative payments of the way in which the money went back. */
const paidBack = (context: Context, filter: FilterJson) => {
  const cash = context.records(PaymentMethodSchema).first({ match: { tipoPagamento: "DINHEIRO" } });
  return returned(context, filter, (row, { record: { estornos = [], valorDinheiro } }) => {
    const ways = estornos.map(({ pagamentoId, valor }) => ({
      cents: toCents(valor),
      pagamentos: row.pagamentos?.filter(({ id }) => id === pagamentoId),
    }));
    const inCash = toCents(valorDinheiro) - addCents(ways.map(({ cents }) => cents));
    return [...ways, { cents: inCash, pagamentos: [] }]
      .filter(({ cents }) => cents)
      .map(({ cents, pagamentos }) => ({ ...row, valorTotal: fromCents(-cents), pagamentos }));
  }).map(({ tipo, numero, pessoa, createdAt, valorTotal: valor, pagamentos }) => ({
    numero,
    documento: documentLabel({ tipo, numero }),
    cliente: pessoa?.nome,
    forma: pagamentos?.[0]?.formaPagamentoNome ?? cash?.nome ?? "Dinheiro",
    valor,
    createdAt,
  }));
};

/**
 * What a payment has brought, and on which day. Who corrects a sale of last month cancels its payment and enters it again today: the
 * months' reports would both have it, if it didn't go back in between.
 */
function receipts(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): { at?: string; cents: Cents }[] {
  const { id = "", createdAt, updatedAt, situacao, dataHoraCancelamento: until = "", valorPago } = payment;
  const { tipoPagamento, usarCarteiraCashback } = payment;
  // It may have been planned before it was received.
  const movement = updatedAt === createdAt ? undefined : findMovement(context, "PEDIDO", id);
  const at = movement?.createdAt ?? createdAt ?? "";
  if (isEffective(payment)) return [{ at, cents: keptCents(order, payment) }];
  if (situacao !== "CANCELADO" || !until || dayOf(until) === dayOf(at)) return [];
  // It was only planned.
  if (!movement && tipoPagamento !== "CARTA CREDITO" && !usarCarteiraCashback) return [];
  const cents = toCents(movement?.valor ?? valorPago);
  return [
    { at, cents },
    { at: until, cents: -cents },
  ];
}

/** Payments by the day on which they were received, also those of older sales, such as deposits. */
function received(context: Context, filter: FilterJson) {
  const { onDay, rest, joined } = splitDays(filter);
  const found = [...sales(context, rest), ...(joined ? sales(context, joined) : [])];
  const rows = found.flatMap((order) =>
    (order.pagamentos ?? [])
      .filter((payment) => !isExchange(context, payment))
      .flatMap((payment) =>
        receipts(context, order, payment).map(({ at, cents }) => ({
          numero: order.numero,
          documento: documentLabel(order),
          cliente: order.pessoa?.nome,
          forma: payment.formaPagamentoNome,
          valor: fromCents(cents),
          createdAt: at,
        })),
      ),
  );
  return [...applyConditions(PedidoSchema, rows as JsonObject[], { conditions: onDay }), ...paidBack(context, filter)];
}
// A sale that is cancelled in a later month was paid all the same, and its money goes back then.
defineSales("vendasPagamentos", received, visibleSales, ["PENDENTE", "FECHADO", "CANCELADO"]);

const names: Partial<Record<ReportTypeJson, string>> = {
  REPORT_TYPE_PRODUCTS: "VendasPorProduto",
  REPORT_TYPE_SELLERS: "VendasPorVendedor",
  REPORT_TYPE_PAYMENTS: "VendasPorPagamento",
};

const offers = documentTypes.flatMap(({ tipo, isOffer }) =>
  isOffer ? { fieldName: "tipo", value: tipo, not: true } : [],
);

rule(
  PedidoToolsService.method.report,
  async ({ listRequest = {}, reportType, tipoRelatorio, sendByEmail }, context) => {
    const modulo = "pedido_relatorios";
    const name = tipoRelatorio || names[reportType ?? "REPORT_TYPE_SALES"] || "PedidosLista";
    const report = findReport(context, { nome: name, modulo });
    const { datasource = "vendas" } = report;
    const asked = orderFilter(listRequest, context);
    // A cart or a quote counts again as the order that was made of it, so they are only told where they are asked for.
    const isAsked =
      listRequest.types?.length ||
      listRequest.tipo ||
      listRequest.filter?.conditions?.some(({ fieldName }) => fieldName === "tipo");
    const filter = isAsked ? asked : { ...asked, conditions: [...(asked.conditions ?? []), ...offers] };
    const found = await readSource(context, datasource, filter);
    const shown = forLayout(report);
    const data = Array.isArray(found)
      ? found.map((row: PedidoJson) => (row.pessoa ? { ...row, pessoa: shown(row.pessoa) } : row))
      : found;
    return { response: await reportAnswer(context, { modulo, name, filter, data: { data }, mail: sendByEmail }) };
  },
);
