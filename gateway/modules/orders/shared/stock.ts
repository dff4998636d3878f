/** Moves stock for sales: goods leave once for each line, and return when the line or the sale is cancelled. */
import { isDeepStrictEqual } from "node:util";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ItemComposicaoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isPumped } from "../../../../src/modules/orders/shared/pumped.ts";
import { documentLabel, documentType, isFromStore } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isKit, stockParts, type Part } from "../../../../src/modules/products/shared/composition.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { isLent } from "../../../../src/modules/orders/shared/lent.ts";
import { lineNamed } from "../../../../src/modules/orders/shared/lineKeys.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { isBlockedBatch } from "../../stock/shared/batches.ts";
import {
  moveStock,
  movementOf,
  nameParty,
  reverseStock,
  type StockDocument,
  type StockLine,
} from "../../stock/shared/moveStock.ts";
import { onTrucks } from "../../stock/shared/whereabouts.ts";
import type { FormerLine, JoinedLines } from "./ownLines.ts";
import { salesSettings } from "./settings.ts";

const SALE = "VENDA";

/** Whether the sale was finished in another program before it was imported. */
export const isPast = ({ importado, dataHoraFechamento = "", dataHoraRegistro = "" }: PedidoJson): boolean =>
  Boolean(importado && dataHoraFechamento) && dataHoraFechamento < dataHoraRegistro;

const documentOf = (order: PedidoJson, isOwed = false): StockDocument => ({
  ...(isOwed && { isOwed }),
  origem: SALE,
  origemId: order.id!,
  origemNumero: String(order.numero ?? ""),
  referencia: documentLabel(order),
  pessoaId: order.pessoa?.id,
  pessoaNome: order.pessoa?.nome,
  createdAt: isPast(order) ? order.createdAt : undefined,
});

/** Sales of the online store were checked before the payment, which must not be refused now for lack of stock. */
const isOwed = (context: Context, order: PedidoJson): boolean => isFromStore(order) && !context.caller.user;

/** Fuel is in the car already, even if the sale was entered by hand: never refuse it for lack of stock. */
const isInTheCar = (context: Context, line: PedidoProdutoJson): boolean =>
  isPumped(line) ||
  (Number(line.postoNumBico) > 0 &&
    context.records(BicoSchema).exists({ match: { numero: Number(line.postoNumBico), produtoId: line.produtoId } }));

/** The stock entries of a line. A kit has one for each part, with keys of their own, so that each is moved once. */
function partsOf(
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  product = context.records(ProdutoSchema).find(productIdOf(line)),
): StockLine[] {
  const own = { partId: "", produtoId: line.produtoId!, quantidade: Number(line.quantidade ?? 0) };
  const parts = product ? stockParts(product, own.quantidade, line.composicao as Part[] | undefined) : [own];
  return parts.map(({ partId, produtoId, quantidade }) => ({
    lineId: partId ? `${line.id}/${partId}` : line.id!,
    produtoId: partId ? produtoId : line.produtoId!,
    variationProductId: partId ? undefined : line.variationProductId || undefined,
    quantidade: -quantidade,
    estoqueId: order.estoqueId || undefined,
    valorUnitario: Number(line.valorUnitario ?? 0),
    ...(!partId && {
      batch: line.batch?.id ? { id: line.batch.id, batchNumber: line.batch.batchNumber } : undefined,
      serial: line.serial,
    }),
  }));
}

/** The stock entries of a line as they have left, though its product may be a kit only since, or no more, or be deleted. */
function partsGone(context: Context, order: PedidoJson, line: PedidoProdutoJson): StockLine[] {
  const product = context.records(ProdutoSchema).find(productIdOf(line));
  const otherwise = { id: line.produtoId, ...product, composto: !isKit(product ?? {}), composicaoFixa: false };
  const ways = [product, otherwise].map((one) => partsOf(context, order, line, one));
  const hasLeft = ({ lineId }: StockLine) => movementOf(context, documentOf(order), lineId);
  return ways.find((parts) => parts.some(hasLeft)) ?? ways[0]!;
}

/** The stock entries for returning a quantity of a sold line, to the place and batches from which it was taken. */
export const partsBack = (
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  quantidade: number,
): StockLine[] =>
  partsGone(context, order, { ...line, quantidade }).map(
    ({ lineId, produtoId, variationProductId, quantidade: out, valorUnitario }) => ({
      lineId,
      produtoId,
      variationProductId,
      quantidade: -out,
      valorUnitario,
      returnOf: { origem: SALE, origemId: order.id!, lineId },
    }),
  );

/** The members of a line that affect stock. Other programs send empty members that a stored line lacks. */
const stateOf = ({ produtoId, variationProductId, quantidade, composicao, batch, serial }: PedidoProdutoJson) =>
  JSON.stringify([
    produtoId,
    variationProductId || "",
    Number(quantidade ?? 0),
    (composicao ?? []).map((part) => [part.id, part.produtoId || "", Number(part.quantidade ?? 0)]),
    batch?.id || "",
    serial?.ids ?? [],
    serial?.serialNumbers ?? [],
  ]);

/** Lent goods stay with the customer when a cycle is cancelled or deleted; they return through their custody record. */
const staysOut = ({ tipo, situacao }: PedidoJson, line: PedidoProdutoJson): boolean =>
  tipo === "TIPO_CONTRACT" && situacao === "CANCELADO" && isLent(line);

const isInRegister = (
  context: Context,
  { produtoId = "", variationProductId }: Pick<PedidoProdutoJson, "produtoId" | "variationProductId">,
): boolean => context.records(ProdutoSchema).find(variationProductId || produtoId) !== undefined;

/** Products that services use up, such as the shampoo of a bath, including services within services. */
function usedUp({ servicos = [], estoqueId }: PedidoJson): StockLine[] {
  const linesOf = (parts: readonly ItemComposicaoJson[], times: number, key: string): StockLine[] =>
    parts.flatMap(({ id, tipo, itemId, quantidade, composicao = [], ...part }) => {
      const [lineId, amount] = [`${key}/${id}`, times * Number(quantidade ?? 0)];
      if (composicao.length) return linesOf(composicao, amount, lineId);
      // Forms send the unused member as an empty text.
      const produtoId = part.produtoId || (tipo === "PRODUTO" && itemId);
      return produtoId ? [{ lineId, produtoId, quantidade: -amount, estoqueId: estoqueId || undefined }] : [];
    });
  return servicos.flatMap(({ id = "", quantidade, composicao = [] }) =>
    linesOf(composicao, Number(quantidade ?? 0), id),
  );
}

/** The same with what the register says of them, for papers and reports. */
export const materialsOf = (context: Context, order: PedidoJson) =>
  usedUp(order).map(({ produtoId = "", quantidade }) => {
    const { codigoProduto: codigo, nome, un } = context.records(ProdutoSchema).find(produtoId) ?? {};
    return { produtoId, codigo, nome, un, quantidade: -quantidade };
  });

/** The materials that have left stock. Of an open document it is not today's settings that tell whether they have. */
function takenBefore(
  context: Context,
  before: PedidoJson | undefined,
  isOut: (order: PedidoJson) => boolean,
): StockLine[] {
  if (before?.situacao === "PENDENTE")
    return usedUp(before).filter(({ lineId }) => movementOf(context, documentOf(before), lineId));
  return before && isOut(before) ? usedUp(before) : [];
}

/** Moves the materials of services. Finished documents keep what they have moved; only differences are moved. */
function settleMaterials(
  context: Context,
  order: PedidoJson,
  before: PedidoJson | undefined,
  isOut: (order: PedidoJson) => boolean,
): void {
  const took = takenBefore(context, before, isOut);
  const takes = isOut(order) && !isPast(order) ? usedUp(order) : [];
  const [known, wanted] = [took, takes].map((lines) => new Map(lines.map((line) => [line.lineId, line])));
  const gone = took.filter(({ lineId }) => !wanted!.has(lineId)).map(({ lineId }) => lineId);
  if (gone.length) reverseStock(context, documentOf(order), gone);
  const changed = takes.filter(
    (line) => !isDeepStrictEqual(line, known!.get(line.lineId)) && isInRegister(context, line),
  );
  if (changed.length) moveStock(context, documentOf(order, isOwed(context, order)), changed);
}

const withFormer = (part: StockLine, { id = "" }: PedidoProdutoJson, former: FormerLine | undefined): StockLine =>
  former
    ? {
        ...part,
        inPlaceOf: {
          origem: SALE,
          origemId: former.orderId,
          lineId: `${former.lineId}${part.lineId.slice(id.length)}`,
        },
      }
    : part;

/** Moves the stock of lines that have changed since the document was last stored. `formerOf` tells from which lines others took over their goods. */
export function settleStock(
  context: Context,
  order: PedidoJson,
  before: PedidoJson | undefined,
  formerOf?: JoinedLines["formerOf"],
): PedidoJson {
  const atOnce = salesSettings(context).baixaEstoqueMomento !== "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO";
  const isSale = !documentType(order.tipo).isOffer;
  // Goods have left with an authorised note, even if they are not paid.
  const hasLeft = ({ situacao, nfeSituacao, nfceSituacao }: PedidoJson) =>
    isSale &&
    (situacao === "FECHADO" ||
      (situacao === "PENDENTE" && (atOnce || nfeSituacao === "AUTORIZADA" || nfceSituacao === "AUTORIZADA")));
  const isDone = hasLeft(order);
  const away = isDone || order.situacao !== "PENDENTE" ? undefined : onTrucks(context, order);
  // Whether goods leave stock before the payment: a chosen unit or batch is reserved at once, and goods on the road or with the customer cannot be
  // sold to others.
  const isOut = ({ id, batch, serial }: PedidoProdutoJson) =>
    isDone ||
    (isSale &&
      order.situacao === "PENDENTE" &&
      Boolean(batch?.id || serial?.ids?.length || (away && away(id).least > 0)));
  settleMaterials(context, order, before, hasLeft);
  const known = new Map(before?.produtos?.map((line) => [line.id, line]));
  const document = documentOf(order, isOwed(context, order));
  const isSamePlace = order.estoqueId === before?.estoqueId;

  const produtos = order.produtos?.map((line) => {
    const stored = known.get(line.id);
    known.delete(line.id);
    const isKnown = Boolean(stored?.stockDecreaseApplied);
    // If a product was deleted, the sale can still be closed: there is no stock to take it from.
    const leaves =
      (isOut(line) || (isKnown && staysOut(order, line))) &&
      Boolean(line.produtoId) &&
      !line.skipStockDecrease &&
      (isKnown || isInRegister(context, line));
    if (isKnown && (!leaves || !isSamePlace || stateOf(stored!) !== stateOf(line))) takeBack(context, order, stored!);
    else if (isKnown) return line;
    if (leaves)
      moveStock(
        context,
        isInTheCar(context, line) ? { ...document, isOwed: true } : document,
        partsOf(context, order, line).map((part) => withFormer(part, line, formerOf?.(line.id))),
      );
    return leaves === Boolean(line.stockDecreaseApplied) ? line : { ...line, stockDecreaseApplied: leaves };
  });
  // Return the goods of removed lines.
  for (const line of known.values()) if (line.stockDecreaseApplied) takeBack(context, order, line);
  if (before && before.pessoa?.id !== order.pessoa?.id && before.produtos?.some((line) => line.stockDecreaseApplied))
    nameParty(context, document);
  return { ...order, produtos };
}

function takeBack(context: Context, order: PedidoJson, line: PedidoProdutoJson): void {
  const ids = [
    line.id!,
    ...partsOf(context, order, line).map(({ lineId }) => lineId),
    ...(line.composicao ?? []).map((part) => `${line.id}/${part.id}`),
  ];
  reverseStock(context, documentOf(order), [...new Set(ids)]);
}

/**
 * Why goods cannot leave because their batch was blocked after the sale; nothing if they can. Another batch is used automatically, unless the
 * batch was chosen or is named in a sent note.
 */
export function whyBlocked(context: Context, order: PedidoJson, lineIds: readonly string[]): string {
  const document = documentOf(order);
  const label = documentLabel(order);
  for (const line of order.produtos ?? []) {
    if (!lineIds.includes(line.id!) || !line.stockDecreaseApplied) continue;
    const parts = partsOf(context, order, line);
    const lots = parts.flatMap(({ lineId }) => movementOf(context, document, lineId)?.lotes ?? []);
    const blocked = lots.find(({ id = "" }) => isBlockedBatch(context, id));
    if (!blocked) continue;
    const what = `${label}: o lote ${blocked.batchNumber} de ${line.nome} foi bloqueado`;
    if (line.batch?.id || line.serial?.ids?.length) return `${what}. Escolha outro no pedido, ou libere o lote.`;
    const names = ({ vendaItemId, rastro = [] }: NfeProdutoJson) =>
      lineNamed(order, vendaItemId) === line.id &&
      rastro.some(({ lote }) => lote === blocked.batchNumber?.slice(0, 20));
    const note = [order.nfeId, order.nfceId]
      .flatMap((id) => (id ? (context.records(NfeSchema).find(id) ?? []) : []))
      .find(
        ({ situacao, produtos = [] }) => (situacao === "AUTORIZADA" || situacao === "PENDENTE") && produtos.some(names),
      );
    if (note) return `${what}, e a nota ${note.numero} já diz esse lote. Libere o lote, ou cancele a nota.`;
    try {
      context.transaction(() => {
        takeBack(context, order, line);
        moveStock(context, document, parts);
      });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return `${what}, e não há outros para pôr no lugar. Libere o lote, ou espere a reposição.`;
    }
  }
  return "";
}

/** Returns all goods of a document before it is deleted, except those lent to the customer. */
export function returnStock(context: Context, order: PedidoJson): PedidoJson {
  const materials = usedUp(order).map(({ lineId }) => lineId);
  if (materials.length) reverseStock(context, documentOf(order), materials);
  const produtos = order.produtos?.map((line) => {
    if (!line.stockDecreaseApplied || staysOut({ ...order, situacao: "CANCELADO" }, line)) return line;
    takeBack(context, order, line);
    return { ...line, stockDecreaseApplied: false };
  });
  return { ...order, produtos };
}
