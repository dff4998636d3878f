/** Batches go with the movements of their product: `moveStock` calls this, nobody else changes what a batch holds. */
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

/** Expired and blocked ones may still be written off, moved or sent back. */
const wantsFresh = ({ origem }: MovimentoEstoqueJson) => sourceFacts(origem).takesFromShelf;

/** A batch as it is stored: its state goes with it, so that lists can be filtered by it. */
export const settled = (batch: BatchJson): BatchJson => ({ ...batch, status: statusOf(batch) });

type RenameFollower = (context: Context, before: BatchJson, batchNumber: string) => void;
const renameFollowers: RenameFollower[] = [];
/** For records that name a batch by its number: they follow when somebody corrects that. */
export const followRenamed = (follower: RenameFollower): void => void renameFollowers.push(follower);

/** Whoever looks for the buyers of a batch finds them by its number of today. */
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

/** The batches of a product in one location that hold something, the one that expires first at the head. */
export function heldBatches(context: Context, productId: string, stockId: string): BatchJson[] {
  const day = ({ expirationDate }: BatchJson) => (expirationDate ? Date.parse(expirationDate) : Infinity);
  const age = ({ createdAt = "", batchNumber = "" }: BatchJson) => `${createdAt} ${batchNumber}`;
  return context
    .records(BatchSchema)
    .list({ match: { productId, stockId }, conditions: [{ fieldName: "quantity", operator: "GT", value: "0" }] })
    .sort((a, b) => (day(a) === day(b) ? age(a).localeCompare(age(b)) : day(a) - day(b)));
}

/** What all batches of a product in one location hold. */
export const inBatches = (context: Context, productId: string, stockId: string): number =>
  context.records(BatchSchema).sum("quantity", { match: { productId, stockId } });

/** Batches that hold something nobody may sell or use: expired ones, and those that somebody has blocked. */
const spoiledBatches = (context: Context, match: { productId?: string; stockId?: string }): BatchJson[] =>
  context
    .records(BatchSchema)
    .list({ match, conditions: [{ fieldName: "quantity", operator: "GT", value: "0" }], limit: 0 })
    .filter((batch) => !isUsable(batch));

export const isBlockedBatch = (context: Context, id: string): boolean =>
  isBlocked(context.records(BatchSchema).find(id) ?? {});

/** Whether a chosen batch can be sold, and holds as much. */
export function canGive(context: Context, { id = "" }: BatchInfoJson = {}, quantity: number): boolean {
  const batch = id ? context.records(BatchSchema).find(id) : undefined;
  return batch !== undefined && isUsable(batch) && (batch.quantity ?? 0) >= quantity;
}

/** What is there of a product and cannot be sold or used, in one location or in all, but for batches that are `known` to be good. */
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

/** What people can count on: the balance without what is spoiled. */
export const usableStock = (context: Context, product: ProdutoJson, stockId?: string): number =>
  exactly(
    ((stockId ? product.estoques?.[stockId]?.quantidade : product.quantidadeEstoqueTotal) ?? 0) -
      spoiled(context, product, stockId).quantity,
  );

/** The same for many products at once. */
export function usableStocks(context: Context): (product: ProdutoJson) => number {
  const gone = new Map<string, number>();
  for (const { productId = "", quantity = 0 } of spoiledBatches(context, {}))
    gone.set(productId, (gone.get(productId) ?? 0) + quantity);
  return ({ id = "", quantidadeEstoqueTotal = 0, hasBatchControl }) =>
    exactly(quantidadeEstoqueTotal - (hasBatchControl ? (gone.get(id) ?? 0) : 0));
}

/** What a product has in a location beyond its batches; below 0 where more has left than they held. */
export const besideBatches = (context: Context, { id = "", estoques = {} }: ProdutoJson, stockId: string): number =>
  exactly((estoques[stockId]?.quantidade ?? 0) - inBatches(context, id, stockId));

/** What a product has in a location without belonging to any batch. */
export const withoutBatch = (context: Context, product: ProdutoJson, stockId: string): number =>
  Math.max(besideBatches(context, product, stockId), 0);

/** "L0001" and so on, for batches whose number nobody knows. */
export function freeBatchNumber(context: Context): string {
  const batches = context.records(BatchSchema);
  for (let next = batches.count() + 1; ; next++) {
    const batchNumber = `L${String(next).padStart(4, "0")}`;
    if (!batches.exists({ match: { batchNumber } })) return batchNumber;
  }
}

/**
 * The batch that is meant, as it stands in the movement's location: an id may name the one that goods were moved from.
 * Under one number, goods with another last day are another batch: they would be sold for too long, or written off too soon.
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

/** Who has sold what comes in. */
const sellerOf = ({
  origem,
  pessoaId,
  pessoaNome,
}: MovimentoEstoqueJson): Pick<BatchJson, "supplierId" | "supplierName"> =>
  sourceFacts(origem).isPurchase && pessoaId ? { supplierId: pessoaId, supplierName: pessoaNome } : {};

/** The same, made where it does not exist yet. */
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

/** What goes out: of the chosen batch, else of those that expire first. What none of them holds belongs to no batch. */
function outgoing(
  context: Context,
  { nome, un, hasBatchControl }: ProdutoJson,
  movement: MovimentoEstoqueJson,
  known: ReadonlySet<string>,
): Share[] {
  const { produtoId = "", estoqueId = "", estoqueNome, origem } = movement;
  // Batches from before the control was switched off are used up all the same, so that they never hold more than there is.
  const batch = hasBatchControl ? movement.batch : undefined;
  const wanted = -movement.quantidade!;
  const isAllowed = (one: BatchJson) =>
    !hasBatchControl || !wantsFresh(movement) || known.has(one.id!) || isUsable(one);
  const { here, named } = batch ? batchThere(context, batch, movement) : {};
  // A fiscal note has been issued already, and what a count missed is gone: their batch is followed as far as it goes.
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
 * Takes the movement, whose quantity bears its sign, from batches or puts it into them, and answers which ones. `known`
 * are those that the same line had before: what was sold in time is no longer refused for its date.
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
    // A batch that was made when it was chosen does not know yet who sold it.
    const seller = isOut || estornoDeId || target.supplierId ? {} : sellerOf(movement);
    const dates = isOut || target.expirationDate ? {} : { expirationDate: info.expirationDate };
    const { id, batchNumber, expirationDate } = context
      .records(BatchSchema)
      .update(target.id!, settled({ ...target, ...seller, ...dates, quantity: held }), { version: false });
    return { id, batchNumber, expirationDate, quantidade: quantity, saldo: held };
  });
}

/** A movement by batch. What moved without one comes under no number; it may be less than nothing when goods were put into a batch. */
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

/** Of what a sale took from batches, the part that comes back: what earlier returns brought counts no more. */
export function returnedBatches(
  sold: MovimentoEstoqueJson,
  earlier: readonly MovimentoEstoqueJson[],
  quantity: number,
): MovedBatchJson[] {
  let open = quantity;
  return (sold.lotes ?? []).flatMap((share) => {
    // In another location it goes on as a batch of its own, with the same number and last day.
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
