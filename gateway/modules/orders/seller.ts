/** Finds the user or person responsible for a document. */
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { type Cents, lineTotal, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, type Notice, notify, notifyKeeper } from "../../core/notifications.ts";
import { eventsBetween } from "../agenda/shared/events.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { sellersOf, sellsFor, staffIdsOf, usersOf } from "../people/shared/sellers.ts";
import { tellClaimed } from "./claimedSales.ts";
import { exchangedIn, type Gain, gains, type Line, linesOf, replacedIn } from "./replacedLines.ts";
import { joinSales } from "./shared/joining.ts";
import { numbersOf } from "./shared/machines.ts";
import { itemOf } from "./shared/lines.ts";
import { earnerOf, isAnybody, isSameBuyer, orders, personOf, withCommissions } from "./shared/orders.ts";
import { isOfOthers } from "./shared/seenTotals.ts";

/** Tells the document's seller; while he is away whoever wrote it, else all who may see documents of its type. */
export function tellSeller(
  context: Context,
  order: PedidoJson,
  notice: Pick<Notice, "event" | "title" | "body" | "together">,
): void {
  const permission = `${documentType(order.tipo).permission}.consulta`;
  const sellers = usersOf(context, order.vendedor?.id);
  notifyKeeper(context, { ...notice, actionUrl: documentPath(order), permission }, sellers, order.userId);
}

const lost = defineEvent({
  key: "vendas.vendedor.perdida",
  name: "Vendas que deixaram de ser suas",
  description: "Um colega pôs outro vendedor na sua venda ou em itens dela, ou a cancelou ou devolveu",
  group: "vendas",
});

interface Passed {
  line: Line;
  was: Line;
  earner: string;
  former: string;
}

/**
 * Lines that earn for somebody else than before. A service gets its technician as a matter of course, unless somebody names
 * himself.
 */
function passedIn(context: Context, order: PedidoJson, before: PedidoJson): Passed[] {
  const known = new Map(linesOf(before).map((line) => [line.id, line]));
  return linesOf(order).flatMap((line) => {
    const was = known.get(line.id);
    const [earner, former] = [earnerOf(order, line), was ? earnerOf(before, was) : ""];
    if (!was || earner === former) return [];
    const isAssigned = "servicoNome" in was && !was.comissionadoId && "comissionadoId" in line && line.comissionadoId;
    return !isAssigned || usersOf(context, earner).includes(context.user.id!) ? [{ line, was, earner, former }] : [];
  });
}

/** Who earned with lines that earn for somebody else by now. */
function losersOf(context: Context, order: PedidoJson, before: PedidoJson): string[] {
  const isGain = gains(context);
  return passedIn(context, order, before).flatMap(({ was, former }) => (isGain(was, former) ? [former] : []));
}

/** Whether nobody would hear that this seller loses a commission: there is none, or he does not use the system. */
const isUnheard = (context: Context, earner: string): boolean => !earner || !usersOf(context, earner).length;

/** Who earns by now with lines of colleagues or the store that nobody misses, and what they are sold for. */
const claimedIn = (context: Context, order: PedidoJson, before: PedidoJson): Gain[] =>
  isOfOthers(context, before)
    ? passedIn(context, order, before)
        .filter(({ earner, former }) => earner && isUnheard(context, former))
        .map(({ line, earner, former }) => ({
          earner,
          former,
          commission: toCents(line.comissaoValor),
          sold: lineTotal(line.valorUnitario, line.quantidade),
        }))
    : [];

/** The users who are these people, without whoever is at work. */
const othersOf = (context: Context, personIds: readonly string[]): string[] =>
  [...new Set(personIds)].flatMap((id) => usersOf(context, id)).filter((id) => id !== context.user.id);

function tellLosers(
  context: Context,
  order: PedidoJson,
  personIds: readonly string[],
  title: string,
  by = context.user.name,
): void {
  const userIds = othersOf(context, personIds);
  const notice = { event: lost, title, body: `Por ${by}` };
  if (userIds.length) notify(context, { ...notice, actionUrl: documentPath(order) }, userIds);
}

/** What the lines whose items are also in another document would cost here, up to its quantities. */
function worthIn(order: PedidoJson, sold: PedidoJson): Cents {
  const quantities = new Map<string, number>();
  for (const line of linesOf(sold))
    quantities.set(itemOf(line), (quantities.get(itemOf(line)) ?? 0) + Number(line.quantidade));
  return linesOf(order).reduce((sum, line) => {
    const quantity = itemOf(line) ? Math.min(Number(line.quantidade), quantities.get(itemOf(line)) ?? 0) : 0;
    return sum + lineTotal(line.valorUnitario, quantity);
  }, 0);
}

const goneItems = (order: PedidoJson): string => `Itens seus em ${documentLabel(order)} agora são de outro vendedor`;

/** Exchanges are a matter of every day, so one notice tells of all that a colleague has taken back. */
function tellReturned(context: Context, personIds: readonly string[], what: string): void {
  const titleOf = () => "Itens de vendas suas foram devolvidos ou trocados";
  const notice = { about: "devoluções", names: [what], titleOf, callsFrom: 2 };
  countOfDay(context, lost, notice, othersOf(context, personIds));
}

/** Who loses a commission because items came back. */
function tellOfReturns(context: Context, order: PedidoJson, before: PedidoJson): void {
  const backOf = ({ valorDevolvido }: PedidoJson, { id = "" }: Line) => toCents(valorDevolvido?.[id]);
  const back = linesOf(order).filter((line) => backOf(order, line) > backOf(before, line));
  if (!back.length) return;
  const { userId, userName } = context.records(DevolucaoSchema).find(order.devolucaoId ?? "") ?? {};
  const isGain = gains(context);
  const losers = back.flatMap((line) => {
    const earner = earnerOf(order, line);
    return isGain(line, earner) ? [earner] : [];
  });
  const by = userId === context.user.id ? "" : ` (devolução registrada por ${userName})`;
  tellReturned(context, losers, documentLabel(order) + by);
}

/** Tells of commissions that nobody misses, and answers the others: who had earned these hears of it himself. */
function missedOf(context: Context, order: PedidoJson, taken: readonly Gain[]): Gain[] {
  const [unheard, heard] = [true, false].map((is) => taken.filter(({ former }) => is === isUnheard(context, former)));
  tellClaimed(context, order, unheard!);
  return heard!;
}

/** Who earns with what was paid by the goods of another sale, in place of its seller. */
function tellOfExchange(context: Context, order: PedidoJson): void {
  for (const { sale, taken } of exchangedIn(context, order)) {
    const missed = missedOf(context, order, taken);
    const sellers = new Set(missed.map(({ earner }) => personOf(context, earner)?.name));
    const losers = missed.map(({ former }) => former);
    tellReturned(
      context,
      losers,
      `${documentLabel(sale)}, agora ${documentLabel(order)} de ${[...sellers].join(", ")}`,
    );
  }
}

/** Later on the customer buys it anew. */
const OFFER_DAYS = 30;
const MOST_OFFERS = 50;
const MOST_NAMESAKES = 5;
/** So many open orders with the same are a habit. */
const DAILY = 3;

type Offer = Pick<PedidoJson, "id" | "createdAt" | "userId" | "vendedor">;
const newestFirst = (a: Offer, b: Offer) => b.createdAt!.localeCompare(a.createdAt!);

/**
 * What a customer was offered lately, or has ordered and not paid, the newest first. What was merged is open as long as the whole is:
 * that may be a colleague's.
 */
function openWith(context: Context, customerId: string): Offer[] {
  const since = startOf(addDays(today(), -OFFER_DAYS));
  const open = orders(context).parts(["id", "createdAt", "userId", "vendedor", "mesclagemId"], {
    match: { "pessoa.id": customerId, situacao: ["PENDENTE", "USADO EM MESCLAGEM"], tipo: ["orc", "ped", "os"] },
    conditions: [{ fieldName: "vendedor.id", operator: "NOT_NULL" }],
  });
  const isOpen = ({ mesclagemId }: PedidoJson) =>
    !mesclagemId || orders(context).find(mesclagemId)?.situacao === "PENDENTE";
  // By the day, all customers' documents would be gone through.
  return [...open].filter((one) => (one.createdAt ?? "") >= since && isOpen(one)).toSorted(newestFirst);
}

/** The records of a customer: a name that was only typed may be that of one. */
const buyersOf = (context: Context, { id, nome: name = "" }: NonNullable<PedidoJson["pessoa"]>): string[] =>
  id
    ? [id]
    : name
      ? context
          .records(PersonSchema)
          .list({ match: { name }, limit: MOST_NAMESAKES })
          .map((one) => one.id!)
      : [];

/**
 * What a colleague has offered, or had in an open order, may be sold in a new one: he hears of it, though his own document stays as
 * it was. A little of it is what a customer buys every week.
 */
function tellOfOffers(context: Context, order: PedidoJson, read: Map<string, unknown>): void {
  const { pessoa = {}, vendedor } = order;
  if (isAnybody(pessoa)) return;
  const key = `offers ${context.orgId} ${pessoa.id || pessoa.nome}`;
  if (!read.has(key))
    read.set(
      key,
      buyersOf(context, pessoa).flatMap((id) => openWith(context, id)),
    );
  const others = (read.get(key) as Offer[]).filter((offer) => offer.vendedor?.id !== vendedor?.id);
  // However many the seller has written himself, in whosever name, they hide no others.
  const byWriter = [true, false].map((isOwn) => others.filter(({ userId }) => (userId === order.userId) === isOwn));
  const offers = byWriter.flatMap((list) => list.slice(0, MOST_OFFERS)).toSorted(newestFirst);
  const machine = numbersOf(order.os);
  const sold = new Map<string, PedidoJson[]>();
  for (const { id = "" } of offers) {
    const offer = orders(context).get(id);
    // The owner of several cars has the same done to each of them.
    const numbers = machine.length ? numbersOf(offer.os) : [];
    const isOther = numbers.length > 0 && !numbers.some((number) => machine.includes(number));
    const seller = offer.vendedor?.id ?? "";
    const worth = worthIn(offer, order);
    const isSold = (worth > 0 && 2 * worth >= worthIn(offer, offer)) || offer.totalVisto?.tirado?.[seller];
    if (isSold && !isOther) sold.set(seller, [...(sold.get(seller) ?? []), offer]);
  }
  for (const [seller, own] of sold) {
    // Who takes the same each day, and pays by the month, owes all of these still.
    const daily = own.filter(
      ({ tipo, userId, totalVisto }) => tipo === "ped" && userId !== order.userId && !totalVisto?.tirado?.[seller],
    );
    const title = `${pessoa.nome} comprou o que estava em ${documentLabel(own[0]!)}, que é seu`;
    if (daily.length < DAILY) tellLosers(context, order, [seller], title, vendedor?.nome);
  }
}

/**
 * Somebody's own customer, or who has come to his appointment, may be served by a colleague, who earns with it. People help out each
 * other, so this stands in the word of the week alone.
 */
function tellOfCustomers(context: Context, order: PedidoJson): void {
  const { pessoa = {}, userId = "" } = order;
  const writer = pessoa.id ? context.users.find(userId) : undefined;
  if (!writer) return;
  const [isGain, ids] = [gains(context), new Set(staffIdsOf(context, writer))];
  const own = linesOf(order).filter((line) => ids.has(earnerOf(order, line)) && isGain(line, earnerOf(order, line)));
  if (!own.length) return;
  const services = new Set(own.flatMap((line) => ("servicoId" in line && line.servicoId) || []));
  const [from, until] = [today(), addDays(today(), 1)].map((day) => Date.parse(startOf(day)));
  const visits = services.size ? eventsBetween(context, from!, until!, { customerId: pessoa.id! }) : [];
  const servers = visits
    .filter(({ serviceId }) => !serviceId || services.has(serviceId))
    .flatMap(({ resources = [] }) => resources)
    .map(({ resourceId = "" }) => context.records(ResourceSchema).find(resourceId)?.personId);
  const losers = [personOf(context, pessoa.id)?.cliente?.vendedorId, ...servers].filter(
    (id) => Number(personOf(context, id)?.vendedor?.comissao ?? 0) > 0,
  );
  const userIds = new Set(losers.flatMap((id) => usersOf(context, id)).filter((id) => id !== userId));
  const titleOf = (count: number) =>
    `${writer.name} ganha com ${countText(count, "venda", "vendas")} a clientes seus hoje`;
  const names = [`${documentLabel(order)}, ${pessoa.nome}`];
  const about = `clientes ${userId}`;
  countOfDay(context, lost, { about, names, titleOf, callsFrom: Infinity }, [...userIds]);
}

/** A commission goes with the sale: whoever loses one to a colleague's change hears who has made it. */
joinSales("sellers", {
  complete: (context, order, before) => {
    const replaced = context.caller.user && before && replacedIn(context, order, before);
    if (!replaced) return order;
    const { off: tirado, taken } = replaced;
    const losers = missedOf(context, order, taken).map(({ former }) => former);
    tellLosers(context, order, losers, goneItems(order));
    return { ...order, totalVisto: { ...order.totalVisto, tirado } };
  },
  stored: (context, order, before) => {
    if (!context.caller.user) return;
    if (order.situacao === "FECHADO" && before?.situacao !== "FECHADO") {
      tellOfExchange(context, order);
      // Orders that are paid together with this one aren't open any more.
      context.store.lastly((read) => tellOfOffers(context, order, read));
      tellOfCustomers(context, order);
    }
    if (!before) return;
    tellOfReturns(context, order, before);
    const seller = before.vendedor?.id ?? "";
    const isTaken = Boolean(seller) && order.vendedor?.id !== seller;
    const isCancelled = order.situacao === "CANCELADO" && before.situacao !== "CANCELADO";
    const label = documentLabel(order);
    if (isTaken)
      tellLosers(context, order, [seller], `${label} agora é de ${order.vendedor?.nome || "nenhum vendedor"}`);
    else if (isCancelled)
      tellLosers(context, order, [seller], `${label} foi cancelad${documentType(order.tipo).artigo}`);
    // What its customer buys next is then no longer what was offered to him. At the till one of a couple pays for the other.
    else if (
      before.situacao === "PENDENTE" &&
      (documentType(order.tipo).isOffer || sellersOf(context, context.user).length > 0) &&
      !isSameBuyer(order.pessoa ?? {}, before.pessoa ?? {})
    )
      tellLosers(context, order, [seller], `${label} agora é para ${order.pessoa?.nome || "ninguém"}`);
    tellClaimed(context, order, claimedIn(context, order, before));
    const losers = losersOf(context, order, before).filter((id) => !isTaken || id !== seller);
    if (losers.length) tellLosers(context, order, losers, goneItems(order));
  },
  merged: (context, parts, whole, lines) => {
    if (!context.caller.user) return;
    for (const part of parts) {
      const before = lines.renamed(part);
      // A table gets the lines of others later.
      const order = withCommissions(context, { ...before, vendedor: whole.vendedor });
      tellClaimed(context, part, claimedIn(context, order, before));
    }
  },
});

leavesBehind((context, userId) => {
  const ids = staffIdsOf(context, context.users.get(userId));
  const match = { situacao: "PENDENTE", "vendedor.id": ids } as const;
  const count = ids.length ? orders(context).count({ match }) : 0;
  return count ? countText(count, "documento de venda em aberto", "documentos de venda em aberto") : "";
});

/** The seller that a page names with a new customer. Whoever looks after the customer is proposed there, though he may have left. */
export function namedSeller(context: Context, { pessoa, vendedor }: PedidoJson): PedidoJson["vendedor"] {
  const isProposed = vendedor?.id && personOf(context, pessoa?.id)?.cliente?.vendedorId === vendedor.id;
  return isProposed && !sellsFor(context, vendedor.id) ? undefined : vendedor;
}

/** The user as the seller, if he is one. */
export function ownSeller(context: Context): PedidoJson["vendedor"] {
  const [person, other] = sellersOf(context, context.user);
  return person && !other ? { id: person.id, nome: person.name } : undefined;
}
