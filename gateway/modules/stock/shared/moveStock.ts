/**
 * The only place that moves stock. Balance and movement are changed together, in the caller's transaction, so that a balance is always the sum of
 * its movements.
 */
import { BatchSchema, type BatchJson } from "#schema/batch/batch_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import {
  MovimentoEstoqueSchema,
  type MovedBatchJson,
  type MovimentoEstoqueJson,
} from "#schema/movimentoestoque/movimentoestoque_pb.js";
import {
  ProdutoSchema,
  type BatchInfoJson,
  type EstoqueJson,
  type ProdutoJson,
  type SerialInfoJson,
} from "#schema/produto/produto_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { createHash } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { round } from "../../../../src/core/money/money.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import { costOfPiece } from "../../../../src/modules/products/shared/costs.ts";
import { isStanding, sourceFacts, type StockSource } from "../../../../src/modules/stock/shared/sources.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound, Refusal } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId, Records } from "../../../core/records.ts";
import { keepWithOwner } from "../../../core/samples/examples.ts";
import {
  byBatch,
  heldBatches,
  inBatches,
  isBlockedBatch,
  moveBatches,
  returnedBatches,
  spoiled,
  TRACE,
} from "./batches.ts";
import { doubtInventories } from "./changedInventories.ts";
import { standingLocation } from "./locations.ts";
import { cleanSerial, moveSerials, returnedSerials } from "./serials.ts";

/** The document that causes movements. `origem`, `origemId` and the line's id form the idempotency key of a line. */
export interface StockDocument {
  origem: StockSource;
  origemId: string;
  origemNumero?: string;
  /** Name of the document, such as "Pedido 1284", or a note's access key. */
  referencia?: string;
  motivo?: string;
  pessoaId?: string;
  pessoaNome?: string;
  /** Time of the movement, if not now. */
  createdAt?: string;
  /** The goods are paid: move them even if there are not enough. */
  isOwed?: boolean;
}

export interface StockLine {
  /** Id of the line, which must stay the same in repeated calls. */
  lineId: string;
  produtoId: string;
  /** The chosen variation, which moves instead of its parent. */
  variationProductId?: string;
  /** Positive comes in, negative goes out; 0 undoes the line's movement. */
  quantidade: number;
  /** Missing: the default location. */
  estoqueId?: string;
  /** Cost of an incoming unit, which updates the average cost. */
  custoUnitario?: number;
  valorUnitario?: number;
  /**
   * Batch, for products with batch control. Without one, outgoing goods are taken from the batches that expire first. For incoming goods it is
   * found by id or number, or created.
   */
  batch?: BatchInfoJson;
  /** Moves only goods without a batch. */
  ofNoBatch?: boolean;
  /** Serial numbers, for products that have them: existing ones for outgoing goods; incoming ones may be new. */
  serial?: SerialInfoJson;
  /** The line whose goods are returned, to the batches from which they were taken. */
  returnOf?: { origem: StockSource; origemId: string; lineId: string };
  /**
   * The line of another document that had these goods until now. They are taken again from the same place, batches and units, without checking
   * the stock.
   */
  inPlaceOf?: { origem: StockSource; origemId: string; lineId: string };
  /** Id of the movement that this one corrects; undoing it undoes this one. */
  corrigeId?: string;
}

// Keep the movements of an example product that stays in use: its balance is their sum.
keepWithOwner(MovimentoEstoqueSchema.typeName, ({ produtoId }) => produtoId);

/** `origem` of corrections: see corrections.ts. */
export const CORRECTION = "CORRECAO";

/** Rounds a quantity to remove binary noise; recipes and fuels have decimals. */
const exactly = (quantity: number) => round(quantity, 6);

const idOf = (...key: (string | number)[]) => createHash("sha256").update(key.join("\n")).digest("hex").slice(0, 24);

const sizeOf = ({ tipo, quantidade = 0 }: MovimentoEstoqueJson) => (tipo === "SAIDA" ? -quantidade : quantidade);

interface LineState {
  /** The line's valid movement. */
  open?: MovimentoEstoqueJson;
  /** The line's last movement, whether undone or not. */
  last?: MovimentoEstoqueJson;
  /** Id for the next movement. */
  nextId: string;
}

function stateOf(context: Context, { origem, origemId }: StockDocument, lineId: string): LineState {
  const movements = context.records(MovimentoEstoqueSchema);
  let last: MovimentoEstoqueJson | undefined;
  for (let turn = 0; ; turn++) {
    const nextId = idOf(origem, origemId, lineId, turn);
    const movement = movements.find(nextId);
    if (!movement?.estornadoPorId) return { open: movement, last: movement ?? last, nextId };
    last = movement;
  }
}

/** Valid movement of a document's line, with batches and serial numbers; nothing if it was undone. */
export const movementOf = (context: Context, document: Pick<StockDocument, "origem" | "origemId">, lineId: string) =>
  stateOf(context, document, lineId).open;

/** Whether the line has the same batch and serial numbers as its movement. */
function isSameChoice({ batch, serial }: MovimentoEstoqueJson, line: StockLine): boolean {
  if ((line.batch?.id ?? "") !== (batch?.id ?? "") || (line.batch?.batchNumber ?? "") !== (batch?.batchNumber ?? ""))
    return false;
  if (line.returnOf && !line.serial) return true;
  const { ids = [], serialNumbers = [] } = line.serial ?? {};
  const moved = (ids.length ? serial?.ids : serial?.serialNumbers) ?? [];
  return isDeepStrictEqual(new Set(ids.length ? ids : serialNumbers.map(cleanSerial)), new Set(moved));
}

/** Makes the movements match the lines, and answers them. An unchanged line does nothing; a changed one is undone and moved again. */
export function moveStock(
  context: Context,
  document: StockDocument,
  lines: readonly StockLine[],
): MovimentoEstoqueJson[] {
  if (!document.origem || !document.origemId) throw new Error("A stock movement needs the document that causes it.");
  return context.transaction(() => lines.flatMap((line) => moveLine(context, document, line) ?? []));
}

function moveLine(
  context: Context,
  { isOwed, ...document }: StockDocument,
  line: StockLine,
): MovimentoEstoqueJson | undefined {
  const quantity = exactly(line.quantidade);
  const productId = productIdOf(line);
  const { open, last, nextId: freeId } = stateOf(context, document, line.lineId);
  if (open) {
    const isSame =
      open.produtoId === productId &&
      sizeOf(open) === quantity &&
      (!line.estoqueId || line.estoqueId === open.estoqueId) &&
      isSameChoice(open, line);
    if (isSame) return open;
    takeBack(context, open);
  }
  if (quantity === 0) return undefined;
  const product = storedProduct(context, productId);
  if (!product) throw notFound("O produto não está mais no cadastro.");
  // Refuse new goods of a deleted product; returned ones are accepted, since they were sold once.
  const isNew = quantity > 0 && !last && (sourceFacts(document.origem).bringsGoods || document.origem === "AJUSTE");
  if (isNew && !context.records(ProdutoSchema).find(productId))
    throw invalid(`${product.nome} foi excluído do cadastro. Restaure o produto para dar entrada da mercadoria.`);
  // What was sold before the product had variations comes back as what it was.
  const sold = line.returnOf && quantity > 0 ? movementOf(context, line.returnOf, line.returnOf.lineId) : undefined;
  if (document.origem !== "AJUSTE" && sold?.produtoId !== productId) checkVariation(product, line);
  const former = takenBefore(context, line, productId, quantity);
  const place = former?.estoqueId || line.estoqueId || placeOf(context, line) || open?.estoqueId;
  const location = standingLocation(context, place);
  const { lineId: _1, variationProductId: _2, quantidade: _3, returnOf, inPlaceOf: _4, ofNoBatch, ...details } = line;
  const movement: MovimentoEstoqueJson = {
    ...document,
    ...details,
    ...(ofNoBatch && { lotes: [] }),
    ...(former && { lotes: former.lotes ?? [], serial: former.serial }),
    ...(returnOf && returned(context, returnOf, line, quantity)),
    quantidade: quantity,
    produtoId: productId,
    estoqueId: location.id,
    estoqueNome: location.nome,
  };
  const nextId = open ? stateOf(context, document, line.lineId).nextId : freeId;
  // Accept the line's former batches, even if expired since; blocked ones only if the quantity becomes smaller.
  const isLess = last !== undefined && quantity < 0 && quantity > sizeOf(last);
  const known = (last?.lotes ?? []).filter(({ id = "" }) => isLess || !isBlockedBatch(context, id));
  // Ignore the part that a correction has moved to another place.
  const elsewhere = last?.produtoId === productId ? last.quantidadeCorrigida : 0;
  const posted = post(context, product, nextId, movement, known, { isOwed: isOwed || Boolean(former), elsewhere });
  if (document.createdAt) doubtInventories(context, document.createdAt, location.id);
  const isEarlier = quantity > 0 && document.createdAt !== undefined;
  const moved = isEarlier ? amongLater(context, posted, line.custoUnitario) : posted;
  if (quantity > 0 && sourceFacts(document.origem).bringsGoods) takeSoldBefore(context, moved);
  const source = returnOf ? movementOf(context, returnOf, returnOf.lineId) : last;
  const kept =
    source?.produtoId === productId && source.correcaoIds?.length ? keepCorrected(context, source, moved) : moved;
  if (last?.estornadoPorId && last.produtoId === productId && sizeOf(last) === quantity) {
    if (last.estoqueId === moved.estoqueId) for (const follow of againFollowers) follow(context, last, moved);
    if (quantity > 0 && sourceFacts(document.origem).bringsGoods) averageAnew(context, moved, last.createdAt);
  }
  return kept;
}

/** Changes the average cost that entries of a time have found, since these goods lay there too, or below 0 did not. */
function changeFound(
  context: Context,
  { id, produtoId = "", createdAt = "" }: MovimentoEstoqueJson,
  { quantidade, custoUnitario }: Required<Pick<MovimentoEstoqueJson, "quantidade">> & { custoUnitario?: number },
  until = "",
): number | undefined {
  const movements = context.records(MovimentoEstoqueSchema);
  const later = movements
    .list({
      match: { produtoId },
      conditions: [{ fieldName: "createdAt", operator: "GT", value: createdAt }],
      orderBy: [{ fieldName: "createdAt" }],
      limit: 0,
    })
    .filter((one) => one.id !== id);
  const now = storedProduct(context, produtoId)?.quantidadeEstoqueTotal ?? 0;
  let total = later.reduce((left, one) => left - sizeOf(one), now - quantidade);
  let first: number | undefined;
  for (const one of later) {
    const { tipo, estornoDeId, custoMedioAnterior: found = 0 } = one;
    if (tipo === "ENTRADA" && !estornoDeId && (!until || one.createdAt! < until)) {
      first ??= found;
      const goods = { quantidade, custoUnitario, ...(quantidade < 0 && { estornoDeId: id }) };
      const custoMedioAnterior = averageCost({ custoMedio: found, quantidadeEstoqueTotal: exactly(total) }, goods);
      if (custoMedioAnterior !== found) movements.update(one.id!, { ...one, custoMedioAnterior }, { version: false });
    }
    total += sizeOf(one);
  }
  return first;
}

/** Goods that are entered for an earlier day: an inventory of a past day asks the next entry after it what goods had cost. */
function amongLater(context: Context, entry: MovimentoEstoqueJson, custoUnitario?: number): MovimentoEstoqueJson {
  const custoMedioAnterior = changeFound(context, entry, { quantidade: entry.quantidade!, custoUnitario });
  if (custoMedioAnterior === undefined) return entry;
  const movements = context.records(MovimentoEstoqueSchema);
  return movements.update(entry.id!, { ...entry, custoMedioAnterior }, { version: false });
}

type BatchShare = ReturnType<typeof byBatch>[number];

/** Matches two lists of batches: the same batch first, then one with the same number. */
function* matched(here: BatchShare[], there: BatchShare[], onlySame = false) {
  const isLike = [
    (a: BatchShare, b: BatchShare) => Boolean(a.id) && a.id === b.id,
    (a: BatchShare, b: BatchShare) => a.batchNumber === b.batchNumber,
    () => !onlySame,
  ];
  for (const isSame of isLike)
    for (const from of here)
      for (const to of there) {
        const amount = Math.min(from.quantidade, to.quantidade);
        if (amount <= 0 || !isSame(from, to)) continue;
        from.quantidade = exactly(from.quantidade - amount);
        to.quantidade = exactly(to.quantidade - amount);
        yield { from, to, amount };
      }
}

const batchInfo = ({ id, batchNumber }: BatchShare): BatchInfoJson | undefined =>
  id || batchNumber ? { id, batchNumber } : undefined;

/** Keeps corrections when a line changes: returned goods come from where the correction had put them, out of the same batches. */
function keepCorrected(
  context: Context,
  source: MovimentoEstoqueJson,
  moved: MovimentoEstoqueJson,
): MovimentoEstoqueJson {
  const movements = context.records(MovimentoEstoqueSchema);
  const { id = "", produtoId, estoqueId, referencia, pessoaId, pessoaNome, custoUnitario } = moved;
  const sign = moved.tipo === "SAIDA" ? -1 : 1;
  const putBy = (one: MovimentoEstoqueJson): (BatchShare & { part: MovimentoEstoqueJson; origemId: string })[] =>
    (one.correcaoIds ?? []).flatMap((origemId) =>
      correctionsOf(context, one, origemId)
        .filter(({ tipo }) => tipo === one.tipo)
        .flatMap((part) => [
          ...byBatch(restOf(context, part)).map((share) => ({ ...share, part, origemId })),
          // A correction may itself have been corrected.
          ...putBy(part),
        ]),
    );
  const put = putBy(source);
  const earlier = moved.devolucaoDeId
    ? movements
        .list({ match: { devolucaoDeId: moved.devolucaoDeId } })
        .filter((one) => one.id !== id && isStanding(one) && one.quantidadeCorrigida)
    : [];
  for (const one of earlier) Array.from(matched(byBatch(one), put));

  // Sold units are with their customer; of those in stock, take the corrected ones first.
  const corrected = new Set(put.flatMap(({ part }) => part.serial?.ids ?? []));
  const units = sign > 0 ? (moved.serial?.ids ?? []).toSorted((a, b) => +corrected.has(b) - +corrected.has(a)) : [];
  const correcaoIds = new Set<string>();
  let count = 0;
  // A newly chosen batch decides which goods leave.
  for (const { from, to, amount } of matched(byBatch(moved), put, sign < 0 && Boolean(moved.batch))) {
    const { part, origemId } = to as (typeof put)[number];
    const common = { corrigeId: id, ...(sign > 0 && part.produtoId !== produtoId && { custoUnitario }) };
    const named = units.splice(0, amount);
    const shares = [
      { quantity: named.length, serial: { ids: named } },
      { quantity: exactly(amount - named.length), serial: undefined },
    ];
    for (const { quantity, serial } of shares.filter((share) => share.quantity > 0)) {
      const key = `${id}/${count++}`;
      moveStock(context, { origem: CORRECTION, origemId, referencia, pessoaId, pessoaNome }, [
        {
          ...common,
          lineId: `${key} de`,
          produtoId: "",
          variationProductId: produtoId,
          estoqueId,
          quantidade: -sign * quantity,
          batch: batchInfo(from),
          serial,
        },
        {
          ...common,
          lineId: `${key} para`,
          produtoId: "",
          variationProductId: part.produtoId,
          estoqueId: part.estoqueId,
          quantidade: sign * quantity,
          batch: batchInfo(sign > 0 && moved.batch ? from : to),
          serial,
        },
      ]);
    }
    correcaoIds.add(origemId);
    moved = { ...moved, quantidadeCorrigida: exactly((moved.quantidadeCorrigida ?? 0) + amount) };
  }
  if (!correcaoIds.size) return moved;
  return movements.update(id, { ...moved, correcaoIds: [...correcaoIds] }, { version: false });
}

/** The movement of the other document's line, if it equals this one. */
function takenBefore(
  context: Context,
  { inPlaceOf, batch }: StockLine,
  productId: string,
  quantity: number,
): MovimentoEstoqueJson | undefined {
  const { open, last } = inPlaceOf ? stateOf(context, inPlaceOf, inPlaceOf.lineId) : {};
  const isSame =
    !open && last?.produtoId === productId && sizeOf(last) === quantity && (last.batch?.id ?? "") === (batch?.id ?? "");
  return isSame ? last : undefined;
}

/** Location of the chosen batch or unit, now or when it was sold. */
function placeOf(context: Context, { batch, serial, returnOf }: StockLine): string | undefined {
  const unit = serial?.ids?.[0];
  return (
    (returnOf && movementOf(context, returnOf, returnOf.lineId)?.estoqueId) ??
    (batch?.id ? context.records(BatchSchema).find(batch.id)?.stockId : undefined) ??
    (unit ? context.records(SerialSchema).find(unit)?.stockId : undefined)
  );
}

/** Batches and units that a return brings back, unless others are named. */
function returned(
  context: Context,
  { lineId, ...source }: NonNullable<StockLine["returnOf"]>,
  { batch, serial }: StockLine,
  quantity: number,
) {
  const sold = movementOf(context, source, lineId);
  if (!sold) return {};
  const earlier = context
    .records(MovimentoEstoqueSchema)
    .list({ match: { devolucaoDeId: sold.id } })
    .filter(isStanding);
  return {
    devolucaoDeId: sold.id,
    ...(!batch && { lotes: returnedBatches(sold, earlier, quantity) }),
    serial: serial ?? returnedSerials(sold, earlier, quantity),
  };
}

/** Assigns goods without a batch to one, without changing the balance. */
export function moveIntoBatch(
  context: Context,
  { id = "", productId = "", stockId, stockName, batchNumber }: BatchJson,
  quantity: number,
): void {
  if (!(quantity > 0)) return;
  const place = { produtoId: productId, estoqueId: stockId, estoqueNome: stockName };
  shareOut(
    context,
    idOf("lote", id, newId()),
    place,
    [{ id, batchNumber, quantidade: quantity }],
    "Mercadoria já em estoque",
  );
}

/** Changes the quantities of batches, but not the balance. */
function shareOut(
  context: Context,
  id: string,
  place: MovimentoEstoqueJson,
  lotes: MovedBatchJson[],
  motivo: string,
): void {
  const { produtoId = "", estoqueId, estoqueNome } = place;
  const [{ id: origemId, batchNumber }] = lotes;
  const movement = {
    origem: "LOTE",
    origemId,
    referencia: `Lote ${batchNumber}`,
    motivo,
    quantidade: 0,
    produtoId,
    estoqueId,
    estoqueNome,
    lotes,
  };
  post(context, storedProduct(context, produtoId), id, movement);
}

/** Subtracts goods that were sold before they came in from their new batch, which would hold too much otherwise. */
function takeSoldBefore(context: Context, movement: MovimentoEstoqueJson): void {
  const { id = "", lotes = [], produtoId = "", estoqueId = "", saldo = 0 } = movement;
  if (!lotes.length) return;
  let sold = exactly(inBatches(context, produtoId, estoqueId) - Math.max(saldo, 0));
  const gone = lotes.flatMap(({ saldo: _, quantidade = 0, ...batch }) => {
    const part = Math.min(sold, quantidade);
    if (part <= 0) return [];
    sold = exactly(sold - part);
    return { ...batch, quantidade: -part };
  });
  if (gone.length) shareOut(context, idOf("vendido antes", id), movement, gone, "Saiu antes de dar entrada");
}

/** Reverses `takeSoldBefore` when the entry is undone. */
function giveSoldBefore(context: Context, { id = "" }: MovimentoEstoqueJson): void {
  const taken = context.records(MovimentoEstoqueSchema).find(idOf("vendido antes", id));
  if (!taken) return;
  const lotes = taken.lotes!.map(({ saldo: _, quantidade = 0, ...batch }) => ({ ...batch, quantidade: -quantidade }));
  shareOut(context, idOf("estorno", taken.id!), taken, lotes, "Estorno: saiu antes de dar entrada");
}

/** Include deleted products, whose sold goods may be returned. */
const storedProduct = (context: Context, id: string) =>
  context.store.get(ProdutoSchema.typeName, context.orgId, id)?.data as ProdutoJson | undefined;

/** Adjustments may also move the parent's own stock, from before it had variations. */
export function checkVariation(product: ProdutoJson, { produtoId }: StockLine): void {
  if (product.id === produtoId && hasVariations(product)) {
    throw invalid(`Escolha a variação de ${product.nome}: o estoque é de cada uma delas.`, "variationProductId");
  }
}

/** Corrects the cost of incoming goods, for instance when the supplier's note arrives later, and the average costs since. */
export function recostStock(
  context: Context,
  costs: readonly (Pick<StockLine, "lineId" | "custoUnitario" | "valorUnitario"> & { document: StockDocument })[],
): void {
  context.transaction(() => {
    const entries = costs
      .map(({ document, lineId, ...cost }) => ({ entry: stateOf(context, document, lineId).open, ...cost }))
      .filter(({ entry, custoUnitario }) => entry && entry.tipo !== "SAIDA" && custoUnitario)
      .toSorted((a, b) => a.entry!.createdAt!.localeCompare(b.entry!.createdAt!));
    for (const { entry, custoUnitario = 0, valorUnitario } of entries)
      recostEntry(context, entry!.id!, custoUnitario, valorUnitario);
  });
}

/** As `recostStock`, for one movement by its id. */
export function recostEntry(context: Context, id: string, custoUnitario: number, valorUnitario?: number): void {
  const movements = context.records(MovimentoEstoqueSchema);
  // The correction of an earlier one has changed it.
  const open = movements.get(id);
  const moved = asOthers(context, open);
  const gone = new Set(moved.filter(({ tipo }) => tipo === "SAIDA").map((part) => part.id));
  correctAverage(context, open, "produtoId", custoUnitario, gone);
  correctAverage(context, open, "produtoPaiId", custoUnitario, gone);
  const price = valorUnitario ?? open.valorUnitario;
  if (open.custoUnitario !== custoUnitario || open.valorUnitario !== price)
    movements.update(id, { ...open, custoUnitario, valorUnitario: price });
  for (const part of moved)
    if (gone.has(part.id)) movements.update(part.id!, { ...part, custoUnitario }, { version: false });
    else recostEntry(context, part.id!, custoUnitario);
  if (open.custoUnitario !== custoUnitario) tellCosts(context, open.produtoId!);
}

/** What corrections have made another product of an entry's goods, which have taken their cost along. */
const asOthers = (context: Context, entry: MovimentoEstoqueJson): MovimentoEstoqueJson[] =>
  (entry.correcaoIds ?? []).flatMap((origemId) => {
    const parts = correctionsOf(context, entry, origemId).filter(isStanding);
    return parts.some(({ produtoId }) => produtoId !== entry.produtoId) ? parts : [];
  });

/**
 * An entry has a share in the average cost, of which later entries take a part, while sales leave it as it is. Later entries name the average before
 * them, by which an inventory of the past knows what the goods had cost.
 */
function correctAverage(
  context: Context,
  entry: MovimentoEstoqueJson,
  member: "produtoId" | "produtoPaiId",
  cost: number,
  gone: ReadonlySet<string | undefined>,
): void {
  const { store, orgId } = context;
  const id = entry[member];
  const stored = id ? store.get(ProdutoSchema.typeName, orgId, id) : undefined;
  const { custoMedio = 0, quantidadeEstoqueTotal = 0 } = (stored?.data ?? {}) as ProdutoJson;
  // Goods that came in without a cost were taken for average ones.
  const difference = cost - (entry.custoUnitario || custoMedio);
  if (!stored || !difference) return;
  const movements = context.records(MovimentoEstoqueSchema);
  const since = movements.list({
    match: { [member]: id },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: entry.createdAt }],
    orderBy: [{ fieldName: "createdAt" }],
    limit: 0,
  });
  const later = since.slice(since.findIndex((one) => one.id === entry.id) + 1);
  let total = later.reduce((left, one) => left - sizeOf(one), quantidadeEstoqueTotal);
  let share = entry.quantidade! / Math.max(total, entry.quantidade!);
  for (const movement of later) {
    const { custoMedioAnterior = 0, estornoDeId, origem } = movement;
    const size = sizeOf(movement);
    if (size > 0 && !estornoDeId && custoMedioAnterior && member === "produtoId") {
      const average = Math.max(0, round(custoMedioAnterior + difference * share, 6));
      movements.update(movement.id!, { ...movement, custoMedioAnterior: average }, { version: false });
    }
    const isUndoneEntry = size < 0 && estornoDeId;
    const held = Math.max(0, exactly(total));
    total += size;
    if (gone.has(movement.id)) share = total > 0 ? Math.max(0, (share * held + size) / total) : 0;
    else if (isUndoneEntry || (size > 0 && !estornoDeId && sourceFacts(origem).bringsGoods))
      share = total > 0 ? Math.min(1, (share * held) / total) : 0;
  }
  const average = custoMedio ? Math.max(0, round(custoMedio + difference * share, 6)) : cost;
  store.put(ProdutoSchema.typeName, orgId, { ...stored, data: { ...stored.data, custoMedio: average } });
}

/** The average cost after each of a product's movements, which are those that stand, in the order in which the goods came and went. */
function* averages(rest: readonly MovimentoEstoqueJson[]): Generator<[MovimentoEstoqueJson, number]> {
  let product: ProdutoJson = { custoMedio: rest[0]?.custoMedioAnterior ?? 0, quantidadeEstoqueTotal: 0 };
  for (const movement of rest) {
    const quantidade = sizeOf(movement);
    product = {
      custoMedio: averageCost(product, { ...movement, quantidade }),
      quantidadeEstoqueTotal: exactly(product.quantidadeEstoqueTotal! + quantidade),
    };
    yield [movement, product.custoMedio!];
  }
}

type CostFollower = (context: Context, produtoId: string, used: readonly [MovimentoEstoqueJson, number][]) => void;
const costFollowers: CostFollower[] = [];
/** Registers a function that is called when the cost of goods is put right, with what production had used of them, and what a piece has cost then. */
export const followCosts = (follower: CostFollower): void => void costFollowers.push(follower);
function tellCosts(context: Context, produtoId: string, known?: readonly MovimentoEstoqueJson[]): void {
  const movements = context.records(MovimentoEstoqueSchema);
  if (!movements.exists({ match: { produtoId, tipo: "SAIDA", origem: "PRODUCAO" } })) return;
  const rest =
    known ??
    movements.list({ match: { produtoId }, orderBy: [{ fieldName: "createdAt" }], limit: 0 }).filter(isStanding);
  const used = [...averages(rest)].filter(([{ tipo, origem }]) => tipo === "SAIDA" && origem === "PRODUCAO");
  for (const follow of costFollowers) follow(context, produtoId, used);
}

type BackFollower = (context: Context, parts: readonly MovimentoEstoqueJson[], id?: string) => void;
const backFollowers: BackFollower[] = [];
/**
 * Registers a function that is called when a movement is undone for good, for those who have counted the goods since. `parts` are the places where
 * its goods are booked now; `id` is that of the movement, if it can be made again.
 */
export const followTakenBack = (follower: BackFollower): void => void backFollowers.push(follower);
export const tellTakenBack: BackFollower = (context, parts, id) => {
  for (const follow of backFollowers) follow(context, parts, id);
};

type AgainFollower = (context: Context, before: MovimentoEstoqueJson, movement: MovimentoEstoqueJson) => void;
const againFollowers: AgainFollower[] = [];
/** Registers a function that is called when an undone movement is made again, such as for a note that is accepted again. */
export const followMovedAgain = (follower: AgainFollower): void => void againFollowers.push(follower);

/** Undoes the movements of these lines; without ids, all of the document. */
export function reverseStock(
  context: Context,
  document: StockDocument,
  lineIds?: readonly string[],
): MovimentoEstoqueJson[] {
  return context.transaction(() => {
    const open =
      lineIds?.flatMap((lineId) => stateOf(context, document, lineId).open ?? []) ?? openMovements(context, document);
    for (const movement of open) tellTakenBack(context, standing(context, movement), movement.id);
    return open.map((movement) => takeBack(context, movement));
  });
}

/** A document that moves its goods again does so on its new day alone: what was undone of it leaves with the moment in which it came. */
export function forgetUndone(context: Context, { origem, origemId }: StockDocument): void {
  const movements = context.records(MovimentoEstoqueSchema);
  const undone = {
    match: { origem, origemId },
    conditions: [{ fieldName: "estornoDeId", operator: "NOT_NULL" as const }],
  };
  for (const back of movements.list(undone)) {
    const came = Date.parse(movements.find(back.estornoDeId!)?.createdAt ?? "") || 0;
    const left = { ...back, createdAt: new Date(came + 1).toISOString() };
    if (!came || left.createdAt === back.createdAt) continue;
    doubtInventories(context, left.createdAt, back.estoqueId);
    context.store.put(MovimentoEstoqueSchema.typeName, context.orgId, { id: back.id!, data: left as JsonObject });
    const { tipo, quantidade = 0, custoUnitario } = back;
    if (tipo === "SAIDA") changeFound(context, left, { quantidade: -quantidade, custoUnitario }, back.createdAt);
  }
}

/** What a correction has moved because of this movement, even if both were undone since. */
const correctionsOf = (context: Context, { id }: MovimentoEstoqueJson, origemId: string) =>
  context
    .records(MovimentoEstoqueSchema)
    .list({ match: { origemId, origem: CORRECTION, corrigeId: id } })
    .filter(({ estornoDeId }) => !estornoDeId);

/** What corrections have left of a movement. */
function restOf(context: Context, movement: MovimentoEstoqueJson): MovimentoEstoqueJson {
  const { tipo, quantidade = 0, quantidadeCorrigida = 0, lotes, correcaoIds = [] } = movement;
  const gone = correcaoIds
    .flatMap((origemId) => correctionsOf(context, movement, origemId))
    .flatMap((part) => (part.tipo === tipo ? [] : (part.lotes ?? [])));
  const goneOf = (id = "") => gone.reduce((sum, share) => sum + (share.id === id ? share.quantidade! : 0), 0);
  return {
    ...movement,
    quantidade: exactly(quantidade - quantidadeCorrigida),
    lotes: lotes?.map((share) => ({ ...share, quantidade: exactly(share.quantidade! - goneOf(share.id)) })),
  };
}

/** A movement by the places where its goods are booked now: what is left of it, and what corrections have made of the rest. */
function standing(context: Context, movement: MovimentoEstoqueJson): MovimentoEstoqueJson[] {
  const { tipo, origem, correcaoIds = [] } = movement;
  const elsewhere = correcaoIds
    .flatMap((origemId) => correctionsOf(context, movement, origemId))
    .filter((part) => part.tipo === tipo && !part.estornadoPorId)
    .flatMap((part) => standing(context, part))
    .map((part) => ({ ...part, origem }));
  const rest = restOf(context, movement);
  return rest.quantidade! > 0 ? [rest, ...elsewhere] : elsewhere;
}

/** How much of a line's goods is booked as which product by now, if any of it was put right since. */
export function productsNow(
  context: Context,
  document: Pick<StockDocument, "origem" | "origemId">,
  lineId: string,
): Map<string, number> {
  const movement = movementOf(context, document, lineId);
  const products = new Map<string, number>();
  for (const { produtoId = "", quantidade = 0 } of movement?.correcaoIds?.length ? standing(context, movement) : [])
    products.set(produtoId, exactly((products.get(produtoId) ?? 0) + quantidade));
  return products;
}

const openMovements = (context: Context, { origem, origemId }: StockDocument) =>
  context.records(MovimentoEstoqueSchema).list({ match: { origemId, origem } }).filter(isStanding);

/** Updates the person of a document's movements, if he was chosen later. Serial numbers are linked to him. */
export function nameParty(context: Context, document: StockDocument): void {
  const { pessoaId, pessoaNome } = document;
  const serials = context.records(SerialSchema);
  for (const movement of openMovements(context, document)) {
    context.records(MovimentoEstoqueSchema).update(movement.id!, { ...movement, pessoaId, pessoaNome });
    for (const id of movement.serial?.ids ?? []) {
      const unit = serials.find(id);
      if (unit?.document === movement.referencia)
        serials.update(id, { ...unit, personId: pessoaId, personName: pessoaNome });
    }
  }
}

function takeBack(context: Context, movement: MovimentoEstoqueJson): MovimentoEstoqueJson {
  const {
    id = "",
    createdAt: _1,
    fields: _2,
    saldo: _3,
    correcaoIds = [],
    quantidadeCorrigida: _4,
    ...same
  } = movement;
  const isEntry = movement.tipo === "ENTRADA";
  const undoCorrections = () => {
    for (const origemId of correcaoIds) {
      const parts = openMovements(context, { origem: CORRECTION, origemId }).filter((part) => part.corrigeId === id);
      // Undo entries before exits, so that a unit is never in two places.
      for (const tipo of ["ENTRADA", "SAIDA"])
        for (const part of parts.filter((one) => one.tipo === tipo)) takeBack(context, part);
    }
  };
  // First reverse the correction of an entry, at its cost. For exits reverse the order, since the returned goods may have been used by others.
  if (isEntry) {
    undoCorrections();
    giveSoldBefore(context, movement);
  }
  const back = post(context, storedProduct(context, movement.produtoId!), idOf("estorno", id), {
    ...same,
    quantidade: -sizeOf(movement),
    estornoDeId: id,
    motivo: `Estorno${movement.motivo ? `: ${movement.motivo}` : ""}`,
  });
  context.records(MovimentoEstoqueSchema).update(id, { ...movement, estornadoPorId: back.id }, { version: false });
  if (isEntry) {
    averageAnew(context, movement);
    emptyBatches(context, back);
  } else undoCorrections();
  return back;
}

export type PartMoved = Required<Pick<MovimentoEstoqueJson, "quantidade" | "lotes">> &
  Pick<MovimentoEstoqueJson, "serial">;

/** Moves a part of a movement that was undone. `key` distinguishes such parts. */
export function movePart(
  context: Context,
  movement: MovimentoEstoqueJson,
  part: PartMoved & Pick<MovimentoEstoqueJson, "corrigeId">,
  key: string,
): void {
  const { id = "", createdAt: _1, fields: _2, saldo: _3, estornadoPorId: _4, ...same } = movement;
  const quantidade = movement.tipo === "SAIDA" ? -part.quantidade : part.quantidade;
  post(context, storedProduct(context, movement.produtoId!), idOf(key, id), { ...same, ...part, quantidade });
}

/** Undoes a movement, and makes it again for a part only. */
export function keepRest(context: Context, movement: MovimentoEstoqueJson, rest: PartMoved): void {
  takeBack(context, movement);
  if (rest.quantidade > 0) movePart(context, movement, rest, "resto");
}

/** Removes goods from batches to which they were assigned after the entry. */
function emptyBatches(context: Context, back: MovimentoEstoqueJson): void {
  const { id = "", lotes = [], produtoId = "", estoqueId = "", saldo = 0 } = back;
  if (lotes.length) return;
  let over = exactly(inBatches(context, produtoId, estoqueId) - Math.max(saldo, 0));
  const gone = (over > 0 ? heldBatches(context, produtoId, estoqueId) : []).flatMap(
    ({ id: batchId, batchNumber, expirationDate, quantity = 0 }) => {
      const part = Math.min(over, quantity);
      if (part <= 0) return [];
      over = exactly(over - part);
      return { id: batchId, batchNumber, expirationDate, quantidade: -part };
    },
  );
  if (gone.length) shareOut(context, idOf("sem lote", id), back, gone, "Estorno da entrada");
}

/**
 * Recalculates the average cost from the remaining movements, for the product and its variations: later sales have used a part of the undone
 * entry's cost. An entry that is made again counts from when its goods came at first.
 */
function averageAnew(
  context: Context,
  { id: entryId, produtoId = "", produtoPaiId = "", ...entry }: MovimentoEstoqueJson,
  createdAt = entry.createdAt ?? "",
): void {
  const cameAt = (one: MovimentoEstoqueJson): string => (one.id === entryId ? createdAt : one.createdAt!);
  const movements = context.records(MovimentoEstoqueSchema);
  for (const [field, id] of [
    ["produtoId", produtoId],
    ["produtoPaiId", produtoPaiId],
  ] as const) {
    const hasSold =
      id &&
      movements.exists({
        match: { [field]: id, tipo: "SAIDA" },
        conditions: [
          { fieldName: "createdAt", operator: "GTE", value: createdAt },
          { fieldName: "estornoDeId", value: "" },
        ],
      });
    const stored = hasSold && context.store.get(ProdutoSchema.typeName, context.orgId, id);
    if (!stored) continue;
    const rest = movements
      .list({ match: { [field]: id }, orderBy: [{ fieldName: "createdAt" }], limit: 0 })
      .filter(isStanding)
      // Made again, it stands behind what left in the same millisecond.
      .toSorted((a, b) => cameAt(a).localeCompare(cameAt(b)) || Number(b.id === entryId) - Number(a.id === entryId));
    const custoMedio = [...averages(rest)].at(-1)?.[1];
    if (custoMedio)
      context.store.put(ProdutoSchema.typeName, context.orgId, { ...stored, data: { ...stored.data, custoMedio } });
    if (field === "produtoId") tellCosts(context, id, rest);
  }
}

/** Stores a movement with its balances. Its quantity still has a sign. `earlier` are the line's former batches. */
function post(
  context: Context,
  product: ProdutoJson | undefined,
  id: string,
  movement: MovimentoEstoqueJson,
  earlier: readonly MovedBatchJson[] = [],
  terms: { isOwed?: boolean; elsewhere?: number } = {},
): MovimentoEstoqueJson {
  const { quantidade: quantity = 0 } = movement;
  const { user } = context.caller;
  const known = new Set(earlier.map((share) => share.id!));
  const changed = product && settle(context, product, movement, { ...terms, known });
  if (product?.variation?.parentId) {
    const parent = storedProduct(context, product.variation.parentId);
    if (parent) settle(context, parent, movement, { childKey: product.variation.variationKey });
  }
  const lotes = moveBatches(context, product, movement, known);
  const serial = moveSerials(context, product, movement);
  return movementsAt(context, movement.createdAt).create(
    {
      ...movement,
      lotes,
      serial,
      tipo: quantity < 0 ? "SAIDA" : "ENTRADA",
      quantidade: Math.abs(quantity),
      produtoNome: product?.nome ?? movement.produtoNome,
      produtoPaiId: product?.variation?.parentId,
      un: product?.un ?? movement.un,
      saldo: changed?.estoques?.[movement.estoqueId!]?.quantidade ?? 0,
      custoUnitario:
        (takesCostAlong(movement) || quantity > 0) && movement.custoUnitario
          ? movement.custoUnitario
          : costOfPiece(product),
      custoMedioAnterior: movement.estornoDeId ? movement.custoMedioAnterior : (product?.custoMedio ?? 0),
      userId: user?.id,
      userName: user?.name,
    },
    id,
    { version: false },
  );
}

/** Where a movement is stored: a user's call can't set an earlier time by itself. */
const movementsAt = (context: Context, createdAt?: string) =>
  createdAt
    ? new Records(context.store, MovimentoEstoqueSchema, context.orgId, {
        id: "",
        name: context.caller.user?.name ?? "Sistema",
      })
    : context.records(MovimentoEstoqueSchema);

type ArrivalFollower = (context: Context, product: ProdutoJson) => void;
const arrivalFollowers: ArrivalFollower[] = [];
/** Registers a function that is called in the same transaction when goods have come in; `product` has the new balances. */
export const followArrivals = (follower: ArrivalFollower): void => void arrivalFollowers.push(follower);

/** Updates the product's balances, without a version in its history. */
function settle(
  context: Context,
  product: ProdutoJson,
  movement: MovimentoEstoqueJson,
  {
    childKey = "",
    isOwed = false,
    elsewhere = 0,
    known,
  }: { childKey?: string; isOwed?: boolean; elsewhere?: number; known?: ReadonlySet<string> } = {},
): ProdutoJson {
  const { store, orgId } = context;
  const { estoqueId = "", estoqueNome = "", quantidade: quantity = 0 } = movement;
  const now = new Date().toISOString();
  const held: EstoqueJson = product.estoques?.[estoqueId] ?? {
    id: estoqueId,
    estoqueId,
    quantidade: 0,
    createdAt: now,
  };
  const balance = { ...held, estoqueNome, quantidade: exactly(held.quantidade! + quantity), updatedAt: now };
  if (!childKey && !isOwed && quantity < 0 && !movement.estornoDeId)
    checkEnough(context, product, { ...held, quantidade: exactly(held.quantidade! + elsewhere) }, movement, known);
  const estoques = { ...product.estoques, [estoqueId]: balance };
  const total = exactly((product.quantidadeEstoqueTotal ?? 0) + quantity);
  const entry = product.variations?.[childKey];
  const data: ProdutoJson = {
    ...product,
    estoques,
    estoquesList: Object.values(estoques),
    quantidadeEstoqueTotal: total,
    // A variation that returns from an undone sale has its own cost, at which it had not left the product.
    custoMedio: childKey && quantity > 0 && movement.estornoDeId ? product.custoMedio : averageCost(product, movement),
    ...(entry && {
      variations: {
        ...product.variations,
        [childKey]: { ...entry, quantity: exactly((entry.quantity ?? 0) + quantity) },
      },
    }),
  };
  const stored = store.get(ProdutoSchema.typeName, orgId, product.id!)!;
  store.put(ProdutoSchema.typeName, orgId, { ...stored, data: data as JsonObject });
  if (quantity > 0) for (const follow of arrivalFollowers) follow(context, data);
  return data;
}

/** Other sales that have taken the product last and are still open: customers may have given it up, and it lies on the shelf. */
function openSalesWith(context: Context, produtoId = "", { estoqueId, origemId: own }: MovimentoEstoqueJson): string {
  if (!context.caller.user) return "";
  const last = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId, estoqueId, tipo: "SAIDA", origem: "VENDA" },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 5,
  });
  const others = last.filter(({ estornoDeId, origemId }) => !estornoDeId && origemId !== own);
  const open = [...new Set(others.map(({ origemId = "" }) => origemId))]
    .map((id) => context.records(PedidoSchema).find(id))
    .filter(
      (order) => order?.situacao === "PENDENTE" && order.produtos?.some((line) => productIdOf(line) === produtoId),
    );
  const names = new Intl.ListFormat("pt-BR").format(open.map((order) => documentLabel(order!)));
  return names && ` Em aberto com este produto: ${names}.`;
}

/** Refuses a sale or production without enough stock, if the company has forbidden that; the message names the available quantity. */
function checkEnough(
  context: Context,
  product: ProdutoJson,
  held: EstoqueJson,
  movement: MovimentoEstoqueJson,
  known?: ReadonlySet<string>,
): void {
  const { origem, estoqueId, estoqueNome, quantidade = 0 } = movement;
  const { nome, un } = product;
  if (!sourceFacts(origem).takesFromShelf || (held.quantidade! + quantidade >= 0 && !product.hasBatchControl)) return;
  const isStrict = context.records(ConfigSchema).find(context.orgId)?.vendas?.bloquearEstoqueNegativo;
  const gone = spoiled(context, product, estoqueId, known, !isStrict);
  // Blocked goods can never be sold, even if the company allows negative stock.
  if (!isStrict && !gone.quantity) return;
  const usable = exactly(held.quantidade! - gone.quantity);
  if (usable + quantidade > -TRACE) return;
  const rest = gone.quantity
    ? `, e ${quantityText(gone.quantity)} ${un} ${isStrict ? (gone.isBlocked ? "vencidas ou bloqueadas" : "vencidas") : "bloqueadas"},`
    : "";
  const elsewhere = Object.values(product.estoques ?? {})
    .filter((place) => place.estoqueId !== estoqueId && place.quantidade! > 0)
    .map((place) => `${quantityText(place.quantidade)} ${un} em ${place.estoqueNome}`);
  const more = elsewhere.length ? ` Há também ${new Intl.ListFormat("pt-BR").format(elsewhere)}.` : "";
  throw new Refusal(
    409,
    "ESTOQUE_INSUFICIENTE",
    `Estoque insuficiente de ${nome}: há ${quantityText(Math.max(usable, 0))} ${un}${rest} em ${estoqueNome}.${more}${openSalesWith(context, product.id, movement)}`,
  );
}

/** Undone entries and corrections leave at the cost at which they came in. */
const takesCostAlong = ({ estornoDeId, origem, custoUnitario }: MovimentoEstoqueJson) =>
  Boolean(estornoDeId || (origem === CORRECTION && custoUnitario));

/** The new average cost: incoming goods with an own cost change it, outgoing ones do not. */
function averageCost(product: ProdutoJson, movement: MovimentoEstoqueJson): number {
  const { quantidadeEstoqueTotal: total = 0 } = product;
  const average = costOfPiece(product);
  const {
    quantidade: quantity = 0,
    custoUnitario: cost = 0,
    estornoDeId,
    custoMedioAnterior = estornoDeId ? 0 : average,
  } = movement;
  if (quantity < 0) {
    if (!takesCostAlong(movement)) return average;
    const rest = total + quantity;
    const value = total * average + quantity * cost;
    return rest > 0 && value >= 0 ? round(value / rest, 6) : custoMedioAnterior;
  }
  // What comes back where all of it is owed to other orders is still to be made or bought, at what that costs by now.
  if (!cost || (estornoDeId && average && total + quantity <= 0)) return average;
  const held = average ? Math.max(total, 0) : 0;
  return round((held * average + quantity * cost) / (held + quantity), 6);
}
