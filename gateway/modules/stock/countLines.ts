/** Lines of stock counts, stored as records of their own, and their totals in the count. */
import {
  LinhaSchema,
  type AjusteEstoqueJson,
  type ProdutoJson as LineJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { fromCents, lineTotal, round, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { keepWithOwner } from "../../core/samples/examples.ts";

keepWithOwner(LinhaSchema.typeName, ({ ajusteId }) => ajusteId);

const records = (context: Context) => context.records(LinhaSchema);
const recordId = ({ id }: AjusteEstoqueJson, lineId = "") => `${id}/${lineId}`;

export const isCounted = ({ quantidade }: LineJson) => quantidade !== undefined && quantidade !== null;

/** Key of the counted goods; lines with the same key are about the same ones. A batch that the count brings has its number alone. */
export const goodsOf = ({ produtoId, variationProductId, batch }: LineJson) =>
  [produtoId, variationProductId, batch?.id || batch?.batchNumber].join("/");
const keyOf = ({ id }: AjusteEstoqueJson, line: LineJson) => `${id}/${goodsOf(line)}`;

/** The lines in the order of entry; with `since`, only those changed after that revision. */
export function countLines(context: Context, adjustment: AjusteEstoqueJson, since = 0): LineJson[] {
  const conditions = since ? [{ fieldName: "revisao", operator: "GT" as const, value: String(since) }] : [];
  return records(context)
    .list({ match: { ajusteId: adjustment.id }, conditions, orderBy: [{ fieldName: "ajusteId" }] })
    .map(({ produto }) => produto!);
}

export const countLine = (context: Context, adjustment: AjusteEstoqueJson, lineId: string): LineJson | undefined =>
  records(context).find(recordId(adjustment, lineId))?.produto;

export const lineOfGoods = (context: Context, adjustment: AjusteEstoqueJson, line: LineJson): LineJson | undefined =>
  records(context).first({ match: { chave: keyOf(adjustment, line) } })?.produto;

/** Stores changed lines; answers the count with its new totals. */
export function saveLines(
  context: Context,
  adjustment: AjusteEstoqueJson,
  saved: readonly LineJson[],
  removed?: LineJson,
): AjusteEstoqueJson {
  const revisao = (adjustment.revisao ?? 0) + 1;
  let { totalProdutos = 0, totalContados = 0 } = adjustment;
  let cents = toCents(adjustment.valorDiferenca);
  const add = (line: LineJson, sign: 1 | -1) => {
    totalProdutos += sign;
    totalContados += sign * Number(isCounted(line));
    cents += sign * lineTotal(line.custoUnitario, line.diferenca);
  };
  const write = (line: LineJson) => {
    const id = recordId(adjustment, line.id);
    const record = { ajusteId: adjustment.id, chave: keyOf(adjustment, line), revisao, produto: line };
    const stored = records(context).find(id);
    if (stored) records(context).update(id, record, { version: false });
    else records(context).create(record, id);
    return stored?.produto;
  };
  for (const given of saved) {
    const line = {
      ...given,
      diferenca: isCounted(given) && !given.contadoDepois ? round(given.quantidade! - Number(given.saldo ?? 0), 6) : 0,
    };
    const before = write(line);
    if (before) add(before, -1);
    add(line, 1);
  }
  if (removed) {
    records(context).remove(recordId(adjustment, removed.id));
    add(removed, -1);
  }
  return {
    ...adjustment,
    revisao,
    ...(removed && { revisaoRemocao: revisao }),
    totalProdutos,
    totalContados,
    valorDiferenca: fromCents(cents),
  };
}
