/**
 * Discounts within the limit, coupons and cheaper price tables ask for no release, and items leave an open sale all day. But whoever
 * receives the full price in cash and takes it off afterwards keeps the difference, and no drawer misses it: what a sale ends for
 * less stands in the word of the day.
 */
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import type { ItemComposicaoJson, PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoAlteracaoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { fromCents, lineTotal, percentOf, round, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath, documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import {
  limitsOfOrder,
  releasedLines,
  soldLines,
  termsOf,
  type SoldLine,
} from "../../../src/modules/orders/shared/limits.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { isCash, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isCounted } from "../../../src/modules/products/shared/counted.ts";
import { costOfPiece } from "../../../src/modules/products/shared/costs.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { methodOf } from "../titles/shared/titles.ts";
import { withDiscounts } from "./shared/discounts.ts";
import { joinSales } from "./shared/joining.ts";
import { listPrice, usualParts } from "./shared/lines.ts";
import { ENTERED } from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";
import { askedBy, mostSeen, reductionsBy } from "./shared/seenTotals.ts";
import { tellTakenBack } from "./shared/takenBack.ts";
import { isUnusual } from "./unusualPurchases.ts";

/** What went off typed prices, without what somebody has released. */
function letOff(order: PedidoJson): Cents {
  if (!order.limites?.userId) return 0;
  const { linhas = [], geralValor } = termsOf(order);
  const released = order.liberacao?.userId ? releasedLines(order) : new Set();
  return linhas
    .filter(({ id }) => !released.has(id))
    .reduce(
      (sum, { quantidade, valorUnitario, valorUnitarioOriginal, descontoValor }) =>
        sum +
        toCents(descontoValor) +
        Math.max(0, lineTotal(valorUnitarioOriginal, quantidade) - lineTotal(valorUnitario, quantidade)),
      Math.max(0, toCents(geralValor) - toCents(order.liberacao?.geralValor)),
    );
}

/** Who ordered so long ago may have been anybody: the sale can be waiting for a stranger who pays what it costs today. */
const LONG_AGO = 12 * 3_600_000;
const isOld = ({ tipo, createdAt }: PedidoAlteracaoJson): boolean =>
  tipo === ENTERED && Date.now() - Date.parse(createdAt ?? "") > LONG_AGO;

/**
 * How much less price tables ask for than anybody pays who is not known. A customer's own table counts as well, since anybody can
 * write a name on a sale, and so do prices of old orders that have gone up since.
 */
function cheaperTables(context: Context, order: PedidoJson, withCustomers: boolean): Cents {
  const { pessoa, tabelaPreco, produtos = [] } = order;
  const usual = { ...order, tabelaPreco: "", pessoa: undefined };
  const old = new Set(withCustomers ? order.alteracoes?.filter(isOld).map(({ id }) => id) : []);
  const isOwn = (line: PedidoProdutoJson) =>
    (withCustomers && pessoa?.id) || old.has(line.id) || tabelaPreco || line.tabelaPreco;
  return produtos
    .filter((line) => isOwn(line) && !line.comodato && !isPumped(line))
    .reduce((sum, line) => {
      const product = context.records(ProdutoSchema).find(productIdOf(line));
      const price = product ? listPrice(context, usual, product) + Number(line.valorPartes ?? 0) : 0;
      const difference = lineTotal(price, line.quantidade) - lineTotal(line.valorUnitarioOriginal, line.quantidade);
      return sum + Math.max(0, difference);
    }, 0);
}

/** Tables that give way to the one of a payment method. One that was chosen for the sale holds for every method. */
const USUAL_LISTS = ["", "avista", "aprazo"];

/**
 * What is missing to the prices of a payment method, such as those on credit, and who has received it. The payment window applies
 * them before; several orders that are paid together, or a single call, go without.
 */
function belowTerms(context: Context, order: PedidoJson): { userId?: string; cents: Cents } {
  const isDear = ({ formaPagamentoId }: PedidoPagamentoJson) =>
    methodOf(context, formaPagamentoId)?.tabelaPreco === "aprazo";
  const payment = order.pagamentos?.find((one) => one.userId && isEffective(one) && isDear(one));
  if (!payment || !USUAL_LISTS.includes(order.tabelaPreco ?? "")) return { cents: 0 };
  const cents = (order.produtos ?? []).reduce((sum, line) => {
    const product =
      line.comodato || isPumped(line) ? undefined : context.records(ProdutoSchema).find(productIdOf(line));
    if (!product) return sum;
    const [due, usual] = ["aprazo", "avista"].map((table) => listPrice(context, order, product, table));
    const asked = Math.max(usual!, Number(line.valorUnitario ?? 0) - Number(line.valorPartes ?? 0));
    return sum + Math.max(0, lineTotal(due, line.quantidade) - lineTotal(asked, line.quantidade));
  }, 0);
  return { userId: payment.userId, cents };
}

/** How much is missing to whole pieces. */
const missingTo = (quantity: number): number => Math.ceil(round(quantity, 6)) - round(quantity, 6);

/** The goods within parts, and how much of each a single kit or service has. */
const goodsIn = (parts: readonly ItemComposicaoJson[] = [], times = 1): [id: string, quantity: number][] =>
  parts.flatMap(({ produtoId, itemId, quantidade, composicao }) => {
    const quantity = times * Number(quantidade ?? 0);
    return composicao?.length ? goodsIn(composicao, quantity) : [[produtoId || itemId || "", quantity]];
  });

/** What is missing to whole parts. A recipe may take half a can; a part of a kit, or a part that was chosen for it, leaves as a whole. */
function cutParts(context: Context, line: SoldLine, isWhole: boolean): Cents {
  if (!line.composicao?.length) return 0;
  const [quantity, usual] = [Number(line.quantidade ?? 0), new Map(goodsIn(usualParts(context, line)))];
  const isCut = isWhole && !Number.isInteger(quantity);
  return goodsIn(line.composicao).reduce((sum, [id, each]) => {
    const part = isCut || usual.get(id) !== each ? context.records(ProdutoSchema).find(id) : undefined;
    if (!part || !isCounted(part)) return sum;
    const price = listPrice(context, {}, part) || costOfPiece(part);
    return sum + lineTotal(price, missingTo(quantity * each));
  }, 0);
}

/** What is missing to whole pieces: half a portion is sold every day, and the tenth of a bottle is a receipt for the door. */
const cutPieces = (context: Context, order: PedidoJson): Cents =>
  soldLines(order).reduce((sum, line) => {
    if (isPumped(line)) return sum;
    const product = line.isService ? undefined : context.records(ProdutoSchema).find(productIdOf(line));
    const isWhole = line.isService || Boolean(product && isCounted(product));
    const own = product && isWhole ? lineTotal(line.valorUnitario, missingTo(Number(line.quantidade ?? 0))) : 0;
    return sum + Math.max(own, cutParts(context, line, isWhole));
  }, 0);

/** What goods without a price in the register bring less than they cost. */
const belowCost = (context: Context, { produtos = [] }: PedidoJson): Cents =>
  produtos.reduce((sum, line) => {
    const product =
      line.comodato || isPumped(line) ? undefined : context.records(ProdutoSchema).find(productIdOf(line));
    if (!product || toCents(line.valorUnitarioOriginal)) return sum;
    const cost = lineTotal(costOfPiece(product), line.quantidade);
    return sum + Math.max(0, cost - toCents(line.valorTotal));
  }, 0);

/** Coupons that were typed at the till. Those of the online store came with its cart. */
const typedCoupon = ({ cupomAplicado, convertidoDeId }: PedidoJson): Cents =>
  convertidoDeId ? 0 : toCents(cupomAplicado?.valor);

const ruled = ({ descontoAplicado, cupomAplicado }: PedidoJson): Cents =>
  toCents(descontoAplicado?.valor) + toCents(cupomAplicado?.valor);

/**
 * What rules and coupons give beyond what anybody gets who just walks in: a name, a price table, a coupon, an order of the online
 * store and one of last week's promotion can be written by whoever receives the money.
 */
function byConditions(context: Context, order: PedidoJson): Cents {
  if (!ruled(order)) return 0;
  const createdAt = new Date().toISOString();
  const alteracoes = order.alteracoes?.map((one) => (isOld(one) ? { ...one, createdAt } : one));
  const plain = { ...order, alteracoes, pessoa: undefined, tabelaPreco: "", deviceInfo: undefined, cupomCodigo: "" };
  const produtos = order.produtos?.map((line) => ({ ...line, tabelaPreco: "" }));
  const usual = withDiscounts(context, { ...plain, produtos }, { ...plain, cupomAplicado: undefined });
  return Math.max(0, ruled(order) - ruled(usual));
}

/** What an agreement takes off for somebody who is none of its holders. One without a list of them is for whoever is named. */
function toOutsiders(context: Context, { tipo, partnership = {}, servicos = [] }: PedidoJson): Cents {
  const { partnershipId, titularId: personId } = partnership;
  if (tipo !== "TIPO_AUTHORIZATION" || !partnershipId) return 0;
  const holders = context.records(PartnershipContactSchema);
  const isListed = (match: object) => Boolean(holders.first({ match: { partnershipId, ...match } }));
  if (personId && (isListed({ personId }) || !isListed({}))) return 0;
  return servicos.reduce((sum, { servicoId = "", valorUnitarioOriginal, quantidade }) => {
    const price = context.records(ServicoSchema).find(servicoId)?.valorUnitario;
    return sum + Math.max(0, lineTotal(price, quantidade) - lineTotal(valorUnitarioOriginal, quantidade));
  }, 0);
}

const costOf = (context: Context, parts: readonly ItemComposicaoJson[] = []): number =>
  parts.reduce((sum, { produtoId, itemId, quantidade, composicao }) => {
    const cost = composicao?.length
      ? costOf(context, composicao)
      : costOfPiece(context.records(ProdutoSchema).find(produtoId || itemId || ""));
    return sum + cost * Number(quantidade ?? 0);
  }, 0);

/** What was put into a kit, and has no price at which it would have raised that of the kit. */
function unpricedParts(context: Context, line: SoldLine): Cents {
  const [now, usual] = [line.composicao, usualParts(context, line)].map((parts) => new Map(goodsIn(parts)));
  return [...new Set([...now!.keys(), ...usual!.keys()])].reduce((sum, id) => {
    const product = context.records(ProdutoSchema).find(id);
    const more = (now!.get(id) ?? 0) - (usual!.get(id) ?? 0);
    const price = product ? listPrice(context, {}, product) : 0;
    if (!product || (price && more > 0)) return sum;
    const worth = price || costOfPiece(product);
    return sum + toCents(worth * more * Number(line.quantidade ?? 0));
  }, 0);
}

/** What chosen parts of kits and services cost beyond what their line brings. What they cost as the register has them is no news. */
const dearParts = (context: Context, order: PedidoJson): Cents =>
  soldLines(order)
    .filter(({ composicao, comodato }) => composicao?.length && !comodato)
    .reduce((sum, line) => {
      const [cost, usual] = [line.composicao, usualParts(context, line)].map((parts) =>
        lineTotal(costOf(context, parts), line.quantidade),
      );
      const brings = toCents(line.valorTotal) - toCents(line.descontoRateado);
      const unpriced = line.isService ? 0 : unpricedParts(context, line);
      return sum + Math.max(0, cost! - Math.max(usual!, brings), unpriced);
    }, 0);

/** Off typed prices, nobody needs more in a company that has set no limit. */
const USUAL_PERCENT = 10;

/** What was typed off beyond what anybody may give, and nobody has released. */
function farOff(context: Context, order: PedidoJson): Cents {
  const { desconto, abaixo } = limitsOfOrder(order, salesSettings(context));
  const worth = soldLines(order).reduce(
    (sum, { valorUnitarioOriginal, quantidade }) => sum + lineTotal(valorUnitarioOriginal, quantidade),
    0,
  );
  return Math.max(0, letOff(order) - percentOf(worth, Math.max(desconto, abaixo) || USUAL_PERCENT));
}

/**
 * What went off the prices of a sale. With other payments than cash nobody keeps a small discount, but friends get any table, the
 * prices of a customer who buys more than he ever did, and buy for the first time as often as they like.
 */
function offPrices(context: Context, order: PedidoJson): Cents {
  const isInCash = Boolean(order.pagamentos?.some(isCash));
  const forAnybody = cheaperTables(context, order, false) + typedCoupon(order);
  const forHim = cheaperTables(context, order, true) + byConditions(context, order);
  const isSuspect = isInCash || (forHim > forAnybody && isUnusual(context, order));
  const others =
    cutPieces(context, order) +
    dearParts(context, order) +
    belowCost(context, order) +
    toOutsiders(context, order) +
    belowTerms(context, order).cents;
  return others + (isSuspect ? forHim : forAnybody) + (isInCash ? letOff(order) : farOff(context, order));
}

/**
 * Tells what was given away of whoever has done it. That need not be who closes the sale: the rest of it may be paid at a
 * colleague's till, or by the customer himself.
 */
function tellGivers(context: Context, order: PedidoJson, amount: Cents, how: string): void {
  const { user } = context.caller;
  const isSold = order.situacao === "FECHADO";
  const what = `${documentLabel(order)}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}: ${how}`;
  const typist = order.limites?.userId;
  const shares: [string, Cents][] = Object.entries(order.totalVisto?.reducoes ?? {}).map(([id, sum]) => [
    id,
    toCents(sum),
  ]);
  if (typist && !shares.some(([id]) => id === typist)) shares.push([typist, letOff(order)]);
  const { userId: receiver, cents } = belowTerms(context, order);
  if (receiver) shares.push([receiver, cents]);
  let rest = amount;
  const tell = (userId: string | undefined, cents: Cents) => {
    const own = Math.max(0, Math.min(cents, rest));
    rest -= own;
    const by = (userId && context.users.find(userId)) || user;
    tellTakenBack(context, { what, amount: own, actionUrl: documentPath(order), isUsual: true, by });
  };
  // Who cancels a sale answers for what it still asks for, and not for what had left it before.
  if (!isSold) tell(user?.id, askedBy(order) - toCents(order.valorTotalPago));
  for (const [userId, cents] of shares.toSorted(([, a], [, b]) => b - a)) tell(userId, cents);
  // What nobody has changed was so from the beginning.
  tell(order.userId, rest);
}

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
    const totalVisto = isSame
      ? known
      : { ...known, ...changed, pediu: fromCents(seen), reducoes: reductionsBy(order, before, user) };
    const isSold = order.situacao === "FECHADO";
    const isEnded = before.situacao === "PENDENTE" && (isSold || order.situacao === "CANCELADO");
    if (!isEnded) return { ...order, totalVisto };
    const left = Math.max(0, seen - (isSold ? askedBy(order) : toCents(before.valorTotalPago)));
    const off = isSold ? offPrices(context, order) : 0;
    const given = Math.max(left, off);
    const how = !isSold ? "cancelado" : off < left ? "tirado antes do pagamento" : "vendido abaixo do preço";
    // With what has left a table's bill or a delivered order, which was told at once.
    const told = toCents(known?.contado);
    tellGivers(context, { ...order, totalVisto }, given - told, how);
    return { ...order, totalVisto: { ...totalVisto, contado: fromCents(Math.max(given, told)) } };
  },
});
