/*
 * Loads, prepares and deletes production costs on top of the general CRUD service. Every list that
 * crudList() fetches passes through mapListFields(), which adds the display texts that the grid
 * columns point to by name. prepareRecord() goes the other way and strips those texts again, so
 * that the server gets only its own fields.
 */
import { ProductionCostService as calls } from "#schema/productioncost/productioncost_calls.js";
import type { ProductionCostJson } from "#schema/productioncost/productioncost_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { formataDinheiro } from "@/core/format/numbers";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, DeleteResult, ListParams } from "@/core/services/BaseService";
import { costFields, costTypes } from "./costFields";

/** With what the list shows. */
export type ProductionCost = ProductionCostJson & {
  /**
   * Filled by mapListFields() and removed by prepareRecord(); a new label has to be added in both
   * places.
   */
  tipoLabel?: string;
  valorLabel?: string;
  padraoLabel?: string;
  perfilLabel?: string;
};

/** Named costs that production orders carry beside their inputs. */
export class ProductionCostService extends BaseCrudService<ProductionCost> {
  // The server takes whole records.
  override updatesWholeRecord = true;
  /** For who picks a cost: what is no longer in use is not offered. */
  onlyActive = false;

  constructor() {
    super({
      calls,
      entityKey: "productionCost",
      filterModule: "productionCost",
      fields: costFields,
      findFilters: [],
      findGridColumns: gridColumns(costFields, {
        name: { width: 260, openRecordLink: true },
        type: { name: "tipoLabel", width: 200 },
        value: { name: "valorLabel", width: 120, alignment: "right" },
        applyByDefault: { name: "padraoLabel", width: 130 },
        categoryNames: { name: "perfilLabel", caption: "Perfil (categorias)", width: 240 },
        description: { width: "*", minWidth: 160 },
      }),
    });
    // This class's field initialisers run only after super() returns, so `updatesWholeRecord` and
    // `onlyActive` are set by now.
    this.setRecord();
  }

  /**
   * A new cost starts active, charged once per order and joining orders by itself.
   */
  override getModel(): ProductionCost {
    return {
      name: "",
      description: "",
      value: 0,
      type: "FIXED",
      applyByDefault: true,
      active: true,
      categoryIds: [],
      categoryNames: [],
      tagNames: [],
    };
  }

  override prepareRecord({
    tipoLabel: _1,
    valorLabel: _2,
    padraoLabel: _3,
    perfilLabel: _4,
    ...cost
  }: ProductionCost): AnyRecord {
    // The value leaves as a number: "2.5" becomes 2.5, while an empty or unreadable text becomes
    // 0.
    return { ...cost, value: Number(cost.value) || 0 };
  }

  mapListFields(list: ProductionCostJson[] = []): ProductionCost[] {
    return list.map((cost) => ({
      ...cost,
      tipoLabel: costTypes.find(({ value }) => value === cost.type)?.label ?? (cost.type || "-"),
      valorLabel: formataDinheiro(cost.value),
      padraoLabel: cost.applyByDefault ? "Sim" : "Não",
      perfilLabel: [...(cost.categoryNames ?? []), ...(cost.tagNames ?? [])].join(", ") || "Todos os produtos",
    }));
  }

  override mapList(records: AnyRecord[]): ProductionCost[] {
    return this.mapListFields(records);
  }

  override async crudList(filter: ListParams = {}): Promise<ProductionCost[]> {
    const { onlyActive } = this;
    // Spreading `false` adds no key, so `onlyActive` is sent only when it is true.
    return this.mapListFields(
      (await this.call(calls.list, { filter, ...(onlyActive && { onlyActive }) })).productionCostList,
    );
  }

  override crudListByIds(ids: string[]): Promise<ProductionCost[]> {
    // Goes through crudList(), so `onlyActive` applies here as well.
    return this.crudList({ ids });
  }

  override async crudDelete(id = this.record.id): Promise<DeleteResult> {
    // A failed deletion throws here, and the current record is left alone.
    await this.call(calls.delete, { id });
    this.setRecord();
    return {};
  }

  /** The costs that join new orders by themselves. */
  async listarPadroes(): Promise<ProductionCostJson[]> {
    // Asks for active defaults whatever `onlyActive` says, and returns them without the display
    // labels.
    return (await this.call(calls.list, { onlyActive: true, onlyDefault: true })).productionCostList ?? [];
  }
}
