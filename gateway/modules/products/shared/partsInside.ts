/** What is made of parts that are made of parts: all of them are looked up, priced and moved in one step, while everybody waits. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { isKit } from "../../../../src/modules/products/shared/composition.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

type Whole = Pick<ProdutoJson & ServicoJson, "id" | "nome" | "composto" | "composicao">;

interface Size {
  parts: number;
  levels: number;
}

/** More than anything has: put together at the sale, and made before with all that goes into it. */
export const MOST_PARTS = { sold: 300, made: 2000 };
const MOST_LEVELS = 10;

/** How many parts there are in it, with those inside them. What was made before a sale is one part there. */
function sizeOf(context: Context, whole: Whole, way: keyof typeof MOST_PARTS, known: Map<string, Size>): Size {
  const size = { parts: 0, levels: 0 };
  if (!whole.composto || (way === "sold" && !isKit(whole))) return size;
  for (const { itemId = "" } of whole.composicao ?? []) {
    if (!known.has(itemId)) {
      const part = context.records(ProdutoSchema).find(itemId) ?? context.records(ServicoSchema).find(itemId);
      // Old recipes may contain themselves.
      known.set(itemId, { parts: 0, levels: 0 });
      if (part) known.set(itemId, sizeOf(context, part, way, known));
    }
    const inner = known.get(itemId)!;
    size.parts += 1 + inner.parts;
    size.levels = Math.max(size.levels, 1 + inner.levels);
  }
  return size;
}

/** Whatever has it among its parts, or among theirs. */
function wholesWith(context: Context, id: string): Whole[] {
  const wholes = new Map<string, Whole>();
  for (let ids = [id]; ids.length;) {
    const match = { "composicao[*].itemId": ids };
    const found = [ProdutoSchema, ServicoSchema]
      .flatMap((schema): Whole[] => context.records(schema).list({ match, limit: 0 }))
      .filter((whole) => !wholes.has(whole.id!));
    for (const whole of found) wholes.set(whole.id!, whole);
    ids = found.map((whole) => whole.id!);
  }
  return [...wholes.values()];
}

const exceeds = (one: Size, other: Size): boolean => one.parts > other.parts || one.levels > other.levels;

/** Refuses parts with which this product or service, or what is made of it, would have too many. */
export function demandFewInside(context: Context, changed: Whole, stored: Whole = {}): void {
  for (const way of ["sold", "made"] as const) {
    const size = sizeOf(context, changed, way, new Map());
    if (!exceeds(size, sizeOf(context, stored, way, new Map()))) continue;
    const most = { parts: MOST_PARTS[way], levels: MOST_LEVELS };
    const known = new Map(changed.id ? [[changed.id, size]] : []);
    const tooLarge = exceeds(size, most)
      ? changed
      : (changed.id ? wholesWith(context, changed.id) : []).find((whole) =>
          exceeds(sizeOf(context, whole, way, known), most),
        );
    if (tooLarge)
      throw invalid(
        `${tooLarge.nome} teria mais de ${most.parts} componentes, contando os que estão dentro de outros, ou mais de ${most.levels} níveis de componentes.`,
        "composicao",
      );
  }
}
