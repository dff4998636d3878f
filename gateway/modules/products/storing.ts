/** A changed product with everything that hangs on it. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { custoNaReceita } from "../../../src/modules/products/shared/costs.ts";
import { inReaderThread } from "../../core/threads.ts";
import { Context } from "../../core/context.ts";
import { apart } from "../../core/once.ts";
import { earlierPieces, inPieces } from "../../core/pieces.ts";
import { newId } from "../../core/records.ts";
import { everyMinute } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { mirrorChild, settleFamily } from "./family.ts";
import { followsRecipes, settleProduct, withPriceChanges } from "./settle.ts";

/**
 * The products with what is made of them, also through a dough: each behind all that it is made of. `made` are those among
 * them that have one of the others in their recipe. Recipes may go in circles.
 */
const withMade = inReaderThread(
  "what is made of products",
  (context, ids: string[]): { changed: string[]; made: string[] } => {
    const products = context.records(ProdutoSchema);
    const isPart = (id: string) =>
      products.exists({
        match: { composto: true },
        conditions: [{ fieldName: "composicao[*].itemId", operator: "EQUALS", value: id }],
      });
    if (!ids.some(isPart)) return { changed: ids, made: [] };
    const recipes = products.iterate({ match: { composto: true } });
    const lines = Array.from(recipes, ({ id = "", composicao = [] }) =>
      composicao.map(({ itemId = "" }) => ({ itemId, id })),
    ).flat();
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
  },
);

/** Each recipe gets what those of its parts cost by then that may have another cost now. */
const followCosts = inPieces(
  "recipeCosts",
  "Custos pela ficha técnica",
  (context, { changed }: { changed: string[] }) => {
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
  },
);

/** Costs that recipes have still to follow: they are stored with the change, so that a stop forgets none. */
const CHANGED = "gateway.ChangedCosts";
const changesOf = ({ store, orgId }: Context) => store.list(CHANGED, "").filter(({ data }) => data.orgId === orgId);

/** Companies whose recipes are about to follow. */
const waiting = new WeakMap<Store, Set<string>>();

/**
 * What is made of a product costs more or less with it. A note brings many products, and a thousand breads are made of
 * flour: they follow together once all is stored, and nobody waits for them.
 */
function passOnCosts(context: Context): void {
  const { store, orgId } = context;
  const orgs = waiting.get(store) ?? new Set();
  waiting.set(store, orgs);
  if (orgs.has(orgId)) return;
  orgs.add(orgId);
  const follow = async () => {
    // Where all costs rise by a tenth, flour and bread do so once: the bread's recipe waits until both have.
    await earlierPieces(context, "products");
    orgs.delete(orgId);
    const changes = changesOf(context);
    const { changed, made } = await withMade(context, [...new Set(changes.map(({ data }) => String(data.produtoId)))]);
    const { rest } = context.transaction(() => {
      for (const { id } of changes) store.remove(CHANGED, "", id);
      return { rest: followCosts(context, made, { changed }) };
    });
    await rest;
  };
  queueMicrotask(
    () =>
      void apart(follow).catch((failure: unknown) =>
        console.error("Os custos pela ficha técnica não foram atualizados:", failure),
      ),
  );
}

everyMinute((store) => {
  for (const orgId of new Set(store.list(CHANGED, "").map(({ data }) => String(data.orgId))))
    passOnCosts(new Context(store, { orgId }));
});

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
  if (cost && cost !== custoNaReceita(stored) && followsRecipes(context)) {
    context.store.put(CHANGED, "", { id: newId(), data: { orgId: context.orgId, produtoId: updated.id } });
    context.afterwards(() => passOnCosts(context));
  }
  return updated;
}
