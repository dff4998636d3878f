/** What the item in hand is sold for, or has cost. It is asked for while people go on typing. */
import { computed, ref, type Ref, shallowRef } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { ResolvePrecosRequestJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { useConfigStore } from "@/core/stores/config";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import { pricingOf } from "@/modules/orders/shared/pricing";
import { chosenVariation, type ChosenVariation } from "@/modules/products/shared/chosenVariation";
import { TabelaPrecoService } from "@/modules/products/shared/TabelaPrecoService";
import { activeVariations, variationLineName } from "@/modules/products/shared/variations";
import { calculaQuantidade, type EntryRules, type Said, takesRun } from "./itemEntry";
import type { Hit } from "./itemLookup";

interface Options {
  venda: () => PedidoJson | undefined;
  rules: Readonly<Ref<EntryRules>>;
  model: Ref<ItemModel>;
  said: Readonly<Ref<Said>>;
  costsOf: (ids: readonly string[]) => Promise<number[]>;
}

export function useItemPrices({ venda, rules, model, said, costsOf }: Options) {
  const tables = new TabelaPrecoService();
  const isCost = () => rules.value.price === "cost";

  /** What the company's tables charge this customer for a product or its variations; 0 where the product's own price stays. */
  const tablePrices = (produtoId: string, variations: (string | undefined)[]) =>
    pricesOf(variations.map((variationProductId) => ({ produtoId, variationProductId })));

  async function pricesOf(produtos: ResolvePrecosRequestJson["produtos"]): Promise<number[]> {
    const usual = useConfigStore().config?.vendas?.precoVendaPadrao;
    const request = { ...pricingOf(venda() ?? {}, usual).sale, produtos };
    return (await tables.resolvePrecos(request)).map(({ preco }) => Number(preco ?? 0));
  }

  /** The price that is being asked for; a later choice takes its place. */
  let precoPendente: Promise<void> | undefined;

  function aguardaPreco(): void {
    const { id, variationProductId, valorUnitario } = model.value;
    const { produto, price } = rules.value;
    const isKnown =
      said.value.valorUnitario || price === "none" || (isCost() && (said.value.total || !variationProductId));
    if (!produto || isKnown) return;
    const found = isCost()
      ? costsOf([String(variationProductId)])
      : tablePrices(id!, [variationProductId ?? undefined]);
    const asked: Promise<void> = found
      .then(
        ([preco = 0]) => {
          if (precoPendente !== asked || !preco) return;
          if (model.value.comodato) model.value.valorUnitarioOriginal = preco;
          if (model.value.valorUnitario !== valorUnitario) return;
          model.value.valorUnitario = model.value.valorUnitarioOriginal = preco;
          if (said.value.total) model.value.quantidade = calculaQuantidade(said.value.total, preco);
        },
        // The product's own price stays; the server applies the price tables as well.
        () => undefined,
      )
      .finally(() => {
        if (precoPendente === asked) precoPendente = undefined;
      });
    precoPendente = asked;
  }

  // --- Several products to choose from

  const shownPrices = shallowRef(new Map<Hit, number>());
  /** As this customer pays it, as soon as that is known. */
  const shownPrice = (hit: Hit) => shownPrices.value.get(hit) || hit.valorUnitario;
  function askShownPrices(hits: readonly Hit[]): void {
    shownPrices.value = new Map();
    if (!hits.length || !rules.value.produto || rules.value.price !== "sale") return;
    const asked = shownPrices.value;
    pricesOf(
      hits.map(({ id, variationProductId }) => ({
        produtoId: id,
        variationProductId: variationProductId ?? undefined,
      })),
    ).then(
      (found) =>
        shownPrices.value === asked &&
        (shownPrices.value = new Map(hits.map((hit, place) => [hit, found[place] ?? 0]))),
      // The list shows the products' own prices; the right one is asked for again with the choice.
      () => undefined,
    );
  }

  // --- A run of sizes

  /** Prices of the chosen product's variations. */
  const runPrices = ref<Record<string, number>>({});
  const listPriceOf = ({ id, valorUnitario }: ChosenVariation) => runPrices.value[id] || valorUnitario;
  const priceOf = (variation: ChosenVariation) =>
    said.value.valorUnitario ||
    (rules.value.price === "sale"
      ? listPriceOf(variation)
      : runPrices.value[variation.id] || Number(model.value.valorUnitario));
  const asksRun = computed(() =>
    takesRun(model.value, said.value, rules.value, (variation) =>
      listPriceOf(chosenVariation(model.value.produto as ProdutoJson, variation)),
    ),
  );

  function askRunPrices(): void {
    runPrices.value = {};
    if (!asksRun.value) return;
    const item = model.value;
    const ids = activeVariations(item.produto as ProdutoJson).map(({ id }) => id!);
    (isCost() ? costsOf(ids) : tablePrices(item.id!, ids)).then(
      (found) =>
        model.value === item && (runPrices.value = Object.fromEntries(ids.map((id, place) => [id, found[place] ?? 0]))),
      // The sale knows the tables as well, and costs are asked for again.
      () => undefined,
    );
  }

  /** What a variation changes in the item. */
  const ofVariation = (variation: ChosenVariation) => ({
    nome: variationLineName(model.value.nome ?? "", variation.displayName),
    valorUnitario: priceOf(variation),
    valorUnitarioOriginal: listPriceOf(variation),
    variationProductId: variation.id,
    estoque: variation.estoque,
  });

  /** The variation's cost is not loaded yet; it is filled in when the item enters the document. */
  const isAwaited = ({ id }: ChosenVariation) => isCost() && !said.value.valorUnitario && !(id in runPrices.value);
  const ofRun = <T extends ItemModel>(run: readonly (ChosenVariation & { quantity: number })[]): T[] =>
    run.map(
      (variation) =>
        ({
          ...model.value,
          ...ofVariation(variation),
          quantidade: variation.quantity,
          ...(isAwaited(variation) && { valorUnitario: undefined }),
        }) as unknown as T,
    );
  async function completeCost(item: ItemModel): Promise<void> {
    if (isCost() && item.variationProductId && item.valorUnitario === undefined)
      item.valorUnitario = (await costsOf([String(item.variationProductId)]))[0];
  }

  return {
    shownPrice,
    askShownPrices,
    aguardaPreco,
    precoPendente: () => precoPendente,
    forgetPrice: () => void (precoPendente = undefined),
    asksRun,
    askRunPrices,
    priceOf,
    ofVariation,
    ofRun,
    completeCost,
  };
}
