/** What is made of parts that are made of parts: all of them are looked up, priced and moved in one step, while everybody waits. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { isKit } from "../../../../src/modules/products/shared/composition.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

type Whole = Pick<ProdutoJson & ServicoJson, "id" | "nome" | "composto" | "composicao">;

/** More parts than anything has: put together at the sale, and made before with all that goes into it. */
const MOST_SOLD = 300;
const MOST_MADE = 3000;

/** How many parts there are in it, with those inside them. What was made before a sale is one part there. */
function countParts(context: Context, whole: Whole, isSale: boolean, known: Map<string, number>): number {
  if (!whole.composto || (isSale && !isKit(whole))) return 0;
  return (whole.composicao ?? []).reduce((count, { itemId = "" }) => {
    if (!known.has(itemId)) {
      const part = context.records(ProdutoSchema).find(itemId) ?? context.records(ServicoSchema).find(itemId);
      // Old recipes may contain themselves.
      known.set(itemId, 0);
      known.set(itemId, part ? countParts(context, part, isSale, known) : 0);
    }
    return count + 1 + known.get(itemId)!;
  }, 0);
}

/** Whatever has it among its parts, or among theirs. */
function wholesWith(context: Context, id: string): Whole[] {
  const wholes = new Map<string, Whole>();
  const waiting = [id];
  for (const itemId of waiting)
    for (const schema of [ProdutoSchema, ServicoSchema])
      for (const whole of context.records(schema).list({ match: { "composicao[*].itemId": itemId }, limit: 0 })) {
        if (wholes.has(whole.id!)) continue;
        wholes.set(whole.id!, whole);
        waiting.push(whole.id!);
      }
  return [...wholes.values()];
}

/** Refuses parts with which this product or service, or what is made of it, would have too many. */
export function demandFewInside(context: Context, changed: Whole, stored: Whole = {}): void {
  for (const [isSale, most] of [[true, MOST_SOLD] as const, [false, MOST_MADE] as const]) {
    const count = countParts(context, changed, isSale, new Map());
    if (count <= countParts(context, stored, isSale, new Map())) continue;
    const known = new Map(changed.id ? [[changed.id, count]] : []);
    const tooLarge = [changed, ...(changed.id ? wholesWith(context, changed.id) : [])].find(
      (whole) => (whole === changed ? count : countParts(context, whole, isSale, known)) > most,
    );
    if (tooLarge)
      throw invalid(
        `${tooLarge.nome} teria mais de ${most} componentes, com os que estão dentro de outros.`,
        "composicao",
      );
  }
}
