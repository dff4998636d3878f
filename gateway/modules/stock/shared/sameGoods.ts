/**
 * The same goods in two documents: whoever loads the car writes an exit, and the office issues the note of it; a delivery is entered by hand, and its
 * note was accepted yesterday. Nobody but the user knows whether these are the same.
 */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { isDeepStrictEqual } from "node:util";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { isStanding, type StockSource } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { amountsOf } from "./cameBefore.ts";
import type { StockDocument, StockLine } from "./moveStock.ts";

/** Within so many days the second document follows the first one. */
const DAYS_BACK = 7;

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

/** Another document that has moved just these goods lately, for the same person or nobody in particular. `isMeant`: asked of its id. */
export function movedBy(
  context: Context,
  { origemId: own, pessoaId }: Pick<StockDocument, "origemId" | "pessoaId">,
  lines: readonly StockLine[],
  origem: readonly StockSource[],
  isMeant: (id: string) => boolean = () => true,
): { id: string; name: string; at: string } | undefined {
  const wanted = amountsOf(lines);
  const [produtoId] = wanted.keys();
  if (!produtoId) return undefined;
  const records = context.records(MovimentoEstoqueSchema);
  const value = startOf(addDays(today(), -DAYS_BACK));
  const lately = records.list({
    match: { produtoId, origem: [...origem], tipo: wanted.get(produtoId)! < 0 ? "SAIDA" : "ENTRADA" },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 0,
  });
  const found = lately.find(
    (one) =>
      isStanding(one) &&
      one.origemId !== own &&
      !(pessoaId && one.pessoaId && one.pessoaId !== pessoaId) &&
      isMeant(one.origemId!) &&
      isSameGoods(lines, linesOf(records.list({ match: sameWay(one), limit: 0 }))),
  );
  if (!found) return undefined;
  const name = named[found.origem as StockSource]!(found);
  const at = found.createdAt!;
  return { id: found.origemId!, name: `${name}, de ${dayText(dayOf(at))}`, at };
}
