/** Recipes of products, and how much can be made from the stock. */
import {
  ProductionOrderSchema,
  type EstimatedInputJson,
  type EstimateResponseJson,
  type ProductionInputJson,
} from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import { isKit, rendimentoDe, withLoss } from "../../../../src/modules/products/shared/composition.ts";
import { custoNaReceita } from "../../../../src/modules/products/shared/costs.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { mostLines } from "../../../core/limits.ts";
import { newId } from "../../../core/records.ts";
import { ownCode } from "../../products/shared/find.ts";
import { MOST_PARTS } from "../../products/shared/partsInside.ts";
import { stockLimits } from "../../products/shared/stockLimits.ts";
import { isStandard } from "../../../../src/modules/stock/shared/locations.ts";
import { stockLocation } from "../../stock/shared/locations.ts";
import { usableStock } from "../../stock/shared/batches.ts";

/** The product; refuses if it cannot be made here. With given inputs no recipe is needed. */
export function madeProduct(context: Context, productId = "", { withInputs = false } = {}): ProdutoJson {
  const product = productId ? context.records(ProdutoSchema).find(productId) : undefined;
  if (!product) throw invalid("Escolha o produto a produzir.", "productId");
  if (!withInputs && !(product.composto && product.composicao?.length))
    throw invalid(
      `${product.nome} não tem ficha técnica. Cadastre a composição do produto antes de produzi-lo.`,
      "productId",
    );
  if (isKit(product)) {
    throw invalid(
      `${product.nome} é montado em cada venda, e as partes saem do estoque nessa hora. Para produzi-lo antes, ligue "Ficha técnica fixa" na composição.`,
      "productId",
    );
  }
  if (hasVariations(product)) throw invalid(`${product.nome} tem variações. Produza uma delas.`, "productId");
  return product;
}

/**
 * Cost of a unit: the average, or without any entry that of the register, else that of its parts. `costs` are those of products that were
 * worked out already: many recipes may contain the same dough. One that contains itself costs nothing inside.
 */
export function costOf(context: Context, product: ProdutoJson, costs = new Map<string, number>()): number {
  const { id = "" } = product;
  const known = product.custoMedio || custoNaReceita(product);
  if (known || !product.composto) return known;
  const done = costs.get(id);
  if (done !== undefined) return done;
  costs.set(id, 0);
  const total = (product.composicao ?? []).reduce((sum, part) => {
    const input = context.records(ProdutoSchema).find(part.itemId ?? "");
    return sum + (input ? costOf(context, input, costs) * withLoss(part) : 0);
  }, 0);
  const cost = round(total / rendimentoDe(product), 6);
  costs.set(id, cost);
  return cost;
}

/** Finds a location by name; the standard one is created when first needed. */
export function locationNamed(context: Context, name = "") {
  const wanted = name.trim().toUpperCase();
  if (!wanted || isStandard({ nome: wanted })) return stockLocation(context);
  const found = context
    .records(EstoqueSchema)
    .list()
    .find(({ nome = "" }) => nome.toUpperCase() === wanted);
  if (!found) throw invalid(`O local de estoque "${name}" não existe mais.`, "inputStockName");
  return found;
}

interface Place {
  /** The products around this one, to detect a recipe that contains itself. */
  path: readonly ProdutoJson[];
  factor: number;
  /** What was worked out so far, in all levels. */
  done: { parts: number; costs: Map<string, number> };
}

function collect(
  context: Context,
  product: ProdutoJson,
  explode: boolean,
  { path, factor, done }: Place,
  stockId: string | undefined,
): EstimatedInputJson[] {
  return (product.composicao ?? []).flatMap((part): EstimatedInputJson[] => {
    const { itemId = "", nome } = part;
    const input = itemId ? context.records(ProdutoSchema).find(itemId) : undefined;
    if (!input)
      throw invalid(
        `${nome || "Um insumo"} não está mais no cadastro. Corrija a composição de ${product.nome}.`,
        "productId",
      );
    // Recipes are that small since they are limited; older ones may be larger.
    if (++done.parts > MOST_PARTS.made)
      throw invalid(
        `A ficha técnica tem mais de ${MOST_PARTS.made} componentes, contando os que estão dentro de outros. Simplifique-a.`,
        "productId",
      );
    const here = [...path, product];
    if (here.some(({ id }) => id === input.id))
      throw invalid(`A composição de ${input.nome} contém o próprio produto. Corrija a ficha técnica.`, "productId");
    const quantityPerUnit = (factor * withLoss(part)) / rendimentoDe(product);
    // Always go down to the last level, to detect circles there too.
    const inner = input.composto
      ? collect(context, input, explode, { path: here, factor: quantityPerUnit, done }, stockId)
      : [];
    // A kit is never in stock itself, so use its parts.
    if (inner.length && (explode || !input.composicaoFixa)) return inner;
    return [
      {
        productId: input.id,
        productName: input.nome,
        productCode: ownCode(input),
        unit: input.un,
        // Keep many decimals: 25 kg for 33 kg of bread must be exactly 50 kg for 66.
        quantityPerUnit: round(quantityPerUnit, 10),
        availableStock: usableStock(context, input, stockId),
        minStock: stockLimits(context)(input).minimum,
        unitCost: costOf(context, input, done.costs),
        level: path.length,
        ...(path.length && { parentProductId: product.id, parentProductName: product.nome }),
      },
    ];
  });
}

/** Estimates inputs, cost and the possible quantity. Without a location, all stock counts. */
export function estimate(
  context: Context,
  product: ProdutoJson,
  { explode = false, stockName = "" } = {},
): Required<Pick<EstimateResponseJson, "inputs" | "maxQuantity">> {
  const stockId = stockName ? locationNamed(context, stockName).id : undefined;
  const inputs = collect(
    context,
    product,
    explode,
    { path: [], factor: 1, done: { parts: 0, costs: new Map() } },
    stockId,
  );
  const needed = Map.groupBy(inputs, ({ productId }) => productId);
  const enoughFor = [...needed.values()].flatMap((rows) => {
    const perUnit = rows.reduce((total, { quantityPerUnit = 0 }) => total + quantityPerUnit, 0);
    return perUnit > 0 ? Math.max(0, rows[0].availableStock ?? 0) / perUnit : [];
  });
  const most = enoughFor.length ? Math.min(...enoughFor) : 0;
  // Round first, so that 11.999999 jars count as 12.
  const maxQuantity = product.isFracionavel ? Math.floor(round(most * 1000, 3)) / 1000 : Math.floor(round(most, 6));
  return { inputs, maxQuantity };
}

const asInput = ({ quantityPerUnit, ...input }: EstimatedInputJson): ProductionInputJson => ({
  ...input,
  id: newId(),
  requiredQuantity: quantityPerUnit,
  lossPercent: 0,
});

/** What an order needs by the recipe. Each entry takes all of it out of stock at once, so there is a limit. */
export function inputsFor(product: ProdutoJson, recipe: readonly EstimatedInputJson[]): ProductionInputJson[] {
  const most = mostLines(ProductionOrderSchema, "inputs");
  if (recipe.length > most)
    throw invalid(
      `${product.nome} leva ${recipe.length} insumos, e uma ordem tem no máximo ${most}. Deixe "Abrir subconjuntos" desligado, e produza antes as partes.`,
      "inputs",
    );
  return recipe.map(asInput);
}
