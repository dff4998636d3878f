/** Updates batches with stock movements. Only `moveStock` may change what a batch holds. */
import { BatchSchema, type BatchJson } from "#schema/batch/batch_pb.js";
import {
  MovimentoEstoqueSchema,
  type MovedBatchJson,
  type MovimentoEstoqueJson,
} from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { BatchInfoJson, ProdutoJson } from "#schema/produto/produto_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { round } from "../../../../src/core/money/money.ts";
import { isBlocked, isUsable, statusOf } from "../../../../src/modules/stock/shared/expiry.ts";
import { sourceFacts } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { keepWithOwner } from "../../../core/samples/examples.ts";

keepWithOwner(BatchSchema.typeName, ({ productId }) => productId);

const exactly = (quantity: number) => round(quantity, 6);

/** Less than this is no goods, but what parts of a piece that were rounded one by one add up to. */
export const TRACE = 0.001;

/** Whether the movement needs usable batches: expired and blocked ones can still be written off, moved or returned. */
const wantsFresh = ({ origem }: MovimentoEstoqueJson) => sourceFacts(origem).takesFromShelf;

/** Prepares a batch for storing, including its state, by which lists are filtered. */
export const settled = (batch: BatchJson): BatchJson => ({ ...batch, status: statusOf(batch) });

type RenameFollower = (context: Context, before: BatchJson, batchNumber: string) => void;
const renameFollowers: RenameFollower[] = [];
/** Registers a function that updates copies of a batch's number after a correction. */
export const followRenamed = (follower: RenameFollower): void => void renameFollowers.push(follower);

/** Updates copies of the number, so that buyers of a batch are found by it. */
export function renameBatch(context: Context, before: BatchJson, batchNumber: string): void {
  const movements = context.records(MovimentoEstoqueSchema);
  const moved = movements.list({
    match: { produtoId: before.productId },
    conditions: [{ fieldName: "lotes[*].batchNumber", value: before.batchNumber }],
    limit: 0,
  });
  for (const movement of moved) {
    const lotes = movement.lotes?.map((share) => (share.id === before.id ? { ...share, batchNumber } : share));
    movements.update(movement.id!, { ...movement, lotes }, { version: false });
  }
  for (const follow of renameFollowers) follow(context, before, batchNumber);
}

/** Batches of a product in a location with stock, sorted by expiry date. */
export function heldBatches(context: Context, productId: string, stockId: string): BatchJson[] {
  // Most companies have none, and each line of a sale asks for them.
  if (!context.store.oldest(BatchSchema.typeName, context.orgId)) return [];
  const day = ({ expirationDate }: BatchJson) => (expirationDate ? Date.parse(expirationDate) : Infinity);
  const age = ({ createdAt = "", batchNumber = "" }: BatchJson) => `${createdAt} ${batchNumber}`;
  return context
    .records(BatchSchema)
    .list({ match: { productId, stockId }, conditions: [{ fieldName: "quantity", operator: "GT", value: "0" }] })
    .sort((a, b) => (day(a) === day(b) ? age(a).localeCompare(age(b)) : day(a) - day(b)));
}

/** Quantity in all batches of a product in a location. */
export const inBatches = (context: Context, productId: string, stockId: string): number =>
  context.records(BatchSchema).sum("quantity", { match: { productId, stockId } });

/** Expired and blocked batches with stock, which cannot be sold or used. */
const spoiledBatches = (context: Context, match: { productId?: string; stockId?: string }): BatchJson[] =>
  context
    .records(BatchSchema)
    .list({ match, conditions: [{ fieldName: "quantity", operator: "GT", value: "0" }], limit: 0 })
    .filter((batch) => !isUsable(batch));

export const isBlockedBatch = (context: Context, id: string): boolean =>
  isBlocked(context.records(BatchSchema).find(id) ?? {});

/** Whether a chosen batch can be sold, and holds enough. */
export function canGive(context: Context, { id = "" }: BatchInfoJson = {}, quantity: number): boolean {
  const batch = id ? context.records(BatchSchema).find(id) : undefined;
  return batch !== undefined && isUsable(batch) && (batch.quantity ?? 0) >= quantity;
}

/** Quantity that cannot be sold or used, in one or all locations. Batches in `known` are treated as good. */
export function spoiled(
  context: Context,
  { id: productId, hasBatchControl }: ProdutoJson,
  stockId?: string,
  known?: ReadonlySet<string>,
  onlyBlocked = false,
): { quantity: number; isBlocked: boolean } {
  const found = hasBatchControl ? spoiledBatches(context, { productId, ...(stockId && { stockId }) }) : [];
  const batches = found.filter((batch) => !known?.has(batch.id!) && (!onlyBlocked || isBlocked(batch)));
  return {
    quantity: exactly(batches.reduce((sum, { quantity = 0 }) => sum + quantity, 0)),
    isBlocked: batches.some(isBlocked),
  };
}

/** The balance without expired and blocked batches. */
export const usableStock = (context: Context, product: ProdutoJson, stockId?: string): number =>
  exactly(
    ((stockId ? product.estoques?.[stockId]?.quantidade : product.quantidadeEstoqueTotal) ?? 0) -
      spoiled(context, product, stockId).quantity,
  );

/** As `usableStock`, for many products at once. */
export function usableStocks(context: Context): (product: ProdutoJson) => number {
  const gone = new Map<string, number>();
  for (const { productId = "", quantity = 0 } of spoiledBatches(context, {}))
    gone.set(productId, (gone.get(productId) ?? 0) + quantity);
  return ({ id = "", quantidadeEstoqueTotal = 0, hasBatchControl }) =>
    exactly(quantidadeEstoqueTotal - (hasBatchControl ? (gone.get(id) ?? 0) : 0));
}

/** Quantity of a product in a location beyond its batches; negative if more was sold than they held. */
export const besideBatches = (context: Context, { id = "", estoques = {} }: ProdutoJson, stockId: string): number =>
  exactly((estoques[stockId]?.quantidade ?? 0) - inBatches(context, id, stockId));

/** Quantity of a product in a location without a batch. */
export const withoutBatch = (context: Context, product: ProdutoJson, stockId: string): number =>
  Math.max(besideBatches(context, product, stockId), 0);

/** Generates the next number for batches without a known one: "L0001" and so on. */
export function freeBatchNumber(context: Context): string {
  const batches = context.records(BatchSchema);
  for (let next = batches.count() + 1; ; next++) {
    const batchNumber = `L${String(next).padStart(4, "0")}`;
    if (!batches.exists({ match: { batchNumber } })) return batchNumber;
  }
}

/**
 * Finds the batch in the movement's location, since the id may be that of another location. A batch with the same number but another expiry date
 * is a different one.
 */
function batchThere(
  context: Context,
  { id = "", batchNumber, expirationDate }: BatchInfoJson,
  { produtoId, estoqueId, quantidade = 0 }: MovimentoEstoqueJson,
) {
  const batches = context.records(BatchSchema);
  const named = id
    ? (context.store.get(BatchSchema.typeName, context.orgId, id)?.data as BatchJson | undefined)
    : undefined;
  const isHere = named?.productId === produtoId && named?.stockId === estoqueId;
  const number = named?.batchNumber ?? batchNumber;
  const own = isHere ? batches.find(id) : undefined;
  if (own || !number) return { here: own, named };
  const dayIn = ({ expirationDate: moment }: BatchInfoJson | BatchJson) => (moment ? dayOf(moment) : "");
  const day = dayIn(named ?? { expirationDate });
  const rank = (batch: BatchJson) => (batch.quantity ? (isUsable(batch) ? 0 : 1) : 2);
  const same = batches
    .list({ match: { productId: produtoId, stockId: estoqueId, batchNumber: number } })
    .toSorted((a, b) => rank(a) - rank(b) || dayIn(a).localeCompare(dayIn(b)));
  const dated = same.find((batch) => dayIn(batch) === day);
  const undated = same.find((batch) => !dayIn(batch));
  return { here: dated ?? (day && quantidade > 0 ? undated : same[0]), named };
}

/** Supplier of incoming goods. */
const sellerOf = ({
  origem,
  pessoaId,
  pessoaNome,
}: MovimentoEstoqueJson): Pick<BatchJson, "supplierId" | "supplierName"> =>
  sourceFacts(origem).isPurchase && pessoaId ? { supplierId: pessoaId, supplierName: pessoaNome } : {};

/** As `batchThere`, but creates a missing batch. */
function batchFor(
  context: Context,
  info: BatchInfoJson,
  movement: MovimentoEstoqueJson,
  product: ProdutoJson | undefined,
): BatchJson {
  const { here, named } = batchThere(context, info, movement);
  if (here) return here;
  const { quantity: _1, status: _2, id: _3, createdAt: _4, fields: _5, ...known } = named ?? {};
  return context.records(BatchSchema).create(
    settled({
      batchNumber: info.batchNumber || freeBatchNumber(context),
      expirationDate: info.expirationDate,
      manufacturingDate: info.manufacturingDate,
      ...sellerOf(movement),
      ...known,
      productId: movement.produtoId,
      productName: product?.nome ?? movement.produtoNome,
      stockId: movement.estoqueId,
      stockName: movement.estoqueNome,
      userId: context.caller.user?.id,
      userName: context.caller.user?.name,
    }),
  );
}

type Share = { info: BatchInfoJson; quantity: number };

const sharesOf = (lotes: readonly MovedBatchJson[] = []): Share[] =>
  lotes.map(({ quantidade = 0, saldo: _, ...info }) => ({ info, quantity: quantidade }));

/** Distributes outgoing goods over batches: the chosen one, else those that expire first. The rest has no batch. */
function outgoing(
  context: Context,
  { nome, un, hasBatchControl }: ProdutoJson,
  movement: MovimentoEstoqueJson,
  known: ReadonlySet<string>,
): Share[] {
  const { produtoId = "", estoqueId = "", estoqueNome, origem } = movement;
  // Without batch control, old batches are used up too, so that they never hold more than the stock.
  const batch = hasBatchControl ? movement.batch : undefined;
  const wanted = -movement.quantidade!;
  const isAllowed = (one: BatchJson) =>
    !hasBatchControl || !wantsFresh(movement) || known.has(one.id!) || isUsable(one);
  const { here, named } = batch ? batchThere(context, batch, movement) : {};
  // Fiscal notes and counts cannot be refused: take from their batch what it has.
  if ((batch?.id || batch?.batchNumber) && !sourceFacts(origem).isFact) {
    const number = here?.batchNumber ?? named?.batchNumber ?? batch.batchNumber;
    const refuse = (reason: string) =>
      new Refusal(409, "LOTE_INDISPONIVEL", `O lote ${number} de ${nome} ${reason} Escolha outro lote.`);
    if (!here) throw refuse(`não está em ${estoqueNome}.`);
    if (!isAllowed(here)) throw refuse(isBlocked(here) ? "está bloqueado." : "está vencido.");
    if ((here.quantity ?? 0) < wanted)
      throw refuse(`tem só ${quantityText(here.quantity ?? 0)} ${un} em ${estoqueNome}.`);
    return [{ info: here, quantity: wanted }];
  }
  const held = heldBatches(context, produtoId, estoqueId).filter((one) => isAllowed(one));
  const rank = (one: BatchJson) => (one.id === here?.id ? 0 : isUsable(one) ? 1 : 2);
  let open = exactly(wanted);
  return held
    .toSorted((a, b) => rank(a) - rank(b))
    .flatMap((one) => {
      const quantity = Math.min(open, one.quantity!);
      open = exactly(open - quantity);
      return quantity > 0 ? [{ info: one, quantity }] : [];
    });
}

/**
 * Updates batches for a movement, whose quantity has a sign; answers the batches. `known` are the line's earlier batches, which are not refused
 * for having expired since.
 */
export function moveBatches(
  context: Context,
  product: ProdutoJson | undefined,
  movement: MovimentoEstoqueJson,
  known: ReadonlySet<string>,
): MovedBatchJson[] {
  const { quantidade = 0, batch, lotes, estornoDeId } = movement;
  const isOut = quantidade < 0;
  let shares = sharesOf(lotes);
  if (!estornoDeId && !lotes) {
    if (!product || !(isOut || product.hasBatchControl)) return [];
    if (isOut) shares = outgoing(context, product, movement, known);
    else if (batch?.id || batch?.batchNumber) shares = [{ info: batch, quantity: quantidade }];
  }
  return shares.map(({ info, quantity }) => {
    const target = batchFor(context, info, movement, product);
    const held = exactly((target.quantity ?? 0) + (isOut ? -quantity : quantity));
    if (held < 0) {
      throw new Refusal(
        409,
        "LOTE_INDISPONIVEL",
        `Do lote ${target.batchNumber} de ${target.productName} restam ${quantityText(target.quantity ?? 0)}: o que já saiu não pode ser estornado.`,
      );
    }
    // A batch created by choosing it has no supplier yet.
    const seller = isOut || estornoDeId || target.supplierId ? {} : sellerOf(movement);
    const dates = isOut || target.expirationDate ? {} : { expirationDate: info.expirationDate };
    const { id, batchNumber, expirationDate } = context
      .records(BatchSchema)
      .update(target.id!, settled({ ...target, ...seller, ...dates, quantity: held }), { version: false });
    return { id, batchNumber, expirationDate, quantidade: quantity, saldo: held };
  });
}

/** Splits a movement by batches. The part without one has no id; it is negative if goods were assigned to a batch later. */
export function byBatch({
  lotes = [],
  quantidade = 0,
}: MovimentoEstoqueJson): { id?: string; batchNumber?: string; quantidade: number }[] {
  const shares = lotes.map((share) => ({
    id: share.id,
    batchNumber: share.batchNumber,
    quantidade: share.quantidade ?? 0,
  }));
  const rest = exactly(quantidade - shares.reduce((sum, share) => sum + share.quantidade, 0));
  return rest ? [...shares, { quantidade: rest }] : shares;
}

/** The part of each batch of a sale that returns, without earlier returns. */
export function returnedBatches(
  sold: MovimentoEstoqueJson,
  earlier: readonly MovimentoEstoqueJson[],
  quantity: number,
): MovedBatchJson[] {
  let open = quantity;
  return (sold.lotes ?? []).flatMap((share) => {
    // In another location, the goods form a batch of their own, with the same number and expiry date.
    const back = earlier
      .flatMap(({ lotes = [] }) => lotes)
      .filter(
        ({ id, batchNumber, expirationDate }) =>
          id === share.id || (batchNumber === share.batchNumber && expirationDate === share.expirationDate),
      );
    const left = exactly(share.quantidade! - back.reduce((sum, { quantidade = 0 }) => sum + quantidade, 0));
    const taken = Math.min(open, left);
    if (taken <= 0) return [];
    open = exactly(open - taken);
    return { ...share, quantidade: taken };
  });
}
