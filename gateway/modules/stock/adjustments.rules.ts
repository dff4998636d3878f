/** Stock counts: a line holds the counted quantity and the balance at that time; finalising books the difference, once. */
import {
  AjusteEstoqueSchema,
  AjusteEstoqueService,
  type AjusteEstoqueJson,
  type ProdutoJson as LineJson,
  type RecontagemJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema, type SerialInfoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema, type SerialJson } from "#schema/serial/serial_pb.js";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { round, toCents } from "../../../src/core/money/money.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { isControlled } from "../../../src/modules/tax/shared/farmaciaOpcoes.ts";
import { recountedText } from "../../../src/modules/stock/shared/recounted.ts";
import { isStanding } from "../../../src/modules/stock/shared/sources.ts";
import { demandSeen, writersOf } from "../../core/colleagues.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { answerOf } from "../../core/threads.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { oneByOne } from "../../core/imports.ts";
import { earlierPieces, inPieces } from "../../core/pieces.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { costsOf, followDeliveries } from "../nfe/shared/stock.ts";
import { countLine, countLines, isCounted, lineOfGoods, saveLines } from "./countLines.ts";
import { expected, isDone, lineOf, takeCategory, takeProduct } from "./countedGoods.ts";
import { heldForOrders, openOrdersOf, takenBy, unitsOfMarked } from "./openOrders.ts";
import { doubtInventories } from "./shared/changedInventories.ts";
import { byBatch, heldBatches, withoutBatch } from "./shared/batches.ts";
import { divide, namedIn, type Came } from "./shared/cameBefore.ts";
import { refuseKit } from "./shared/kits.ts";
import { stockLocation } from "./shared/locations.ts";
import { keepCounted, openWith } from "./shared/countedBefore.ts";
import { moveStock, recostEntry, type StockLine } from "./shared/moveStock.ts";
import { countedAt, tellOpenCounts } from "./shared/openCounts.ts";
import { cleanSerial, isAvailable, isSetApart, refuseSetApart } from "./shared/serials.ts";

const adjustments = (context: Context) => context.records(AjusteEstoqueSchema);
const labelOf = ({ numero }: AjusteEstoqueJson) => `Ajuste nº ${numero}`;

/**
 * Lines change only while the count is open. changeLines asks within the transaction that writes,
 * so a count that has just been finalised does not take another line.
 */
function demandOpen(adjustment: AjusteEstoqueJson): void {
  if (isDone(adjustment))
    throw new Refusal(409, "FINALIZADO", `${labelOf(adjustment)} está finalizado e não muda mais.`);
}

/** A count with its lines, or only with those changed since a revision. */
function withLines(
  context: Context,
  adjustment: AjusteEstoqueJson,
  since = 0,
): { ajusteEstoque: AjusteEstoqueJson; parcial?: boolean } {
  // A list of changed lines cannot show that one has gone, so the answer is partial only if
  // `since` is not older than revisaoRemocao. With 7 there, a caller at revision 5 gets all lines,
  // and one at 9 just the later ones.
  const parcial = since > 0 && since >= (adjustment.revisaoRemocao ?? 0);
  return {
    ajusteEstoque: { ...adjustment, produtos: countLines(context, adjustment, parcial ? since : 0) },
    ...(parcial && { parcial }),
  };
}

const wholeCount = (context: Context, id: string) => answerOf(AjusteEstoqueService.method.get, { id }, context);

/** More of them than anybody reads. */
const MOST_RECOUNTED = 500;

/** What colleagues have counted as missing is noted when somebody else makes it less so: he may have taken it. */
function withRecounted(context: Context, adjustment: AjusteEstoqueJson, before: readonly LineJson[]): RecontagemJson[] {
  const { id: usuarioId = "", name: usuarioNome } = context.caller.user ?? {};
  const known = new Map(adjustment.recontagens?.map((one) => [one.linhaId, one]));
  for (const { id: linhaId = "", produtoNome, usuarioIds = [], diferenca = 0, ...line } of before) {
    // The lines in `before` were read ahead of the write, and this one after it. A removed line is
    // not found and counts as a difference of 0: a difference of -3 that goes away gives found =
    // 3.
    const now = countLine(context, adjustment, linhaId);
    const found = (now?.diferenca ?? 0) - diferenca;
    const contadorIds = usuarioIds.filter((one) => one !== usuarioId);
    const first = known.get(linhaId);
    // Somebody else counted, goods were missing, and now fewer are. With a difference of -3 before
    // and -1 now, found is 2. The limit holds back new notes only; those that exist are still kept
    // up to date.
    const isNews = contadorIds.length > 0 && diferenca < 0 && found > 0 && known.size < MOST_RECOUNTED;
    if (!found || !(first || isNews)) continue;
    // Counted as before again.
    if (first && now?.quantidade !== undefined && now.quantidade <= first.quantidade!) {
      known.delete(linhaId);
      continue;
    }
    // The order of the spreads matters: the state before the change is the default, an existing
    // note overrides it, and the last change overrides both. So the note keeps the original count
    // next to whoever changed it last. The value adds up: two found at a cost of 10 make 20, and
    // one missing again makes 10.
    known.set(linhaId, {
      ...{ linhaId, produtoNome, contadorIds, contadorNome: line.usuarioNome, quantidade: line.quantidade },
      ...first,
      ...{ usuarioId, usuarioNome, novaQuantidade: now?.quantidade },
      valor: round((first?.valor ?? 0) + found * (line.custoUnitario ?? 0)),
    });
  }
  return [...known.values()];
}

interface Change {
  saved?: LineJson[];
  removed?: LineJson;
  /**
   * Given only when orders are marked. Its presence tells changeLines to compare no lines for the
   * notes about recounts.
   */
  pedidosNoLocal?: string[];
}

/**
 * The common path for adding, changing and removing lines and for marking orders: read the count,
 * refuse it if it is finalised, let `change` decide what to save or remove, write that with the
 * notes, and answer. With `since`, the answer may hold just the later lines.
 */
function changeLines(context: Context, id: string, change: (adjustment: AjusteEstoqueJson) => Change, since?: number) {
  return context.transaction(() => {
    const adjustment = adjustments(context).get(id);
    demandOpen(adjustment);
    const { saved = [], removed, pedidosNoLocal } = change(adjustment);
    // Orders are marked by whoever finalises.
    const before = pedidosNoLocal ? [] : [...saved, removed].flatMap((line) => line?.id ?? []);
    // Read before saveLines, as the old differences are gone afterwards. A new line has no earlier
    // state and drops out here.
    const lines = before.flatMap((lineId) => countLine(context, adjustment, lineId) ?? []);
    // The entries run in this order: saveLines writes the lines, then withRecounted reads them
    // again. Turned round, it would compare the old state with itself.
    const next = {
      ...saveLines(context, adjustment, saved, removed),
      pedidosNoLocal: pedidosNoLocal ?? adjustment.pedidosNoLocal,
      recontagens: withRecounted(context, adjustment, lines),
    };
    return withLines(context, adjustments(context).update(id, next, { version: false }), since);
  });
}

/** What has corrected these goods since they were counted: numbers from paper, typed after that, correct nothing a second time. */
function countedSince(context: Context, { estoqueId }: AjusteEstoqueJson, line: LineJson): string | undefined {
  const { contadoEm = "" } = line;
  const later = (fieldName: string) => [{ fieldName, operator: "GT" as const, value: contadoEm }];
  const done = { match: { situacao: "SITUACAO_FINALIZADO", estoqueId }, conditions: later("finalizadoEm") } as const;
  // Take goods counted on paper at 09:00 and typed in later. A finalised count that counted them
  // at 10:00 has corrected them already. One that counted them at 08:00 has not, even if it was
  // finalised after 09:00. Lines that were themselves set aside do not matter.
  const count = adjustments(context)
    .list({ ...done, limit: 0 })
    .find((other) => {
      const own = lineOfGoods(context, other, line);
      return own && isCounted(own) && !own.contadoDepois && own.contadoEm! > contadoEm;
    });
  if (count) return labelOf(count);
  // The stock was set in the product's form, or by a file.
  const produtoId = productIdOf(line);
  return context
    .records(MovimentoEstoqueSchema)
    .list({ match: { produtoId, estoqueId, origem: "AJUSTE" }, conditions: later("createdAt"), limit: 0 })
    .find((one) => isStanding(one) && !adjustments(context).find(one.origemId ?? ""))?.referencia;
}

/** Adds a new count to a line. An earlier time of counting must be valid. */
function counted(context: Context, adjustment: AjusteEstoqueJson, line: LineJson): LineJson {
  const isBySerial = context.records(ProdutoSchema).find(productIdOf(line))?.hasSerialControl;
  // Each unit needs its number, because movedUnits compares the units one by one. A quantity of 3
  // with two numbers is refused, and 0 needs none.
  if (isBySerial && (line.serial?.serialNumbers?.length ?? 0) !== line.quantidade) {
    throw invalid(
      `${line.produtoNome} tem número de série: escaneie o produto e diga quais unidades estão ali.`,
      "produto.serial",
    );
  }
  // A time that is missing, unreadable or in the future is dropped: Date.parse gives NaN for an
  // unreadable one, and comparing that is false. The count then applies to this moment.
  const moment = line.contadoEm && Date.parse(line.contadoEm) < Date.now() ? line.contadoEm : undefined;
  // The chosen time goes to expected, so that the balance is that of the counting and not of the
  // typing. A new count names the caller as its only counter, in place of whoever counted the line
  // before.
  return {
    ...line,
    contadoDepois: moment && countedSince(context, adjustment, line),
    ...expected(context, adjustment, { ...line, contadoEm: moment }),
    contadoEm: moment ?? new Date().toISOString(),
    usuarioNome: context.caller.user?.name,
    usuarioIds: [context.caller.user?.id ?? ""],
  };
}

/** Joins the serial numbers of two counts, without duplicates. */
function joined(a: SerialInfoJson = {}, b: SerialInfoJson = {}): SerialInfoJson {
  // The cleaned number in lower case is the key, so that a unit scanned twice is one entry. The id
  // travels with its number, and "" stands where there is none, which keeps the two lists in step.
  const units = new Map(
    [a, b].flatMap(({ ids = [], serialNumbers = [] }) =>
      serialNumbers.map((number, index) => [cleanSerial(number).toLowerCase(), [ids[index] ?? "", number]] as const),
    ),
  );
  return { ids: [...units.values()].map(([id]) => id), serialNumbers: [...units.values()].map(([, number]) => number) };
}

/** Adds goods found in a second place to the first count, whose balance stays. */
function added(context: Context, line: LineJson, more: LineJson): LineJson {
  const serial = line.serial || more.serial ? joined(line.serial, more.serial) : undefined;
  // With serial numbers, the quantity is the number of different units: A1 and A2 plus a2 and A3
  // make 3, not 4. Other goods add up, rounded to six decimals.
  const quantidade = serial ? serial.serialNumbers!.length : round(line.quantidade! + more.quantidade!, 6);
  // Balance and time of the first count stay, because `line` is spread first and neither is
  // overwritten. contagens collects the ids of both counts, by which addProduto recognises a
  // repeated call. A second count without a time of its own clears contadoDepois.
  return {
    ...line,
    contadoDepois: more.contadoEm ? line.contadoDepois : undefined,
    quantidade,
    serial,
    contagens: [...(line.contagens ?? []), ...(more.contagens ?? [])],
    usuarioNome: writersOf(context, line.usuarioNome),
    usuarioIds: [...new Set([...(line.usuarioIds ?? []), context.caller.user?.id ?? ""])],
  };
}

/**
 * Books the missing quantity if more was sold than the batches held. It gets a line of its own when a batch is counted; otherwise balance and
 * batches would never agree.
 */
function soldTooMuch(
  context: Context,
  adjustment: AjusteEstoqueJson,
  { batch, produtoId, variationProductId }: LineJson,
): LineJson[] {
  const rest: LineJson = { produtoId, variationProductId };
  if (!batch?.id || lineOfGoods(context, adjustment, rest)) return [];
  const line = counted(context, adjustment, {
    ...lineOf(context, adjustment, rest),
    id: newId(),
    quantidade: 0,
    obs: "Saiu sem lote",
  });
  // Counted as 0 against a balance such as -2, the line brings the goods without a batch back to
  // nothing. A balance of 0 or more gives no line.
  return line.saldo! < 0 ? [line] : [];
}

/** The product's other batches join the count, where who has forgotten them sees that they still have to be counted. */
function otherBatches(
  context: Context,
  adjustment: AjusteEstoqueJson,
  { batch, produtoId, variationProductId }: LineJson,
): LineJson[] {
  if (!batch?.id) return [];
  const own = { produtoId, variationProductId };
  // These lines get a balance but no quantity, so finalise passes over them until somebody counts
  // them. The counted batch itself and batches that have a line in the count are left out.
  return heldBatches(context, productIdOf(own), adjustment.estoqueId!)
    .map(({ id, batchNumber }): LineJson => ({ ...own, batch: { id, batchNumber } }))
    .filter((line) => line.batch!.id !== batch.id && !lineOfGoods(context, adjustment, line))
    .map((line) => ({
      ...lineOf(context, adjustment, line),
      id: newId(),
      ...expected(context, adjustment, line),
    }));
}

rule(AjusteEstoqueService.method.create, ({ ajusteEstoque = {} }, context) => {
  const { id: estoqueId, nome: estoqueNome } = stockLocation(context, ajusteEstoque.estoqueId);
  return context.transaction(() => {
    const { user } = context.caller;
    // Only the reason and the place come from the request; lines, totals or a number sent along
    // are ignored. The number is drawn in the transaction that creates the record.
    const record = {
      motivo: ajusteEstoque.motivo,
      estoqueId,
      estoqueNome,
      numero: adjustments(context).nextNumber("numero"),
      usuarioId: user?.id,
      usuarioNome: user?.name,
    };
    return { ajusteEstoque: adjustments(context).create(record) };
  });
});

rule(AjusteEstoqueService.method.update, ({ id = "", ajusteEstoque = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = adjustments(context).get(id || ajusteEstoque.id || "");
    const { estoqueId = "", motivo = "" } = changed(AjusteEstoqueSchema, stored, ajusteEstoque, updateMask);
    const isMoved = Boolean(estoqueId) && estoqueId !== stored.estoqueId;
    // Finalised already: a retry after a lost answer changes nothing.
    if (!isMoved && motivo === (stored.motivo ?? "")) return withLines(context, stored);
    demandOpen(stored);
    // The balances of the lines belong to the old location, so the count can move only while it
    // has none.
    if (isMoved && stored.totalProdutos)
      throw invalid("O local não muda depois que há produtos na contagem.", "ajusteEstoque.estoqueId");
    const place = stockLocation(context, estoqueId || stored.estoqueId);
    return withLines(
      context,
      adjustments(context).update(stored.id!, { ...stored, motivo, estoqueId: place.id, estoqueNome: place.nome }),
    );
  }),
);

rule(AjusteEstoqueService.method.delete, (request, context, generic) => {
  const adjustment = adjustments(context).get(request.id ?? "");
  if (isDone(adjustment)) throw invalid(`${labelOf(adjustment)} está finalizado e não pode ser excluído.`);
  return generic({ id: adjustment.id });
});

rule(AjusteEstoqueService.method.get, ({ id = "" }, context) => withLines(context, adjustments(context).get(id)));

/** Leave out the lines, of which a count may have thousands. */
rule(AjusteEstoqueService.method.list, (request, context, generic) => {
  const { ajusteEstoqueList = [] } = generic(request);
  // One id, in either place of the request, means that a single count is wanted, and it comes with
  // its lines. Two ids or a plain list get the counts without them.
  const isOne = (request.ids?.length ?? 0) + (request.filter?.ids?.length ?? 0) === 1;
  return {
    ajusteEstoqueList: ajusteEstoqueList.map(({ produtos, ...adjustment }) =>
      isOne ? withLines(context, { ...adjustment, produtos }).ajusteEstoque : adjustment,
    ),
  };
});

/** The line with the batch of this number, where it lies there already. */
function withKnownBatch(context: Context, { estoqueId }: AjusteEstoqueJson, line: LineJson): LineJson {
  const { id, batchNumber } = line.batch ?? {};
  if (id || !batchNumber) return line;
  const match = { productId: productIdOf(line), stockId: estoqueId, batchNumber };
  const known = context.records(BatchSchema).first({ match });
  return known ? { ...line, batch: { ...line.batch, id: known.id } } : line;
}

rule(AjusteEstoqueService.method.addProduto, ({ ajusteId = "", produto: sent = {}, revisao }, context) =>
  changeLines(
    context,
    ajusteId,
    (adjustment) => {
      const produto = withKnownBatch(context, adjustment, sent);
      const id = produto.id || newId();
      const stored = lineOfGoods(context, adjustment, produto);
      // This count was added already, by a call whose answer was lost.
      if (stored?.contagens?.includes(id)) return {};
      refuseKit(context.records(ProdutoSchema).find(productIdOf(produto)), "produto.produtoId");
      refuseSetApart(context, productIdOf(produto), produto.serial);
      const line = lineOf(context, adjustment, { ...produto, id, contagens: isCounted(produto) ? [id] : [] });
      // Goods without a quantity are just put on the list. If they have a line, nothing changes,
      // above all not a quantity counted earlier.
      if (!isCounted(line)) return stored ? {} : { saved: [{ ...line, ...expected(context, adjustment, line) }] };
      if (stored && isCounted(stored)) return { saved: [added(context, stored, line)] };
      // The first count of these goods takes over the line that was listed uncounted, if there is
      // one, so that they do not get two. Then come the lines for goods without a batch and for
      // the other batches.
      return {
        saved: [
          { ...counted(context, adjustment, line), id: stored?.id ?? id },
          ...soldTooMuch(context, adjustment, line),
          ...otherBatches(context, adjustment, line),
        ],
      };
    },
    revisao,
  ),
);

rule(AjusteEstoqueService.method.updateProduto, ({ ajusteId = "", itemId = "", produto = {}, revisao }, context) =>
  changeLines(
    context,
    ajusteId,
    (adjustment) => {
      const stored = countLine(context, adjustment, itemId);
      if (!stored) throw notFound("Este produto não está mais na contagem.");
      const { quantidade, obs, serial, contadoEm } = produto;
      // The same quantity without a new time is no new count: balance, time and counter stay, and
      // the remark alone is saved.
      const isSame = quantidade === stored.quantidade && !contadoEm;
      refuseSetApart(context, productIdOf(stored), serial);
      // A quantity of 0 leaves no units, so the numbers go, as counted() demands as many numbers
      // as units. If none are sent, the stored ones stay and have to match the new quantity.
      const line = {
        ...stored,
        quantidade,
        obs,
        serial: quantidade === 0 ? undefined : (serial ?? stored.serial),
        contadoEm,
      };
      if (isSame) return { saved: [{ ...stored, obs }] };
      // A new count stores the balance of its own time; removing it makes the line uncounted again.
      return {
        saved: [
          isCounted(line)
            ? counted(context, adjustment, line)
            : {
                ...line,
                ...expected(context, adjustment, line),
                contadoDepois: undefined,
                serial: undefined,
                contagens: [],
              },
        ],
      };
    },
    revisao,
  ),
);

// A line that is gone already gives `removed` as undefined, so a repeated call changes no line. As
// no revision is passed, the answer has all lines.
rule(AjusteEstoqueService.method.deleteProduto, ({ ajusteId = "", itemId = "" }, context) =>
  changeLines(context, ajusteId, (adjustment) => ({ removed: countLine(context, adjustment, itemId) })),
);

/** Adds products in parts, so that other requests can run: a category may have thousands. */
const takeProducts = inPieces(
  "countCategory",
  "Inclusão da categoria na contagem",
  (context, { ajusteId }: { ajusteId: string }) =>
    (id) =>
      takeProduct(context, ajusteId, id),
);

rule(AjusteEstoqueService.method.addCategoria, async ({ ajusteId = "", categoria = {} }, context) => {
  demandOpen(adjustments(context).get(ajusteId));
  await takeProducts(context, takeCategory(context, ajusteId, categoria.categoriaId!), { ajusteId });
  return wholeCount(context, ajusteId);
});

/** Whether units that have moved since a time were booked in this location then. */
function thereBefore(context: Context, produtoId: string, estoqueId: string, moment: string): Map<string, boolean> {
  const units = new Map<string, boolean>();
  const query = {
    match: { produtoId },
    conditions: [{ fieldName: "createdAt", operator: "GT" as const, value: moment }],
    orderBy: [{ fieldName: "createdAt", direction: "ASC" as const }],
  };
  // Goes from the oldest movement to the newest and keeps the first one of each unit, which tells
  // where it was at that time: one that left this location was here, any other was not. A unit
  // sold here at 11:00 and returned at 12:00 was here at 10:00. Units that have not moved are
  // absent from the map.
  for (const { tipo, serial, estoqueId: place } of context.records(MovimentoEstoqueSchema).iterate(query)) {
    for (const id of serial?.ids ?? []) if (!units.has(id)) units.set(id, tipo === "SAIDA" && place === estoqueId);
  }
  return units;
}

/** Stock entries for serial numbers: missing ones leave, and found ones return. A unit booked in another location is moved from there. */
function movedUnits(context: Context, adjustment: AjusteEstoqueJson, line: LineJson): StockLine[] {
  const { estoqueId = "" } = adjustment;
  const { id = "", produtoId = "", variationProductId, serial = {}, contadoEm = "", diferenca = 0 } = line;
  const productId = variationProductId || produtoId;
  const units = context.records(SerialSchema).list({ match: { productId } });
  const known = new Map(units.map((unit) => [unit.serialNumber!.toLowerCase(), unit]));
  const ofOrders = unitsOfMarked(context, adjustment);
  const found = new Set(
    (serial.serialNumbers ?? []).map((number) => cleanSerial(number).toLowerCase()).filter((one) => !ofOrders.has(one)),
  );
  const isFound = ({ serialNumber = "" }) => found.has(serialNumber.toLowerCase());
  // Ignore movements after the count, which are booked already.
  const before = thereBefore(context, productId, estoqueId, contadoEm);
  // Corrects the difference for units that have moved since the count, as their movements are
  // booked already. One that was here, was not scanned and was sold afterwards gives 1: with a
  // difference of -1, the last entry becomes 0 and the unit does not leave twice. One that was
  // scanned but not booked here at that time gives -1.
  const booked = units.reduce(
    (sum, unit) => sum + (before.has(unit.id!) ? Number(before.get(unit.id!)) - Number(isFound(unit)) : 0),
    0,
  );
  const isThere = (unit: SerialJson) => isAvailable(unit) && unit.stockId === estoqueId;
  const lost = units.filter((unit) => !before.has(unit.id!) && isThere(unit) && !isFound(unit));
  const back = [...found].filter(
    (number) =>
      !known.has(number) ||
      (!before.has(known.get(number)!.id!) && !isThere(known.get(number)!) && !isSetApart(known.get(number)!)),
  );
  // Finds that are still available are booked in another location, as those from here were
  // filtered out above. They leave there first and enter here with the other finds, so the total
  // stock does not grow.
  const carried = back.flatMap((number) => known.get(number) ?? []).filter(isAvailable);
  const base = { produtoId, variationProductId, estoqueId };
  const numbers = new Map(
    (serial.serialNumbers ?? []).map((number) => [cleanSerial(number).toLowerCase(), cleanSerial(number)]),
  );
  // Units with a number are booked in the first entries, and the last one carries what remains.
  // With a difference of -1, two units lost and one found, that is -1 + 2 - 1 = 0. The suffixes
  // keep the line ids apart.
  return [
    ...carried.map(({ id: unit = "", serialNumber = "", stockId }): StockLine => ({
      ...base,
      estoqueId: stockId,
      lineId: `${id}/trazida/${unit}`,
      quantidade: -1,
      serial: { ids: [unit], serialNumbers: [serialNumber] },
    })),
    {
      ...base,
      lineId: `${id}/perdidas`,
      quantidade: -lost.length,
      serial: { ids: lost.map((unit) => unit.id!), serialNumbers: lost.map((unit) => unit.serialNumber!) },
    },
    {
      ...base,
      lineId: `${id}/achadas`,
      quantidade: back.length,
      serial: { serialNumbers: back.map((number) => numbers.get(number)!) },
    },
    // The rest are units without a serial number.
    { ...base, lineId: id, quantidade: diferenca + lost.length - back.length + booked },
  ];
}

const goodsOfProduct = (context: Context, id: string): LineJson[] => {
  const { nome, un, variations = {} } = context.records(ProdutoSchema).get(id);
  const sizes = Object.values(variations).map((size) => ({ produtoId: id, variationProductId: size.id }));
  return [{ produtoId: id }, ...sizes].map((line) => ({ ...line, produtoNome: nome, un }));
};

rule(AjusteEstoqueService.method.pedidosEmAberto, ({ ajusteId, produtoId = "", estoqueId }, context) => {
  if (!ajusteId) return { pedidos: openOrdersOf(context, { estoqueId }, goodsOfProduct(context, produtoId)) };
  const adjustment = adjustments(context).get(ajusteId);
  const lines = countLines(context, adjustment).filter((line) => isCounted(line) && !line.contadoDepois);
  return { pedidos: isDone(adjustment) ? [] : openOrdersOf(context, adjustment, lines) };
});

rule(AjusteEstoqueService.method.marcaPedidos, ({ ajusteId = "", pedidos = [] }, context) =>
  changeLines(context, ajusteId, (adjustment) => {
    const marked = { ...adjustment, pedidosNoLocal: [...new Set(pedidos)] };
    // Orders marked before are included, since taking a mark away changes the balance as much as
    // setting one.
    const concerned = takenBy(context, adjustment.estoqueId!, [...pedidos, ...(adjustment.pedidosNoLocal ?? [])]);
    const lines = countLines(context, adjustment).filter((line) => concerned.has(productIdOf(line)));
    const saved = lines.flatMap((line) => {
      // The stored balance already includes what earlier marks added. A balance of 12 with 2 in
      // orders is 10 without them; if the orders now hold 5, it becomes 15. Without taking out the
      // 2 first, repeated marking would add up.
      const balance = round(Number(line.saldo ?? 0) - Number(line.emPedidos ?? 0), 6);
      const now = heldForOrders(context, marked, line, balance);
      return now === Number(line.emPedidos ?? 0) ? [] : { ...line, saldo: round(balance + now, 6), emPedidos: now };
    });
    return { saved, pedidosNoLocal: marked.pedidosNoLocal };
  }),
);

/** Stock entries for a line of the count. */
function movesOf(context: Context, adjustment: AjusteEstoqueJson, line: LineJson): StockLine[] {
  const { id = "", produtoId = "", variationProductId, diferenca = 0, batch, contadoDepois } = line;
  if (contadoDepois) return [];
  const { estoqueId } = adjustment;
  const product = context.records(ProdutoSchema).find(variationProductId || produtoId);
  if (diferenca > 0) refuseKit(product, "produtos");
  if (product?.hasSerialControl) return movedUnits(context, adjustment, line);
  const all = { lineId: id, produtoId, variationProductId, estoqueId, quantidade: diferenca, batch };
  if (!product?.hasBatchControl || batch?.id || diferenca >= 0) return [all];
  // Take the missing quantity from goods without a batch first, and the rest from the batches.
  const loose = Math.min(-diferenca, withoutBatch(context, product, estoqueId!));
  // With 5 missing and 3 that lie there without a batch, 3 leave from those and 2 from the
  // batches. The suffix gives the second entry an id of its own.
  return [
    { ...all, quantidade: -loose, ofNoBatch: true },
    { ...all, lineId: `${id}/lotes`, quantidade: diferenca + loose },
  ];
}

/** Books a count in parts, so that others can go on selling. The first step locks the count. */
const bookCount = inPieces("stockCount", "Ajuste de estoque", (context, { ajusteId }: { ajusteId: string }) => {
  let isBeginning = false;
  return (step): string | undefined => {
    const adjustment = adjustments(context).get(ajusteId);
    // The id of the count is the first step that finalise hands over; the others are JSON lists of
    // line ids, each for one product.
    if (step === ajusteId) {
      isBeginning = true;
      const done = {
        situacao: "SITUACAO_FINALIZADO",
        finalizadoEm: new Date().toISOString(),
        finalizadoUsuarioNome: context.caller.user?.name,
      } as const;
      // Marked as finished before any difference is booked, so that demandOpen refuses changes to
      // the lines while the bookings run.
      adjustments(context).update(ajusteId, { ...adjustment, ...done });
      tellRecounted(context, adjustment);
      return undefined;
    }
    const lines = (JSON.parse(step) as string[]).map((id) => countLine(context, adjustment, id)!);
    const document = {
      origem: "AJUSTE" as const,
      origemId: ajusteId,
      origemNumero: String(adjustment.numero),
      referencia: labelOf(adjustment),
      motivo: adjustment.motivo,
    };
    try {
      const moved = moveStock(
        context,
        document,
        lines.flatMap((line) => movesOf(context, adjustment, line)),
      );
      const booked = lines.filter(({ contadoDepois }) => !contadoDepois);
      tellOpenCounts(context, { estoqueId: adjustment.estoqueId, label: labelOf(adjustment) }, booked, moved);
      return undefined;
    } catch (error) {
      // Until the first difference is booked, the count can be reopened after a refusal.
      if (isBeginning || !(error instanceof Refusal)) throw error;
      // A refusal sets the lines of this product back to uncounted and writes the counted quantity
      // into the remark, where it can still be read. The text is returned instead of thrown, and
      // finalise passes it on in avisos.
      const left = lines.map((line) => ({
        ...line,
        quantidade: undefined,
        obs: `Contado ${line.quantidade}, não ajustado: ${error.message}`,
      }));
      adjustments(context).update(ajusteId, saveLines(context, adjustment, left), { version: false });
      return `${lines[0]!.produtoNome}: ${error.message}`;
    }
  };
});

/** Medicines that the authority knows to be here: what a count lacks of them goes to it only when somebody reports the loss. */
function missingControlled(context: Context, ajusteId: string): string[] {
  // Taken from the entries that were booked and not from the lines, so products whose booking was
  // refused are not listed.
  return context
    .records(MovimentoEstoqueSchema)
    .list({ match: { origem: "AJUSTE", origemId: ajusteId, tipo: "SAIDA" }, limit: 0 })
    .filter(({ produtoId = "" }) => isControlled(context.records(ProdutoSchema).find(produtoId)))
    .flatMap((movement) =>
      byBatch(movement).map(
        ({ quantidade, batchNumber }) =>
          `${quantityText(Math.abs(quantidade))} de ${movement.produtoNome}${batchNumber ? `, lote ${batchNumber}` : ""}`,
      ),
    );
}

const recounted = defineEvent({
  key: "estoque.ajuste.recontado",
  name: "Contagens suas que um colega mudou",
  description: "Um colega finalizou um ajuste de estoque em que falta menos do que você contou, porque ele o mudou",
  group: "estoque",
});

/** What whoever finalises a count agrees to. */
const agreedTo = ({ valorDiferenca, recontagens = [] }: AjusteEstoqueJson) => [toCents(valorDiferenca), recontagens];

/** Tells who had counted what the user has changed himself and now finalises. */
function tellRecounted(context: Context, { id, numero, recontagens = [] }: AjusteEstoqueJson): void {
  const { user } = context.caller;
  // A note names whoever changed the line last, so changes made last by a third person are not
  // reported in this user's name.
  const own = recontagens.filter(({ usuarioId }) => usuarioId === user?.id);
  // The set gives each colleague a single message, which lists just the lines that he had counted.
  for (const userId of new Set(own.flatMap(({ contadorIds = [] }) => contadorIds)))
    notify(
      context,
      {
        event: recounted,
        title: `${user?.name} finalizou o ajuste nº ${numero} e mudou o que você contou`,
        body: recountedText(own.filter(({ contadorIds = [] }) => contadorIds.includes(userId))),
        actionUrl: `/ajustes-estoque?id=${id}`,
      },
      [userId],
    );
}

async function finalise(context: Context, ajusteId: string, shown?: AjusteEstoqueJson) {
  // Finish interrupted bookings first, which may concern this count or the same goods.
  const earlier = earlierPieces(context, "stockCount");
  if (earlier) await earlier;
  // Read after the wait above, because the earlier booking may have changed or finalised this
  // count.
  const adjustment = adjustments(context).get(ajusteId);
  if (isDone(adjustment)) return withLines(context, adjustment);
  // The location may have been deleted while the count was deleted too.
  if (!context.records(EstoqueSchema).find(adjustment.estoqueId ?? ""))
    throw invalid(`O local de estoque ${adjustment.estoqueNome} foi excluído. Restaure-o para finalizar.`, "estoqueId");
  const lines = countLines(context, adjustment).filter(isCounted);
  if (!lines.length) throw invalid(`${labelOf(adjustment)} ainda não tem produtos contados.`, "produtos");
  // One step for each product, with all its lines, so that its batches are booked together and a
  // refusal concerns that product alone. Steps are strings, so the ids are packed as JSON.
  const products = [...Map.groupBy(lines, productIdOf).values()].map((own) => JSON.stringify(own.map(({ id }) => id)));
  // If the caller sends what he saw, the total difference and the notes on recounts are compared
  // with the present ones before anything is booked.
  if (shown)
    demandSeen(adjustment, shown, agreedTo, {
      what: labelOf(adjustment),
      now: `diferença de ${formataDinheiro(adjustment.valorDiferenca)}`,
    });
  const { results } = await bookCount(context, [ajusteId, ...products], { ajusteId });
  // ISO times sort as text in order of time, so this is the earliest counting that found a
  // difference. Without a difference there is none, and no inventory is put in doubt.
  const [first] = lines.flatMap(({ contadoEm, diferenca }) => (contadoEm && diferenca ? contadoEm : [])).toSorted();
  if (first) doubtInventories(context, first, adjustment.estoqueId);
  const avisos = results.filter((told) => told !== undefined);
  const controladosEmFalta = missingControlled(context, ajusteId);
  return avisos.length || controladosEmFalta.length
    ? { ...withLines(context, adjustments(context).get(ajusteId)), avisos, controladosEmFalta }
    : wholeCount(context, ajusteId);
}

// The key is the same for all counts, so that two calls do not book at the same time, not even for
// different counts.
rule(AjusteEstoqueService.method.finalizaAjuste, async ({ ajusteId = "", shown }, context) =>
  oneByOne(context, "stockCount", () => finalise(context, ajusteId, shown)),
);

// --- Supplier's notes for goods that were counted before

/** What other counts, write-offs and exits by hand have taken out of stock. */
const takenOutSince = (
  context: Context,
  ids: ReadonlySet<string>,
  since: string,
  counts: ReadonlySet<string>,
): number =>
  context
    .records(MovimentoEstoqueSchema)
    .list({
      match: { produtoId: [...ids], tipo: "SAIDA", origem: ["AJUSTE", "VENCIMENTO", "MANUAL"] },
      conditions: [{ fieldName: "createdAt", operator: "GT", value: since }],
      limit: 0,
    })
    .filter((one) => isStanding(one) && !counts.has(one.origemId!))
    .reduce((total, { quantidade = 0 }) => total + quantidade, 0);

/** With which stock a product began is asked about by itself. */
function isOpening(context: Context, { id, produtoId, origemId = "" }: MovimentoEstoqueJson): boolean {
  if (adjustments(context).find(origemId)) return false;
  const [first] = context
    .records(MovimentoEstoqueSchema)
    .list({ match: { produtoId }, orderBy: [{ fieldName: "createdAt" }], limit: 1 });
  return first?.id === id;
}

/** What counts since the note was issued have found too many of its goods: these lay there already. */
function foundSince(
  context: Context,
  { dataHoraEmissao = "" }: NfeJson,
  lines: readonly StockLine[],
): { came: Came[]; counts: Set<string>; uncosted: MovimentoEstoqueJson[] } {
  const [came, counts, uncosted]: [Came[], Set<string>, MovimentoEstoqueJson[]] = [[], new Set(), []];
  if (!dataHoraEmissao) return { came, counts, uncosted };
  const nameOf = namedIn(context, lines);
  const wanted = Array.from(
    Map.groupBy(lines, (line) => nameOf(productIdOf(line))),
    ([name, own]) => {
      const productId = productIdOf(own[0]!);
      // A name other than the product's own id stands for a product with variations. All of these
      // are then searched, as the count may have booked another size than the note names.
      const sizes = name === productId ? {} : context.records(ProdutoSchema).find(name)?.variations;
      const ids = new Set([productId, ...Object.values(sizes ?? {}).map(({ id = "" }) => id)]);
      return { productId, ids, asked: own.reduce((total, { quantidade }) => total + quantidade, 0) };
    },
  );
  // One question for all lines: a count may have thousands of movements. Counts of one product have no list of their own.
  const booked = context
    .records(MovimentoEstoqueSchema)
    .list({
      match: {
        origem: "AJUSTE",
        estoqueId: stockLocation(context).id,
        produtoId: wanted.flatMap(({ ids }) => [...ids]),
      },
      conditions: [{ fieldName: "createdAt", operator: "GT", value: dataHoraEmissao }],
      limit: 0,
    })
    .filter((one) => countedAt(context, one) > dataHoraEmissao && !isOpening(context, one));
  const moves = Map.groupBy(booked, ({ produtoId = "" }) => produtoId);
  // Suppose that the note brings 10. Counts that found 4 are ignored, as are counts that found 7
  // of which 3 were taken out again. If they found 9 and nothing was taken out, the missing 1 is
  // added as well, so that the whole 10 counts as there.
  for (const { productId, ids, asked } of wanted) {
    if (asked <= 0) continue;
    const own = [...ids].flatMap((id) => moves.get(id) ?? []);
    // Exits are subtracted within one count and product, as a count can book some units out and
    // others in. Groups that end at 0 or below have found nothing.
    const found = [...Map.groupBy(own, (one) => `${one.origemId} ${one.produtoId}`).values()]
      .map((moved) => ({
        ...{ countId: moved[0]!.origemId!, productId: moved[0]!.produtoId! },
        quantity: moved.reduce(
          (total, { tipo, quantidade = 0 }) => total + (tipo === "SAIDA" ? -quantidade : quantidade),
          0,
        ),
      }))
      .filter(({ quantity }) => quantity > 0);
    const total = found.reduce((sum, { quantity }) => sum + quantity, 0);
    // Less than half has another reason.
    if (total * 2 < asked) continue;
    // What was taken out again lies there no more, whoever says that it was this delivery.
    const taken = takenOutSince(context, ids, dataHoraEmissao, new Set(found.map(({ countId }) => countId)));
    if ((total - taken) * 2 < asked) continue;
    for (const { countId } of found) counts.add(countId);
    came.push(...found);
    uncosted.push(...own.filter((one) => one.tipo === "ENTRADA" && !one.custoUnitario && isStanding(one)));
    // What lacks a little was measured otherwise, or lost.
    if (total >= asked * 0.9) came.push({ productId, quantity: Math.max(0, asked - total) });
  }
  return { came, counts, uncosted };
}

const nameOfCount = (adjustment?: AjusteEstoqueJson): string =>
  adjustment ? `nº ${adjustment.numero}` : "do cadastro do produto";

/** Counts that went on when a note's goods, which they had found, were entered: their ids by movement. */
const COUNTED = "gateway.CountedDelivery";

/** Counts that go on, and have found goods of the note, which lay there before anybody accepted it. */
function countedMeanwhile(
  context: Context,
  { dataHoraEmissao }: NfeJson,
  moved: readonly MovimentoEstoqueJson[],
): AjusteEstoqueJson[] {
  return dataHoraEmissao ? openWith(context, moved, dataHoraEmissao) : [];
}

/**
 * Drafts the movement that a line would cause, without storing it, so that countedMeanwhile can be
 * asked before anything is booked. A batch that is not known yet leaves lotes empty.
 */
const entryOf =
  (context: Context, estoqueId?: string) =>
  (line: StockLine): MovimentoEstoqueJson => {
    const produtoId = productIdOf(line);
    const { variation } = context.records(ProdutoSchema).find(produtoId) ?? {};
    const { quantidade, batch: { id, batchNumber } = {} } = line;
    const match = { productId: produtoId, stockId: estoqueId, batchNumber };
    const batchId = id || (batchNumber && context.records(BatchSchema).first({ match })?.id);
    const lotes = batchId ? [{ id: batchId, quantidade }] : [];
    return { tipo: "ENTRADA", estoqueId, produtoId, produtoPaiId: variation?.parentId, quantidade, lotes };
  };

// Follows a delivery at three moments: entering decides which lines are still to be booked,
// entered gets the movements made, and left those that take them back. The record under COUNTED
// connects them.
followDeliveries({
  turn: "counts",
  entering(context, note, lines, isSame) {
    // There are three states. With false it is another delivery, and all lines are booked.
    // Undefined means not answered yet, which ends in the refusal with the question below. With
    // true, goods that counts have found are left out and the rest is booked.
    if (isSame === false) return { lines: [...lines], told: [] };
    const { came, counts, uncosted } = foundSince(context, note, lines);
    const { there, rest } = divide(context, lines, came);
    const entries = rest.filter(({ quantidade }) => quantidade > 0).map(entryOf(context, stockLocation(context).id));
    const open = countedMeanwhile(context, note, entries);
    if (!came.length && !open.length) return { lines: rest, told: [] };
    // Names and not ids are made unique, because stock set without a count has an origin that
    // leads to none, and all such origins share one name.
    const done = [...new Set([...counts].map((id) => nameOfCount(adjustments(context).find(id))))];
    const list = (names: readonly string[]) => new Intl.ListFormat("pt-BR").format(names);
    const all = [...done, ...open.map(nameOfCount)];
    const where = all.length > 1 ? "nos ajustes" : "no ajuste";
    if (!isSame)
      throw new Refusal(409, "MESMA_ENTREGA", `Estas mercadorias já foram contadas ${where} de estoque ${list(all)}?`);
    // Nobody knew what they had cost when they were counted.
    const costs = costsOf(there);
    for (const { id = "", produtoId = "" } of uncosted) {
      const cost = costs.get(produtoId);
      if (cost) recostEntry(context, id, cost);
    }
    // An empty record is put down as a sign for entered, which does nothing without it. The ids
    // follow there, as the movements do not exist yet.
    if (open.length) context.store.put(COUNTED, context.orgId, { id: note.id!, data: { counts: {} } });
    return {
      lines: rest,
      told: [
        ...(done.length ? [`Mercadorias já no estoque pelo ajuste ${list(done)}.`] : []),
        ...(open.length ? [`O ajuste ${list(open.map(nameOfCount))} já contou estas mercadorias, e não as soma.`] : []),
      ],
    };
  },
  entered(context, note, moved) {
    if (!context.store.get(COUNTED, context.orgId, note.id!)) return;
    // All questions are answered before keepCounted runs for the first time, so that its changes
    // cannot influence them.
    const counts = moved.map((movement) => {
      const open = countedMeanwhile(context, note, [movement]).map(({ id }) => id!);
      return [movement, open] as const;
    });
    for (const [movement, open] of counts) for (const id of open) keepCounted(context, id, [movement]);
    // Keeps the ids of the counts under the id of each movement, where left looks them up by the
    // movement that is being reversed.
    const data = { counts: Object.fromEntries(counts.map(([{ id }, open]) => [id, open])) };
    context.store.put(COUNTED, context.orgId, { id: note.id!, data });
  },
  left(context, { id = "" }, back) {
    const known = context.store.get(COUNTED, context.orgId, id)?.data.counts as Record<string, string[]> | undefined;
    if (!known) return;
    // Removed at once, so that a second call for the same note finds nothing and does not adjust
    // the counts again.
    context.store.remove(COUNTED, context.orgId, id);
    for (const movement of back) {
      const counts = (known[movement.estornoDeId!] ?? []).flatMap((one) => adjustments(context).find(one) ?? []);
      // Of several that have ended, one keeps the goods in stock.
      const [ended] = counts.filter(isDone);
      // With two finished counts and one open, the open one and the first finished one keep the
      // goods; the other finished one is passed over.
      for (const count of counts) if (!isDone(count) || count === ended) keepCounted(context, count.id!, [movement]);
    }
  },
});
