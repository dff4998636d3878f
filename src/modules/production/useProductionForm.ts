import { computed } from "vue";
import type { ProductionCostJson } from "#schema/productioncost/productioncost_pb.js";
import type { EstimatedInputJson, ProductionInputJson } from "#schema/productionorder/productionorder_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { useLoad } from "@/core/dialogs/useLoad";
import type { AnyRecord } from "@/core/services/BaseService";
import { newUuid } from "@/core/services/records";
import { useAlertStore } from "@/core/stores/alert";
import { ProductionCostService } from "./ProductionCostService";
import { extraCostOf, suits, withPlan } from "./shared/costs";
import type { ProductionOrderService } from "./shared/ProductionOrderService";

const WITHOUT_RECIPE =
  "Só é possível produzir produtos compostos. Cadastre a ficha técnica (composição) do produto antes de criar a ordem.";
const KIT =
  'Este produto é montado em cada venda, e as partes saem do estoque nessa hora. Para produzi-lo antes, ligue "Ficha técnica fixa" na composição.';

/** What the form of a production order fills in while the user types. */
export function useProductionForm(service: ProductionOrderService, costs = new ProductionCostService()) {
  const order = computed(() => service.record);
  const recipe = useLoad();
  /** Standard costs that were added to a new order automatically, by the id of their entry. */
  let joined = new Map<string, ProductionCostJson>();

  /** Works out quantities and planned amounts from what was typed. */
  function recalculate(): void {
    const { inputs, extraCosts, otherCost, plannedTotalCost, plannedUnitCost } = withPlan(order.value);
    Object.assign(order.value, { inputs, extraCosts, otherCost, plannedTotalCost, plannedUnitCost });
    service.selectChildrenData();
  }

  /** Inputs from a recipe; a loss that was typed for an input stays, also in another product's recipe. */
  function inputsFrom(found: EstimatedInputJson[], before: ProductionInputJson[]): ProductionInputJson[] {
    const typed = before.filter(({ lossPercent = 0 }) => lossPercent > 0);
    const losses = new Map(typed.map(({ productId, lossPercent }) => [productId, lossPercent]));
    return found.map(({ quantityPerUnit = 0, minStock = 0, unitCost = 0, ...input }) => ({
      ...service.inputSchema.getModel(),
      ...input,
      id: newUuid(),
      requiredQuantity: quantityPerUnit,
      lossPercent: losses.get(input.productId) ?? 0,
      minStock,
      unitCost,
      totalCost: 0,
    }));
  }

  /** Loads the inputs anew from the recipe. */
  async function refreshInputs(before = order.value.inputs ?? []): Promise<void> {
    const record = order.value;
    const { productId, plannedQuantity, explodeSubAssemblies, inputStockName } = record;
    if (!productId) return;
    await recipe.run(
      () => service.estimateProduction(productId, plannedQuantity, explodeSubAssemblies, inputStockName ?? ""),
      ({ inputs }) => {
        // Another order may have been opened while the server was asked.
        if (order.value !== record) return;
        if (inputs) record.inputs = inputsFrom(inputs, before);
        recalculate();
      },
      { lost: (failure) => console.error("Erro ao atualizar insumos:", failure) },
    );
  }

  /** Loads the stock of the inputs in the chosen location; what was typed into the rows stays. */
  async function refreshStock(): Promise<void> {
    const record = order.value;
    const { productId, plannedQuantity, explodeSubAssemblies, inputStockName } = record;
    if (!productId || !record.inputs?.length) return;
    await loadOrTell(
      "estoque dos insumos neste local",
      () => service.estimateProduction(productId, plannedQuantity, explodeSubAssemblies, inputStockName ?? ""),
      ({ inputs = [] }) => {
        if (order.value !== record || record.inputStockName !== inputStockName) return;
        const there = new Map(inputs.map(({ productId: id, availableStock }) => [id, availableStock]));
        record.inputs = record.inputs?.map((row) => ({
          ...row,
          availableStock: there.get(row.productId) ?? row.availableStock,
        }));
        service.selectChildrenData();
      },
    );
  }

  const addEntry = (cost: ProductionCostJson) => {
    const entry = extraCostOf(cost, order.value.plannedQuantity, newUuid());
    order.value.extraCosts = [...(order.value.extraCosts ?? []), entry];
    return entry;
  };
  const isListed = ({ name }: ProductionCostJson) =>
    order.value.extraCosts?.some(({ description }) => description === name);

  async function joinStandardCosts(product: ProdutoJson): Promise<void> {
    const record = order.value;
    await loadOrTell(
      "custos padrão da produção",
      () => costs.listarPadroes(),
      (found) => {
        if (order.value !== record || record.productId !== product.id) return;
        // Remove the standard costs of the product chosen before.
        record.extraCosts = record.extraCosts?.filter(({ id }) => !joined.has(id!));
        joined = new Map(
          found.filter((cost) => suits(cost, product) && !isListed(cost)).map((cost) => [addEntry(cost).id!, cost]),
        );
      },
    );
  }

  async function chooseProduct(product: ProdutoJson | null): Promise<void> {
    const { id, nome, un, codigoProduto, composto, composicaoFixa } = product ?? {};
    if (id && id === order.value.productId) return;
    recipe.drop();
    const before = order.value.inputs;
    Object.assign(order.value, {
      productId: id ?? null,
      productName: nome ?? null,
      productUnit: un ?? null,
      productCode: codigoProduto ?? null,
      inputs: [],
    });
    recalculate();
    if (!id) return;
    if (!composto || !composicaoFixa)
      return void useAlertStore().show({
        title: "Produção",
        message: composto ? KIT : WITHOUT_RECIPE,
        type: "warning",
      });
    if (!order.value.id) await joinStandardCosts(product!);
    if (Number(order.value.plannedQuantity) > 0 && order.value.productId === id) await refreshInputs(before);
  }

  async function changeQuantity(): Promise<void> {
    const record = order.value as AnyRecord & typeof order.value;
    recalculate();
    if (!record.inputs?.length && Number(record.plannedQuantity) > 0) await refreshInputs();
  }

  function addCost(cost: ProductionCostJson | null): void {
    if (!cost?.name) return;
    if (isListed(cost)) {
      return void useAlertStore().show({
        title: "Custo já lançado",
        message: `${cost.name} já está na lista de custos extras desta ordem.`,
        type: "warning",
      });
    }
    addEntry(cost);
    recalculate();
  }

  /** A cost that was changed by hand follows the quantity no more. */
  function changeCost(id: string | undefined, value: number | null): void {
    joined.delete(id!);
    order.value.extraCosts = order.value.extraCosts?.map((entry) =>
      entry.id === id ? { ...entry, value: value ?? 0, unitValue: 0 } : entry,
    );
    recalculate();
  }
  function removeCost(id: string | undefined): void {
    order.value.extraCosts = order.value.extraCosts?.filter((entry) => entry.id !== id);
    recalculate();
  }

  return { chooseProduct, refreshInputs, refreshStock, changeQuantity, recalculate, addCost, changeCost, removeCost };
}
