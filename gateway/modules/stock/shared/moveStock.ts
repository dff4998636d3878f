/**
 * Stock moves here and nowhere else: the balances of the product and the record of the movement change together, in the
 * caller's transaction, so that a balance is always the sum of its movements.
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
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { createHash } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { round } from "../../../../src/core/money/money.ts";
import { sourceFacts, type StockSource } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound, Refusal } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId } from "../../../core/records.ts";
import { keepWithOwner } from "../../../core/samples/examples.ts";
import { byBatch, heldBatches, inBatches, isBlockedBatch, moveBatches, returnedBatches, spoiled } from "./batches.ts";
import { standingLocation } from "./locations.ts";
import { cleanSerial, moveSerials, returnedSerials } from "./serials.ts";

/** What causes the movements. `origem` and `origemId` together with a line's id are the key by which a line moves once. */
export interface StockDocument {
  origem: StockSource;
  origemId: string;
  origemNumero?: string;
  /** The document in words, such as "Pedido 1284" or the access key of a note. */
  referencia?: string;
  motivo?: string;
  pessoaId?: string;
  pessoaNome?: string;
  /** Of sample data alone: everything else happens now. */
  createdAt?: string;
  /** The goods are paid for, so they are owed: they leave even if there are none. */
  isOwed?: boolean;
}

export interface StockLine {
  /** Of the document's line; it must stay the same when the call is repeated. */
  lineId: string;
  produtoId: string;
  /** The chosen variation: it moves in place of its parent. */
  variationProductId?: string;
  /** Above 0 comes in, below 0 goes out; 0 takes back what the line has moved. */
  quantidade: number;
  /** Without one, the company's standard location. */
  estoqueId?: string;
  /** What one unit cost that comes in; it moves the average cost. */
  custoUnitario?: number;
  valorUnitario?: number;
  /**
   * Of a product under batch control. What goes out without one is taken from the batches that expire first. One that
   * comes in is found by its id or number, and made with its days where the location has none of that number.
   */
  batch?: BatchInfoJson;
  /** What belongs to no batch leaves, and all batches stay as they are. */
  ofNoBatch?: boolean;
  /** Of a product under serial control: what goes out by id or number, what comes in also by numbers that are new. */
  serial?: SerialInfoJson;
  /** The line whose goods come back: they go into the batches from which they were taken. */
  returnOf?: { origem: StockSource; origemId: string; lineId: string };
  /**
   * The line of another document whose goods these were until now. What it had taken and given back leaves again from the
   * same place, batches and units; nobody asks whether there is enough.
   */
  inPlaceOf?: { origem: StockSource; origemId: string; lineId: string };
  /** The movement that this one puts right: when that is taken back, so is this one. */
  corrigeId?: string;
}

// An example product that the company goes on using keeps the movements that its balance is the sum of.
keepWithOwner(MovimentoEstoqueSchema.typeName, ({ produtoId }) => produtoId);

/** `origem` of the documents that put movements right: see corrections.ts. */
export const CORRECTION = "CORRECAO";

/** Quantities of recipes and fuels have decimals; what lies beyond these is noise of binary numbers. */
const exactly = (quantity: number) => round(quantity, 6);

const idOf = (...key: (string | number)[]) => createHash("sha256").update(key.join("\n")).digest("hex").slice(0, 24);

const sizeOf = ({ tipo, quantidade = 0 }: MovimentoEstoqueJson) => (tipo === "SAIDA" ? -quantidade : quantidade);

interface LineState {
  /** What the line has moved and nobody took back. */
  open?: MovimentoEstoqueJson;
  /** What it moved last, taken back or not. */
  last?: MovimentoEstoqueJson;
  /** Of its next movement. */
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

/** What a line of a document has moved, with its batches and serial numbers; nothing once it was taken back. */
export const movementOf = (context: Context, document: Pick<StockDocument, "origem" | "origemId">, lineId: string) =>
  stateOf(context, document, lineId).open;

/** The line asks for the batch and the units that have moved. */
function isSameChoice({ batch, serial }: MovimentoEstoqueJson, line: StockLine): boolean {
  if ((line.batch?.id ?? "") !== (batch?.id ?? "") || (line.batch?.batchNumber ?? "") !== (batch?.batchNumber ?? ""))
    return false;
  if (line.returnOf && !line.serial) return true;
  const { ids = [], serialNumbers = [] } = line.serial ?? {};
  const moved = (ids.length ? serial?.ids : serial?.serialNumbers) ?? [];
  return isDeepStrictEqual(new Set(ids.length ? ids : serialNumbers.map(cleanSerial)), new Set(moved));
}

/**
 * Makes each line have moved what it says, and answers the movements that stand for the lines. A line that has moved
 * exactly that already does nothing; one that says something else now is taken back and moves anew.
 */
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
  const productId = line.variationProductId || line.produtoId;
  const { open, last } = stateOf(context, document, line.lineId);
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
  // What customers bring back was sold once, and has to lie somewhere.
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
  const { nextId } = stateOf(context, document, line.lineId);
  // What was sold in time is no longer refused for its date; a block counts for all that is not simply less than before.
  const isLess = last !== undefined && quantity < 0 && quantity > sizeOf(last);
  const known = (last?.lotes ?? []).filter(({ id = "" }) => isLess || !isBlockedBatch(context, id));
  // What a correction has taken elsewhere need not be here.
  const elsewhere = last?.produtoId === productId ? last.quantidadeCorrigida : 0;
  const moved = post(context, product, nextId, movement, known, { isOwed: isOwed || Boolean(former), elsewhere });
  if (quantity > 0 && sourceFacts(document.origem).bringsGoods) takeSoldBefore(context, moved);
  if (last?.estornadoPorId && last.produtoId === productId && last.estoqueId === moved.estoqueId)
    if (sizeOf(last) === quantity) for (const follow of againFollowers) follow(context, last, moved);
  const source = returnOf ? movementOf(context, returnOf, returnOf.lineId) : last;
  return source?.produtoId === productId && source.correcaoIds?.length ? keepCorrected(context, source, moved) : moved;
}

type BatchShare = ReturnType<typeof byBatch>[number];

/** Which of these goods are which of those, while there are any: the same batch first, then one of the same number. */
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

/**
 * What was put right of a line stays so when the line changes, and what comes back of it goes where the correction had put
 * it, into the batches from which it was taken there.
 */
function keepCorrected(
  context: Context,
  source: MovimentoEstoqueJson,
  moved: MovimentoEstoqueJson,
): MovimentoEstoqueJson {
  const movements = context.records(MovimentoEstoqueSchema);
  const { id = "", produtoId, estoqueId, referencia, pessoaId, pessoaNome, custoUnitario } = moved;
  const sign = moved.tipo === "SAIDA" ? -1 : 1;
  const put = (source.correcaoIds ?? []).flatMap((origemId) =>
    movements
      .list({ match: { origemId, origem: CORRECTION, corrigeId: source.id } })
      .filter(({ tipo, estornoDeId }) => tipo === source.tipo && !estornoDeId)
      .flatMap((part) => byBatch(part).map((share) => ({ ...share, part, origemId }))),
  );
  const earlier = moved.devolucaoDeId
    ? movements
        .list({ match: { devolucaoDeId: moved.devolucaoDeId } })
        .filter((one) => one.id !== id && !one.estornadoPorId && !one.estornoDeId && one.quantidadeCorrigida)
    : [];
  for (const one of earlier) Array.from(matched(byBatch(one), put));

  // Units that have left are with their customer; those in the house go along, the ones that were put right before first.
  const corrected = new Set(put.flatMap(({ part }) => part.serial?.ids ?? []));
  const units = sign > 0 ? (moved.serial?.ids ?? []).toSorted((a, b) => +corrected.has(b) - +corrected.has(a)) : [];
  const correcaoIds = new Set<string>();
  let count = 0;
  // Who names another batch says himself which goods leave.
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

/** What the other document's line had taken, where that is just what this one takes. */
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

/** Where the chosen batch or unit stands, or stood when it was sold. */
function placeOf(context: Context, { batch, serial, returnOf }: StockLine): string | undefined {
  const unit = serial?.ids?.[0];
  return (
    (returnOf && movementOf(context, returnOf, returnOf.lineId)?.estoqueId) ??
    (batch?.id ? context.records(BatchSchema).find(batch.id)?.stockId : undefined) ??
    (unit ? context.records(SerialSchema).find(unit)?.stockId : undefined)
  );
}

/** What a return brings back of the sale's batches and units, unless it names others. */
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
    .filter(({ estornadoPorId, estornoDeId }) => !estornadoPorId && !estornoDeId);
  return {
    devolucaoDeId: sold.id,
    ...(!batch && { lotes: returnedBatches(sold, earlier, quantity) }),
    serial: serial ?? returnedSerials(sold, earlier, quantity),
  };
}

/** Gives goods that belong to no batch yet to one, without changing what there is of the product. */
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

/** Changes what batches hold, and not what there is of the product. */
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

/** What was sold before it came in has left its batch already; else the batch would hold goods that nobody finds. */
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

/** The other way round, when what came in is taken back. */
function giveSoldBefore(context: Context, { id = "" }: MovimentoEstoqueJson): void {
  const taken = context.records(MovimentoEstoqueSchema).find(idOf("vendido antes", id));
  if (!taken) return;
  const lotes = taken.lotes!.map(({ saldo: _, quantidade = 0, ...batch }) => ({ ...batch, quantidade: -quantidade }));
  shareOut(context, idOf("estorno", taken.id!), taken, lotes, "Estorno: saiu antes de dar entrada");
}

/** Also a deleted one: what was sold of it can still come back. */
const storedProduct = (context: Context, id: string) =>
  context.store.get(ProdutoSchema.typeName, context.orgId, id)?.data as ProdutoJson | undefined;

/** An adjustment may also empty what a product held before it got variations. */
export function checkVariation({ id, nome, variations = {} }: ProdutoJson, { produtoId }: StockLine): void {
  if (id === produtoId && Object.values(variations).some(({ active }) => active)) {
    throw invalid(`Escolha a variação de ${nome}: o estoque é de cada uma delas.`, "variationProductId");
  }
}

/**
 * What came in turned out to cost something else, as the supplier's note says later: the movements of these lines, and the
 * average cost of what of them can still be there, follow. Of several lines with the same goods, name the latest first.
 */
export function recostStock(
  context: Context,
  document: StockDocument,
  costs: readonly Pick<StockLine, "lineId" | "custoUnitario" | "valorUnitario">[],
): void {
  context.transaction(() => {
    /** By product: what the lines so far do not account for. */
    const held = new Map<string, number>();
    for (const { lineId, custoUnitario, valorUnitario } of costs) {
      const { open } = stateOf(context, document, lineId);
      if (!open || open.tipo === "SAIDA" || !custoUnitario) continue;
      const product = storedProduct(context, open.produtoId!);
      for (const id of [open.produtoId, product?.variation?.parentId]) {
        if (!id) continue;
        const left = held.get(id) ?? Math.max(0, storedProduct(context, id)?.quantidadeEstoqueTotal ?? 0);
        const there = Math.min(open.quantidade!, left);
        held.set(id, exactly(left - there));
        correctAverage(context, id, there, custoUnitario - open.custoUnitario!);
      }
      const price = valorUnitario ?? open.valorUnitario;
      if (open.custoUnitario !== custoUnitario || open.valorUnitario !== price)
        context.records(MovimentoEstoqueSchema).update(open.id!, { ...open, custoUnitario, valorUnitario: price });
    }
  });
}

function correctAverage({ store, orgId }: Context, id: string, quantity: number, difference: number): void {
  const stored = store.get(ProdutoSchema.typeName, orgId, id);
  const { quantidadeEstoqueTotal: total = 0, custoMedio = 0 } = (stored?.data ?? {}) as ProdutoJson;
  if (!stored || !quantity || !difference) return;
  const average = Math.max(0, round(custoMedio + (difference * quantity) / total, 6));
  store.put(ProdutoSchema.typeName, orgId, { ...stored, data: { ...stored.data, custoMedio: average } });
}

type BackFollower = (context: Context, movement: MovimentoEstoqueJson) => void;
const backFollowers: BackFollower[] = [];
/** For those who have looked at the goods since a movement that is now taken back for good. */
export const followTakenBack = (follower: BackFollower): void => void backFollowers.push(follower);
export const tellTakenBack: BackFollower = (context, movement) => {
  for (const follow of backFollowers) follow(context, movement);
};

type AgainFollower = (context: Context, before: MovimentoEstoqueJson, movement: MovimentoEstoqueJson) => void;
const againFollowers: AgainFollower[] = [];
/** What was taken back for good has moved again after all, just as before: a note was accepted anew. */
export const followMovedAgain = (follower: AgainFollower): void => void againFollowers.push(follower);

/** Takes back what these lines of the document have moved; without their ids, everything that it has moved. */
export function reverseStock(
  context: Context,
  document: StockDocument,
  lineIds?: readonly string[],
): MovimentoEstoqueJson[] {
  return context.transaction(() => {
    const open =
      lineIds?.flatMap((lineId) => stateOf(context, document, lineId).open ?? []) ?? openMovements(context, document);
    for (const movement of open.flatMap((one) => standing(context, one))) tellTakenBack(context, movement);
    return open.map((movement) => takeBack(context, movement));
  });
}

/** The movements that stand for one since it was put right. */
function standing(context: Context, movement: MovimentoEstoqueJson): MovimentoEstoqueJson[] {
  const { id, tipo, quantidade = 0, quantidadeCorrigida = 0, correcaoIds = [] } = movement;
  const elsewhere = correcaoIds.flatMap((origemId) =>
    openMovements(context, { origem: CORRECTION, origemId }).filter(
      (part) => part.corrigeId === id && part.tipo === tipo,
    ),
  );
  return quantidadeCorrigida < quantidade ? [movement, ...elsewhere] : elsewhere;
}

const openMovements = (context: Context, { origem, origemId }: StockDocument) =>
  context
    .records(MovimentoEstoqueSchema)
    .list({ match: { origemId, origem } })
    .filter(({ estornadoPorId, estornoDeId }) => !estornadoPorId && !estornoDeId);

/** The document's person was chosen after its goods had moved: who has a unit stands with it. */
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
      // A unit leaves the one place before it is at the other.
      for (const tipo of ["ENTRADA", "SAIDA"])
        for (const part of parts.filter((one) => one.tipo === tipo)) takeBack(context, part);
    }
  };
  // What came in is first where it came in, at what it cost. Of what left, others may have taken what the correction gave
  // back: it has to be there again before it can leave.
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
  context.records(MovimentoEstoqueSchema).update(id, { ...movement, estornadoPorId: back.id });
  if (isEntry) {
    averageAnew(context, movement);
    emptyBatches(context, back);
  } else undoCorrections();
  return back;
}

export type PartMoved = Required<Pick<MovimentoEstoqueJson, "quantidade" | "lotes">> &
  Pick<MovimentoEstoqueJson, "serial">;

/** Moves a part of what a movement, taken back since, had moved. `key` tells such parts apart. */
export function movePart(context: Context, movement: MovimentoEstoqueJson, part: PartMoved, key: string): void {
  const { id = "", createdAt: _1, fields: _2, saldo: _3, estornadoPorId: _4, ...same } = movement;
  const quantidade = movement.tipo === "SAIDA" ? -part.quantidade : part.quantidade;
  post(context, storedProduct(context, movement.produtoId!), idOf(key, id), { ...same, ...part, quantidade });
}

/** Not all of what a movement has moved was so: it is taken back, and only the rest moves anew. */
export function keepRest(context: Context, movement: MovimentoEstoqueJson, rest: PartMoved): void {
  takeBack(context, movement);
  if (rest.quantidade > 0) movePart(context, movement, rest, "resto");
}

/** Goods that came in without a batch may have been put into one since: that one can't hold more than there is. */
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
 * What was sold since has taken a part of this entry's cost along, which the average cannot know: it is worked out from the
 * movements that remain, for the product and for its family.
 */
function averageAnew(
  context: Context,
  { produtoId = "", produtoPaiId = "", createdAt = "" }: MovimentoEstoqueJson,
): void {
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
      .filter(({ estornadoPorId, estornoDeId }) => !estornadoPorId && !estornoDeId);
    let product: ProdutoJson = { custoMedio: rest[0]?.custoMedioAnterior ?? 0, quantidadeEstoqueTotal: 0 };
    for (const movement of rest) {
      const quantidade = sizeOf(movement);
      product = {
        custoMedio: averageCost(product, { ...movement, quantidade }),
        quantidadeEstoqueTotal: exactly(product.quantidadeEstoqueTotal! + quantidade),
      };
    }
    if (product.custoMedio)
      context.store.put(ProdutoSchema.typeName, context.orgId, {
        ...stored,
        data: { ...stored.data, custoMedio: product.custoMedio },
      });
  }
}

/** Writes a movement whose quantity still bears its sign, and the balances with it. `earlier`: the batches of its line before. */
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
  const before = product?.custoMedio ?? 0;
  const known = new Set(earlier.map((share) => share.id!));
  const changed = product && settle(context, product, movement, { ...terms, known });
  if (product?.variation?.parentId) {
    const parent = storedProduct(context, product.variation.parentId);
    if (parent) settle(context, parent, movement, { childKey: product.variation.variationKey });
  }
  const lotes = moveBatches(context, product, movement, known);
  const serial = moveSerials(context, product, movement);
  return context.records(MovimentoEstoqueSchema).create(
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
        (takesCostAlong(movement) || quantity > 0) && movement.custoUnitario ? movement.custoUnitario : before,
      custoMedioAnterior: movement.estornoDeId ? movement.custoMedioAnterior : before,
      userId: user?.id,
      userName: user?.name,
    },
    id,
  );
}

type ArrivalFollower = (context: Context, product: ProdutoJson) => void;
const arrivalFollowers: ArrivalFollower[] = [];
/** Runs when some of a product has come in, within the same transaction; `product` has its new balances. */
export const followArrivals = (follower: ArrivalFollower): void => void arrivalFollowers.push(follower);

/** The product with the movement in its balances. Its history keeps what people change, so this makes no version. */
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
    custoMedio: averageCost(product, movement),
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

/** Who may not sell, or use up in production, what is not there is told what there is. */
function checkEnough(
  context: Context,
  product: ProdutoJson,
  held: EstoqueJson,
  { origem, estoqueId, estoqueNome, quantidade = 0 }: MovimentoEstoqueJson,
  known?: ReadonlySet<string>,
): void {
  const { nome, un } = product;
  if (!sourceFacts(origem).takesFromShelf || (held.quantidade! + quantidade >= 0 && !product.hasBatchControl)) return;
  const isStrict = context.records(ConfigSchema).find(context.orgId)?.vendas?.bloquearEstoqueNegativo;
  const gone = spoiled(context, product, estoqueId, known, !isStrict);
  // Who may sell what is not there yet may not sell what somebody has blocked.
  if (!isStrict && !gone.quantity) return;
  const usable = exactly(held.quantidade! - gone.quantity);
  if (usable + quantidade >= 0) return;
  const rest = gone.quantity
    ? `, e ${quantityText(gone.quantity)} ${un} ${isStrict ? (gone.isBlocked ? "vencidas ou bloqueadas" : "vencidas") : "bloqueadas"},`
    : "";
  throw new Refusal(
    409,
    "ESTOQUE_INSUFICIENTE",
    `Estoque insuficiente de ${nome}: há ${quantityText(Math.max(usable, 0))} ${un}${rest} em ${estoqueNome}.`,
  );
}

/** What should not have come in leaves at what it came in for. */
const takesCostAlong = ({ estornoDeId, corrigeId, custoUnitario }: MovimentoEstoqueJson) =>
  Boolean(estornoDeId || (corrigeId && custoUnitario));

/** What comes in at a cost of its own moves the average; what goes out leaves it alone. */
function averageCost(product: ProdutoJson, movement: MovimentoEstoqueJson): number {
  const { custoMedio: average = 0, quantidadeEstoqueTotal: total = 0 } = product;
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
  if (!cost) return average;
  const held = average ? Math.max(total, 0) : 0;
  return round((held * average + quantity * cost) / (held + quantity), 6);
}
