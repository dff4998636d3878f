/**
 * Goods may leave with an order that is paid later. Where nobody ever pays it, its money may be in a pocket, and no count misses the
 * goods: now and then whoever releases refunds reads who has written such orders.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween } from "../../../src/core/money/dueDates.ts";
import { fromCents, lineTotal, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { releasedLines, soldLines } from "../../../src/modules/orders/shared/limits.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { defineEvent, mayHear, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { listedAt } from "./printing.rules.ts";
import { authorOf } from "./shared/authors.ts";
import { machineName } from "./shared/machines.ts";
import { CHANGED, ENTERED, orders } from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";
import { usualReceivers } from "./usualReceivers.ts";

const RIGHT = "vendas.pedido.estorno";

const event = defineEvent({
  key: "vendas.abertas",
  name: "Vendas abertas há dias",
  description: "Quantas vendas de cada colega continuam abertas e a pagar, com as mercadorias já fora do estoque",
  group: "vendas",
  permission: RIGHT,
});

/** Whoever takes goods along pays within these days, and reads are no more frequent. */
const DAYS = 7;
/** No order is promised for later than this: anybody can write a day into it. */
const MOST_DAYS = 90;
/** Nor by somebody who is only a typed name. */
const FEW_DAYS = 30;
/** So long after their list for the store room goods may still be in the house. */
const LISTED_DAYS = 14;
/** Less waits until it has become so much, with what stays open later. */
const WORTH_A_LOOK = 100_00;
const TOLD = "gateway.OpenSales";

interface Told {
  until?: string;
  /** What was told of each order that is still open: the newest in it, and how much was missing. */
  told?: Record<string, { newest: string; missing: Cents }>;
}

/** So long a repair may take, with its parts. */
export const REPAIR_DAYS = 30;

/** Goods alone are sold over the counter, whatever their document is called. */
export const isRepair = ({ tipo, produtos, servicos, os }: PedidoJson): boolean =>
  tipo === "os" && (!produtos?.length || Boolean(servicos?.length || machineName(os) || os?.defeitoReclamado));

/** What it is known to be worth: by what others have seen it ask for, or by its list prices, where nobody has released less. */
const worthOf = (order: PedidoJson): Cents => {
  const released = order.liberacao?.userId ? releasedLines(order) : new Set();
  const listed = soldLines(order).reduce(
    (all, { id, comodato, valorTotal, valorUnitarioOriginal, quantidade }) =>
      all + (comodato || released.has(id) ? toCents(valorTotal) : lineTotal(valorUnitarioOriginal, quantidade)),
    -toCents(order.liberacao?.geralValor),
  );
  return Math.max(toCents(order.totalVisto?.pediu), listed);
};

/** Whether little more than a pretext is left to pay: the goods may have gone all the same. */
const isEmptied = (order: PedidoJson): boolean => worthOf(order) > 2 * toCents(order.valorTotal);

/** Documents that wait for their money as a matter of course, and ask for it themselves. */
const AGREED = ["TIPO_CONTRACT", "TIPO_CONTRACTSALES", "TIPO_AUTHORIZATION"];

/** A service leaves nothing behind that a count could miss, and a car comes back. */
const isGone = (context: Context, order: PedidoJson): boolean => {
  const { tipo, produtos = [], servicos = [], primeiraEntrega, rentCar = {}, pessoa, contract, createdAt = "" } = order;
  // Where goods leave the stock only with the payment, they are put aside for somebody by name, and not for ever.
  const isAside = pessoa?.nome && createdAt > startOf(addDays(today(), -FEW_DAYS));
  const isLate = salesSettings(context).baixaEstoqueMomento === "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" && !isAside;
  const hasLeft = produtos.some(({ stockDecreaseApplied, comodato }) => (stockDecreaseApplied || isLate) && !comodato);
  if (AGREED.includes(tipo!)) return hasLeft && !contract?.renewalNumber;
  return (
    tipo === "os" ||
    (servicos.length > 0 && !produtos.length) ||
    Boolean(primeiraEntrega || (endOf(rentCar) && !rentCar.notPickedUp)) ||
    isEmptied(order) ||
    hasLeft
  );
};

/** When a rented car came back, or should have. */
const endOf = ({ returnedAt, endDate }: RentCarJson): string => returnedAt || endDate || "";

/** So long after their first day the orders of a month are joined in one bill. */
const MONTH_DAYS = 35;

/**
 * What the customer's orders of several days came to that were lately joined in one, and that was closed: so he pays his lunches by
 * the month.
 */
function paidByMonth(context: Context, personId: string): Cents {
  const joined = orders(context).list({
    match: { situacao: "USADO EM MESCLAGEM", "pessoa.id": personId },
    conditions: [{ fieldName: "updatedAt", operator: "GTE", value: startOf(addDays(today(), -2 * MONTH_DAYS)) }],
  });
  const bills = [...Map.groupBy(joined, ({ mesclagemId = "" }) => mesclagemId)].map(([id, parts]) => {
    const isOfDays = new Set(parts.map(({ createdAt }) => dayOf(createdAt!))).size > 1;
    const bill = isOfDays ? orders(context).find(id) : undefined;
    return bill?.situacao === "FECHADO" ? toCents(bill.valorTotal) : 0;
  });
  return Math.max(0, ...bills);
}

/** Who has paid so much in advance waits for what is made for him. */
const DEPOSIT = 0.3;
const FEW_JOBS = 5;

/** How many days the company usually takes for what its customers have paid a part of in advance. */
function daysOfJobs(context: Context): number {
  const closed = orders(context).parts(["createdAt", "dataHoraFechamento", "pagamentos", "valorTotal"], {
    match: { tipo: "ped", situacao: "FECHADO" },
    conditions: [{ fieldName: "dataHoraFechamento", operator: "GTE", value: startOf(addDays(today(), -MOST_DAYS)) }],
  });
  const jobs = Array.from(closed).flatMap(({ createdAt, dataHoraFechamento, pagamentos = [], valorTotal = 0 }) => {
    const last = dayOf(dataHoraFechamento!);
    const early = pagamentos.filter((payment) => isEffective(payment) && dayOf(payment.createdAt ?? last) < last);
    const isJob = early.length && sum(early.map(({ valorPago }) => valorPago)) >= DEPOSIT * valorTotal;
    return isJob ? daysBetween(dayOf(createdAt!), last) : [];
  });
  const usual = jobs.toSorted((a, b) => a - b)[Math.floor(0.75 * jobs.length)];
  return jobs.length < FEW_JOBS ? 0 : Math.min(usual!, REPAIR_DAYS);
}

/** From when on what was ordered at a moment should be paid: until its delivery it is in the house. */
function dueFrom(context: Context, order: PedidoJson, ordered: string, jobDays: number): string {
  const { previsaoEntrega = "", primeiraEntrega, rentCar, pessoa } = order;
  if (rentCar && endOf(rentCar) > ordered) return endOf(rentCar);
  if (primeiraEntrega) return primeiraEntrega > ordered ? primeiraEntrega : ordered;
  const after = (days: number, moment = ordered) => startOf(addDays(dayOf(moment), days));
  const hasDeposit = Number(order.valorTotalPago ?? 0) >= DEPOSIT * fromCents(worthOf(order));
  const earliest = isRepair(order) ? after(REPAIR_DAYS) : hasDeposit ? after(jobDays) : ordered;
  const latest = after(pessoa?.id ? MOST_DAYS : FEW_DAYS);
  // Nobody has ordered it for later.
  if (!pessoa?.nome) return earliest;
  const listed = listedAt(context, order);
  const days = [previsaoEntrega, latest, ...(listed ? [after(LISTED_DAYS, listed)] : [])];
  const [promised] = days.toSorted();
  return promised! > earliest ? promised! : earliest;
}

/** When things were entered: the bill of a table goes on for as long as somebody adds to it, and an item may take the place of another. */
const entryMoments = ({ alteracoes = [], createdAt = "" }: PedidoJson): string[] => [
  createdAt,
  ...alteracoes.flatMap((one) => (one.tipo === ENTERED ? [one.createdAt!] : [])),
];

/** What nobody has paid yet: a first real, or a price of one, ends no debt. */
const missingOf = (order: PedidoJson): Cents => {
  const worth = isEmptied(order) ? worthOf(order) : toCents(order.totalVisto?.pediu);
  return Math.max(toCents(order.divida), worth - toCents(order.valorTotalPago));
};

/** The lines that somebody else than the writer has entered or changed last: by more of them, or by dearer goods. */
function linesOfOthers(order: PedidoJson): [string, Cents][] {
  return soldLines(order).flatMap(({ id, nome, valorTotal }) => {
    const last = order.alteracoes?.findLast((one) => (one.tipo === CHANGED ? one.referencia === nome : one.id === id));
    return last?.userId && last.userId !== order.userId ? [[last.userId, toCents(valorTotal)]] : [];
  });
}

/**
 * Whoever has taken something off answers for it, whoever has entered or changed a line for that, and who has written the sale for the rest; if he
 * may hear of all this, then the last colleague who has added to it.
 */
function sharesOf(context: Context, order: PedidoJson): [userId: string, cents: Cents][] {
  const answers = (id: string) => {
    const user = id ? context.users.find(id) : undefined;
    return !(user && mayHear(context, RIGHT, user));
  };
  const added = (order.alteracoes ?? []).filter(({ tipo, userId }) => tipo === ENTERED && userId).toReversed();
  // What a customer has ordered himself waits for the day to which somebody has put it off.
  const first = order.userId || (order.previsaoEntrega && authorOf(context, order, (one) => one.previsaoEntrega)?.id);
  const writer = [first || "", ...added.map(({ userId = "" }) => userId)].find(answers);
  const missing = missingOf(order);
  let off = missing - Math.min(missing, toCents(order.divida));
  let left = missing;
  const shares = new Map<string, Cents>();
  for (const [id, amount] of Object.entries(order.totalVisto?.reducoes ?? {})) {
    const own = Math.max(0, Math.min(off, toCents(amount)));
    shares.set(id, own);
    off -= own;
    left -= own;
  }
  const give = (id: string, cents: Cents) => {
    shares.set(id, (shares.get(id) ?? 0) + cents);
    left -= cents;
  };
  for (const [id, cents] of linesOfOthers(order)) if (answers(id)) give(id, Math.min(left, cents));
  if (writer !== undefined) give(writer, left);
  return [...shares].filter(([id, cents]) => cents > 0 && answers(id));
}

/**
 * Who answers for what was ordered between two moments and is still to be paid, though its goods are gone, whatever day it was promised for. What
 * customers have ordered themselves may be put off for two weeks.
 */
export function* stillOpen(context: Context, from: string, until: string): Generator<[userId: string, cents: Cents]> {
  const ordered = (days: number) =>
    orders(context).iterate({
      match: { tipo: "ped", situacao: "PENDENTE" },
      conditions: between("createdAt", startOf(addDays(dayOf(from), -days)), startOf(addDays(dayOf(until), -days))),
    });
  const isMeant = (order: PedidoJson) => missingOf(order) > 0 && isGone(context, order);
  for (const order of ordered(0)) if (order.userId && isMeant(order)) yield* sharesOf(context, order);
  for (const order of ordered(2 * DAYS)) if (!order.userId && isMeant(order)) yield* sharesOf(context, order);
}

/** An order is counted when something in it has come of age. */
export function tellOpenSales(context: Context): void {
  const { store, orgId } = context;
  const { until: last = "", told: known = {} } = (store.get(TOLD, orgId, "last")?.data ?? {}) as Told;
  if (last > startOf(addDays(today(), -2 * DAYS))) return;
  const until = startOf(addDays(today(), -DAYS));
  const conditions: FilterConditionJson[] = [
    { fieldName: "tipo", operator: "IN", value: ["ped", "os", "TIPO_RENT_CAR", ...AGREED].join() },
    { fieldName: "situacao", value: "PENDENTE" },
    { fieldName: "updatedAt", operator: "GTE", value: startOf(addDays(today(), -MOST_DAYS - 3 * DAYS)) },
  ];
  const told: Required<Told>["told"] = {};
  const news = new Set<string>();
  const monthly = new Map<string, Cents>();
  const lastMonth = startOf(addDays(today(), -MONTH_DAYS));
  const jobDays = daysOfJobs(context);
  const receiversOf = usualReceivers(context);
  const writers = new Map<string, { name: string; sales: string[]; cents: number; receivers: string }>();
  for (const order of orders(context).iterate({ conditions })) {
    const missing = missingOf(order);
    const isRipe = (moment: string) => dueFrom(context, order, moment, jobDays) < until;
    if (missing <= 0 || !entryMoments(order).some(isRipe) || !isGone(context, order)) continue;
    const { id: personId = "" } = order.pessoa ?? {};
    if (!monthly.has(personId)) monthly.set(personId, personId ? paidByMonth(context, personId) : 0);
    // What is dearer than a month of them is no lunch.
    const isMonthly = missing <= monthly.get(personId)!;
    const ripe = entryMoments(order).filter((moment) => isRipe(moment) && (!isMonthly || moment < lastMonth));
    if (!ripe.length) continue;
    const newest = ripe.toSorted().at(-1)!;
    told[order.id!] = { newest, missing };
    const former = known[order.id!];
    if (former && newest <= former.newest && missing <= former.missing) continue;
    for (const [userId, own] of sharesOf(context, order)) {
      // Sales that were brought in from elsewhere have no writer either.
      if (!userId && !order.deviceInfo?.appType) continue;
      const user = userId ? context.users.find(userId) : undefined;
      // What customers order themselves may be paid at any counter.
      const name = user?.name ?? (userId ? order.userName || "Quem saiu" : "Pedidos dos próprios clientes");
      const { sales, cents } = writers.get(userId) ?? { sales: [], cents: 0 };
      const sale = `nº ${order.numero}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}`;
      writers.set(userId, { name, sales: [...sales, sale], cents: cents + own, receivers: receiversOf(userId) });
      news.add(order.id!);
    }
  }
  const all = [...writers.values()].toSorted((one, other) => other.cents - one.cents);
  const isNews = all.reduce((total, { cents }) => total + cents, 0) >= WORTH_A_LOOK;
  context.transaction(() => {
    const kept = Object.entries(told).flatMap(([id, now]) => {
      const one = isNews || !news.has(id) ? now : known[id];
      return one ? [[id, one]] : [];
    });
    store.put(TOLD, orgId, { id: "last", data: { until, told: Object.fromEntries(kept) } });
    if (!isNews) return;
    notify(context, {
      event,
      title: `${countText(news.size, "venda aberta", "vendas abertas")} há mais de ${DAYS} dias, ainda a pagar`,
      body: all
        .map(({ name, sales, cents, receivers }) => {
          const count = countText(sales.length, "venda", "vendas");
          const paidTo = receivers && `. Quem costuma receber: ${receivers}`;
          return `${name}: ${count}, ${formataDinheiro(fromCents(cents))} (${someOf(sales)})${paidTo}`;
        })
        .join("\n"),
      actionUrl: "/pedidos",
    });
  });
}
everyDay(tellOpenSales);
