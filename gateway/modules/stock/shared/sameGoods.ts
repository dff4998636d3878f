/**
 * The same goods in two documents: whoever loads the car writes an exit, and the office issues the note of it; a delivery is entered by hand, and its
 * note was accepted yesterday. Nobody but the user knows whether these are the same.
 */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { isDeepStrictEqual } from "node:util";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays, daysBetween } from "../../../../src/core/money/dueDates.ts";
import { isStanding, type StockSource } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { amountsOf } from "./cameBefore.ts";
import type { StockDocument, StockLine } from "./moveStock.ts";

/** Within so many days the second document follows the first one. */
const DAYS_BACK = 7;
/**
 * What a customer gives back, or a production has used, is written by hand as well on that day or the next one. Single pieces move for other reasons
 * each week.
 */
export const DAYS_BY_HAND = 1;
/** For so many days it is known that others of as many come as soon after each other. */
const KNOWN_DAYS = 14;

/** "pela nota 12" */
const named: Partial<Record<StockSource, (movement: MovimentoEstoqueJson) => string>> = {
  MANUAL: ({ referencia = "" }) => `pela ${referencia.toLowerCase()}`,
  NFE: ({ origemNumero }) => `pela nota ${origemNumero}`,
  NFE_ENTRADA: ({ origemNumero }) => `pela nota ${origemNumero}`,
  COMPRA: ({ origemNumero }) => `pela compra ${origemNumero}`,
  VENDA: ({ referencia = "" }) => `pela venda (${referencia})`,
  PRODUCAO: ({ referencia = "" }) => `pela ${referencia.toLowerCase()}`,
  DEVOLUCAO: ({ referencia = "" }) => `pela ${referencia.toLowerCase()}`,
};

const linesOf = (movements: readonly MovimentoEstoqueJson[]): StockLine[] =>
  movements.filter(isStanding).map(({ id = "", produtoId = "", tipo, quantidade = 0 }) => ({
    lineId: id,
    produtoId,
    quantidade: tipo === "SAIDA" ? -quantidade : quantidade,
  }));

/** Whether these are the same products in the same quantities. */
export const isSameGoods = (lines: readonly StockLine[], others: readonly StockLine[]): boolean =>
  isDeepStrictEqual(new Map(amountsOf(lines)), new Map(amountsOf(others)));

/** What a document has moved in this direction: a production also takes its material. */
const sameWay = ({ origem, origemId, tipo }: MovimentoEstoqueJson): MovimentoEstoqueJson => ({
  origem,
  origemId,
  tipo,
});

interface Alike {
  id: string;
  /** "pela nota 12, de 03/03/2027" */
  name: string;
  at: string;
}

/** Other documents that have moved just these goods in so many days, for the same person or nobody in particular: the latest one first. */
function* alike(
  context: Context,
  { origemId: own, pessoaId }: Pick<StockDocument, "origemId" | "pessoaId">,
  lines: readonly StockLine[],
  origem: readonly StockSource[],
  isMeant: (id: string) => boolean,
  days: number,
): Generator<Alike, undefined> {
  const wanted = amountsOf(lines);
  const [produtoId] = wanted.keys();
  if (!produtoId) return;
  const records = context.records(MovimentoEstoqueSchema);
  const lately = records.list({
    match: { produtoId, origem: [...origem], tipo: wanted.get(produtoId)! < 0 ? "SAIDA" : "ENTRADA" },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(addDays(today(), -days)) }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 0,
  });
  /** Whoever takes one material to the kitchen doesn't write down the others. */
  const isUsed = (moved: readonly StockLine[]) => {
    const used = amountsOf(moved);
    return [...wanted].every(([id, quantity]) => used.get(id) === quantity);
  };
  for (const one of lately) {
    const isAlike = one.origem === "PRODUCAO" ? isUsed : (moved: readonly StockLine[]) => isSameGoods(lines, moved);
    const isSame =
      isStanding(one) &&
      one.origemId !== own &&
      !(pessoaId && one.pessoaId && one.pessoaId !== pessoaId) &&
      isMeant(one.origemId!) &&
      isAlike(linesOf(records.list({ match: sameWay(one), limit: 0 })));
    if (!isSame) continue;
    const at = one.createdAt!;
    yield { id: one.origemId!, name: `${named[one.origem as StockSource]!(one)}, de ${dayText(dayOf(at))}`, at };
  }
}

/** Another document that has moved just these goods lately, for the same person or nobody in particular. `isMeant`: asked of its id. */
export const movedBy = (
  context: Context,
  document: Pick<StockDocument, "origemId" | "pessoaId">,
  lines: readonly StockLine[],
  origem: readonly StockSource[],
  isMeant: (id: string) => boolean = () => true,
): Alike | undefined => alike(context, document, lines, origem, isMeant, DAYS_BACK).next().value;

/**
 * Like `movedBy`, for a document of the kind `own`. Where one of these has followed such another document as soon before, and both stand, they were
 * others: so it is with two deliveries each week, or with what is made every day.
 */
export function movedFirst(
  context: Context,
  document: Pick<StockDocument, "origemId" | "pessoaId">,
  lines: readonly StockLine[],
  origem: readonly StockSource[],
  own: StockSource,
  isMeant: (id: string) => boolean = () => true,
  days = DAYS_BACK,
): Alike | undefined {
  const last = alike(context, document, lines, origem, isMeant, days).next().value;
  if (!last) return undefined;
  const followers = [...alike(context, document, lines, [own], (id) => id !== last.id, KNOWN_DAYS)];
  if (!followers.length) return last;
  const others = [...alike(context, document, lines, origem, isMeant, KNOWN_DAYS + days)];
  const isUsual = followers.some(({ id, at }) => {
    const before = others.find((other) => other.id !== id && other.at < at);
    return before && daysBetween(dayOf(before.at), dayOf(at)) <= daysBetween(dayOf(last.at), today());
  });
  return isUsual ? undefined : last;
}
