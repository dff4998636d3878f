/** Sums of sales for dashboards. Sums and counts come from indexes, whatever the size of the register. */
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import {
  PedidoToolsService,
  type CurvaAbcItemJson,
  type DashboardGrupoEmpresaJson,
  type DashboardTotalJson,
} from "#schema/pedido/tools_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, share, sum, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { groupOfOrg } from "../../core/access/orgGroups.ts";
import { rule } from "../../core/rules.ts";
import { localDay } from "../../core/zone.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { takenBack, type TakenBack } from "../policies/shared/returns.ts";
import { isBackFrom, soldBySeller, soldIn, within, type Sold } from "../policies/shared/sold.ts";
import { orders, visibleSales, visibleTypes } from "./shared/orders.ts";

interface Span {
  from: string;
  to: string;
}

/** "2026-03". */
type Month = string;
const monthOf = (date: Date): Month => dayOf(date).slice(0, 7);
function spanOf(month: Month): Span {
  const [year, index] = month.split("-").map(Number);
  return {
    from: new Date(year, index - 1, 1).toISOString(),
    to: new Date(+new Date(year, index, 1) - 1).toISOString(),
  };
}
function lastMonths(count: number): Month[] {
  const now = new Date();
  return Array.from({ length: count }, (_item, index) =>
    monthOf(new Date(now.getFullYear(), now.getMonth() - count + 1 + index, 1)),
  );
}
function readMonth(text: string): Month {
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(text)) throw invalid("Informe o mês como 2026-03.", "mes");
  return text;
}

/** Totals of a period. Closed sales count on the day of closing, others on that of their creation. */
function totalOf(
  context: Context,
  situacao: string,
  tipos: readonly string[],
  span: Span,
): Required<DashboardTotalJson> {
  const query = {
    match: { situacao, tipo: tipos },
    conditions: within(situacao === "FECHADO" ? "dataHoraFechamento" : "createdAt", span),
  };
  const quantidade = orders(context).count(query);
  return { quantidade, total: quantidade ? fromCents(toCents(orders(context).sum("valorTotal", query))) : 0 };
}

/** What was sold on a day. The bank's file closes sales whose money came on earlier ones: they are no news of the day on which it is read. */
function soldOnDay(context: Context, tipo: readonly string[], { from, to }: Span, returned: Iterable<TakenBack>): Sold {
  const sold = soldIn(context, tipo, { from, to }, returned);
  const older = orders(context).parts(["valorTotal", "pagamentos"], {
    match: { situacao: "FECHADO", tipo: [...tipo] },
    conditions: [
      ...within("dataHoraFechamento", { from, to }),
      { fieldName: "createdAt", operator: "LT", value: from },
    ],
  });
  for (const { valorTotal, pagamentos = [] } of older) {
    const paid = pagamentos.filter(isEffective);
    // A payment may have been planned earlier than it was received.
    const cameBefore = ({ id = "" }: PedidoPagamentoJson) =>
      (findMovement(context, "PEDIDO", id)?.createdAt ?? from) < from;
    if (!paid.length || !paid.every(cameBefore)) continue;
    sold.cents -= toCents(valorTotal);
    sold.count--;
  }
  return sold;
}

const inReais = ({ cents, count }: Sold): Required<DashboardTotalJson> => ({
  quantidade: count,
  total: fromCents(cents),
});

/** Types of sales documents that the user may see and that exist. */
function soldTypes(context: Context, wanted = ""): string[] {
  const types = wanted ? visibleTypes(context, [wanted]) : visibleSales(context);
  const present = orders(context).countValues({ fieldName: "tipo" });
  return types.filter((tipo) => present.has(tipo));
}

const [A, B] = [80, 95];
const MOST_PRODUCTS = 100;

/** ABC curve: products that make up the first 80 % of sales are A, the next 15 % B, the rest C. */
function abcCurve(context: Context, tipos: readonly string[], span: Span): CurvaAbcItemJson[] {
  const sold = new Map<string, { produtoId?: string; nome?: string; cents: number }>();
  const add = (item: { produtoId?: string; variationProductId?: string }, nome: string | undefined, cents: Cents) => {
    const produtoId = productIdOf(item);
    const key = produtoId || `avulso ${nome}`;
    const known = sold.get(key) ?? { produtoId, nome, cents: 0 };
    known.cents += cents;
    sold.set(key, known);
  };
  for (const { produtos = [] } of orders(context).iterate({
    match: { situacao: "FECHADO", tipo: tipos },
    conditions: within("dataHoraFechamento", span),
  }))
    for (const line of produtos) add(line, line.nome, toCents(line.valorTotal) - toCents(line.descontoRateado));
  for (const back of takenBack(context, span.from, span.to))
    if (isBackFrom(back, tipos))
      for (const item of back.record.produtos ?? []) add(item, item.produtoNome, -toCents(item.total));
  // Goods that came back from earlier months are no part of this one's curve.
  const kept = [...sold.values()].filter(({ cents }) => cents > 0);
  const total = kept.reduce((all, { cents }) => all + cents, 0);
  let before = 0;
  return kept
    .toSorted((a, b) => b.cents - a.cents)
    .map(({ produtoId, nome, cents }) => {
      const reached = (before / total) * 100;
      before += cents;
      return {
        produtoId,
        nome,
        valor: fromCents(cents),
        percentual: Math.round((cents / total) * 1000) / 10,
        classe: reached < A ? "A" : reached < B ? "B" : "C",
      };
    })
    .slice(0, MOST_PRODUCTS);
}

rule(PedidoToolsService.method.dashboardVendas, ({ mes = "", documento = "" }, context) => {
  const tipos = soldTypes(context, documento);
  const months = lastMonths(12);
  const allReturned = [...takenBack(context, spanOf(months[0]).from, new Date().toISOString())];
  const meses = months.map((month) => {
    const span = spanOf(month);
    const returned = allReturned.filter(({ at }) => dayOf(at).startsWith(month));
    const porDocumento = tipos.map((tipo) => ({
      documento: tipo,
      nome: documentType(tipo).plural,
      faturado: inReais(soldIn(context, [tipo], span, returned)),
      pendente: totalOf(context, "PENDENTE", [tipo], span),
    }));
    const joined = (of: "faturado" | "pendente") => ({
      total: sum(porDocumento.map((entry) => entry[of].total)),
      quantidade: porDocumento.reduce((all, entry) => all + entry[of].quantidade, 0),
    });
    const [year, number] = month.split("-");
    return {
      anoMes: `${number}/${year}`,
      mes: month,
      faturado: joined("faturado"),
      pendente: joined("pendente"),
      cancelado: totalOf(context, "CANCELADO", tipos, span),
      porDocumento,
    };
  });
  // Leave out months before the first sale from the average.
  const first = meses.findIndex(({ faturado }) => faturado.total > 0);
  const counted = first < 0 ? [] : meses.slice(first);
  const { start, end } = localDay(Date.now());
  return {
    meses,
    curvaAbc: abcCurve(context, tipos, spanOf(mes ? readMonth(mes) : months.at(-1)!)),
    mediaMensal: counted.length
      ? fromCents(Math.round(toCents(sum(counted.map(({ faturado }) => faturado.total))) / counted.length))
      : 0,
    hoje: inReais(
      soldOnDay(
        context,
        tipos,
        { from: new Date(start).toISOString(), to: new Date(end).toISOString() },
        allReturned.filter(({ at }) => dayOf(at) === dayOf(new Date(start))),
      ),
    ),
  };
});

/** The companies of the group in which the user may see sales; without a group all of his. */
rule(PedidoToolsService.method.dashboardGrupo, ({ mes = "" }, context) => {
  const month = mes ? readMonth(mes) : monthOf(new Date());
  const span = spanOf(month);
  const group = groupOfOrg(context.store, context.orgId);
  const orgIds = Object.keys(context.user.orgs ?? {}).filter((id) => !group || group.orgIds?.includes(id));
  const empresas = orgIds.flatMap((orgId): DashboardGrupoEmpresaJson[] => {
    const own = new Context(context.store, { ...context.caller, orgId });
    const org = context.orgs.find(orgId);
    if (!org || !own.can("vendas.pedido.consulta")) return [];
    const tipos = soldTypes(own);
    const closed = inReais(soldIn(own, tipos, span));
    const [open, cancelled] = ["PENDENTE", "CANCELADO"].map((situacao) => totalOf(own, situacao, tipos, span));
    return [
      {
        orgId,
        nome: companyName(org),
        faturado: closed.total,
        pendente: open.total,
        cancelado: cancelled.total,
        quantidade: closed.quantidade,
      },
    ];
  });
  const all = (member: "faturado" | "pendente" | "cancelado") => sum(empresas.map((entry) => entry[member]));
  const quantidade = empresas.reduce((total, entry) => total + Number(entry.quantidade), 0);
  return {
    mes: month,
    empresas,
    total: {
      nome: "Total",
      faturado: all("faturado"),
      pendente: all("pendente"),
      cancelado: all("cancelado"),
      quantidade,
    },
  };
});

rule(PedidoToolsService.method.dashboardOrcamentos, ({ from, to, vendedorId }, context) => {
  visibleTypes(context, ["orc"]);
  const span = { from: from || spanOf(lastMonths(12)[0]).from, to: to || new Date().toISOString() };
  const periods = new Map<Month, { quotes: number; cents: number; converted: number; convertedCents: number }>();
  const quotes = orders(context).iterate({
    match: { tipo: "orc", situacao: ["PENDENTE", "FECHADO"], ...(vendedorId && { "vendedor.id": vendedorId }) },
    conditions: within("createdAt", span),
    orderBy: [{ fieldName: "createdAt" }],
  });
  for (const { createdAt, valorTotal, convertidoParaId } of quotes) {
    const month = monthOf(new Date(createdAt!));
    const period = periods.get(month) ?? { quotes: 0, cents: 0, converted: 0, convertedCents: 0 };
    periods.set(month, period);
    period.quotes++;
    period.cents += toCents(valorTotal);
    if (!convertidoParaId) continue;
    period.converted++;
    period.convertedCents += toCents(valorTotal);
  }
  const periodos = [...periods].map(
    ([month, { quotes: orcamentos, cents, converted: convertidos, convertedCents }]) => ({
      periodo: month.split("-").reverse().join("/"),
      orcamentos,
      valor: fromCents(cents),
      convertidos,
      valorConvertido: fromCents(convertedCents),
    }),
  );
  return { periodos };
});

rule(
  PedidoToolsService.method.resumoVendasPorVendedor,
  ({ sellerIds = [], faixas = [], types = [], base }, context) => {
    const tipo = types.length ? visibleTypes(context, types) : soldTypes(context);
    const isByWriting = base === "BASE_APURACAO_CRIACAO";
    const ranges = faixas.map(({ chave, inicio, fim }) => {
      const sold = soldBySeller(context, {
        tipo,
        situacao: isByWriting ? ["PENDENTE", "FECHADO"] : ["FECHADO"],
        day: isByWriting ? "createdAt" : "dataHoraFechamento",
        from: new Date(inicio || 0).toISOString(),
        to: new Date(fim || Date.now()).toISOString(),
      });
      return { chave, sold };
    });
    return {
      totais: sellerIds.flatMap((sellerId) =>
        ranges.map(({ chave, sold }) => {
          const { cents = 0, count = 0 } = sold.get(sellerId) ?? {};
          return { sellerId, chave, valor: fromCents(cents), quantidade: count };
        }),
      ),
    };
  },
);

rule(PedidoToolsService.method.salesAttribution, (request, context) => {
  const { dateFrom = "", dateTo = "", utmSource = "", utmCampaigns = [] } = request;
  const span = {
    from: new Date(`${dateFrom || dayOf(new Date(Date.now() - 30 * 86_400_000))}T00:00:00`),
    to: new Date(`${dateTo || dayOf(new Date())}T23:59:59.999`),
  };
  if (Number.isNaN(+span.from) || Number.isNaN(+span.to))
    throw invalid("Informe as datas como 2026-03-31.", "dateFrom");
  const tipos = soldTypes(context);
  const period = { from: span.from.toISOString(), to: span.to.toISOString() };
  const [byType, byDay] = [
    new Map<string, { orders: number; cents: number }>(),
    new Map<string, { orders: number; cents: number }>(),
  ];
  const add = (map: typeof byType, key: string, value: Decimal) => {
    const entry = map.get(key) ?? { orders: 0, cents: 0 };
    map.set(key, { orders: entry.orders + 1, cents: entry.cents + toCents(value) });
  };
  const sales = orders(context).iterate({
    match: {
      situacao: "FECHADO",
      tipo: tipos,
      ...(utmSource && { "tracking.utmSource": utmSource }),
      ...(utmCampaigns.length && { "tracking.utmCampaign": utmCampaigns }),
    },
    conditions: within("dataHoraFechamento", period),
    orderBy: [{ fieldName: "dataHoraFechamento" }],
  });
  for (const order of sales) {
    add(byDay, dayOf(order.dataHoraFechamento!), order.valorTotal);
    // What was sold, and not the money: with taxes of a note or a late fee more was paid.
    const payments = (order.pagamentos ?? []).filter(isEffective);
    const parts = share(
      toCents(order.valorTotal),
      payments.map((payment) => fromCents(keptCents(order, payment))),
    );
    for (const [index, { tipoPagamento = "" }] of payments.entries())
      add(byType, tipoPagamento, fromCents(parts[index]!));
  }
  const campaigns = new Set(utmCampaigns.map(fold));
  const takeOff = (map: typeof byType, key: string, cents: Cents) => {
    const { orders: count, cents: sold } = map.get(key) ?? { orders: 0, cents: 0 };
    map.set(key, { orders: count, cents: sold - cents });
  };
  for (const back of takenBack(context, period.from, period.to)) {
    const { at, cents, sale } = back;
    const { utmSource: source = "", utmCampaign = "" } = sale?.tracking ?? {};
    if (!isBackFrom(back, tipos) || (utmSource && fold(source) !== fold(utmSource))) continue;
    if (campaigns.size && !campaigns.has(fold(utmCampaign))) continue;
    takeOff(byDay, dayOf(at), cents);
    // Distribute the refund over the payment types of the sale, so that both sums agree.
    const paid = (sale?.pagamentos ?? []).filter(isEffective);
    const parts = share(
      cents,
      paid.map((payment) => fromCents(keptCents(sale!, payment))),
    );
    for (const [index, { tipoPagamento = "" }] of paid.entries()) takeOff(byType, tipoPagamento, parts[index]!);
  }
  return {
    byPaymentType: [...byType].map(([paymentType, { orders: count, cents }]) => ({
      paymentType,
      orders: count,
      value: fromCents(cents),
    })),
    byDay: [...byDay]
      .toSorted(([a], [b]) => a.localeCompare(b))
      .map(([date, { orders: count, cents }]) => ({ date, orders: count, revenue: fromCents(cents) })),
  };
});
