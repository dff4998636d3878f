/*
 * Keeps the open purchase order and sends what the user does with it to the server. Items go
 * through a child service that has this one as its parent and merges each answered order back into
 * it. Orders on their way out pass through sanitizeRecord, which works on a copy and drops blank
 * numbers and dates. State changes such as confirm or cancel merge the answer into the record,
 * while a receipt puts the answered order in its place.
 */
import { moneySum } from "@/core/crud/summary";
import { PurchaseOrderService as calls } from "#schema/apps/purchasing/purchaseorder/purchaseorder_calls.js";
import type {
  LeDocumentoIaRequestJson,
  ListRequestJson,
  ProductPurchasesResponseJson,
  PurchaseOrderItemJson,
  PurchaseOrderJson,
  PurchaseOrderStatusJson,
  ReceiptJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type { DateValue } from "@/core/format/dates";
import { toDate } from "@/core/format/dates";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { formatDocument } from "@/core/format/text";
import { isRefusal } from "@/core/services/errors";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, FindFilter, ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { historyTexts } from "./historyTexts";
import { ItemListService } from "./ItemListService";
import { orderFields, orderStatuses } from "./shared/orderFields";
import { vendorFields } from "./shared/orderRules";

/** A receipt moves stock and may fetch a note; nobody should be left in doubt about it. */
const RECEIPT_TIMEOUT = 120_000;
const READING_TIMEOUT = 120_000;

/**
 * Zero is not empty: an amount of 0 is a real value and stays.
 */
const isEmpty = (value: unknown) => value === "" || value === null || value === undefined;
/**
 * A new order starts with 0 in these, and sanitizeRecord sends 0 for one that was cleared. A name
 * added here gets both.
 */
const amounts = [
  "freightAmount",
  "insuranceAmount",
  "otherAmount",
  "discountAmount",
  "subtotalAmount",
  "totalAmount",
] as const;
/**
 * Converted by sanitizeRecord before sending; a blank one is left out of the request.
 */
const dates = ["issueDate", "expectedDeliveryDate", "createdAt", "updatedAt"] as const;

/**
 * All but `once` is copied into the request by registerReceipt, so a member added here is sent to
 * the server under its own name.
 */
interface ReceiptOptions {
  once?: OnceKey;
  /** The user has agreed to take more than was ordered. */
  acceptExcess?: boolean;
  /** How many receipts the user has seen. */
  knownReceipts?: number;
  /** Whether a stock count has found these goods already. */
  countedBefore?: boolean;
}

/**
 * Ties the item flow of ItemListService to the calls of an order. Each of the three methods
 * returns the order from the answer, in which the base class then looks for the item.
 */
class PurchaseOrderItemService extends ItemListService<PurchaseOrderItemJson & AnyRecord> {
  override getModel(): PurchaseOrderItemJson & AnyRecord {
    return { id: null, productId: null, productName: null, unit: "UN", quantity: null, unitPrice: 0 } as AnyRecord;
  }

  /**
   * Gets the whole item. The base class saves an order that has no id yet before it calls this.
   */
  protected async add(purchaseOrderId: string, item: PurchaseOrderItemJson) {
    return (await this.call(calls.addItem, { purchaseOrderId, item }, { skipDedup: true })).purchaseOrder;
  }

  /**
   * Despite its type, `item` is only a part: the id, the changed members and those of an earlier
   * update that got no response. If just the quantity was edited, that is id and quantity.
   */
  protected async change(purchaseOrderId: string, item: PurchaseOrderItemJson) {
    return (await this.call(calls.updateItem, { purchaseOrderId, itemId: item.id, item })).purchaseOrder;
  }

  /**
   * If the answer holds no order, the base class leaves the parent as it is.
   */
  protected async drop(purchaseOrderId: string, itemId: string) {
    return (await this.call(calls.deleteItem, { purchaseOrderId, itemId })).purchaseOrder;
  }
}

/** Orders to suppliers, with their items and what arrived. */
export class PurchaseOrderService extends BaseCrudService<PurchaseOrderJson> {
  readonly itemsSchema: PurchaseOrderItemService;
  readonly summaryItems = [moneySum("totalAmount")];
  readonly historyTexts = historyTexts;
  readonly getReportConfig = () => [{ grpcReportCategory: "purchase_order_relatorios" }];
  /** A form stores the order its own way, with its checks. */
  storeThrough?: () => Promise<unknown>;

  constructor() {
    super({
      calls,
      entityKey: "purchaseOrder",
      filterModule: "purchase_order",
      fields: orderFields,
      findGridColumns: gridColumns(orderFields, {
        status: { width: 120, calculateCellValue: undefined },
        number: { width: 90 },
        issueDate: { width: 130 },
        vendorName: { width: "*", minWidth: 220, openRecordLink: true },
        buyerName: { width: 170 },
        expectedDeliveryDate: { width: 150 },
        totalAmount: { width: 130 },
      }),
      listCloneStrategy: "shallow",
    });
    this.findFilters = this.getFilters();
    // `parentField` names the member of an answered order in which the item service finds its
    // rows, so it must match the one in getModel.
    this.itemsSchema = new PurchaseOrderItemService({ parent: this, parentField: "items" });
    this.setRecord();
  }

  /**
   * The names are the parameters that crudList picks out one by one. A filter with a new name has
   * no effect on the request until crudList passes it on.
   */
  getFilters(): FindFilter[] {
    return [
      { name: "main", label: "Consulta por Número, Fornecedor ou Comprador", type: "textbox", width: "400px" },
      {
        name: "status",
        label: "Status",
        type: "combobox",
        default: "",
        pin: true,
        options: [{ value: "", text: "Todos" }, ...orderStatuses.map(({ value, label }) => ({ value, text: label }))],
      },
      {
        name: "vendorId",
        label: "Fornecedor",
        type: "lookup",
        width: "250px",
        tela: "Person",
        lookupFieldName: "name",
        lookupFilter: { type: "vendor" },
      },
      { name: "issueDateGte", label: "Data Emissão (De)", type: "date", extraFilter: true },
      { name: "issueDateLte", label: "Data Emissão (Até)", type: "date", extraFilter: true },
    ];
  }

  override getModel(): PurchaseOrderJson {
    // These start as null, so the members exist on a new order before anything is typed.
    const empty = [
      "id",
      "number",
      "issueDate",
      "expectedDeliveryDate",
      "vendorId",
      "vendorName",
      "vendorTaxId",
      "vendorStateRegistration",
      "vendorPhone",
      "vendorEmail",
      "vendorAddress",
      "vendorAddressNumber",
      "vendorNeighborhood",
      "vendorCity",
      "vendorCityCode",
      "vendorState",
      "vendorZipCode",
      "buyerId",
      "buyerName",
      "paymentTerms",
      "notes",
      "quotationId",
      "quotationNumber",
      "createdAt",
      "updatedAt",
    ];
    // Builds new arrays at each call, so two orders never share their items or receipts through
    // the model.
    return {
      ...Object.fromEntries(empty.map((name) => [name, null])),
      status: "PURCHASE_ORDER_STATUS_DRAFT",
      freightMode: "FREIGHT_MODE_CIF",
      ...Object.fromEntries(amounts.map((name) => [name, 0])),
      items: [],
      receipts: [],
    };
  }

  /** Copies the goods; status, receipts and dates stay with the first order. */
  override cloneRecord(): void {
    // Comes first, because the lines below overwrite members of the record that it leaves behind.
    super.cloneRecord();
    // Only the members named here go back to their starting values. A member that is not named is
    // carried over, so a new one that belongs to a single order must be added.
    const { status, receipts, number, issueDate, expectedDeliveryDate, quotationId, quotationNumber } = this.getModel();
    // The two reasons are not part of the model and are therefore cleared by hand.
    Object.assign(this.record, {
      status,
      receipts,
      number,
      issueDate,
      expectedDeliveryDate,
      quotationId,
      quotationNumber,
      cancelReason: "",
      closeReason: "",
    });
    // Nothing of the new order has arrived: an item with 4 of 10 received starts again at 0.
    for (const item of this.record.items!) item.receivedQuantity = 0;
    this.selectChildrenData();
  }

  /** The order as it is sent: no empty numbers and dates, and no amount left open. */
  sanitizeRecord(record: PurchaseOrderJson): PurchaseOrderJson {
    // The copy is shallow. Deleting and converting its own members leaves the form alone, but
    // items and receipts are still the same arrays as in the record and must not be changed here.
    const copy: AnyRecord = { ...record };
    for (const name of ["number", "quotationNumber"]) if (isEmpty(copy[name])) delete copy[name];
    for (const name of amounts) if (isEmpty(copy[name])) copy[name] = 0;
    for (const name of dates) {
      // When toTimestamp yields nothing, the member is dropped just like a blank date.
      const moment = isEmpty(copy[name]) ? undefined : this.toTimestamp(copy[name] as DateValue);
      if (moment) copy[name] = moment;
      else delete copy[name];
    }
    return copy;
  }

  /**
   * Uses the same conversion as issue, so an order has one form whether it is saved or shown to
   * the server for issuing.
   */
  override prepareRecord(record: PurchaseOrderJson): AnyRecord {
    return this.sanitizeRecord(record) as AnyRecord;
  }

  override async crudList(params: ListParams = {}): Promise<PurchaseOrderJson[]> {
    // Search and paging go into `filter`; status, supplier, ids and dates stand beside it in the
    // request. Parameters without a value are left out.
    const filter: AnyRecord = {};
    for (const name of ["main", "conditions", "orConditions", "orderBy", "limit", "page"])
      if (params[name]) filter[name] = params[name];
    const request: AnyRecord = { filter };
    // The filter bar may name several.
    if (params.status) request.statuses = String(params.status).split(",") as PurchaseOrderStatusJson[];
    for (const name of ["vendorId", "ids"]) if (params[name]) request[name] = params[name];
    for (const name of ["issueDateGte", "issueDateLte"]) {
      // The bound is sent in whole seconds, rounded down: 1,500,900 milliseconds become 1,500
      // seconds.
      const bound = toDate(params[name] as DateValue);
      if (bound) request[name] = { seconds: Math.floor(bound.getTime() / 1000) };
    }
    // An answer without a list counts as an empty one, so callers can go through the result
    // directly.
    return (await this.call(calls.list, request as ListRequestJson)).purchaseOrderList ?? [];
  }

  styleCell = (column: string, row: PurchaseOrderJson): string | object => {
    if (column === "status") {
      // A status that orderStatuses does not know is shown by its raw value in the default style.
      const known = orderStatuses.find(({ value }) => value === row.status);
      return statusBadgeHtml(known?.label ?? row.status, known?.kind ?? "default");
    }
    if (column === "vendorName") {
      const { vendorName, vendorTaxId: taxId = "" } = row;
      // A CPF has 11 digits and a CNPJ 14, so the length decides the label. It is measured before
      // formatting, as the punctuation would lengthen a CPF beyond 11.
      const document = taxId ? `${taxId.length > 11 ? "CNPJ" : "CPF"}: ${escapeHtml(formatDocument(taxId))}` : "";
      // The cell is built as markup, so the name has to be escaped: a "<" in it would otherwise be
      // read as a tag.
      return `<span class="purchase-vendor"><span>${escapeHtml(vendorName)}</span><small>${document}</small></span>`;
    }
    return {};
  };

  /** The person, or nobody, becomes the order's supplier, and nothing of another one stays; the order is saved at once. */
  async setVendor(person: PersonJson | null) {
    const { record } = this;
    // Choosing the same person again clears nothing, so members that vendorFields does not set
    // survive. Passing null counts as a change and empties them.
    if (record.vendorId && record.vendorId !== person?.id) {
      // Goes by prefix, so any further member whose name starts with "vendor" is cleared too. This
      // must happen before the new supplier's values are assigned.
      for (const name of Object.keys(record)) if (name.startsWith("vendor")) (record as AnyRecord)[name] = null;
    }
    if (person) Object.assign(record, vendorFields(person));
    return this.storeThrough ? this.storeThrough() : this.save();
  }

  /**
   * Books what arrived and returns the order as it then stands, together with the notices of the
   * answer, an empty list if there are none.
   */
  async registerReceipt(
    receipt: ReceiptJson = {},
    generateNfeEntrada = false,
    { once, ...further }: ReceiptOptions = {},
  ) {
    // The date is taken out so that it travels only in its converted form; without one, the
    // request has no receiptDate at all.
    const { receiptDate, ...rest } = receipt;
    const moment = receiptDate && this.toTimestamp(receiptDate);
    const { id: purchaseOrderId } = this.record;
    const { purchaseOrder, avisos = [] } = await this.call(
      calls.registerReceipt,
      {
        purchaseOrderId,
        receipt: { ...rest, ...(moment && { receiptDate: moment }) },
        generateNfeEntrada: Boolean(generateNfeEntrada),
        ...further,
      },
      { timeout: RECEIPT_TIMEOUT, once },
    );
    // Replaces the record instead of merging, unlike the state changes below.
    this.setRecord(purchaseOrder);
    return { record: this.record, avisos };
  }

  // --- States. What was typed meanwhile stays in the form.

  private taken(order?: PurchaseOrderJson): PurchaseOrderJson {
    // Without an order in the answer, the record stays as it is.
    if (order) this.mergeRecord(order);
    return this.record;
  }

  /** Issues it, if it still says what the user has `seen`. */
  async issue(seen = this.record): Promise<PurchaseOrderJson> {
    // Kept for the catch below, which reloads the same order.
    const { id } = this.record;
    try {
      return this.taken((await this.call(calls.issue, { id, shown: this.sanitizeRecord(seen) })).purchaseOrder);
    } catch (failure) {
      // Somebody has changed it since: whoever issues it reads that first.
      if (isRefusal(failure, "CHANGED_MEANWHILE")) this.taken((await this.getRecordsByIds([id!]))[0]);
      // Thrown again after the reload too, so the caller still learns that the call failed.
      throw failure;
    }
  }

  async confirm(confirmationDate: DateValue): Promise<PurchaseOrderJson> {
    return this.taken(
      (await this.call(calls.confirm, { id: this.record.id, confirmationDate: this.toTimestamp(confirmationDate) }))
        .purchaseOrder,
    );
  }

  async cancel(reason: string): Promise<PurchaseOrderJson> {
    return this.taken((await this.call(calls.cancel, { id: this.record.id, reason })).purchaseOrder);
  }

  async close(reason: string): Promise<PurchaseOrderJson> {
    return this.taken((await this.call(calls.close, { id: this.record.id, reason })).purchaseOrder);
  }

  async reopen(): Promise<PurchaseOrderJson> {
    return this.taken((await this.call(calls.reopen, { id: this.record.id })).purchaseOrder);
  }

  /**
   * Merges the answer, whereas registerReceipt replaces the record.
   */
  async undoReceipt(receiptId: string): Promise<PurchaseOrderJson> {
    return this.taken(
      (await this.call(calls.undoReceipt, { purchaseOrderId: this.record.id, receiptId })).purchaseOrder,
    );
  }

  // --- Paper and documents

  /** Data of the printed order for the report viewer. */
  async report(id = this.record.id): Promise<string> {
    // Gives an empty text, not undefined, when the answer has no data.
    return (await this.call(calls.report, { id })).response?.data ?? "";
  }

  /**
   * The open order plays no part: the list request alone says what the report covers.
   */
  analyticReport(tipoRelatorio: string, listRequest: ListRequestJson) {
    return this.call(calls.analyticReport, { tipoRelatorio, listRequest });
  }

  /**
   * The chosen AI integration is set last and so wins over one in `document`. The answer goes to
   * the caller and the record is not touched.
   */
  leDocumentoIa(document: LeDocumentoIaRequestJson) {
    return this.call(
      calls.leDocumentoIa,
      { ...document, aiIntegrationId: getSelectedAiIntegrationId() },
      { timeout: READING_TIMEOUT },
    );
  }

  /** What was bought of a product, the latest first. */
  productPurchases(productId: string, page = 1): Promise<ProductPurchasesResponseJson> {
    return this.call(calls.productPurchases, { productId, page });
  }
}
