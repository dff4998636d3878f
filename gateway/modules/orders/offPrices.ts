/**
 * How much less a sale brings than a stranger would have paid. Each way to a lower price has a measure of its own, and `offPrices`
 * says which of them count.
 */
import { AbastecimentoSchema } from "#schema/abastecimento/abastecimento_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import type { ItemComposicaoJson, PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoAlteracaoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { lineTotal, percentOf, round, toCents, type Cents } from "../../../src/core/money/money.ts";
import { hasOwnTerms } from "../../../src/modules/orders/shared/lent.ts";
import { isFromStore } from "../../../src/modules/orders/shared/documentTypes.ts";
import {
  limitsOfOrder,
  releasedLines,
  soldLines,
  termsOf,
  type SoldLine,
} from "../../../src/modules/orders/shared/limits.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { isCash, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isCounted, isMeasured } from "../../../src/modules/products/shared/counted.ts";
import { costOfPiece } from "../../../src/modules/products/shared/costs.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { leastFor, SOME_CENTS } from "../forecourt/shared/fuels.ts";
import { methodOf } from "../titles/shared/titles.ts";
import { withDiscounts } from "./shared/discounts.ts";
import { costWithParts, goodsIn, itemOfPart, listPrice, usualParts } from "./shared/lines.ts";
import { machineName } from "./shared/machines.ts";
import { pricesNamedIn, priceToHandOver, withoutPlaces } from "./shared/namedGoods.ts";
import { ENTERED, orders } from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";
import { isUnusual, lendsName } from "./unusualPurchases.ts";

/** What is missing in all of them. One that brings more makes up for no other. */
const missingIn = <Line>(lines: readonly Line[] | undefined, missing: (line: Line) => Cents): Cents =>
  (lines ?? []).reduce((sum, line) => sum + Math.max(0, missing(line)), 0);

/** What is missing to the goods of a sale. What is lent or rented out by contract comes back, and fuel has the price of its pump. */
const missingToGoods = (
  context: Context,
  order: PedidoJson,
  missing: (line: PedidoProdutoJson, product: ProdutoJson) => Cents,
): Cents => {
  const comesBack = hasOwnTerms(order);
  return missingIn(order.produtos, (line) => {
    const product =
      comesBack(line) || isPumped(line) ? undefined : context.records(ProdutoSchema).find(productIdOf(line));
    return product ? missing(line, product) : 0;
  });
};

/** What went off typed prices, without what somebody has released. */
export function letOff(order: PedidoJson): Cents {
  if (!order.limites?.userId) return 0;
  const { linhas = [], geralValor } = termsOf(order);
  const released = order.liberacao?.userId ? releasedLines(order) : new Set();
  const rented = new Set(order.produtos?.filter(hasOwnTerms(order)).map(({ id }) => id));
  const offAll = Math.max(0, toCents(geralValor) - toCents(order.liberacao?.geralValor));
  const offLines = missingIn(
    linhas.filter(({ id }) => !released.has(id) && !rented.has(id)),
    ({ quantidade, valorUnitario, valorUnitarioOriginal, descontoValor }) =>
      toCents(descontoValor) +
      Math.max(0, lineTotal(valorUnitarioOriginal, quantidade) - lineTotal(valorUnitario, quantidade)),
  );
  return offAll + offLines;
}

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

const HOUR = 3_600_000;

/** Guests who sit at a table for an evening order more than once, and go when they have ordered nothing for so long. */
const LONGEST_PAUSE = 1.5 * HOUR;
function isSeated({ consumptionControl, alteracoes = [] }: PedidoJson): boolean {
  const entered = alteracoes.flatMap(({ tipo, createdAt = "" }) => (tipo === ENTERED ? createdAt : [])).toSorted();
  const moments = [...entered.map(Date.parse), Date.now()];
  return (
    Boolean(consumptionControl) &&
    new Set(entered.map((moment) => moment.slice(0, 16))).size > 1 &&
    moments.every((moment, index) => moment - (moments[index - 1] ?? moment) < LONGEST_PAUSE)
  );
}

/**
 * Whether somebody ordered so long ago that it may have been anybody: the sale can be waiting for a stranger who pays what it costs
 * today. At the counter everybody pays within the hour, and at home when the courier comes.
 */
function isOldIn(order: PedidoJson): (entered: PedidoAlteracaoJson) => boolean {
  const isBrought = Boolean(order.delivery?.statusHistory?.length);
  const hours = isSeated(order) || isBrought ? 12 : 1;
  return ({ tipo, createdAt }) => tipo === ENTERED && Date.now() - Date.parse(createdAt ?? "") > hours * HOUR;
}

/** How much less some lines ask for than the same costs now in `usual`. */
const belowList = (
  context: Context,
  order: PedidoJson,
  usual: PedidoJson,
  isMeant: (line: PedidoProdutoJson) => unknown,
): Cents =>
  missingToGoods(context, order, (line, product) => {
    if (!isMeant(line)) return 0;
    const price = listPrice(context, usual, product) + Number(line.valorPartes ?? 0);
    return lineTotal(price, line.quantidade) - lineTotal(line.valorUnitarioOriginal, line.quantidade);
  });

/**
 * How much less price tables ask for than anybody pays who is not known. A customer's own table counts as well, since anybody can
 * write a name on a sale, and so do prices of old orders that have gone up since.
 */
function cheaperTables(context: Context, order: PedidoJson, withCustomers: boolean): Cents {
  const { pessoa, tabelaPreco } = order;
  const usual = { ...order, tabelaPreco: "", pessoa: undefined };
  const old = new Set(withCustomers ? order.alteracoes?.filter(isOldIn(order)).map(({ id }) => id) : []);
  const isOwn = (line: PedidoProdutoJson) =>
    (withCustomers && pessoa?.id) || old.has(line.id) || tabelaPreco || line.tabelaPreco;
  return belowList(context, order, usual, isOwn);
}

/** What a customer's own prices took off where friends could buy in his name. In cash it is told anyway. */
export function offForFriends(context: Context, order: PedidoJson): Cents {
  if (order.pagamentos?.some(isCash)) return 0;
  const off = cheaperTables(context, order, true) - cheaperTables(context, order, false);
  // Few have own prices, and what somebody has bought takes longer to find.
  return off && lendsName(context, order) ? off : 0;
}

/** What an order of the online store brings less than at the counter, where anybody could order what a stranger pays in cash. */
export function belowCounter(context: Context, order: PedidoJson): Cents {
  if (!isFromStore(order) || !order.pagamentos?.some(isCash)) return 0;
  const usual = { ...order, tabelaPreco: "", pessoa: undefined, deviceInfo: undefined };
  return Math.max(0, belowList(context, order, usual, () => true) - cheaperTables(context, order, true));
}

/** Tables that give way to the one of a payment method. One that was chosen for the sale holds for every method. */
const USUAL_LISTS = ["", "avista", "aprazo"];

/** What a table that somebody has chosen for the sale takes off, such as that for wholesale. */
export function belowChosenTable(context: Context, order: PedidoJson): Cents {
  const isMeant = (line: PedidoProdutoJson) => !USUAL_LISTS.includes(line.tabelaPreco || order.tabelaPreco || "");
  const usual = { ...order, tabelaPreco: "", pessoa: undefined };
  return order.produtos?.some(isMeant) ? belowList(context, order, usual, isMeant) : 0;
}

/**
 * What is missing to the prices of a payment method, such as those on credit, and who has received it. The payment window applies
 * them before; several orders that are paid together, or a single call, go without.
 */
export function belowTerms(context: Context, order: PedidoJson): { userId?: string; cents: Cents } {
  const isDear = ({ formaPagamentoId }: PedidoPagamentoJson) =>
    methodOf(context, formaPagamentoId)?.tabelaPreco === "aprazo";
  const payment = order.pagamentos?.find((one) => one.userId && isEffective(one) && isDear(one));
  if (!payment || !USUAL_LISTS.includes(order.tabelaPreco ?? "")) return { cents: 0 };
  const cents = missingToGoods(context, order, (line, product) => {
    const [due, usual] = ["aprazo", "avista"].map((table) => listPrice(context, order, product, table));
    const asked = Math.max(usual!, Number(line.valorUnitario ?? 0) - Number(line.valorPartes ?? 0));
    return lineTotal(due, line.quantidade) - lineTotal(asked, line.quantidade);
  });
  return { userId: payment.userId, cents };
}

/** What fuel that was sold by hand brings less than its pump has shown since. What was typed off its price counts by itself. */
const belowPump = (context: Context, order: PedidoJson): Cents =>
  missingIn(order.produtos, (line) => {
    const fillUps = context.records(AbastecimentoSchema);
    const ids = line.postoAbastecimentoIds ?? [];
    const shown = ids.reduce((all, id) => all + leastFor(context, fillUps.find(id)), 0);
    const missing = shown - lineTotal(line.valorUnitarioOriginal, line.quantidade);
    return missing > SOME_CENTS * ids.length ? missing : 0;
  });

/** What goods without a price in the register bring less than they cost. */
const belowCost = (context: Context, order: PedidoJson): Cents =>
  missingToGoods(context, order, (line, product) =>
    toCents(line.valorUnitarioOriginal)
      ? 0
      : lineTotal(costWithParts(context, product, usualParts(context, line)), line.quantidade) -
        toCents(line.valorTotal),
  );

/** The names of parts that are in no register: somebody has typed them. */
const typedParts = (context: Context, parts: readonly ItemComposicaoJson[] = []): string[] =>
  parts.flatMap((part) => [
    ...(itemOfPart(context, part) ? [] : [`${part.un} ${part.nome}`]),
    ...typedParts(context, part.composicao),
  ]);

const productOf = (context: Context, line: SoldLine): ProdutoJson | undefined =>
  line.isService ? undefined : context.records(ProdutoSchema).find(productIdOf(line));

/** What somebody has written beside the name that an item has in the register: behind it, and in the line's other texts. */
function writtenIn(context: Context, line: SoldLine): { name: string; all: string } {
  const { nome = "", produtoId = "", isService, color, size, obs, observacao, composicao, serial, batch } = line;
  const item = isService ? context.records(ServicoSchema).find(produtoId) : productOf(context, line);
  const name = nome.replace(item?.nome ?? "", "").trim();
  const units = [...(serial?.serialNumbers ?? []), batch?.batchNumber];
  return {
    name,
    all: [name, ...typedParts(context, composicao), color, size, obs, observacao, ...units].filter(Boolean).join("; "),
  };
}

/**
 * What lines bring less than the dearest item whose name somebody has written into them: whoever packs the goods or does the work
 * goes by that.
 */
function underOthersNames(context: Context, order: PedidoJson): Cents {
  const lines = soldLines(order).map((line) => ({ line, text: writtenIn(context, line) }));
  const texts = lines.map(({ text }) => text.all);
  const hasNames = lines.some(({ text }) => text.name);
  const priceIn = pricesNamedIn(context, texts, hasNames);
  return missingIn(lines, ({ line: { quantidade, valorUnitario, valorUnitarioOriginal }, text }) => {
    const asked = Math.max(Number(valorUnitario ?? 0), Number(valorUnitarioOriginal ?? 0));
    return lineTotal(priceIn(text.all), quantidade) - lineTotal(asked, quantidade);
  });
}

export const notesOf = (order: PedidoJson): string => {
  const { obs, previsaoEntregaDescricao, customerPurchase = {}, delivery = {}, servicos = [] } = order;
  const { commitmentNumber, contractNumber, orderNumber } = customerPurchase;
  // The store's own orders have the company's address there.
  const place = isFromStore(order) ? "" : delivery.pickupLocationName;
  const ofDelivery = [previsaoEntregaDescricao, delivery.deliveryInstructions, place];
  const ofServices = servicos.flatMap((line) => [line.obs, line.observacao]);
  return [obs, commitmentNumber, contractNumber, orderNumber, ...ofDelivery, ...ofServices].filter(Boolean).join("; ");
};

/**
 * What the notes on a sale and on its services name that is dearer than all in it, and didn't before. They may as well speak of another
 * purchase, and those of a repair speak of the customer's machine.
 */
export function namedInNotes(context: Context, order: PedidoJson, before?: PedidoJson): Cents {
  const text = notesOf(order);
  if (!text || machineName(order.os) || (before && notesOf(before) === text)) return 0;
  const dearest = Math.max(0, ...soldLines(order).map((line) => Number(line.valorUnitarioOriginal ?? 0)));
  const goods = withoutPlaces(text);
  const price = Math.max(pricesNamedIn(context, [goods], true)(goods), priceToHandOver(context, goods));
  const named = toCents(price) - toCents(dearest);
  return Math.max(0, named - (before ? namedInNotes(context, before) : 0));
}

/** Coupons that were typed at the till. One of the online store came with its cart, for what it gave there. */
function typedCoupon(context: Context, { cupomAplicado, convertidoDeId = "" }: PedidoJson): Cents {
  const ofCart = cupomAplicado && convertidoDeId ? orders(context).find(convertidoDeId)?.cupomAplicado : undefined;
  const brought = ofCart?.cupomId === cupomAplicado?.cupomId ? toCents(ofCart?.valor) : 0;
  return Math.max(0, toCents(cupomAplicado?.valor) - brought);
}

const ruled = ({ descontoAplicado, cupomAplicado }: PedidoJson): Cents =>
  toCents(descontoAplicado?.valor) + toCents(cupomAplicado?.valor);

/**
 * What rules and coupons give beyond what anybody gets who just walks in: a name, a price table, a coupon, an order of the online
 * store and one of last week's promotion can be written by whoever receives the money.
 */
function byConditions(context: Context, order: PedidoJson): Cents {
  if (!ruled(order)) return 0;
  const createdAt = new Date().toISOString();
  const isOld = isOldIn(order);
  const alteracoes = order.alteracoes?.map((one) => (isOld(one) ? { ...one, createdAt } : one));
  const plain = { ...order, alteracoes, pessoa: undefined, tabelaPreco: "", deviceInfo: undefined, cupomCodigo: "" };
  const produtos = order.produtos?.map((line) => ({ ...line, tabelaPreco: "" }));
  const usual = withDiscounts(context, { ...plain, produtos }, { ...plain, cupomAplicado: undefined });
  return Math.max(0, ruled(order) - ruled(usual));
}

/** What an agreement takes off. */
export const agreedOff = (context: Context, { tipo, partnership, servicos }: PedidoJson): Cents =>
  tipo === "TIPO_AUTHORIZATION" && partnership?.partnershipId
    ? missingIn(servicos, ({ servicoId = "", valorUnitarioOriginal, quantidade }) => {
        const price = context.records(ServicoSchema).find(servicoId)?.valorUnitario;
        return lineTotal(price, quantidade) - lineTotal(valorUnitarioOriginal, quantidade);
      })
    : 0;

/** Whether an agreement is for whoever the sale names. One without a list of holders is for everybody. */
function isHolder(context: Context, { partnership = {} }: PedidoJson): boolean {
  const { partnershipId, titularId: personId } = partnership;
  const holders = context.records(PartnershipContactSchema);
  const isListed = (match: object) => Boolean(holders.first({ match: { partnershipId, ...match } }));
  return Boolean(personId) && (isListed({ personId }) || !isListed({}));
}

/** How much is missing to whole pieces. */
const missingTo = (quantity: number): number => Math.ceil(round(quantity, 6)) - round(quantity, 6);

/** What is missing to whole parts. A recipe may take half a can; a part of a kit, or a part that was chosen for it, leaves as a whole. */
function cutParts(context: Context, line: SoldLine, isWhole: boolean): Cents {
  if (!line.composicao?.length) return 0;
  const [quantity, usual] = [Number(line.quantidade ?? 0), new Map(goodsIn(usualParts(context, line)))];
  const isCut = isWhole && !Number.isInteger(quantity);
  // A kilo out of a sack of 15 is a fifteenth of it, whoever has rounded it.
  const isUsual = (id: string, each: number) => Math.abs((usual.get(id) ?? 0) - each) < 1e-5;
  return missingIn(goodsIn(line.composicao), ([id, each]) => {
    const part = isCut || !isUsual(id, each) ? context.records(ProdutoSchema).find(id) : undefined;
    if (!part || !isCounted(part)) return 0;
    return lineTotal(listPrice(context, {}, part) || costOfPiece(part), missingTo(quantity * each));
  });
}

/**
 * Whether a line has its price by the piece. Of hours and weights there are halves and quarters. The register's unit counts, which is
 * not typed with the sale.
 */
function isByPiece(context: Context, line: SoldLine): boolean {
  if (isPumped(line)) return false;
  if (line.isService) return !isMeasured(context.records(ServicoSchema).find(line.produtoId ?? "") ?? { un: line.un });
  const product = productOf(context, line);
  return Boolean(product && !isMeasured(product));
}

/** Half a lesson is given here and there, and half a cake sold every day. The tenth of a bottle is a receipt for the door. */
const [DEAR, LEAST] = [200_00, 0.25];
const isPortion = ({ valorUnitario, quantidade }: SoldLine): boolean =>
  toCents(valorUnitario) < DEAR && Number(quantidade ?? 0) >= LEAST;

const cutOff = ({ valorUnitario, quantidade }: SoldLine): Cents =>
  lineTotal(valorUnitario, missingTo(Number(quantidade ?? 0)));

/** What is missing to whole pieces where portions are usual. */
export const cutPortions = (context: Context, lines: readonly SoldLine[]): Cents =>
  missingIn(lines, (line) => (isPortion(line) && isByPiece(context, line) ? cutOff(line) : 0));

/** What is missing to whole pieces elsewhere. */
const cutPieces = (context: Context, order: PedidoJson): Cents =>
  missingIn(soldLines(order), (line) => {
    if (isPumped(line)) return 0;
    const product = productOf(context, line);
    const isWhole = line.isService || Boolean(product && isCounted(product));
    const isCut = !isPortion(line) && isByPiece(context, line);
    return Math.max(isCut ? cutOff(line) : 0, cutParts(context, line, isWhole));
  });

const costOf = (context: Context, parts: readonly ItemComposicaoJson[] = []): number =>
  parts.reduce((sum, { produtoId, itemId, quantidade, composicao }) => {
    const cost = composicao?.length
      ? costOf(context, composicao)
      : costOfPiece(context.records(ProdutoSchema).find(produtoId || itemId || ""));
    return sum + cost * Number(quantidade ?? 0);
  }, 0);

/** So much of a dish's price another ingredient may cost more. */
const SWAPPED_PERCENT = 30;

/** What was put into a kit, and has no price at which it would have raised that of the kit. */
function unpricedParts(context: Context, line: SoldLine): Cents {
  const [now, usual] = [line.composicao, usualParts(context, line)].map((parts) => new Map(goodsIn(parts)));
  const changes = [...new Set([...now!.keys(), ...usual!.keys()])].flatMap((id) => {
    const product = context.records(ProdutoSchema).find(id);
    const more = (now!.get(id) ?? 0) - (usual!.get(id) ?? 0);
    const price = product ? listPrice(context, {}, product) : 0;
    if (!product || (price && more > 0)) return [];
    return { more, worth: price || costOfPiece(product), isIngredient: !price && isMeasured(product) };
  });
  const worthOf = (some: typeof changes): Cents =>
    some.reduce((sum, { more, worth }) => sum + toCents(worth * more * Number(line.quantidade ?? 0)), 0);
  const [ingredients, others] = [true, false].map((is) => changes.filter(({ isIngredient }) => isIngredient === is));
  // A dish costs the same with beef in place of as much chicken, though not with shrimps.
  const added = ingredients!.reduce((sum, { more }) => sum + more, 0);
  const dearer = worthOf(ingredients!);
  const isSwap = round(added, 6) <= 0 && dearer <= percentOf(toCents(line.valorTotal), SWAPPED_PERCENT);
  return worthOf(others!) + (isSwap ? 0 : dearer);
}

/** What chosen parts of kits and services cost beyond what their line brings. What they cost as the register has them is no news. */
const dearParts = (context: Context, order: PedidoJson): Cents =>
  missingIn(soldLines(order), (line) => {
    if (!line.composicao?.length || line.comodato) return 0;
    const [cost, usual] = [line.composicao, usualParts(context, line)].map((parts) =>
      lineTotal(costOf(context, parts), line.quantidade),
    );
    const brings = toCents(line.valorTotal) - toCents(line.descontoRateado);
    // Small materials belong to the price of a service.
    const included = line.isService ? Math.round(brings / 2) : 0;
    return Math.max(cost! - Math.max(usual!, brings), unpricedParts(context, line) - included);
  });

/** What the lines themselves bring too little, whoever buys and pays: all of them, or those of one colleague. */
export function offLines(context: Context, order: PedidoJson, userId?: string): Cents {
  const isMeant = (line: { userId?: string }) => userId === undefined || line.userId === userId;
  const { produtos, servicos } = order;
  const own = { ...order, produtos: produtos?.filter(isMeant), servicos: servicos?.filter(isMeant) };
  const goods = belowCost(context, own) + belowPump(context, own);
  return cutPieces(context, own) + dearParts(context, own) + goods + underOthersNames(context, own);
}

/**
 * What went off the prices of a sale. With other payments than cash nobody keeps a small discount, but friends get any table, the
 * prices of a customer who buys more than he ever did, and buy for the first time as often as they like.
 */
export function offPrices(context: Context, order: PedidoJson): Cents {
  const isInCash = Boolean(order.pagamentos?.some(isCash));
  const forAnybody = cheaperTables(context, order, false) + typedCoupon(context, order);
  const forHim = cheaperTables(context, order, true) + byConditions(context, order);
  const isSuspect = isInCash || (forHim > forAnybody && isUnusual(context, order));
  const others =
    offLines(context, order) +
    (isHolder(context, order) ? 0 : agreedOff(context, order)) +
    belowTerms(context, order).cents;
  return others + (isSuspect ? forHim : forAnybody) + (isInCash ? letOff(order) : farOff(context, order));
}
