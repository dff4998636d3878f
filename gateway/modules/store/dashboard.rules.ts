/** Dashboard of the online stores. */
import {
  EcommerceDashboardService,
  type DashboardAlertJson,
  type PeriodRequestJson,
  type ShareJson,
} from "#schema/ecommerce/dashboard_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ReviewSchema } from "#schema/review/review_pb.js";
import { fromCents, round, toCents, type Cents } from "../../../src/core/money/money.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { orders } from "../orders/shared/orders.ts";
import { takenBack } from "../policies/shared/returns.ts";
import { within } from "../policies/shared/sold.ts";
import { usableStocks } from "../stock/shared/batches.ts";

/**
 * Works out the figures of the dashboard of the online stores from stored orders, returns and
 * carts. Sales and returns come as one stream of signed amounts, which the rules at the end of the
 * file sum by day, customer, origin or item; carts left behind come from a second stream. Amounts
 * stay in cents while they are added and are turned into currency only in the answer. Nothing is
 * kept here between two requests.
 */
const STORE = "APP_TYPE_STORE";
/**
 * One hour in milliseconds. The tooltip of the cart alert names the same hour, so change both
 * together.
 */
const ABANDONED_AFTER = 3_600_000;

/** Start and end of the period. */
function spanOf({ from, to }: PeriodRequestJson): { from: string; to: string } {
  // A side left open falls back to 1970 for the start and to this moment for the end, so a request
  // without dates covers everything so far.
  const bound = (day: string | undefined, side: "start" | "end", otherwise: number): string => {
    const span = day ? daySpan(day) : { start: otherwise, end: otherwise };
    // The refusal names the field at fault, so that the form can point to the right date.
    if (!span) throw invalid("Informe as datas como 2026-03-31.", side === "start" ? "from" : "to");
    return new Date(span[side]).toISOString();
  };
  return { from: bound(from, "start", 0), to: bound(to, "end", Date.now()) };
}
/**
 * Carts are chosen by the day they were created, sales by the day they were closed. A cart begun
 * on 31 March and paid on 1 April therefore counts for March here, and its order for April.
 */
const conditionsOf = (period: PeriodRequestJson) => within("createdAt", spanOf(period));

/**
 * One movement of money. For a return, the order is the sale it belongs to, while time and amount
 * are those of the return.
 */
interface Sold {
  order: PedidoJson;
  at: string;
  /** Amount; negative for returns. */
  cents: Cents;
  /**
   * Set only for returns. The rules test it to subtract the amount without counting another order.
   */
  returned?: DevolucaoJson;
}

/** Paid orders of the stores, and their returns. Sales at the counter are not read. */
function* sales(context: Context, period: PeriodRequestJson): Generator<Sold> {
  const span = spanOf(period);
  const closed = orders(context).iterate({
    match: { tipo: "ped", situacao: "FECHADO", "deviceInfo.appType": STORE },
    conditions: within("dataHoraFechamento", span),
    orderBy: [{ fieldName: "dataHoraFechamento" }],
  });
  // All sales come first and the returns after them, so the stream as a whole is not in order of
  // time.
  for (const order of closed) yield { order, at: order.dataHoraFechamento!, cents: toCents(order.valorTotal) };
  // The sale itself is not checked against the period, so a return can stand here without its
  // sale, and a day or a whole period can end below zero.
  for (const { at, cents, record, sale } of takenBack(context, span.from, span.to))
    if (sale?.deviceInfo?.appType === STORE) yield { order: sale, at, cents: -cents, returned: record };
}

/**
 * Without a date of change the parsed time is NaN, the comparison fails and the cart does not
 * count as abandoned. Carts without any line are left out too.
 */
const isAbandoned = ({ updatedAt = "", produtos = [], servicos = [] }: PedidoJson) =>
  Date.parse(updatedAt) < Date.now() - ABANDONED_AFTER && produtos.length + servicos.length > 0;

function* leftCarts(context: Context, period: PeriodRequestJson): Generator<PedidoJson> {
  const query = {
    match: { tipo: "cart", situacao: "PENDENTE" },
    conditions: conditionsOf(period),
    orderBy: [{ fieldName: "createdAt", direction: "DESC" as const }],
  };
  // Age and number of lines are checked after reading, so a count by the query alone would be too
  // high.
  for (const cart of orders(context).iterate(query)) if (isAbandoned(cart)) yield cart;
}

class Shares {
  private readonly entries = new Map<string, { name: string; count: number; cents: number }>();
  add(id: string, name: string, cents: number, count = 1): void {
    // The first name that is not empty stays, even if later entries with the same id carry
    // another.
    const entry = this.entries.get(id) ?? { name, count: 0, cents: 0 };
    // Quantities may be fractions, and rounding stops errors from piling up: 0.1 + 0.2 would
    // otherwise give 0.30000000000000004.
    this.entries.set(id, {
      name: entry.name || name,
      count: round(entry.count + count, 4),
      cents: entry.cents + cents,
    });
  }
  get size(): number {
    return this.entries.size;
  }
  best(count = 10): ShareJson[] {
    // The highest amount comes first; with equal amounts the higher count wins.
    return [...this.entries]
      .toSorted(([, a], [, b]) => b.cents - a.cents || b.count - a.count)
      .slice(0, count)
      .map(([id, { name, count: times, cents }]) => ({ id, name, count: times, value: fromCents(cents) }));
  }
}

function alertsOf(context: Context, abandoned: number): DashboardAlertJson[] {
  const stores = context.records(EcommerceSchema).list();
  const waiting = context.records(ReviewSchema).count({ match: { status: "REVIEW_STATUS_PENDING" } });
  // Each entry is either an alert or false, and false is dropped at the end. The first two exclude
  // each other, because the second needs at least one store.
  const alerts: (DashboardAlertJson | false)[] = [
    !stores.length && {
      id: "no-store",
      level: "info",
      icon: "store-3-line",
      message: "Sua empresa ainda não tem uma loja virtual. Crie a primeira em poucos minutos.",
      action: "/lojas",
    },
    stores.length > 0 &&
      !stores.some(({ enabled }) => enabled) && {
        id: "closed",
        level: "danger",
        icon: "close-circle-line",
        message: "Nenhuma loja está aberta ao público.",
        action: "/lojas",
      },
    waiting > 0 && {
      id: "reviews",
      level: "warning",
      icon: "star-line",
      message: waiting === 1 ? "1 avaliação espera a sua leitura." : `${waiting} avaliações esperam a sua leitura.`,
      action: "/avaliacoes",
    },
    abandoned > 0 && {
      id: "carts",
      level: "info",
      icon: "shopping-cart-line",
      message: abandoned === 1 ? "1 carrinho ficou parado." : `${abandoned} carrinhos ficaram parados.`,
      tooltip: "Sem alteração há mais de uma hora, e sem pagamento",
      action: "/carrinhos",
    },
  ];
  return alerts.filter((alert) => alert !== false);
}

/** Adds the days without sales. */
function withQuietDays<Figures>(
  days: Map<string, Figures>,
  { from, to }: PeriodRequestJson,
  none: Figures,
): [string, Figures][] {
  const known = [...days.keys()].toSorted();
  // Without any sale or return there is no row at all, even if the period has both dates.
  if (!known.length) return [];
  // Days as text sort by date, so this takes the earlier of the end and today. With an end of
  // 2026-03-31 and today 2026-03-10, the list of quiet days stops at 2026-03-10.
  const last = [to || known.at(-1)!, today()].toSorted()[0];
  const listed: string[] = [];
  // The limit of 400 keeps a very long period from filling the answer with empty days.
  for (let day = from || known[0]; day <= last && listed.length < 400; day = addDays(day, 1)) listed.push(day);
  // Days with figures are merged in again, so they appear even beyond the limit; only quiet days
  // are missing there. All quiet days share the same object, so callers must not change it.
  return [...new Set([...listed, ...known])].toSorted().map((day) => [day, days.get(day) ?? none]);
}

rule(EcommerceDashboardService.method.summary, (period, context) => {
  const days = new Map<string, { orders: number; cents: number }>();
  let [count, cents] = [0, 0];
  for (const { at, cents: value, returned } of sales(context, period)) {
    const day = dayOf(at);
    const entry = days.get(day) ?? { orders: 0, cents: 0 };
    days.set(day, { orders: entry.orders + Number(!returned), cents: entry.cents + value });
    // Adds 1 for a sale and 0 for a return, whereas the amount below is added in both cases.
    count += Number(!returned);
    cents += value;
  }
  let [abandoned, left] = [0, 0];
  for (const { valorTotal } of leftCarts(context, period)) {
    abandoned++;
    left += toCents(valorTotal);
  }
  // Counts every cart of the period, including empty and recent ones that are not abandoned.
  const carts = orders(context).count({ match: { tipo: "cart" }, conditions: conditionsOf(period) });
  const converted = orders(context).count({
    match: { tipo: "cart", situacao: "FECHADO" },
    conditions: conditionsOf(period),
  });
  // The average divides the amount after returns by the number of sales: two sales of 100 and a
  // return of 50 give 75. The conversion has one decimal: 1 of 3 carts gives 333 / 10 = 33.3. Both
  // are 0 when there is nothing to divide by.
  return {
    sold: fromCents(cents),
    orders: count,
    average: count ? fromCents(Math.round(cents / count)) : 0,
    abandonedCarts: abandoned,
    abandonedValue: fromCents(left),
    conversion: carts ? Math.round((converted / carts) * 1000) / 10 : 0,
    days: withQuietDays(days, period, { orders: 0, cents: 0 }).map(([day, figures]) => ({
      day,
      orders: figures.orders,
      value: fromCents(figures.cents),
    })),
    alerts: alertsOf(context, abandoned),
  };
});

rule(EcommerceDashboardService.method.abandonedCarts, ({ page, pageSize, ...period }, context) => {
  // Pages start at 1 and hold 50 carts unless asked otherwise, at most 200. Page 2 of 50 takes the
  // positions 50 to 99.
  const [size, number] = [Math.min(Number(pageSize) || 50, 200), Math.max(1, Number(page) || 1)];
  // The whole list is read before it is cut, because the total must count only abandoned carts.
  const all = [...leftCarts(context, period)];
  const carts = all
    .slice((number - 1) * size, number * size)
    .map(({ id, numero, pessoa, produtos = [], servicos = [], valorTotal, updatedAt }) => ({
      id,
      number: numero,
      customer: pessoa?.nome,
      phone: pessoa?.telefone,
      email: pessoa?.email,
      items: produtos.length + servicos.length,
      value: Number(valorTotal ?? 0),
      updatedAt,
    }));
  return { carts, total: all.length };
});

rule(EcommerceDashboardService.method.customerInsights, (period, context) => {
  const [people, cities] = [new Shares(), new Shares()];
  const returning = new Set<string>();
  const known = new Set<string>();
  for (const { order, cents, returned } of sales(context, period)) {
    const { pessoa = {} } = order;
    // A customer is recognised by document, then email, then name. Orders with none of these share
    // the empty id.
    const [id, count] = [pessoa.cpfCnpj || pessoa.email || pessoa.nome || "", Number(!returned)];
    // Must run before the id is added below, or every first order would count as a returning
    // customer. Only a second sale within the period counts, and the empty id never does.
    if (id && known.has(id) && !returned) returning.add(id);
    known.add(id);
    people.add(id, pessoa.nome ?? "", cents, count);
    if (pessoa.endCidade)
      cities.add(pessoa.endCidade.toLowerCase(), `${pessoa.endCidade}/${pessoa.endUf ?? ""}`, cents, count);
  }
  return { customers: people.size, returning: returning.size, best: people.best(), cities: cities.best() };
});

rule(EcommerceDashboardService.method.marketingInsights, (period, context) => {
  const [sources, coupons, campaigns] = [new Shares(), new Shares(), new Shares()];
  for (const { order, cents, returned } of sales(context, period)) {
    const { tracking = {}, cupomAplicado } = order;
    const count = Number(!returned);
    // A named source wins over the referring site. With neither, the id stays empty and the sale
    // counts as direct access.
    const source = tracking.utmSource || (tracking.referrer ? hostOf(tracking.referrer) : "");
    sources.add(source, source || "Acesso direto", cents, count);
    if (tracking.utmCampaign) campaigns.add(tracking.utmCampaign, tracking.utmCampaign, cents, count);
    if (cupomAplicado?.codigo) coupons.add(cupomAplicado.codigo, cupomAplicado.codigo, cents, count);
  }
  return { sources: sources.best(), coupons: coupons.best(), campaigns: campaigns.best() };
});

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname.replace(/^www\./, "") : address.slice(0, 60);
}

rule(EcommerceDashboardService.method.catalogInsights, (period, context) => {
  const [sold, left] = [new Shares(), new Shares()];
  // A line is called after its colour or size, but all of them count together.
  const names = new Map<string, string | undefined>();
  const nameOf = (id = "", name = "") => {
    // Asking the map with has also remembers products that were not found, so each id is looked up
    // once; those keep the name on the line.
    if (!names.has(id)) names.set(id, context.records(ProdutoSchema).find(id)?.nome);
    return names.get(id) ?? name;
  };
  const addLines = (shares: Shares, { produtos = [], servicos = [] }: PedidoJson) => {
    for (const line of produtos)
      shares.add(
        line.produtoId ?? "",
        nameOf(line.produtoId, line.nome),
        toCents(line.valorTotal),
        Number(line.quantidade ?? 1),
      );
    for (const line of servicos)
      shares.add(line.servicoId ?? "", line.servicoNome ?? "", toCents(line.total), Number(line.quantidade ?? 1));
  };
  for (const { order, returned } of sales(context, period)) {
    // The lines of a sale are added only for the sale itself. A return carries the same order
    // again, and just the lines taken back are subtracted.
    if (!returned) addLines(sold, order);
    for (const { produtoId = "", produtoNome = "", total, quantidade } of returned?.produtos ?? [])
      sold.add(produtoId, nameOf(produtoId, produtoNome), -toCents(total), -Number(quantidade));
  }
  for (const cart of leftCarts(context, period)) addLines(left, cart);
  let [online, withoutPicture, outOfStock] = [0, 0, 0];
  const free = usableStocks(context);
  for (const product of context.records(ProdutoSchema).iterate({
    match: { situacao: "ATIVO" },
    conditions: [{ fieldName: "ecommerce.availableOnline", value: "true" }],
  })) {
    const { primaryMedia, ecommerce, composto } = product;
    online++;
    // A picture in either place is enough.
    if (!primaryMedia?.url && !ecommerce?.primaryMedia?.url) withoutPicture++;
    // Composed products are left out of this count, whatever their own stock says.
    if (!composto && free(product) <= 0) outOfStock++;
  }
  return { online, withoutPicture, outOfStock, bestItems: sold.best(), leftBehind: left.best() };
});
