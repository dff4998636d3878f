/** Cashback of sales: credited when a sale closes, and taken back when it is reopened or cancelled. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { CashbackJson } from "#schema/contacashback/conta_cashback_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { type Cents, fromCents, percentOf, proportion, sum, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { joinWeek, tellsAgain, type Note, type ToldSums } from "../../core/weekWord.ts";
import type { Match } from "../../core/filter.ts";
import { defineEvent, mayHear, members } from "../../core/notifications.ts";
import { authorOf } from "../orders/shared/authors.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changedHands, orders } from "../orders/shared/orders.ts";
import {
  cancelCashback,
  creditCashback,
  findAccount,
  firstDayOf,
  lostCredit,
  restoreCashback,
  takeBackCashback,
} from "./shared/cashback.ts";

const holderOf = ({ pessoa }: PedidoJson) => ({
  personId: pessoa?.id ?? "",
  personName: pessoa?.nome,
  personCpfCnpj: pessoa?.cpfCnpj,
});

const SALES: readonly (string | undefined)[] = ["ped", "os"];
const nothing = { cashbackValor: 0, cashbackAplicadosCaption: "" };

/** What of a sale earns cashback. */
function earningCents({ pagamentos = [], valorTotal }: PedidoJson): Cents {
  const fromWallet = pagamentos
    .filter((payment) => isEffective(payment) && payment.usarCarteiraCashback)
    .reduce((cents, { valorPago }) => cents + toCents(valorPago), 0);
  return Math.max(0, toCents(valorTotal) - fromWallet);
}

/** The part of a sale's cashback that went with goods that came back. */
function lostCents({ cashbackValor, valorDevolvido = {}, valorSubtotal, descontoValor }: PedidoJson): Cents {
  const paid = toCents(valorSubtotal) - toCents(descontoValor);
  return paid > 0 ? proportion(toCents(cashbackValor), toCents(sum(Object.values(valorDevolvido))), paid) : 0;
}

const takeBack = (context: Context, order: PedidoJson): void =>
  takeBackCashback(context, order.pessoa?.id ?? "", order.id!, lostCents(order));

/** The cashback of a sale: a percentage of the total, without what was paid with cashback. */
function earnedWith(context: Context, order: PedidoJson): PedidoJson {
  const { financeiro = {} } = context.records(ConfigSchema).find(context.orgId) ?? {};
  if (!order.pessoa?.id || !SALES.includes(order.tipo)) return {};
  const base = earningCents(order);
  const former = lostCredit(context, order.pessoa.id, order.id!);
  // When a payment is corrected after a promotion, the sale keeps what it has earned then.
  const cents =
    former && toCents(former.earnedBy) === base
      ? toCents(former.value)
      : percentOf(base, Number(financeiro.cashbackPercentual ?? 0));
  const cashbackValor = fromCents(cents);
  const left = cents - lostCents({ ...order, cashbackValor });
  if (left <= 0) return {};
  const amount = formataDinheiro(fromCents(left));
  return {
    cashbackValor,
    cashbackAplicadosCaption: `${amount} de cashback, para usar a partir de ${dayText(firstDayOf(financeiro))}`,
  };
}

/**
 * Customers who buy so often at the same colleague's are looked at: at the till, purchases of people without a name could get
 * theirs.
 */
const MANY_PURCHASES = [
  { days: 1, count: 2 },
  { days: 30, count: 6 },
];

const manyPurchases = defineEvent({
  key: "financeiro.cashback.compras",
  name: "Muitas compras com cashback",
  description: "Quanto cashback as vendas de cada colega deram a clientes que compram muitas vezes com ele",
  group: "financeiro",
  permission: "financeiro.cashback.altera",
});

function tellManyPurchases(context: Context, order: PedidoJson, { credits = [] }: CashbackJson): void {
  const { user } = context.caller;
  const own = credits.filter(
    ({ earnedBy, status, userId }) => earnedBy && status !== "CANCELADO" && userId === user?.id,
  );
  const since = (days: number) => own.filter(({ createdAt }) => dayOf(createdAt!) > addDays(today(), -days)).length;
  if (!user || !MANY_PURCHASES.some(({ days, count }) => since(days) >= count)) return;
  tellOfDay(context, manyPurchases, "de cashback para quem compra muitas vezes", {
    what: `${order.pessoa?.nome}: ${since(1)} compras hoje, ${since(30)} em 30 dias`,
    amount: toCents(order.cashbackValor),
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** Who gives so many times the usual part of his sales in cashback may have friends who get that of strangers. */
const FAR_MORE = 3;
const WORTH_A_LOOK = 50_00;
const MOST_SALES = 300;
const WEEK_TOLD = "gateway.CashbackWeek";

/** Who has put most customers into a colleague's sales, and how much cashback these have got: whoever receives them could have done it. */
function giverIn(context: Context, seller: UserJson, since: string): { giver: UserJson; earned: number } {
  const sales = orders(context).list({
    match: { userId: seller.id, situacao: "FECHADO" },
    conditions: [
      { fieldName: "createdAt", operator: "GTE", value: since },
      { fieldName: "cashbackValor", operator: "GT", value: "0" },
    ],
    limit: MOST_SALES,
  });
  const givers = Map.groupBy(sales, (sale) => authorOf(context, sale, ({ pessoa }) => pessoa?.id)?.id ?? seller.id);
  const sums = Array.from(givers, ([id, own]) => ({
    giver: context.users.find(id ?? "") ?? seller,
    earned: sum(own.map((sale) => sale.cashbackValor)),
  }));
  return sums.toSorted((one, other) => other.earned - one.earned)[0]!;
}

/**
 * The cashback of a colleague's sales in a week, held against that of all sales of four months but his own of the last one. Some serve the
 * regular customers, week after week: that is told once.
 */
export function cashbackOfWeek(context: Context, note: Note): string {
  const { store, orgId } = context;
  const { financeiro = {} } = context.records(ConfigSchema).find(orgId) ?? {};
  if (!financeiro.cashbackPercentual) return "";
  const from = (days: number) => startOf(addDays(today(), -days));
  const told = structuredClone(store.get(WEEK_TOLD, orgId, "last")?.data.told ?? {}) as unknown as ToldSums;
  const totals = (days: number, match: Match<PedidoJson> = {}) => {
    const conditions = [{ fieldName: "createdAt", operator: "GTE", value: from(days) } as const];
    const query = { match: { ...match, situacao: "FECHADO" }, conditions };
    return [orders(context).sum("cashbackValor", query), orders(context).sum("valorTotal", query)] as const;
  };
  const [allEarned, allSold] = totals(120);
  const isOffice = (user: UserJson) => mayHear(context, "financeiro.cashback.altera", user);
  const found = members(context).flatMap((user) => {
    if (isOffice(user)) return [];
    const [earned, sold] = totals(7, { userId: user.id });
    const [lately, soldLately] = totals(30, { userId: user.id });
    const usual = allSold > soldLately ? (allEarned - lately) / (allSold - soldLately) : Infinity;
    return toCents(earned) < WORTH_A_LOOK || earned / sold <= FAR_MORE * usual ? [] : giverIn(context, user, from(7));
  });
  // One of them may have put customers into the sales of several colleagues.
  const givers = Map.groupBy(found, ({ giver }) => giver.id);
  const names = [...givers.values()].flatMap((own) => {
    const [{ giver }, earned] = [own[0]!, sum(own.map((one) => one.earned))];
    const isNews = !isOffice(giver) && tellsAgain(told, giver.name ?? "", toCents(earned));
    return isNews ? `${giver.name} ${formataDinheiro(earned)}` : [];
  });
  note(WEEK_TOLD, "last", { told });
  return names.length ? `Cashback para clientes, bem mais do que em outras vendas: ${names.join(", ")}` : "";
}
joinWeek({
  permission: "financeiro.cashback.altera",
  textOf: (context, _from, _until, note) => cashbackOfWeek(context, note),
});

function earn(context: Context, order: PedidoJson): void {
  const [holder, amount] = [holderOf(order), toCents(order.cashbackValor)];
  if (!holder.personId || amount <= 0 || documentType(order.tipo).isOffer) return;
  if (!restoreCashback(context, holder, order.id!, amount)) {
    const account = creditCashback(context, holder, {
      originId: order.id!,
      amount,
      earnedBy: earningCents(order),
      description: documentLabel(order),
    });
    tellManyPurchases(context, order, account);
  }
  if (lostCents(order)) takeBack(context, order);
}

function giveUp(context: Context, order: PedidoJson): void {
  const [holder, originId] = [holderOf(order), order.id!];
  const credits = (holder.personId && findAccount(context, holder.personId)?.credits) || [];
  if (credits.some((credit) => credit.originId === originId && credit.status !== "CANCELADO"))
    cancelCashback(context, holder, { originId });
}

joinSales("cashback", {
  complete: (context, order, before) => {
    // A sale that is imported as closed earns no cashback here.
    if (!before || (before.situacao === "FECHADO") === (order.situacao === "FECHADO")) return order;
    if (order.situacao === "FECHADO") return { ...order, ...earnedWith(context, order) };
    return order.cashbackAplicadosCaption ? { ...order, ...nothing } : order;
  },
  stored: (context, order, before) => {
    if (changedHands(order, before) && toCents(order.cashbackValor) > 0) {
      giveUp(context, before);
      earn(context, order);
    } else if (before && lostCents(order) !== lostCents(before)) takeBack(context, order);
  },
  changed: (context, order, before) => {
    // A quote counts as closed when it becomes an order, which earns the cashback.
    if (order.situacao === "FECHADO") earn(context, order);
    else if (before?.situacao === "FECHADO") giveUp(context, order);
  },
});
