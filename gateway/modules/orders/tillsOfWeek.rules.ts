/** What nobody can tell by a single sale, but by all that a colleague has received in a week: it stands in the word of the week. */
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isCash, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek } from "../../core/weekWord.ts";
import { between } from "../../core/filter.ts";
import { mayHear } from "../../core/notifications.ts";
import { attended, priceOf, visitOf } from "../agenda/shared/visits.ts";
import { authorOf } from "./shared/authors.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { restsLeft } from "../titles/shared/restsLeft.ts";
import { unheardCredit } from "../titles/shared/unheardCredit.ts";
import { ExtraCash } from "./extraCash.ts";
import { GivenSales } from "./givenSales.ts";
import { Habits } from "./habits.ts";
import { isRepair, REPAIR_DAYS, stillOpen } from "./openSales.rules.ts";
import { PaidLess } from "./paidLess.ts";
import { agreedOff, letOff } from "./offPrices.ts";
import { retyped, SLIP, unreplaced } from "./releases.ts";
import { RepeatedNumbers } from "./repeatedNumbers.ts";
import { listPrice, usualParts, worthOfParts } from "./shared/lines.ts";
import { copiesIn } from "./shared/copies.ts";
import { ENTERED, enteredAt, MOVED, orders } from "./shared/orders.ts";
import { SALE } from "./shared/saleTitles.ts";
import { goneFrom } from "./shared/seenTotals.ts";
import { OwnPrices } from "./ownPrices.ts";
import { Tabs } from "./tabs.ts";
import { usualReceivers } from "./usualReceivers.ts";

const permission = "vendas.pedido.estorno";

const members = [
  "id",
  "tipo",
  "acrescimoValor",
  "alteracoes",
  "createdAt",
  "cancelamentoUsuarioNome",
  "consumptionControl",
  "cupomAplicado",
  "dataHoraCancelamento",
  "dataHoraFechamento",
  "delivery",
  "descontoAplicado",
  "descontoValor",
  "diasGarantia",
  "events",
  "liberacao",
  "limites",
  "nfceId",
  "os",
  "pagamentos",
  "partnership",
  "pessoa",
  "produtos",
  "servicos",
  "totalVisto",
  "userId",
  "valorFrete",
  "valorSubtotal",
  "valorTotal",
  "vendedor",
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

const listed = (sums: Iterable<[name: string, cents: Cents]>): string =>
  [...sums]
    .filter(([, cents]) => cents > 0)
    .toSorted(([, a], [, b]) => b - a)
    .map(([name, cents]) => `${name} ${formataDinheiro(fromCents(cents))}`)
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

/** Who corrects a payment enters the right one at once. Later it could be the next customer's, who buys the same. */
joinWeek({
  permission,
  textOf: (context, from, until) => {
    const sums = new Map<string, Cents>();
    const corrected = orders(context).parts(["events", "pagamentos"], {
      match: { situacao: ["PENDENTE", "FECHADO"] },
      conditions: [{ fieldName: "updatedAt", operator: "GTE", value: from }],
    });
    for (const sale of corrected)
      for (const { dataHoraCancelamento = "", userName = "", valorPago } of unreplaced(sale, SLIP))
        if (dataHoraCancelamento >= from && dataHoraCancelamento < until)
          sums.set(userName, (sums.get(userName) ?? 0) + toCents(valorPago));
    const list = listed(sums);
    return list && `Pagamentos cancelados como engano, sem outro logo em seguida: ${list}`;
  },
});

/** Hardly anything is guaranteed for longer without being paid for it. */
const YEAR = 366 * 86_400_000;
/** Guests may stay for a last beer after they have asked for their bill, but not for as long as the next ones eat. */
const LATE = 60 * 60_000;

/** The numbers that stand on consumer notes, by their notes: the sales may have none. */
function notedIn(context: Context, from: string, until: string): Map<string, { number?: string; by?: string }> {
  const period = between("dataHoraEmissao", from, until);
  const notes = context
    .records(NfeSchema)
    .parts(["id", "pessoa", "userName"], { match: { tipo: "nfce" }, conditions: period });
  return new Map(Array.from(notes, ({ id = "", pessoa, userName: by }) => [id, { number: pessoa?.cpfCnpj, by }]));
}

/** Names users, or some of them. */
function namesIn(context: Context, isMeant: (user: UserJson) => boolean = () => true): (id?: string) => string {
  const names = new Map<string, string>();
  return (id = "") => {
    if (!names.has(id)) {
      const user = context.users.find(id);
      names.set(id, user && isMeant(user) ? user.name! : "");
    }
    return names.get(id)!;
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

/** What cancelled sales still asked for: repairs, and of the others what nobody was told of at once. */
function addCancelled(context: Context, habits: Habits, from: string, until: string): void {
  const cancelled = orders(context).parts(members, {
    match: { tipo: SALES, situacao: "CANCELADO" },
    conditions: [{ fieldName: "updatedAt", operator: "GTE", value: from }],
  });
  for (const sale of cancelled) {
    const { createdAt = "", dataHoraCancelamento: at = "" } = sale;
    // Customers decide on a repair within some weeks; what is cancelled later somebody has tidied up.
    const first = isRepair(sale) ? startOf(addDays(dayOf(from), -REPAIR_DAYS)) : from;
    if (at < from || at >= until || createdAt < first) continue;
    const left = goneFrom(sale).reduce((all, [, cents]) => all + cents, 0);
    const declined = toCents(sale.valorTotal) + left;
    // What was only planned to be paid has brought nothing.
    const paid = (sale.pagamentos ?? []).filter(({ id = "" }) => findMovement(context, SALE, id));
    const refunded = paid.reduce((all, { valorPago }) => all + toCents(valorPago), 0);
    const name = sale.cancelamentoUsuarioNome ?? "";
    if (isRepair(sale)) habits.add("repairs", name, declined - refunded, declined);
    else habits.add("cancelled", name, declined - refunded - toCents(sale.totalVisto?.contado));
  }
}

/** Of a sale that still asks for so small a part of what has left it, nothing more will be paid: it may stay open for ever. */
const HARDLY_ANYTHING = 0.1;

/** What sales asked for that were emptied this week, and neither cancelled nor closed: nobody misses anything in an empty one. */
function addEmptied(
  context: Context,
  habits: Habits,
  nameOf: (id?: string) => string,
  from: string,
  until: string,
): void {
  const open = orders(context).parts(members, {
    match: { tipo: SALES, situacao: "PENDENTE" },
    conditions: [{ fieldName: "updatedAt", operator: "GTE", value: from }],
  });
  for (const sale of open) {
    const { em = "" } = sale.totalVisto ?? {};
    if (em < from || em >= until) continue;
    const gone = goneFrom(sale);
    const isEmpty = toCents(sale.valorTotal) < HARDLY_ANYTHING * addCents(gone.map(([, cents]) => cents));
    for (const [id, cents] of isEmpty ? gone : [])
      if (isRepair(sale)) habits.add("repairs", nameOf(id), cents, cents);
      else habits.add("cancelled", nameOf(id), cents);
  }
}

/** Guests may pay with their own bill what those of a merged one have had and paid. */
function addMerged(
  context: Context,
  habits: Habits,
  nameOf: (id?: string) => string,
  from: string,
  until: string,
): void {
  const merged = orders(context).parts(["events", "totalVisto", "valorTotal"], {
    match: { situacao: "USADO EM MESCLAGEM" },
    conditions: between("createdAt", from, until),
  });
  for (const { events, totalVisto, valorTotal } of merged) {
    const merge = events?.findLast(({ type }) => type === "PEDIDO_EVENT_TYPE_MERGED");
    if (totalVisto?.conta) habits.add("late", nameOf(merge?.userId), toCents(valorTotal));
  }
}

/**
 * When guests were to pay, and who says so: once they have their bill, or when it has moved to another table and nobody has ordered any more,
 * since it could be that of the next ones there.
 */
function billOf({ alteracoes = [], events = [], totalVisto }: PedidoJson): [at: string, by?: string] {
  if (totalVisto?.conta) return [totalVisto.conta, totalVisto.contaDe];
  const { createdAt = "", userId } = events.findLast(({ description }) => description?.startsWith(MOVED)) ?? {};
  const goesOn = alteracoes.some((one) => one.tipo === ENTERED && one.createdAt! > createdAt);
  return goesOn ? [""] : [createdAt, userId];
}

/** Whether somebody has changed lines of it shortly before cash was received for it, be that a deposit or the rest. */
function hasChangedAtLast({ alteracoes = [], pagamentos = [] }: PedidoJson, id: string): boolean {
  const paid = pagamentos.filter(isCash).map(({ createdAt = "" }) => Date.parse(createdAt));
  const isLate = (moment: number) => paid.some((at) => moment > at - LATE && moment <= at);
  return alteracoes.some(
    ({ createdAt = "", tipo, userId }) => userId === id && tipo !== ENTERED && isLate(Date.parse(createdAt)),
  );
}

/**
 * Whether it was joined of several, or paid bit by bit and not in cash: what has left it somebody may have had who had paid in cash and gone by
 * then. Of cash alone some have too little with them.
 */
function isOfSeveral({ alteracoes = [], events = [], pagamentos = [] }: PedidoJson): boolean {
  if (events.some(({ type }) => type === "PEDIDO_EVENT_TYPE_MERGED")) return true;
  const [first, ...others] = pagamentos.filter(isEffective);
  if (!first || [first, ...others].some(isCash)) return false;
  return others.length > 0 || alteracoes.some(({ createdAt = "" }) => createdAt > first.createdAt!);
}

/** Who has gone to fetch another size is back by then. */
const [MINUTE, NEXT_CUSTOMER] = [60_000, 5];

/** Whether it was empty for a while before its goods were entered: what it had before was somebody else's. */
function wasEmptied(sale: PedidoJson): boolean {
  const lines = [...(sale.produtos ?? []), ...(sale.servicos ?? [])];
  const first = Math.min(...lines.map(({ id }) => Date.parse(enteredAt(sale, id))));
  return (sale.alteracoes ?? []).some(
    ({ createdAt = "", tipo }) => tipo !== ENTERED && Date.parse(createdAt) <= first - NEXT_CUSTOMER * MINUTE,
  );
}

/** What may happen to a sale before it is paid. */
const UNPAID = ["left", "cancelled", "open"] as const;

/** What the visits of customers were booked for. */
function bookedIn(context: Context, from: string, until: string): Map<string, Cents> {
  const booked = new Map<string, Cents>();
  for (const event of attended(context, from, until)) {
    const visit = visitOf(event.customerId, event.startTime);
    booked.set(visit, (booked.get(visit) ?? 0) + priceOf(context, event));
  }
  return booked;
}

/**
 * Strangers who buy one bottle each could stand in one sale with the offer for six, or with the number of a friend; and what they
 * have paid in cash could leave their sale as soon as they have gone.
 */
joinWeek({
  permission,
  textOf: (context, from, until, note) => {
    const [habits, paidLess, numbers] = [new Habits(), new PaidLess(), new RepeatedNumbers()];
    const nameOf = namesIn(context);
    // What those take off who read the word of the week is no news to them.
    const typistOf = namesIn(context, (user) => !mayHear(context, permission, user));
    const given = new GivenSales(context, typistOf);
    const extraCash = new ExtraCash(context, typistOf, from, until);
    const ownPrices = new OwnPrices(context, typistOf);
    const tabs = new Tabs(context, (id) => typistOf(id) !== "");
    const leftOf = (sale: PedidoJson) => (isRepair(sale) ? "repairs" : "left");
    const noted = notedIn(context, from, until);
    const savedIn = savedByKits(context);
    const [writers, receivers, received] = [new Set<string>(), new Set<string>(), new Map<string, Cents>()];
    const bills: { sale: PedidoJson; receiver: string; total: Cents }[] = [];
    const served = new Map<string, { name: string; sold: Cents }>();
    for (const sale of soldIn(context, SALES, from, until)) {
      const { consumptionControl, descontoAplicado, pessoa = {}, valorTotal, dataHoraFechamento = "", warranty } = sale;
      const [cashReceiver, receiver] = [receiverOf(sale), receiverOf(sale, false)];
      const writer =
        nameOf([...(sale.produtos ?? []), ...(sale.servicos ?? [])].at(-1)?.userId || sale.userId) || receiver;
      const authorBy = (of: (order: PedidoJson) => unknown) => authorOf(context, sale, of)?.name || writer;
      const note = pessoa.cpfCnpj ? undefined : noted.get(sale.nfceId ?? "");
      numbers.add(
        note?.number ?? pessoa.cpfCnpj,
        dataHoraFechamento,
        () => note?.by ?? authorBy((order) => order.pessoa?.cpfCnpj),
      );
      const total = toCents(valorTotal);
      const corrected = retyped(sale).reduce((all, { valorPago }) => all + toCents(valorPago), 0);
      habits.add("corrected", receiver, corrected, total);
      if (isRepair(sale)) habits.add("fetched", cashReceiver, 0, total);
      habits.add("copied", receiver, 0, total);
      habits.add("offers", writer, toCents(descontoAplicado?.valor) + savedIn(sale), total);
      const isLong = Date.parse(warranty?.activeUntil ?? "") - Date.parse(dataHoraFechamento) > YEAR;
      // That of the goods themselves was there from the beginning.
      const guarantor = isLong && sale.diasGarantia ? authorBy(({ diasGarantia }) => diasGarantia) : writer;
      habits.add("guaranteed", guarantor, isLong ? total : 0, total);
      if (!cashReceiver) habits.add("typed", typistOf(sale.limites?.userId), letOff(sale), total + letOff(sale));
      // Either could have taken something out; a repair is agreed with who has written it.
      for (const habit of isRepair(sale) ? (["repairs"] as const) : UNPAID) habits.add(habit, writer, 0, total);
      writers.add(writer);
      if (!isRepair(sale) && receiver !== writer) {
        received.set(receiver, (received.get(receiver) ?? 0) + total);
        // Salesmen who are seldom at the till cancel no more of what they sell.
        habits.add("altogether", writer, 0, total);
      }
      const leftBefore = isOfSeveral(sale) ? "leftOfSeveral" : cashReceiver ? "leftInCash" : "leftOtherwise";
      if (!isRepair(sale)) habits.add(leftBefore, receiver, 0, total);
      for (const [id, cents] of goneFrom(sale)) {
        habits.add(leftOf(sale), nameOf(id), cents, isRepair(sale) ? cents : 0);
        if (isRepair(sale) && hasChangedAtLast(sale, id)) habits.add("fetched", nameOf(id), cents, cents);
        if (isRepair(sale)) continue;
        if (wasEmptied(sale)) habits.add("cancelled", nameOf(id), cents);
        // Who receives nothing for it keeps nothing of it.
        else if (nameOf(id) === receiver) habits.add(leftBefore, receiver, cents);
      }
      paidLess.add(receiver, cashReceiver ? "cash" : "card", sale);
      given.add(sale);
      extraCash.add(sale);
      tabs.add(sale);
      ownPrices.add(sale);
      if (receiver) receivers.add(receiver);
      if (consumptionControl?.number) bills.push({ sale, receiver, total });
      // All who are only a typed name would be one client.
      if (pessoa.id && sale.servicos?.length) {
        const visit = visitOf(pessoa.id, dataHoraFechamento);
        const { sold = 0, ...known } = served.get(visit) ?? {};
        const more = sale.servicos.reduce((all, line) => all + lineTotal(line.valorUnitario, line.quantidade), 0);
        served.set(visit, { name: receiver, ...known, sold: sold + more });
      }
    }
    for (const { sale, receiver, total } of bills) {
      const [conta, contaDe] = billOf(sale);
      const [isLate, giver] = [Date.parse(sale.dataHoraFechamento ?? "") - Date.parse(conta) > LATE, nameOf(contaDe)];
      // Another cashier may have printed it for nobody.
      const isGiven = giver === receiver || !receivers.has(giver);
      habits.add("late", receiver, isLate && isGiven ? total : 0, total);
    }
    addCancelled(context, habits, from, until);
    addEmptied(context, habits, nameOf, from, until);
    for (const { userId, cents } of copiesIn(context, from, until)) habits.add("copied", typistOf(userId), cents);
    const receiversOf = usualReceivers(context);
    for (const [id, cents] of stillOpen(context, from, until)) {
      habits.add("open", nameOf(id), cents, cents);
      const receivers = receiversOf(id);
      habits.remark("open", nameOf(id), receivers && `Quem costuma receber as vendas de ${nameOf(id)}: ${receivers}`);
    }
    addMerged(context, habits, nameOf, from, until);
    for (const { userId, due, unpaid } of unheardCredit(context, from, until))
      habits.add("unheard", typistOf(userId), unpaid, due);
    for (const { userId, asked, left } of restsLeft(context, from, until))
      habits.add("rests", typistOf(userId), left, asked);
    // Who had an appointment for the colouring may have paid for it, though the sale has the fringe.
    const booked = bookedIn(context, from, until);
    for (const [visit, { name, sold }] of served) habits.add("left", name, (booked.get(visit) ?? 0) - sold);
    // With whoever only receives, and has taken out nothing, no customer changes his mind: salesmen are no worse than he.
    for (const [name, cents] of received)
      for (const habit of UNPAID) if (writers.has(name) || habits.has(habit, name)) habits.add(habit, name, 0, cents);
    return [
      ...habits.lines(context, note),
      ...paidLess.lines(context, note),
      ...given.lines(note),
      ...extraCash.lines(note),
      ...tabs.lines(note),
      ...ownPrices.lines(note),
      ...numbers.lines(),
    ].join("\n");
  },
});
