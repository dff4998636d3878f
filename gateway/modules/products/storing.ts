/** Stores products, and updates everything that depends on them. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { isOtherUnit } from "../../../src/modules/nfe/shared/stockUnits.ts";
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
import { correctedAverage, OTHER_SIZE, timesOff } from "./typedCosts.ts";

/**
 * Finds all products made of the given ones, also indirectly, sorted so that each comes after its parts. `made` are those with one of the others
 * in their recipe. Recipes may contain circles.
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

/** Updates the costs in recipes, in parts. */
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

/** Changed costs that recipes have not followed yet, stored so that a crash forgets none. */
const CHANGED = "gateway.ChangedCosts";
const changesOf = ({ store, orgId }: Context) => store.list(CHANGED, "").filter(({ data }) => data.orgId === orgId);

/** Companies with a running update of costs. */
const waiting = new WeakMap<Store, Set<string>>();

/**
 * Updates the costs of products made of a changed one. It runs once after the request, in the background, since a delivery note may change many
 * products at once.
 */
function passOnCosts(context: Context): void {
  const { store, orgId } = context;
  const orgs = waiting.get(store) ?? new Set();
  waiting.set(store, orgs);
  if (orgs.has(orgId)) return;
  orgs.add(orgId);
  const follow = async () => {
    // Wait for running bulk changes, so that each recipe is updated only once.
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

/**
 * What one costs on average after its unit was changed: cable that was kept by the roll, and is by the metre now, costs a hundredth. Otherwise each
 * metre would be sold at the cost of a roll, and no purchase puts that right.
 */
function averageInUnit(context: Context, stored: ProdutoJson, next: ProdutoJson): number {
  const { custoMedio = 0 } = stored;
  if (!custoMedio || !isOtherUnit(stored.un, next.un)) return correctedAverage(context, stored, next);
  for (const member of ["precoCusto", "valorUnitario"] as const) {
    const [before, now] = [stored[member] ?? 0, next[member] ?? 0];
    // An average that suits the new amount is in the new unit already: only what was typed wrongly has been put right.
    const isInOldUnit = timesOff(custoMedio, before) < timesOff(custoMedio, now);
    if (before > 0 && now > 0 && timesOff(before, now) > OTHER_SIZE && isInOldUnit)
      return round((custoMedio * now) / before, 6);
  }
  return custoMedio;
}

function write(context: Context, stored: ProdutoJson, next: ProdutoJson): ProdutoJson {
  const settled = withPriceChanges(settleProduct(next, context, stored), stored, context);
  const custoMedio = averageInUnit(context, stored, settled);
  const updated = context
    .records(ProdutoSchema)
    .update(stored.id!, { ...settled, variations: stored.variations, custoMedio });
  if (stored.variation?.isVariationChild) mirrorChild(context, updated);
  return settleFamily(context, { ...updated, variations: settled.variations }, stored);
}

/** Stores a product with its price history, and its variations or its parent's copy. Recipes with it are updated later. */
export function storeProduct(context: Context, stored: ProdutoJson, next: ProdutoJson): ProdutoJson {
  const updated = write(context, stored, next);
  const cost = custoNaReceita(updated);
  if (cost && cost !== custoNaReceita(stored) && followsRecipes(context)) {
    context.store.put(CHANGED, "", { id: newId(), data: { orgId: context.orgId, produtoId: updated.id } });
    context.afterwards(() => passOnCosts(context));
  }
  return updated;
}
