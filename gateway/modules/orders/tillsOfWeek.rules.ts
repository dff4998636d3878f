/** What nobody can tell by a single sale, but by all that a colleague has received in a week: it stands in the word of the week. */
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, lineTotal, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isCash, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek, someOf } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { mayHear } from "../../core/notifications.ts";
import { attended, priceOf, visitOf } from "../agenda/shared/visits.ts";
import { agreedOff, letOff } from "./offPrices.ts";
import { listPrice, usualParts, worthOfParts } from "./shared/lines.ts";
import { orders } from "./shared/orders.ts";

const permission = "vendas.pedido.estorno";

const members = [
  "tipo",
  "cancelamentoUsuarioNome",
  "cupomAplicado",
  "dataHoraFechamento",
  "descontoAplicado",
  "descontoValor",
  "liberacao",
  "limites",
  "nfceId",
  "pagamentos",
  "partnership",
  "pessoa",
  "produtos",
  "servicos",
  "totalVisto",
  "valorSubtotal",
  "valorTotal",
  "warranty",
] as const;

/** In a workshop each sale is a service order. */
const SALES = ["ped", "os"];

/** The sales that were closed between two moments, and how they were paid. */
const soldIn = (context: Context, tipo: string | readonly string[], from: string, until: string) =>
  orders(context).parts(members, {
    match: { tipo, situacao: "FECHADO" },
    conditions: between("dataHoraFechamento", from, until),
  });

const receiverOf = ({ pagamentos }: PedidoJson, inCash = true): string =>
  pagamentos?.find((payment) => isEffective(payment) && (!inCash || isCash(payment)))?.userName ?? "";

const money = (cents: Cents): string => formataDinheiro(fromCents(cents));

const listed = (sums: Iterable<[name: string, cents: Cents]>): string =>
  [...sums]
    .filter(([, cents]) => cents > 0)
    .toSorted(([, a], [, b]) => b - a)
    .map(([name, cents]) => `${name} ${money(cents)}`)
    .join(", ");

/** Visits at the price of an agreement are paid in cash every day, and any holder's name gives that price. */
joinWeek({
  permission,
  textOf: (context, from, until) => {
    const sums = new Map<string, Cents>();
    for (const visit of soldIn(context, "TIPO_AUTHORIZATION", from, until)) {
      const name = receiverOf(visit);
      if (name) sums.set(name, (sums.get(name) ?? 0) + agreedOff(context, visit));
    }
    const list = listed(sums);
    return list && `Descontos de convênio em atendimentos pagos em dinheiro: ${list}`;
  },
});

/** So much more than colleagues is no accident. */
const FAR_MORE = 3;
const WORTH_A_LINE = 50_00;
/** So often a day somebody buys bread; whose number stands on more receipts gets the tax refunds of others. */
const [DAYS_PURCHASES, FEW] = [3, 5];
/** Hardly anything is guaranteed for longer without being paid for it. */
const YEAR = 366 * 86_400_000;

interface Habit {
  title: string;
  /** So often in a week, and for so many percent of the whole, is no chance. */
  times?: number;
  percent?: number;
}

/** By what colleagues are compared. */
const habits = {
  // The third bottle that is free may stay with whoever sells the other two, also to those who pay by card.
  offers: { title: "Ofertas e combos (% do recebido)" },
  // Within the limit, friends get them as easily as those who tip the colleague. Regulars get less.
  typed: {
    title: "Descontos digitados em vendas que não foram pagas em dinheiro (% dessas vendas)",
    times: 3,
    percent: 3,
  },
  left: {
    title: "Cancelado ou tirado antes do pagamento, ou abaixo do que foi agendado (% do recebido em dinheiro)",
  },
  guaranteed: { title: "Vendas com mais de um ano de garantia (% do recebido)" },
} satisfies Record<string, Habit>;

interface Share {
  part: Cents;
  whole: Cents;
  times: number;
}

/**
 * Each colleague's part of a whole, if somebody's is far larger than that of all others. Beside those who have sold hardly anything,
 * any part would be. It happens by chance as well, so the reader gets the figures of all, and no verdict.
 */
function compared(shares: ReadonlyMap<string, Share>, { title, times = FEW, percent = 0 }: Habit): string {
  const all = (member: keyof Share) => [...shares.values()].reduce((total, own) => total + own[member], 0);
  const [parts, wholes] = [all("part"), all("whole")];
  const isFarMore = (own: Share): boolean => {
    const [othersPart, othersWhole] = [parts - own.part, wholes - own.whole];
    const isComparable = own.whole > 0 && FAR_MORE * othersWhole >= own.whole;
    return isComparable && own.part * othersWhole > FAR_MORE * othersPart * own.whole;
  };
  const isHabit = (own: Share) =>
    own.part >= WORTH_A_LINE && own.times >= times && 100 * own.part >= percent * own.whole;
  if (![...shares.values()].some((own) => isHabit(own) && isFarMore(own))) return "";
  const names = [...shares]
    .filter(([, { whole }]) => whole > 0)
    .toSorted(([, a], [, b]) => b.part / b.whole - a.part / a.whole)
    .map(([name, { part, whole }]) => `${name} ${money(part)} (${Math.round((100 * part) / whole)}%)`);
  return `${title}: ${someOf(names)}`;
}

/** The numbers that stand on consumer notes, by their notes: the sales may have none. */
function notedIn(context: Context, from: string, until: string): Map<string, string | undefined> {
  const period = between("dataHoraEmissao", from, until);
  const notes = context.records(NfeSchema).parts(["id", "pessoa"], { match: { tipo: "nfce" }, conditions: period });
  return new Map(Array.from(notes, ({ id = "", pessoa }) => [id, pessoa?.cpfCnpj]));
}

/** Names who has set the prices of a sale. What those do who read the word of the week is no news to them. */
function typistsIn(context: Context): (sale: PedidoJson) => string {
  const names = new Map<string, string>();
  return ({ limites: { userId = "" } = {} }) => {
    if (!names.has(userId)) {
      const user = context.users.find(userId);
      names.set(userId, user && !mayHear(context, permission, user) ? user.name! : "");
    }
    return names.get(userId)!;
  };
}

/** What kits cost less than their parts do one by one, as whoever orders these has read it. */
function savedByKits(context: Context): (sale: PedidoJson) => Cents {
  const known = new Map<string, number>();
  const savedBy = (line: PedidoProdutoJson): number => {
    const product = context.records(ProdutoSchema).find(productIdOf(line));
    return product
      ? Math.max(0, worthOfParts(context, {}, usualParts(context, line)) - listPrice(context, {}, product))
      : 0;
  };
  return ({ produtos = [] }) =>
    produtos.reduce((sum, line) => {
      const id = productIdOf(line);
      if (!known.has(id)) known.set(id, savedBy(line));
      return sum + lineTotal(known.get(id), line.quantidade);
    }, 0);
}

/**
 * Strangers who buy one bottle each could stand in one sale with the offer for six, or with the number of a friend; and what they
 * have paid in cash could leave their sale as soon as they have gone.
 */
joinWeek({
  permission,
  textOf: (context, from, until) => {
    const sharesOf = new Map(Object.keys(habits).map((habit) => [habit, new Map<string, Share>()]));
    const add = (habit: keyof typeof habits, name: string, more: Cents, ofWhole: Cents = 0) => {
      const part = Math.max(0, more);
      if (!name || !(part || ofWhole)) return;
      const shares = sharesOf.get(habit)!;
      const own = shares.get(name) ?? { part: 0, whole: 0, times: 0 };
      shares.set(name, { part: own.part + part, whole: own.whole + ofWhole, times: own.times + (part ? 1 : 0) });
    };
    const noted = notedIn(context, from, until);
    const typistOf = typistsIn(context);
    const savedIn = savedByKits(context);
    const days = new Map<string, number>();
    const often = new Map<string, number>();
    const served = new Map<string, { name: string; sold: Cents }>();
    for (const sale of soldIn(context, SALES, from, until)) {
      const { descontoAplicado, pessoa = {}, valorTotal, dataHoraFechamento = "", warranty, totalVisto } = sale;
      const [name, receiver] = [receiverOf(sale), receiverOf(sale, false)];
      const number = pessoa.cpfCnpj || noted.get(sale.nfceId ?? "");
      if (receiver && number?.length === 11) {
        const day = `${receiver} ${number} ${dayOf(dataHoraFechamento)}`;
        const count = (days.get(day) ?? 0) + 1;
        days.set(day, count);
        often.set(receiver, (often.get(receiver) ?? 0) + (count > DAYS_PURCHASES ? 1 : 0));
      }
      const total = toCents(valorTotal);
      add("offers", receiver, toCents(descontoAplicado?.valor) + savedIn(sale), total);
      const isLong = Date.parse(warranty?.activeUntil ?? "") - Date.parse(dataHoraFechamento) > YEAR;
      add("guaranteed", receiver, isLong ? total : 0, total);
      if (!name) add("typed", typistOf(sale), letOff(sale), total + letOff(sale));
      add("left", name, toCents(sum(Object.values(totalVisto?.reducoes ?? {}))), total);
      // All who are only a typed name would be one client.
      if (pessoa.id && sale.servicos?.length) {
        const visit = visitOf(pessoa.id, dataHoraFechamento);
        const { sold = 0, ...known } = served.get(visit) ?? {};
        const more = sale.servicos.reduce((all, line) => all + lineTotal(line.valorUnitario, line.quantidade), 0);
        served.set(visit, { name, ...known, sold: sold + more });
      }
    }
    const cancelled = orders(context).parts(members, {
      match: { tipo: SALES, situacao: "CANCELADO" },
      conditions: between("createdAt", from, until),
    });
    for (const { pagamentos, valorTotal, cancelamentoUsuarioNome = "" } of cancelled)
      if (!pagamentos?.length) add("left", cancelamentoUsuarioNome, toCents(valorTotal));
    // Who had an appointment for the colouring may have paid for it, though the sale has the fringe.
    const booked = new Map<string, Cents>();
    for (const event of attended(context, from, until)) {
      const visit = visitOf(event.customerId, event.startTime);
      booked.set(visit, (booked.get(visit) ?? 0) + priceOf(context, event));
    }
    for (const [visit, { name, sold }] of served) add("left", name, (booked.get(visit) ?? 0) - sold);
    return [
      ...Object.entries(habits).map(([habit, rule]) => compared(sharesOf.get(habit)!, rule)),
      ...[...often]
        .filter(([, count]) => count >= FEW)
        .map(
          ([name, count]) =>
            `${name}: ${countText(count, "venda", "vendas")} com um CPF que já tinha ${DAYS_PURCHASES} no dia`,
        ),
    ]
      .filter(Boolean)
      .join("\n");
  },
});
