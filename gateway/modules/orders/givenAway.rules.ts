/**
 * Discounts within the limit, coupons and cheaper price tables ask for no release, and items leave an open sale all day. But whoever
 * receives the full price in cash and takes it off afterwards keeps the difference, and no drawer misses it: what a sale ends for
 * less stands in the word of the day.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, lineTotal, proportion, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath, documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines } from "../../../src/modules/orders/shared/limits.ts";
import { sellersDiscount } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { authorOf } from "./shared/authors.ts";
import {
  belowCounter,
  belowTerms,
  cutPortions,
  letOff,
  namedInNotes,
  notesOf,
  offForFriends,
  offLines,
  offPrices,
} from "./offPrices.ts";
import { isRepair } from "./openSales.rules.ts";
import { listedAt } from "./printing.rules.ts";
import { type Line, linesOf } from "./replacedLines.ts";
import { joinSales } from "./shared/joining.ts";
import { askedBy, mostSeen, reductionsBy, takenOut } from "./shared/seenTotals.ts";
import { tellInWeek, tellTakenBack } from "./shared/takenBack.ts";

const worthOf = (lines: readonly Line[]): Cents =>
  lines.reduce((sum, { valorUnitario, quantidade }) => sum + lineTotal(valorUnitario, quantidade), 0);

const BELOW_PRICE = "vendido abaixo do preço cheio";

/** Who has taken how much off a sale as a whole, or received less for it than the payment method asks for. */
function takersOf(context: Context, order: PedidoJson): [userId: string, cents: Cents][] {
  const reductions = Object.entries(order.totalVisto?.reducoes ?? {});
  const shares = reductions.map(([id, sum]): [string, Cents] => [id, toCents(sum)]);
  const typist = order.limites?.userId;
  if (typist && !shares.some(([id]) => id === typist)) shares.push([typist, letOff(order)]);
  const { userId: receiver, cents } = belowTerms(context, order);
  if (receiver) shares.push([receiver, cents]);
  return shares;
}

/**
 * Tells what was given away of whoever has done it. That need not be who closes the sale: the rest of it may be paid at a
 * colleague's till, or by the customer himself.
 */
function tellGivers(context: Context, order: PedidoJson, amount: Cents, how: string): void {
  const { user } = context.caller;
  const isSold = order.situacao === "FECHADO";
  const what = `${documentLabel(order)}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}: ${how}`;
  const shares = takersOf(context, order);
  const writerOf = (line: Line) => line.userId || order.userId || "";
  const lines = Map.groupBy(isSold ? linesOf(order) : [], writerOf);
  for (const id of lines.keys()) if (id !== order.userId) shares.push([id, offLines(context, order, id)]);
  let rest = amount;
  const given = new Map<string, Cents>();
  const give = (id = "", cents: Cents) => {
    const own = Math.max(0, Math.min(cents, rest));
    rest -= own;
    given.set(id, (given.get(id) ?? 0) + own);
  };
  // Who cancels a sale answers for what it still asks for, and not for what had left it before.
  if (!isSold) give(user?.id, askedBy(order) - toCents(order.valorTotalPago));
  for (const [id, cents] of shares.toSorted(([, a], [, b]) => b - a)) give(id, cents);
  // What nobody has changed was so from the beginning, for each of those who have entered something.
  const [left, whole] = [rest, worthOf(linesOf(order))];
  for (const [id, own] of lines) if (id !== order.userId) give(id, proportion(left, worthOf(own), whole));
  give(order.userId, rest);
  // What customers decline by phone is compared in the word of the week. By then the parts are still in the store room.
  if (isRepair(order) && how !== BELOW_PRICE && !listedAt(context, order)) return;
  for (const [id, cents] of given) {
    const by = context.users.find(id) || user;
    tellTakenBack(context, { what, amount: cents, actionUrl: documentPath(order), isUsual: true, by });
  }
}

const MOST_OF_NOTES = 120;

/**
 * Whoever packs the goods reads the notes, though mostly they tell of other purchases. `before` is missing when the sale closes.
 */
function tellNotes(context: Context, order: PedidoJson, before?: PedidoJson): void {
  const named = namedInNotes(context, order, before);
  if (named <= 0) return;
  const words = notesOf(order).slice(0, MOST_OF_NOTES);
  // Those of services are no news of the document.
  const by = before ? undefined : authorOf(context, order, (one) => notesOf({ ...one, servicos: [] }));
  tellInWeek(context, order, "em itens citados só nas observações de vendas", named, { words, by });
}

function tellOfWeek(context: Context, order: PedidoJson): void {
  // Many customers order online and pay when they fetch it.
  const online = belowCounter(context, order);
  tellInWeek(context, order, "a menos do que no balcão, por pedidos da loja virtual em dinheiro", online);
  for (const [id, own] of Map.groupBy(soldLines(order), ({ userId }) => userId || order.userId || ""))
    tellInWeek(context, order, "a menos em itens cobrados pela metade ou em parte", cutPortions(context, own), {
      by: context.users.find(id),
    });
  const ofFriends = "em preços próprios de colegas e de clientes que não compravam há meses";
  const friendly = offForFriends(context, order);
  const by = friendly > 0 ? authorOf(context, order, ({ pessoa }) => pessoa?.id) : undefined;
  tellInWeek(context, order, ofFriends, friendly, { words: order.pessoa?.nome, by });
  tellNotes(context, order);
}

const MOST_OF_REASON = 60;

joinSales("givenAway", {
  of: documentTypes.filter(({ isOffer }) => !isOffer).map(({ tipo }) => tipo),
  after: ["releases", "takenItems"],
  complete: (context, order, before) => {
    const user = context.caller.user?.id ?? "";
    const changed = { userId: user, em: new Date().toISOString() };
    if (!before) return { ...order, totalVisto: { ...order.totalVisto, ...changed } };
    const known = order.totalVisto;
    const seen = Math.max(mostSeen(before, user), toCents(known?.pediu));
    const isSame = askedBy(order) === askedBy(before);
    const less = isSame
      ? known
      : { ...known, ...changed, pediu: fromCents(seen), reducoes: reductionsBy(order, before, user) };
    const saiu = takenOut({ ...order, totalVisto: less }, before, user);
    const totalVisto = { ...less, saiu };
    const isSold = order.situacao === "FECHADO";
    const isEnded = before.situacao === "PENDENTE" && (isSold || order.situacao === "CANCELADO");
    if (before.situacao === "FECHADO" && isSold) tellNotes(context, order, before);
    if (!isEnded) return { ...order, totalVisto };
    const left = Math.max(0, seen - (isSold ? askedBy(order) : toCents(before.valorTotalPago)));
    const off = isSold ? offPrices(context, order) : 0;
    const given = Math.max(left, off);
    const why = order.cancelamentoMotivo?.slice(0, MOST_OF_REASON);
    // Such as what is let off for paying a month early: nothing was taken out.
    const howLeft = sellersDiscount(order) >= left ? "desconto" : "tirado antes do pagamento";
    const howSold = off < left ? howLeft : BELOW_PRICE;
    const how = isSold ? howSold : `cancelado${why ? ` ("${why}")` : ""}`;
    // With what has left a table's bill or a delivered order, which was told at once.
    const told = toCents(known?.contado);
    tellGivers(context, { ...order, totalVisto }, given - told, how);
    if (isSold) tellOfWeek(context, order);
    return { ...order, totalVisto: { ...totalVisto, contado: fromCents(Math.max(given, told)) } };
  },
});
