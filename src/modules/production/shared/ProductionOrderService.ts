/*
 * Carries production orders between the forms and the server. Going out, typed values are
 * converted to the numbers and timestamps of a request; coming back, an order passes through
 * enrichRecord, which adds the status label and the sale numbers that lists show. Saving a record
 * goes through sanitizeRecord, while production steps and changes of demands have calls of their
 * own and return the new state of the order. Steps that report finished goods run inside
 * askingForUse, which supplies answers from the user to merge into the request.
 */
import { ProductionOrderService as calls } from "#schema/productionorder/productionorder_calls.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { SerialInfoJson } from "#schema/produto/produto_pb.js";
import type {
  AllocationJson,
  GeneratedOrderJson,
  ListRequestJson,
  NewDemandJson,
  ProductionInputJson,
  ProductionOrderJson,
  QuickRequestJson,
  UsedUnitsJson,
} from "#schema/productionorder/productionorder_pb.js";
import { gridColumns } from "@/core/fields/columns";
import type { DateValue } from "@/core/format/dates";
import { statusBadgeHtml } from "@/core/format/html";
import { toNumber } from "@/core/format/numbers";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type AnyRecord, BaseService, type FindFilter, type ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import { suggestAllocations } from "./allocation";
import { askingForUse } from "./askingForUse";
import { orderFields, orderStatuses, PENDING } from "./orderFields";

/** With what the list shows beside it. */
export type ProductionOrder = ProductionOrderJson & { statusLabel?: string; pedidos?: string };

/** What was typed into a dialog: its fields may be empty. */
type Typed<Request> = { [Member in keyof Request]?: Request[Member] | null };
/**
 * otherCost is no member of the request: quickProduction turns it into a row of extraCosts.
 */
type QuickProduction = Typed<QuickRequestJson> & { otherCost?: number | null };
/**
 * Quantities may be null as well as missing. Defaults in addEntry cover only the missing ones;
 * null is left to toNumber.
 */
interface EntryValues {
  goodQuantity?: number | null;
  lostQuantity?: number | null;
  allocations?: AllocationJson[] | null;
  prioritizeStock?: boolean;
  notes?: string;
  serial?: SerialInfoJson;
  usedUnits?: UsedUnitsJson[];
}
/**
 * What finishProduction reads. serial and usedUnits are sent only when they are filled, the other
 * members in every request.
 */
export interface FinishValues {
  producedQuantity?: number | null;
  lostQuantity?: number | null;
  batchCode?: string | null;
  batchManufactureDate?: DateValue;
  batchExpirationDate?: DateValue;
  notes?: string | null;
  serial?: SerialInfoJson;
  usedUnits?: UsedUnitsJson[];
}

/** Only products with a recipe are made before they are sold. */
export const filtroProdutoFabricado = { composto: true, composicaoFixa: true, situacao: "ATIVO" };

/**
 * One path for three uses: sorting the pedidos column, the field of the sale number filter, and
 * recognising a range on it in listRequest. They must stay the same string, or the range check
 * there no longer matches.
 */
const SALE_NUMBER = "demands[*].saleOrderNumber";
/**
 * Fields of the order itself that sanitizeRecord converts before saving. A numeric field that is
 * missing here is sent just as the form holds it.
 */
const ORDER_NUMBERS = [
  "plannedQuantity",
  "producedQuantity",
  "lostQuantity",
  "lossPercentage",
  "inputCost",
  "laborCost",
  "otherCost",
  "totalCost",
  "unitCost",
  "plannedTotalCost",
  "plannedUnitCost",
  "saleOrderNumber",
];
/**
 * Fields that sanitizeRecord turns into timestamps, or removes when they hold no date.
 */
const ORDER_DATES = [
  "expectedDate",
  "startDate",
  "finishDate",
  "batchManufactureDate",
  "batchExpirationDate",
  "createdAt",
  "updatedAt",
];
/**
 * The same for each row of inputs, which sanitizeRecord converts one by one.
 */
const INPUT_NUMBERS = [
  "requiredQuantity",
  "totalQuantity",
  "consumedQuantity",
  "lossPercent",
  "unitCost",
  "totalCost",
  "availableStock",
  "minStock",
  "level",
];

/**
 * Returns a new object and leaves the given record as it is. Every listed name is present in the
 * result, even if the record lacked it, because its value is read and converted regardless.
 */
const withNumbers = (record: AnyRecord, names: readonly string[]): AnyRecord => ({
  ...record,
  ...Object.fromEntries(names.map((name) => [name, toNumber(record[name])])),
});

/** The inputs live in their order's record. */
class ProductionInputService extends BaseService<ProductionInputJson & AnyRecord> {
  /**
   * requiredQuantity is for one piece and totalQuantity for the whole order, with lossPercent
   * included: 2 per piece, 10 % loss and 5 pieces make 11.
   */
  override findGridColumns = [
    { name: "productName", caption: "Insumo", width: 200 },
    { name: "productCode", caption: "Código", width: 100 },
    { name: "unit", caption: "Unidade", width: 60 },
    { name: "requiredQuantity", caption: "Qtd/Unidade", type: "number", decimals: 4, width: 100 },
    { name: "lossPercent", caption: "Perda %", type: "number", decimals: 2, width: 80 },
    { name: "totalQuantity", caption: "Qtd Total", type: "number", decimals: 4, width: 100 },
    { name: "availableStock", caption: "Estoque", type: "number", width: 100 },
    { name: "unitCost", caption: "Custo Unit.", type: "unit-price", width: 100 },
    { name: "totalCost", caption: "Custo Total", type: "currency", width: 120 },
  ];

  /**
   * A blank input row. Values nobody has given yet are null, which differs from a known 0 such as
   * the loss.
   */
  override getModel(): ProductionInputJson & AnyRecord {
    const empty = Object.fromEntries(
      [
        "id",
        "productId",
        "productName",
        "productCode",
        "unit",
        "requiredQuantity",
        "totalQuantity",
        "consumedQuantity",
        "unitCost",
        "totalCost",
        "availableStock",
        "parentProductId",
        "parentProductName",
      ].map((name) => [name, null]),
    );
    // The arrays are created on each call, so two rows never share their lists of batches or
    // serials.
    return { ...empty, lossPercent: 0, minStock: 0, level: 0, consumedBatches: [], consumedSerials: [] };
  }
}

/** Orders to make goods out of other goods. */
export class ProductionOrderService extends BaseCrudService<ProductionOrder> {
  /**
   * Set in the constructor and not here, after the filters, with this service as its parent and
   * "inputs" as the field of the order that holds the rows.
   */
  readonly inputSchema: ProductionInputService;
  /** What a form still fills in by itself; an order that is saved meanwhile waits for it. */
  filling?: Promise<unknown>;

  constructor() {
    // The status column is renamed to statusLabel, the name that styleCell checks for its badge.
    // Both statusLabel and pedidos exist only on enriched orders, so pedidos needs sortBy with a
    // real path to be sorted by.
    super({
      calls,
      entityKey: "productionOrder",
      filterModule: "productionorder",
      fields: orderFields,
      findGridColumns: [
        ...gridColumns(orderFields, {
          number: { type: "text", width: 80 },
          productName: { type: "text", width: 220, minWidth: 220, openRecordLink: true },
          productCode: { type: "text", width: 100 },
          status: { name: "statusLabel", type: "text", width: 130 },
          plannedQuantity: { width: 110 },
          producedQuantity: { width: 110 },
          lossPercentage: { width: 90 },
          totalCost: { width: 120 },
          unitCost: { width: 110 },
          tags: { type: "text", width: 180 },
          batchCode: { type: "text", width: 150 },
          expectedDate: { width: 110 },
          finishDate: { width: 150 },
        }),
        { name: "pedidos", sortBy: SALE_NUMBER, caption: "Pedidos", type: "text", width: 140 },
        ...gridColumns(orderFields, { createdAt: { width: 150 } }),
      ],
    });
    // Must come after super(): getFilters calls getStatusOptions, an arrow function held in a
    // field, and such fields are only assigned once super() has returned.
    this.findFilters = this.getFilters();
    // Needs findFilters from the line above, since it looks for the tags filter at once and gives
    // up without it. The constructor doesn't wait; the options arrive later.
    void this.carregaOpcoesDeTag();
    this.inputSchema = new ProductionInputService({ parent: this, parentField: "inputs" });
    this.setRecord();
  }

  /**
   * The names are those that listRequest reads from its params, so a filter that is renamed or
   * added here has to be matched there. campoFiltro gives the path in the order where it differs
   * from the name.
   */
  getFilters(): FindFilter[] {
    const extraFilter = true;
    return [
      { name: "main", label: "Consulta por Produto, Lote ou Nº da Ordem", type: "textbox", width: 400 },
      { name: "status", label: "Situação", type: "combobox", default: "", options: this.getStatusOptions() },
      { name: "number", label: "Número", type: "number", width: 120 },
      { name: "saleOrderNumber", label: "Pedido", type: "number", width: 120, campoFiltro: SALE_NUMBER },
      {
        name: "productId",
        label: "Produto",
        type: "lookup",
        width: 250,
        tela: "estoque/produto_servico/Produto",
        lookupFieldName: "nome",
        lookupFilter: { composto: true },
      },
      {
        name: "tags",
        label: "Tag",
        type: "combobox",
        width: 200,
        default: "",
        options: [{ value: "", text: "Todas" }],
        extraFilter,
      },
      { name: "batchCode", label: "Lote", type: "textbox", width: 180, extraFilter },
      {
        name: "consumedBatchNumber",
        label: "Lote do Insumo",
        type: "textbox",
        width: 180,
        extraFilter,
        campoFiltro: "inputs[*].consumedBatches[*].batchNumber",
      },
      {
        name: "onlyLate",
        label: "Somente atrasadas",
        type: "combobox",
        default: "",
        options: [
          { value: "", text: "Todas" },
          { value: "true", text: "Somente atrasadas" },
        ],
        extraFilter,
      },
      { name: "expectedDateGte", label: "Data Prevista (De)", type: "date", extraFilter },
      { name: "expectedDateLte", label: "Data Prevista (Até)", type: "date", extraFilter },
      { name: "createdAtGte", label: "Criada em (De)", type: "date", extraFilter },
      { name: "createdAtLte", label: "Criada em (Até)", type: "date", extraFilter },
    ];
  }

  async carregaOpcoesDeTag(): Promise<void> {
    // The filter object found here is changed in place after the tags have loaded, so whoever
    // replaces findFilters meanwhile keeps the short list of options.
    const field = this.findFilters?.find(({ name }) => name === "tags");
    if (!field) return;
    try {
      // Imported on demand, and inside the try, so that a module that fails to load is handled
      // like a failed request.
      const { TagService } = await import("@/core/tags/TagService");
      const tags = await new TagService().listActiveByType("PRODUCTION_ORDER");
      field.options = [{ value: "", text: "Todas" }, ...tags.map(({ name }) => ({ value: name, text: name }))];
    } catch {
      // The filter goes on offering "Todas".
    }
  }

  /**
   * A status that isn't in orderStatuses is shown as it is, and a missing one as empty text. Being
   * an arrow function, it can be handed on without its service, for instance as the statusLabel
   * that saleRows expects.
   */
  getStatusLabel = (status: string | undefined): string =>
    orderStatuses.find(({ value }) => value === status)?.label ?? status ?? "";

  /**
   * The empty value means no filter, because listRequest leaves out empty params.
   */
  getStatusOptions = () => [
    { value: "", text: "Todas" },
    ...orderStatuses.map(({ value, label }) => ({ value, text: label })),
  ];

  /**
   * Answers in two forms: a string of HTML for the status cell, and an object of styles for other
   * columns, empty when nothing is special.
   */
  styleCell = (column: string, row: ProductionOrder): string | object => {
    if (column === "statusLabel")
      return statusBadgeHtml(
        row.statusLabel,
        orderStatuses.find(({ value }) => value === row.status)?.kind ?? "default",
      );
    return column === "expectedDate" && row.isLate ? { color: "var(--danger)", fontWeight: 600 } : {};
  };

  /**
   * A blank order. Besides new records, cloneRecord starts from it, so a default set here also
   * applies to copies.
   */
  override getModel(): ProductionOrder {
    const empty = [
      "id",
      "number",
      "productId",
      "productName",
      "productUnit",
      "productCode",
      "plannedQuantity",
      "producedQuantity",
      "expectedDate",
      "startDate",
      "finishDate",
      "batchCode",
      "batchId",
      "batchManufactureDate",
      "batchExpirationDate",
      "notes",
      "saleOrderId",
      "saleOrderNumber",
      "createdAt",
      "updatedAt",
      "userId",
      "userName",
    ];
    // Amounts start at 0 and not at null like the names above.
    const zero = [
      "lostQuantity",
      "lossPercentage",
      "inputCost",
      "laborCost",
      "otherCost",
      "totalCost",
      "unitCost",
      "plannedTotalCost",
      "plannedUnitCost",
    ];
    return {
      ...Object.fromEntries([...empty.map((name) => [name, null]), ...zero.map((name) => [name, 0])]),
      status: PENDING,
      inputStockName: "PADRAO",
      outputStockName: "PADRAO",
      isLate: false,
      explodeSubAssemblies: false,
      extraCosts: [],
      tags: [],
      inputs: [],
      demands: [],
      entries: [],
    };
  }

  /** Copies the plan, without anything that was produced. */
  override cloneRecord(): void {
    // Comes first, because the lines below work on the record that it leaves behind.
    super.cloneRecord();
    // Taken out now, since the record is replaced below by one whose inputs are empty.
    const { inputs = [] } = this.record;
    const fresh = this.getModel();
    // Only these fields survive. The others fall back to getModel: the copy is PENDING, has no
    // number, expected date or batch, and no demands or entries.
    const kept = [
      "productId",
      "productName",
      "productUnit",
      "productCode",
      "plannedQuantity",
      "laborCost",
      "extraCosts",
      "inputStockName",
      "outputStockName",
      "explodeSubAssemblies",
      "tags",
      "notes",
    ];
    // The right side is evaluated before the assignment, so the names are still read from the old
    // record.
    this.record = { ...fresh, ...Object.fromEntries(kept.map((name) => [name, (this.record as AnyRecord)[name]])) };
    // Each input keeps its planned quantities and costs, while everything consumed is reset. New
    // objects and arrays keep the copy apart from the rows it was taken from.
    this.record.inputs = inputs.map((input) => ({
      ...input,
      consumedQuantity: 0,
      consumedCost: 0,
      consumedBatches: [],
      consumedSerials: [],
    }));
    // Runs last, when the new record already has its inputs.
    this.selectChildrenData();
  }

  /**
   * Works on a new object and accepts an empty one: the steps pass {} when an answer has no order,
   * which gives empty texts for both added fields.
   */
  enrichRecord(order: ProductionOrderJson): ProductionOrder {
    // The sale number of the order and those of its demands, each once, without missing ones and
    // zeros: 12 on the order and 12, 15, 0 on the demands give "12, 15".
    const numbers = new Set(
      [order.saleOrderNumber, ...(order.demands ?? []).map(({ saleOrderNumber }) => saleOrderNumber)].filter((number) =>
        Number(number),
      ),
    );
    return { ...order, statusLabel: this.getStatusLabel(order.status), pedidos: [...numbers].join(", ") };
  }

  override mapRecord(record: AnyRecord): ProductionOrder {
    return this.enrichRecord(record);
  }

  /**
   * Builds what is saved, without touching the record the form is showing.
   */
  sanitizeRecord(record: ProductionOrder): ProductionOrderJson {
    // Left out are the two texts from enrichRecord, the number, and the demands and entries, which
    // change through addDemands, removeDemand, addEntry and undoEntry instead.
    const { number: _1, statusLabel: _2, pedidos: _3, demands: _4, entries: _5, ...own } = record;
    const copy = withNumbers(own, ORDER_NUMBERS);
    // Deleting an empty date keeps null out of the request. It is done on the copy, so the form
    // keeps its field.
    for (const name of ORDER_DATES) {
      const moment = this.toTimestamp(copy[name] as DateValue);
      if (moment) copy[name] = moment;
      else delete copy[name];
    }
    // Rows are copied as well, and a missing list is sent as an empty one.
    copy.extraCosts = (record.extraCosts ?? []).map((cost) => withNumbers(cost as AnyRecord, ["value"]));
    copy.inputs = (record.inputs ?? []).map((input) => withNumbers(input as AnyRecord, INPUT_NUMBERS));
    return copy;
  }

  override async crudCreate(): Promise<{ record: ProductionOrder }> {
    // filling may be replaced while it is awaited, so one await isn't enough. If the first promise
    // gives way to a second, last differs from filling and the second is awaited too; the loop
    // ends when the promise just awaited is still the current one. Without any, it doesn't run. A
    // promise that rejects stops the creation.
    for (let last; last !== this.filling;) {
      last = this.filling;
      await last;
    }
    return super.crudCreate();
  }

  override prepareRecord(record: ProductionOrder): AnyRecord {
    return this.sanitizeRecord(record) as AnyRecord;
  }

  /**
   * Splits the flat params of the list: general search and paging go into filter, the rest become
   * members of the request itself.
   */
  listRequest(params: ListParams): ListRequestJson {
    // Copies the named params and leaves out those that are empty, before or after reading: a
    // number typed as "0" is text that passes the first check, but becomes 0 and is dropped by the
    // second.
    const take = (names: readonly string[], read: (value: unknown) => unknown = (value) => value) =>
      Object.fromEntries(
        names.flatMap((name) => (params[name] && read(params[name]) ? [[name, read(params[name])]] : [])),
      );
    // A single tag is put in capitals and wrapped in a list, "urgente" becoming ["URGENTE"]; a
    // list is passed on unchanged. onlyLate may be the text of the combobox or a boolean.
    const { tags, onlyLate } = params;
    // A range of numbers is a condition; its lower bound alone would ask for that one number.
    const ranges = new Set(((params.conditions ?? []) as FilterConditionJson[]).map(({ fieldName }) => fieldName));
    // Spreading false adds nothing, so a number that already has a condition is left out here and
    // travels only within filter.conditions.
    return {
      filter: take(["main", "conditions", "orConditions", "orderBy", "limit", "page"]),
      ...take([
        "status",
        "productId",
        "productName",
        "batchCode",
        "consumedBatchNumber",
        "saleOrderId",
        "saleOrderIds",
        "ids",
      ]),
      ...(!ranges.has("number") && take(["number"], toNumber)),
      ...(!ranges.has(SALE_NUMBER) && take(["saleOrderNumber"], toNumber)),
      ...(Array.isArray(tags) ? { tags } : tags ? { tags: [String(tags).toUpperCase()] } : {}),
      ...(params.withFulfilledDemands ? { withFulfilledDemands: true } : {}),
      ...(onlyLate === "true" || onlyLate === true ? { onlyLate: true } : {}),
      ...take(["expectedDateGte", "expectedDateLte", "createdAtGte", "createdAtLte"], (value) =>
        this.toTimestamp(value as DateValue),
      ),
    };
  }

  /**
   * An answer without a list counts as an empty list.
   */
  override async crudList(params: ListParams = {}): Promise<ProductionOrder[]> {
    return this.mapList((await this.call(calls.list, this.listRequest(params))).productionOrderList ?? []);
  }

  // --- Steps: each answers the order as the server then has it.

  async startProduction(id: string): Promise<ProductionOrder> {
    return this.enrichRecord((await this.call(calls.start, { id })).productionOrder ?? {});
  }

  async finishProduction(id: string, values: FinishValues, once?: OnceKey): Promise<ProductionOrder> {
    // Empty texts are sent for a missing batch code or notes, while serial and usedUnits are left
    // out altogether when there are none.
    const request = {
      id,
      producedQuantity: toNumber(values.producedQuantity),
      lostQuantity: toNumber(values.lostQuantity),
      batchCode: values.batchCode ?? "",
      batchManufactureDate: this.toTimestamp(values.batchManufactureDate),
      batchExpirationDate: this.toTimestamp(values.batchExpirationDate),
      notes: values.notes ?? "",
      ...(values.serial && { serial: values.serial }),
      ...(values.usedUnits?.length && { usedUnits: values.usedUnits }),
    };
    // The function may get different answers on each call, so they are merged into a fresh object
    // and win over the request. The once key goes to the questions and to the call alike.
    const { productionOrder } = await askingForUse(
      (answers) => this.call(calls.finish, { ...request, ...answers }, { once }),
      once,
    );
    return this.enrichRecord(productionOrder ?? {});
  }

  async quickProduction(values: QuickProduction, once?: OnceKey): Promise<ProductionOrder> {
    // Inputs are reduced to product, name and quantity. The only extra cost sent is made from
    // otherCost, and only above zero: 12.5 gives one row of 12.5, 0 gives none.
    const request: QuickRequestJson = {
      productId: values.productId ?? "",
      quantity: toNumber(values.quantity),
      lostQuantity: toNumber(values.lostQuantity),
      inputs: (values.inputs ?? []).map(({ productId, productName, requiredQuantity }) => ({
        productId,
        productName,
        requiredQuantity: toNumber(requiredQuantity),
      })),
      laborCost: toNumber(values.laborCost),
      batchCode: values.batchCode ?? "",
      batchManufactureDate: this.toTimestamp(values.batchManufactureDate),
      batchExpirationDate: this.toTimestamp(values.batchExpirationDate),
      inputStockName: values.inputStockName ?? "",
      outputStockName: values.outputStockName ?? "",
      notes: values.notes ?? "",
      ...(values.serial && { serial: values.serial }),
      ...(values.usedUnits?.length && { usedUnits: values.usedUnits }),
      ...(toNumber(values.otherCost) > 0 && {
        extraCosts: [{ description: "OUTROS CUSTOS", value: toNumber(values.otherCost) }],
      }),
    };
    const { productionOrder } = await askingForUse(
      (answers) => this.call(calls.quick, { ...request, ...answers }, { once }),
      once,
    );
    return this.enrichRecord(productionOrder ?? {});
  }

  async addEntry(
    id: string,
    {
      goodQuantity = 0,
      lostQuantity = 0,
      allocations,
      prioritizeStock = false,
      notes = "",
      serial,
      usedUnits,
    }: EntryValues,
    once?: OnceKey,
  ) {
    // An empty demandId stands for stock, as in the last row of suggestAllocations. The sale
    // number and customer name that such rows carry for display are dropped.
    const rows = (allocations ?? []).map(({ demandId, quantity }) => ({
      demandId: demandId ?? "",
      quantity: toNumber(quantity),
    }));
    // Without rows, allocations is left out and not sent as an empty list.
    const request = {
      id,
      goodQuantity: toNumber(goodQuantity),
      lostQuantity: toNumber(lostQuantity),
      prioritizeStock,
      notes,
      ...(rows.length && { allocations: rows }),
      ...(serial && { serial }),
      ...(usedUnits?.length && { usedUnits }),
    };
    const { productionOrder, entry } = await askingForUse(
      (answers) => this.call(calls.addEntry, { ...request, ...answers }, { once }),
      once,
    );
    // The entry is returned beside the order, unlike in the other steps.
    return { order: this.enrichRecord(productionOrder ?? {}), entry };
  }

  async generateFromSaleOrders(list: Typed<GeneratedOrderJson>[], once?: OnceKey): Promise<ProductionOrder[]> {
    // All orders go out in one call, each with the demands it is to cover; extraQuantity is a
    // number of its own beside them.
    const orders = list.map(({ productId, extraQuantity, expectedDate, inputStockName, outputStockName, demands }) => ({
      productId: productId ?? "",
      extraQuantity: toNumber(extraQuantity),
      expectedDate: this.toTimestamp(expectedDate),
      inputStockName: inputStockName ?? "",
      outputStockName: outputStockName ?? "",
      demands: (demands ?? []).map(({ saleOrderId, saleOrderItemId, quantity }) => ({
        saleOrderId,
        saleOrderItemId,
        quantity: toNumber(quantity),
      })),
    }));
    return ((await this.call(calls.generate, { orders }, { once })).productionOrders ?? []).map((order) =>
      this.enrichRecord(order),
    );
  }

  /** Without a location, the stock of all of them counts. */
  estimateProduction(productId: string, quantity?: number | null, explodeSubAssemblies = false, inputStockName = "") {
    // The estimate is returned as the server gives it, without enrichRecord, as it is no order.
    return this.call(calls.estimate, { productId, quantity: toNumber(quantity), explodeSubAssemblies, inputStockName });
  }

  // --- Sales that wait

  async addDemands(
    id: string,
    demands: NewDemandJson[],
    increasePlannedQuantity = false,
    once?: OnceKey,
  ): Promise<ProductionOrder> {
    // increasePlannedQuantity is passed on as given, false unless the caller asks for it.
    return this.enrichRecord(
      (await this.call(calls.addDemands, { id, demands, increasePlannedQuantity }, { once })).productionOrder ?? {},
    );
  }

  async undoEntry(id: string, entryId: string): Promise<ProductionOrder> {
    return this.enrichRecord((await this.call(calls.undoEntry, { id, entryId })).productionOrder ?? {});
  }

  async removeDemand(id: string, demandId: string): Promise<ProductionOrder> {
    return this.enrichRecord((await this.call(calls.removeDemand, { id, demandId })).productionOrder ?? {});
  }

  async listBySaleOrder(saleOrderId: string): Promise<ProductionOrder[]> {
    return ((await this.call(calls.listBySaleOrder, { saleOrderId })).productionOrders ?? []).map((order) =>
      this.enrichRecord(order),
    );
  }

  /** Items of open sales that nobody makes yet; of one sale, all its items that are made here. */
  async openDemands(request: { productId?: string; saleOrderId?: string } = {}) {
    return (await this.call(calls.openDemands, request)).demands ?? [];
  }

  /**
   * Offered on the service so that its users need no import of their own; it is the same function
   * and uses nothing of the instance.
   */
  suggestAllocations = suggestAllocations;
}
