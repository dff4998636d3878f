/** Goods leave stock once for each line of a sale, and come back when the line or the sale is cancelled. */
import { isDeepStrictEqual } from "node:util";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ItemComposicaoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isPumped } from "../../../../src/modules/orders/shared/pumped.ts";
import { documentLabel, documentType, isFromStore } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { stockParts, type Part } from "../../../../src/modules/products/shared/composition.ts";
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

/** A sale from another program that was over before it came here. */
const isPast = ({ importado, dataHoraFechamento = "", dataHoraRegistro = "" }: PedidoJson): boolean =>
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

/** What a visitor of the store buys was looked at before he paid: a payment finds no sale that cannot be. */
const isOwed = (context: Context, order: PedidoJson): boolean => isFromStore(order) && !context.caller.user;

/** Fuel from a pump is in the car already, also when it is sold by hand at its nozzle: nobody refuses it for want of stock. */
const isInTheCar = (context: Context, line: PedidoProdutoJson): boolean =>
  isPumped(line) ||
  (Number(line.postoNumBico) > 0 &&
    context.records(BicoSchema).exists({ match: { numero: Number(line.postoNumBico), produtoId: line.produtoId } }));

/** A kit leaves as its parts; each has a key of its own, so that it moves once. */
function partsOf(context: Context, order: PedidoJson, line: PedidoProdutoJson): StockLine[] {
  const product = context.records(ProdutoSchema).find(line.variationProductId || line.produtoId!);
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

/** What so much of a sold line brings back, into the place and the batches from which it was taken. */
export const partsBack = (
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  quantidade: number,
): StockLine[] =>
  partsOf(context, order, { ...line, quantidade }).map(
    ({ lineId, produtoId, variationProductId, quantidade: out, valorUnitario }) => ({
      lineId,
      produtoId,
      variationProductId,
      quantidade: -out,
      valorUnitario,
      returnOf: { origem: SALE, origemId: order.id!, lineId },
    }),
  );

/** What decides where a line's goods are. Other programs send empty members that a stored line does not have. */
const stateOf = ({ produtoId, variationProductId, quantidade, composicao, batch, serial }: PedidoProdutoJson) =>
  JSON.stringify([
    produtoId,
    variationProductId || "",
    Number(quantidade ?? 0),
    (composicao ?? []).map((part) => [part.id, part.produtoId || "", Number(part.quantidade ?? 0)]),
    batch?.id || "",
    serial?.ids ?? [],
  ]);

/** What is lent stays with the customer when a cycle is cancelled or deleted: it comes back by its custody. */
const isLent = ({ tipo, situacao }: PedidoJson, { comodato }: PedidoProdutoJson): boolean =>
  tipo === "TIPO_CONTRACT" && situacao === "CANCELADO" && Boolean(comodato);

const isInRegister = (
  context: Context,
  { produtoId = "", variationProductId }: Pick<PedidoProdutoJson, "produtoId" | "variationProductId">,
): boolean => context.records(ProdutoSchema).find(variationProductId || produtoId) !== undefined;

/** The products that services use up, such as the shampoo of a bath, also within the services that one is made of. */
function usedUp({ servicos = [], estoqueId }: PedidoJson): StockLine[] {
  const linesOf = (parts: readonly ItemComposicaoJson[], times: number, key: string): StockLine[] =>
    parts.flatMap(({ id, tipo, itemId, quantidade, composicao = [], ...part }) => {
      const [lineId, amount] = [`${key}/${id}`, times * Number(quantidade ?? 0)];
      if (composicao.length) return linesOf(composicao, amount, lineId);
      // Forms send the member that they don't use as an empty text.
      const produtoId = part.produtoId || (tipo === "PRODUTO" && itemId);
      return produtoId ? [{ lineId, produtoId, quantidade: -amount, estoqueId: estoqueId || undefined }] : [];
    });
  return servicos.flatMap(({ id = "", quantidade, composicao = [] }) =>
    linesOf(composicao, Number(quantidade ?? 0), id),
  );
}

/** A document that was done before keeps what it has moved; only what differs since moves. */
function settleMaterials(
  context: Context,
  order: PedidoJson,
  before: PedidoJson | undefined,
  isOut: (order: PedidoJson) => boolean,
): void {
  const took = before && isOut(before) ? usedUp(before) : [];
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

/** Moves what has changed since the document was stored last. `formerOf` names the lines from which others took over their goods. */
export function settleStock(
  context: Context,
  order: PedidoJson,
  before: PedidoJson | undefined,
  formerOf?: JoinedLines["formerOf"],
): PedidoJson {
  const atOnce = salesSettings(context).baixaEstoqueMomento !== "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO";
  const isSale = !documentType(order.tipo).isOffer;
  // With an authorised note goods are on their way, whether they are paid or not.
  const hasLeft = ({ situacao, nfeSituacao, nfceSituacao }: PedidoJson) =>
    isSale &&
    (situacao === "FECHADO" ||
      (situacao === "PENDENTE" && (atOnce || nfeSituacao === "AUTORIZADA" || nfceSituacao === "AUTORIZADA")));
  const isDone = hasLeft(order);
  const away = isDone || order.situacao !== "PENDENTE" ? undefined : onTrucks(context, order);
  // A unit or batch that was named is taken at once: nobody else may choose it, and no payment finds it gone. What is on the
  // road or with the customer can't be sold to others either.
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
    // A sale is finished also when a product was deleted since: there is no stock left to take it from.
    const leaves =
      (isOut(line) || (isKnown && isLent(order, line))) &&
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
  // Lines that were taken out.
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
 * Goods of a batch that was blocked since they were sold stay in the house. Others take their place by themselves, unless
 * somebody has named the batch or a note that was sent names it. Answers why they can't leave; nothing when they can.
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

/** Everything that the document took is back, as before it is deleted, but for what its customer was lent. */
export function returnStock(context: Context, order: PedidoJson): PedidoJson {
  const materials = usedUp(order).map(({ lineId }) => lineId);
  if (materials.length) reverseStock(context, documentOf(order), materials);
  const produtos = order.produtos?.map((line) => {
    if (!line.stockDecreaseApplied || isLent({ ...order, situacao: "CANCELADO" }, line)) return line;
    takeBack(context, order, line);
    return { ...line, stockDecreaseApplied: false };
  });
  return { ...order, produtos };
}
