/*
 * Keeps the open quotation and sends its steps to the server, from asking suppliers to making
 * purchase orders. Items go through a child service that merges each answered quotation into this
 * one. The steps and the proposal calls hand their answers to taken, which merges them into the
 * record, while generatePurchaseOrder replaces the record. Before saving, sanitizeRecord converts
 * dates and drops blank ones on copies, so the form keeps its own values.
 */
import { QuotationService as calls } from "#schema/apps/purchasing/quotation/quotation_calls.js";
import type {
  GeneratedPurchaseOrderJson,
  ItemWinnerJson,
  ListRequestJson,
  ProposalComparisonJson,
  ProposalJson,
  QuotationItemJson,
  QuotationJson,
  QuotationStatusJson,
} from "#schema/apps/purchasing/quotation/quotation_pb.js";
import type { DateValue } from "@/core/format/dates";
import { statusBadgeHtml } from "@/core/format/html";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, FindFilter, ListParams } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";
import { historyTexts } from "./historyTexts";
import { ItemListService } from "./ItemListService";
import { quotationFields, quotationStatuses } from "./shared/quotationFields";

/**
 * A count of 0 is not empty and is sent as it is.
 */
const isEmpty = (value: unknown) => value === "" || value === null || value === undefined;

/**
 * Ties the item flow of ItemListService to the calls of a quotation. Its items carry no price,
 * only the product, the quantity and the specifications.
 */
export class QuotationItemService extends ItemListService<QuotationItemJson & AnyRecord> {
  /**
   * As a class field, this is set only after the base constructors have run; code in them cannot
   * see these columns yet.
   */
  override findGridColumns = [
    { name: "productCode", caption: "Código", width: 100 },
    { name: "productName", caption: "Produto", width: "*", minWidth: 200 },
    { name: "unit", caption: "Un", width: 60 },
    { name: "quantity", caption: "Quantidade", type: "number", width: 120 },
    { name: "specifications", caption: "Especificações", width: 260 },
  ];

  /**
   * The base class also puts this blank item into the record after a deletion.
   */
  override getModel(): QuotationItemJson & AnyRecord {
    return {
      id: null,
      sequence: null,
      productId: null,
      productCode: null,
      productName: null,
      unit: "UN",
      quantity: null,
      specifications: null,
    } as AnyRecord;
  }

  /**
   * Receives the complete item, after the base class has saved a quotation that had no id.
   */
  protected async add(quotationId: string, item: QuotationItemJson) {
    return (await this.call(calls.addItem, { quotationId, item }, { skipDedup: true })).quotation;
  }

  /**
   * `item` holds the id and the members to be changed, not the whole row, so nothing here may
   * count on the others being present.
   */
  protected async change(quotationId: string, item: QuotationItemJson) {
    return (await this.call(calls.updateItem, { quotationId, itemId: item.id, item })).quotation;
  }

  protected async drop(quotationId: string, itemId: string) {
    return (await this.call(calls.deleteItem, { quotationId, itemId })).quotation;
  }
}

/**
 * The id and number come straight from the answer and may be missing; `purchaseOrders` is a list
 * in every case.
 */
interface GeneratedOrders {
  record: QuotationJson;
  purchaseOrderId?: string;
  purchaseOrderNumber?: string;
  purchaseOrders: GeneratedPurchaseOrderJson[];
}

/** Prices asked of several suppliers, their proposals, and who wins. */
export class QuotationService extends BaseCrudService<QuotationJson> {
  /**
   * One holder for the life of the service, from which resendInvitation takes its keys.
   */
  private readonly once = new OnceKeys();
  readonly itemsSchema: QuotationItemService;
  readonly historyTexts = historyTexts;
  readonly getReportConfig = () => [{ grpcReportCategory: "quotation_relatorios" }];

  constructor() {
    super({
      calls,
      entityKey: "quotation",
      filterModule: "quotation",
      fields: quotationFields,
      findGridColumns: gridColumns(quotationFields, {
        status: { width: 130, calculateCellValue: undefined },
        number: { width: 90 },
        requestDate: { width: 140 },
        expirationDate: { width: 110 },
        title: { width: "*", minWidth: 220, openRecordLink: true },
        totalItems: { width: 80 },
        totalProposals: { width: 100 },
      }),
      listCloneStrategy: "shallow",
    });
    this.findFilters = this.getFilters();
    // Needs this service as its parent, and so can be created only after super().
    this.itemsSchema = new QuotationItemService({ parent: this, parentField: "items" });
    this.setRecord();
  }

  /**
   * crudList treats `status` apart from the rest and passes on `main` in the filter; a filter with
   * another name must be added there.
   */
  getFilters(): FindFilter[] {
    return [
      {
        name: "main",
        label: "Consulta por Número, Título ou Solicitante",
        type: "textbox",
        width: "400px",
        default: "",
      },
      {
        name: "status",
        label: "Status",
        type: "combobox",
        default: "",
        pin: true,
        options: [
          { value: "", text: "Todos" },
          ...quotationStatuses.map(({ value, label }) => ({ value, text: label })),
        ],
      },
    ];
  }

  override getModel(): QuotationJson {
    const empty = [
      "id",
      "number",
      "title",
      "description",
      "requestDate",
      "expirationDate",
      "requesterId",
      "requesterName",
      "notes",
      "approvedProposalId",
      "generatedOrderId",
      "generatedOrderNumber",
      "createdAt",
      "updatedAt",
    ];
    // The arrays are new at each call, so no two quotations share one through the model.
    return {
      ...Object.fromEntries(empty.map((name) => [name, null])),
      status: "QUOTATION_STATUS_DRAFT",
      items: [],
      proposals: [],
      generatedOrders: [],
      totalItems: 0,
      totalProposals: 0,
    };
  }

  /** Copies the items; proposals, winners and orders stay with the first quotation. */
  override cloneRecord(): void {
    super.cloneRecord();
    // Read after the base class has cloned, so the items are those that its copy holds.
    const { title, description, notes, items } = this.record;
    // Starts from a blank quotation and puts back four members. Anything added to the model later
    // is not copied unless it is named here; PurchaseOrderService does the reverse and names what
    // it resets.
    this.record = { ...this.getModel(), title, description, notes, items };
    this.selectChildrenData();
  }

  /**
   * Changes the given record in place, so callers must pass a copy and never the form's record.
   */
  private sanitizeTimestampFields(record: AnyRecord, names: readonly string[]): void {
    for (const name of names) {
      const moment = isEmpty(record[name]) ? undefined : this.toTimestamp(record[name] as DateValue);
      if (moment) record[name] = moment;
      else delete record[name];
    }
  }

  /** The quotation as it is sent: no empty numbers and dates. */
  sanitizeRecord(record: QuotationJson): QuotationJson {
    const copy: AnyRecord = { ...record };
    for (const name of ["number", "generatedOrderNumber"]) if (isEmpty(copy[name])) delete copy[name];
    // Cleared totals are sent as 0 instead of being left out like the numbers above.
    for (const name of ["totalItems", "totalProposals"]) if (isEmpty(copy[name])) copy[name] = 0;
    // closeDate is not in the model; where a record lacks it, deleting it does nothing.
    this.sanitizeTimestampFields(copy, ["requestDate", "expirationDate", "closeDate", "createdAt", "updatedAt"]);
    if (Array.isArray(copy.proposals)) {
      copy.proposals = copy.proposals.map((proposal: AnyRecord) => {
        // The copy above is shallow, so each proposal needs its own. Without it, the dates would
        // be converted or deleted in the form's proposals.
        const own = { ...proposal };
        this.sanitizeTimestampFields(own, ["receivedDate", "validityDate", "lastInvitationSentAt"]);
        return own;
      });
    }
    return copy;
  }

  override prepareRecord(record: QuotationJson): AnyRecord {
    return this.sanitizeRecord(record) as AnyRecord;
  }

  /**
   * `ids` and `status` are split off because they go beside the filter, not into it.
   */
  override async crudList({ ids, status, ...params }: ListParams = {}): Promise<QuotationJson[]> {
    const filter: AnyRecord = {};
    for (const name of ["main", "conditions", "orConditions", "orderBy", "limit", "page"])
      if (params[name]) filter[name] = params[name];
    // Several states, as the filter bar may name them, are sent as a condition.
    const isOne = Boolean(status) && !String(status).includes(",");
    // A single status such as "A" is sent as `status`. For "A,B" isOne is false, and spreading
    // false adds no member.
    const request: ListRequestJson = {
      filter,
      ...(isOne && { status: status as QuotationStatusJson }),
      ...(ids && { ids }),
    };
    return (await this.call(calls.list, request)).quotationList ?? [];
  }

  styleCell = (column: string, row: QuotationJson): string | object => {
    if (column !== "status") return {};
    // A status missing from quotationStatuses still gets a badge, with its raw value as the text.
    const known = quotationStatuses.find(({ value }) => value === row.status);
    return statusBadgeHtml(known?.label ?? row.status, known?.kind ?? "default");
  };

  // --- What is done with a quotation. What was typed meanwhile stays in the form.

  private taken(quotation?: QuotationJson): QuotationJson {
    // Returns the record in either case, but merges only when the answer brought a quotation.
    if (quotation) this.mergeRecord(quotation);
    return this.record;
  }

  async requestQuotation(vendorIds: string[]): Promise<QuotationJson> {
    return this.taken((await this.call(calls.requestQuotation, { id: this.record.id, vendorIds })).quotation);
  }

  /**
   * `seenUntil` is passed on unchanged, here and in selectWinners, and may be left out.
   */
  async approve(proposalId: string, seenUntil?: string): Promise<QuotationJson> {
    return this.taken((await this.call(calls.approve, { id: this.record.id, proposalId, seenUntil })).quotation);
  }

  async selectWinners(winners: ItemWinnerJson[], seenUntil?: string): Promise<QuotationJson> {
    return this.taken((await this.call(calls.selectWinners, { id: this.record.id, winners, seenUntil })).quotation);
  }

  async cancel(reason: string): Promise<QuotationJson> {
    return this.taken((await this.call(calls.cancel, { id: this.record.id, reason })).quotation);
  }

  async close(reason: string): Promise<QuotationJson> {
    return this.taken((await this.call(calls.close, { id: this.record.id, reason })).quotation);
  }

  /**
   * Leaves the record alone. Without a comparison in the answer the result is an empty object, so
   * callers must expect its members to be missing.
   */
  async compare(): Promise<ProposalComparisonJson> {
    return (await this.call(calls.compare, { id: this.record.id })).comparison ?? {};
  }

  async generatePurchaseOrder(
    quotationId?: string | null,
    proposalId?: string | null,
    besideOthers?: boolean,
  ): Promise<GeneratedOrders> {
    // Null and undefined both mean the quotation that is open.
    const id = quotationId || this.record.id;
    // The cast on proposalId satisfies the type alone: null or undefined can still be passed to
    // the call.
    const { quotation, purchaseOrderId, purchaseOrderNumber, purchaseOrders } = await this.call(
      calls.generatePurchaseOrder,
      { id, proposalId: proposalId as string, besideOthers },
    );
    // The answered quotation becomes the open record, also when `quotationId` named a different
    // one.
    this.setRecord(quotation);
    // The list of the answer comes first, then the orders noted in the quotation, and an empty
    // list if neither is there.
    return {
      record: this.record,
      purchaseOrderId,
      purchaseOrderNumber,
      purchaseOrders: purchaseOrders ?? quotation?.generatedOrders ?? [],
    };
  }

  // --- Proposals

  async addProposal(vendorId: string): Promise<ProposalJson | undefined> {
    const { quotation, proposal } = await this.call(calls.addProposal, { quotationId: this.record.id, vendorId });
    // Merged before returning, so the record is up to date when the caller gets the new proposal.
    this.taken(quotation);
    return proposal;
  }

  /**
   * Returns nothing; the result is found in the record after the merge.
   */
  async updateProposal(proposalId: string, proposal: ProposalJson): Promise<void> {
    this.taken(
      (await this.call(calls.updateProposal, { quotationId: this.record.id, proposalId, proposal })).quotation,
    );
  }

  async deleteProposal(proposalId: string): Promise<void> {
    this.taken((await this.call(calls.deleteProposal, { quotationId: this.record.id, proposalId })).quotation);
  }

  async resendInvitation(proposalId: string, { linkOnly = false } = {}) {
    // The key is made from the proposal and `linkOnly`, so asking for the link alone and sending
    // the invitation are told apart, as are two proposals.
    const { quotation, portalLink, emailSent, vendorEmail } = await this.call(
      calls.resendInvitation,
      { id: this.record.id, proposalId, linkOnly },
      { once: this.once.ofMessage("invite", proposalId, String(linkOnly)) },
    );
    this.taken(quotation);
    return { portalLink, emailSent, vendorEmail };
  }

  /**
   * Takes its scope from the list request and neither reads nor changes the open quotation.
   */
  analyticReport(tipoRelatorio: string, listRequest: ListRequestJson) {
    return this.call(calls.analyticReport, { tipoRelatorio, listRequest });
  }
}
