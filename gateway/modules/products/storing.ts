/** A changed product with everything that hangs on it. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { custoNaReceita } from "../../../src/modules/products/shared/costs.ts";
import { beside } from "../../core/beside.ts";
import type { Context } from "../../core/context.ts";
import { apart } from "../../core/once.ts";
import { earlierPieces, inPieces } from "../../core/pieces.ts";
import type { Store } from "../../core/store.ts";
import { mirrorChild, settleFamily } from "./family.ts";
import { followsRecipes, settleProduct, withPriceChanges } from "./settle.ts";

/**
 * The products with what is made of them, also through a dough: each behind all that it is made of. `made` are those among
 * them that have one of the others in their recipe. Recipes may go in circles.
 */
const withMade = beside("what is made of products", (context, ids: string[]): { changed: string[]; made: string[] } => {
  const products = context.records(ProdutoSchema);
  const isPart = (id: string) => products.exists({ match: { composto: true }, conditions: [{ fieldName: "composicao[*].itemId", operator: "EQUALS", value: id }] });
  if (!ids.some(isPart)) return { changed: ids, made: [] };
  const recipes = products.iterate({ match: { composto: true } });
  const lines = Array.from(recipes, ({ id = "", composicao = [] }) => composicao.map(({ itemId = "" }) => ({ itemId, id }))).flat();
  const uses = Map.groupBy(lines, ({ itemId }) => itemId);
  const seen = new Set<string>();
  const changed: string[] = [];
  const follow = (part: string) => {
    if (seen.has(part)) return;
    seen.add(part);
    for (const { id } of uses.get(part) ?? []) follow(id);
    changed.push(part);
  };
  ids.forEach(follow);
  changed.reverse();
  const made = new Set(changed.flatMap((part) => uses.get(part)?.map(({ id }) => id) ?? []));
  return { changed, made: changed.filter((id) => made.has(id)) };
});

/** Each recipe gets what those of its parts cost by then that may have another cost now. */
const followCosts = inPieces("recipeCosts", "Custos pela ficha técnica", (context, { changed }: { changed: string[] }) => {
  const products = context.records(ProdutoSchema);
  const parts = new Set(changed);
  return (id) => {
    const stored = products.find(id);
    if (!stored) return;
    let isNews = false;
    const composicao = stored.composicao?.map((part) => {
      const cost = parts.has(part.itemId!) && custoNaReceita(products.find(part.itemId!) ?? {});
      if (!cost || cost === part.valorUnitario) return part;
      isNews = true;
      return { ...part, valorUnitario: cost };
    });
    if (isNews) write(context, stored, { ...stored, composicao });
  };
});

/** Products whose costs have changed just now, by company. */
const changedCosts = new WeakMap<Store, Map<string, Set<string>>>();

/**
 * What is made of the product costs more or less with it. A note brings many products, and a thousand breads are made of
 * flour: they follow together once all is stored, and nobody waits for them.
 */
function passOnCost(context: Context, id: string): void {
  const { store, orgId } = context;
  context.afterwards(() => {
    const changes = changedCosts.get(store) ?? new Map<string, Set<string>>();
    changedCosts.set(store, changes);
    const waiting = changes.get(orgId);
    if (waiting) return void waiting.add(id);
    const ids = new Set([id]);
    changes.set(orgId, ids);
    const follow = async () => {
      // Where all costs rise by a tenth, flour and bread do so once: the bread's recipe waits until both have.
      await earlierPieces(context, "products");
      changes.delete(orgId);
      const { changed, made } = await withMade(context, [...ids]);
      await followCosts(context, made, { changed });
    };
    queueMicrotask(() => void apart(follow).catch((failure: unknown) => console.error("Os custos pela ficha técnica não foram atualizados:", failure)));
  });
}

function write(context: Context, stored: ProdutoJson, next: ProdutoJson): ProdutoJson {
  const settled = withPriceChanges(settleProduct(next, context, stored), stored, context);
  const updated = context.records(ProdutoSchema).update(stored.id!, { ...settled, variations: stored.variations });
  if (stored.variation?.isVariationChild) mirrorChild(context, updated);
  return settleFamily(context, { ...updated, variations: settled.variations }, stored);
}

/** Writes the product with its price history, its variations or its parent's copy of it. What is made of it follows its cost. */
export function storeProduct(context: Context, stored: ProdutoJson, next: ProdutoJson): ProdutoJson {
  const updated = write(context, stored, next);
  const cost = custoNaReceita(updated);
  if (cost && cost !== custoNaReceita(stored) && followsRecipes(context)) passOnCost(context, updated.id!);
  return updated;
}
