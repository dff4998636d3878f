/** Counting: a line holds what was found and what the balance was then, and finalising books the difference, once. */
import {
  AjusteEstoqueSchema,
  AjusteEstoqueService,
  type AjusteEstoqueJson,
  type ProdutoJson as LineJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type SerialInfoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema, type SerialJson } from "#schema/serial/serial_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { answerOf } from "../../core/threads.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { oneByOne } from "../../core/imports.ts";
import { earlierPieces, inPieces } from "../../core/pieces.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { countLine, countLines, isCounted, lineOfGoods, saveLines } from "./countLines.ts";
import { expected, isDone, lineOf, takeCategory, takeProduct } from "./countedGoods.ts";
import { withoutBatch } from "./shared/batches.ts";
import { refuseKit } from "./shared/kits.ts";
import { stockLocation } from "./shared/locations.ts";
import { moveStock, type StockLine } from "./shared/moveStock.ts";
import { tellOpenCounts } from "./shared/openCounts.ts";
import { cleanSerial, isAvailable, isSetApart, refuseSetApart } from "./shared/serials.ts";

const adjustments = (context: Context) => context.records(AjusteEstoqueSchema);
const labelOf = ({ numero }: AjusteEstoqueJson) => `Ajuste nº ${numero}`;
const productOf = ({ produtoId = "", variationProductId }: LineJson) => variationProductId || produtoId;

function demandOpen(adjustment: AjusteEstoqueJson): void {
  if (isDone(adjustment))
    throw new Refusal(409, "FINALIZADO", `${labelOf(adjustment)} está finalizado e não muda mais.`);
}

/** The count with its lines, or only with those that changed since a revision. */
function withLines(
  context: Context,
  adjustment: AjusteEstoqueJson,
  since = 0,
): { ajusteEstoque: AjusteEstoqueJson; parcial?: boolean } {
  const parcial = since > 0 && since >= (adjustment.revisaoRemocao ?? 0);
  return {
    ajusteEstoque: { ...adjustment, produtos: countLines(context, adjustment, parcial ? since : 0) },
    ...(parcial && { parcial }),
  };
}

const wholeCount = (context: Context, id: string) => answerOf(AjusteEstoqueService.method.get, { id }, context);

interface Change {
  saved?: LineJson[];
  removed?: LineJson;
  categorias?: AjusteEstoqueJson["categorias"];
}

function changeLines(context: Context, id: string, change: (adjustment: AjusteEstoqueJson) => Change, since?: number) {
  return context.transaction(() => {
    const adjustment = adjustments(context).get(id);
    demandOpen(adjustment);
    const { saved = [], removed, categorias = adjustment.categorias } = change(adjustment);
    const next = { ...saveLines(context, adjustment, saved, removed), categorias };
    return withLines(context, adjustments(context).update(id, next, { version: false }), since);
  });
}

/** The line with a count that was just made. An earlier moment must really be one. */
function counted(context: Context, adjustment: AjusteEstoqueJson, line: LineJson): LineJson {
  const isBySerial = context.records(ProdutoSchema).find(line.variationProductId || line.produtoId!)?.hasSerialControl;
  if (isBySerial && (line.serial?.serialNumbers?.length ?? 0) !== line.quantidade) {
    throw invalid(
      `${line.produtoNome} tem número de série: escaneie o produto e diga quais unidades estão ali.`,
      "produto.serial",
    );
  }
  const moment = line.contadoEm && Date.parse(line.contadoEm) < Date.now() ? line.contadoEm : undefined;
  return {
    ...line,
    contadoDepois: undefined,
    saldo: expected(context, adjustment, { ...line, contadoEm: moment }),
    contadoEm: moment ?? new Date().toISOString(),
    usuarioNome: context.caller.user?.name,
  };
}

/** The units of both counts, each once. */
function joined(a: SerialInfoJson = {}, b: SerialInfoJson = {}): SerialInfoJson {
  const units = new Map(
    [a, b].flatMap(({ ids = [], serialNumbers = [] }) =>
      serialNumbers.map((number, index) => [cleanSerial(number).toLowerCase(), [ids[index] ?? "", number]] as const),
    ),
  );
  return { ids: [...units.values()].map(([id]) => id), serialNumbers: [...units.values()].map(([, number]) => number) };
}

/** What is found of a product in a second place adds to the first: the balance is that of the first count. */
function added(line: LineJson, more: LineJson): LineJson {
  const serial = line.serial || more.serial ? joined(line.serial, more.serial) : undefined;
  const quantidade = serial ? serial.serialNumbers!.length : round(line.quantidade! + more.quantidade!, 6);
  return {
    ...line,
    contadoDepois: undefined,
    quantidade,
    serial,
    contagens: [...(line.contagens ?? []), ...(more.contagens ?? [])],
  };
}

/**
 * More of the product has left than its batches held. Whoever counts a batch finds what is really there, so that this is
 * settled along with it, on a line of its own: else the balance would never be what the batches hold.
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
  return line.saldo! < 0 ? [line] : [];
}

rule(AjusteEstoqueService.method.create, ({ ajusteEstoque = {} }, context) => {
  const { id: estoqueId, nome: estoqueNome } = stockLocation(context, ajusteEstoque.estoqueId);
  return context.transaction(() => {
    const { user } = context.caller;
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
    // Who saves again because the answer of finalising got lost changes nothing.
    if (!isMoved && motivo === (stored.motivo ?? "")) return withLines(context, stored);
    demandOpen(stored);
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

/** Lists show how far a count is, not its thousands of lines. */
rule(AjusteEstoqueService.method.list, (request, context, generic) => {
  const { ajusteEstoqueList = [] } = generic(request);
  const isOne = (request.ids?.length ?? 0) + (request.filter?.ids?.length ?? 0) === 1;
  return {
    ajusteEstoqueList: ajusteEstoqueList.map(({ produtos, ...adjustment }) =>
      isOne ? withLines(context, { ...adjustment, produtos }).ajusteEstoque : adjustment,
    ),
  };
});

rule(AjusteEstoqueService.method.addProduto, ({ ajusteId = "", produto = {}, revisao }, context) =>
  changeLines(
    context,
    ajusteId,
    (adjustment) => {
      const id = produto.id || newId();
      const stored = lineOfGoods(context, adjustment, produto);
      // The answer got lost: this count stands in the list already.
      if (stored?.contagens?.includes(id)) return {};
      refuseKit(
        context.records(ProdutoSchema).find(produto.variationProductId || produto.produtoId || ""),
        "produto.produtoId",
      );
      refuseSetApart(context, productOf(produto), produto.serial);
      const line = lineOf(context, adjustment, { ...produto, id, contagens: isCounted(produto) ? [id] : [] });
      if (!isCounted(line)) return stored ? {} : { saved: [{ ...line, saldo: expected(context, adjustment, line) }] };
      if (stored && isCounted(stored)) return { saved: [added(stored, line)] };
      return {
        saved: [
          { ...counted(context, adjustment, line), id: stored?.id ?? id },
          ...soldTooMuch(context, adjustment, line),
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
      const isSame = quantidade === stored.quantidade && !contadoEm;
      refuseSetApart(context, productOf(stored), serial);
      const line = {
        ...stored,
        quantidade,
        obs,
        serial: quantidade === 0 ? undefined : (serial ?? stored.serial),
        contadoEm,
      };
      if (isSame) return { saved: [{ ...stored, obs }] };
      // A new count knows the balance of its own moment; taken back, the line is still to count.
      return {
        saved: [
          isCounted(line)
            ? counted(context, adjustment, line)
            : {
                ...line,
                saldo: expected(context, adjustment, line),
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

rule(AjusteEstoqueService.method.deleteProduto, ({ ajusteId = "", itemId = "" }, context) =>
  changeLines(context, ajusteId, (adjustment) => ({ removed: countLine(context, adjustment, itemId) })),
);

/** Whole categories are thousands of products: others get their turn between. */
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

/** Of the units that have moved since a moment: whether they were booked in this location then. */
function thereBefore(context: Context, produtoId: string, estoqueId: string, moment: string): Map<string, boolean> {
  const units = new Map<string, boolean>();
  const query = {
    match: { produtoId },
    conditions: [{ fieldName: "createdAt", operator: "GT" as const, value: moment }],
    orderBy: [{ fieldName: "createdAt", direction: "ASC" as const }],
  };
  for (const { tipo, serial, estoqueId: place } of context.records(MovimentoEstoqueSchema).iterate(query)) {
    for (const id of serial?.ids ?? []) if (!units.has(id)) units.set(id, tipo === "SAIDA" && place === estoqueId);
  }
  return units;
}

/**
 * Of units with numbers: those that were there and nobody found leave, and those that were found and missing come back.
 * One that was booked in another location has been carried here, and leaves that one.
 */
function movedUnits(context: Context, { estoqueId = "" }: AjusteEstoqueJson, line: LineJson): StockLine[] {
  const { id = "", produtoId = "", variationProductId, serial = {}, contadoEm = "", diferenca = 0 } = line;
  const productId = variationProductId || produtoId;
  const units = context.records(SerialSchema).list({ match: { productId } });
  const known = new Map(units.map((unit) => [unit.serialNumber!.toLowerCase(), unit]));
  const found = new Set((serial.serialNumbers ?? []).map((number) => cleanSerial(number).toLowerCase()));
  const isFound = ({ serialNumber = "" }) => found.has(serialNumber.toLowerCase());
  // What came or went after the count is no difference of the count: it has been booked already.
  const before = thereBefore(context, productId, estoqueId, contadoEm);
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
  const carried = back.flatMap((number) => known.get(number) ?? []).filter(isAvailable);
  const base = { produtoId, variationProductId, estoqueId };
  const numbers = new Map(
    (serial.serialNumbers ?? []).map((number) => [cleanSerial(number).toLowerCase(), cleanSerial(number)]),
  );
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
    // Units that never had a number.
    { ...base, lineId: id, quantidade: diferenca + lost.length - back.length + booked },
  ];
}

/** What a line of the count changes in stock. */
function movesOf(context: Context, adjustment: AjusteEstoqueJson, line: LineJson): StockLine[] {
  const { id = "", produtoId = "", variationProductId, diferenca = 0, batch, contadoDepois } = line;
  if (contadoDepois) return [];
  const { estoqueId } = adjustment;
  const product = context.records(ProdutoSchema).find(variationProductId || produtoId);
  if (diferenca > 0) refuseKit(product, "produtos");
  if (product?.hasSerialControl) return movedUnits(context, adjustment, line);
  const all = { lineId: id, produtoId, variationProductId, estoqueId, quantidade: diferenca, batch };
  if (!product?.hasBatchControl || batch?.id || diferenca >= 0) return [all];
  // What has been sold since of the goods without a batch is missing from the batches.
  const loose = Math.min(-diferenca, withoutBatch(context, product, estoqueId!));
  return [
    { ...all, quantidade: -loose, ofNoBatch: true },
    { ...all, lineId: `${id}/lotes`, quantidade: diferenca + loose },
  ];
}

/** Others sell while a large count is booked, product by product. Its first step is the count itself, which changes no more. */
const bookCount = inPieces("stockCount", "Ajuste de estoque", (context, { ajusteId }: { ajusteId: string }) => {
  let isBeginning = false;
  return (step): string | undefined => {
    const adjustment = adjustments(context).get(ajusteId);
    if (step === ajusteId) {
      isBeginning = true;
      const done = {
        situacao: "SITUACAO_FINALIZADO",
        finalizadoEm: new Date().toISOString(),
        finalizadoUsuarioNome: context.caller.user?.name,
      } as const;
      adjustments(context).update(ajusteId, { ...adjustment, ...done });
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
      // As long as nothing is booked for good, the whole count can still be mended.
      if (isBeginning || !(error instanceof Refusal)) throw error;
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

async function finalise(context: Context, ajusteId: string) {
  // What a stop has interrupted is booked first: it may be this count, or another one of the same goods.
  const earlier = earlierPieces(context, "stockCount");
  if (earlier) await earlier;
  const adjustment = adjustments(context).get(ajusteId);
  if (isDone(adjustment)) return withLines(context, adjustment);
  // The count may have come back from the bin after its location was deleted.
  if (!context.records(EstoqueSchema).find(adjustment.estoqueId ?? ""))
    throw invalid(`O local de estoque ${adjustment.estoqueNome} foi excluído. Restaure-o para finalizar.`, "estoqueId");
  const lines = countLines(context, adjustment).filter(isCounted);
  if (!lines.length) throw invalid(`${labelOf(adjustment)} ainda não tem produtos contados.`, "produtos");
  const products = [...Map.groupBy(lines, productOf).values()].map((own) => JSON.stringify(own.map(({ id }) => id)));
  const { results } = await bookCount(context, [ajusteId, ...products], { ajusteId });
  const avisos = results.filter((told) => told !== undefined);
  return avisos.length
    ? { ...withLines(context, adjustments(context).get(ajusteId)), avisos }
    : wholeCount(context, ajusteId);
}

rule(AjusteEstoqueService.method.finalizaAjuste, async ({ ajusteId = "" }, context) =>
  oneByOne(context, "stockCount", () => finalise(context, ajusteId)),
);
