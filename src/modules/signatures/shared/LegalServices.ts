/*
 * Holds the grids, filters, empty models and server calls for legal clauses, templates and
 * documents, one service for each. Each service fills in the parts that a record may lack, so that
 * screens can work on blocks, values and parties without checking for them. Cells are built as
 * HTML and their texts escaped here. Approving, cancelling and reopening a document put the
 * server's answer into the open record, but only while that same document is still open.
 */
import {
  LegalDocumentService as documentCalls,
  LegalTemplateService as templateCalls,
} from "#schema/legaldocs/documents_calls.js";
import type { LegalDocumentJson, LegalTemplateJson } from "#schema/legaldocs/documents_pb.js";
import { LegalClauseService as clauseCalls } from "#schema/legaldocs/text_calls.js";
import type { LegalBlockJson, LegalClauseJson } from "#schema/legaldocs/text_pb.js";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { isRefusal } from "@/core/services/errors";
import {
  documentKindLabel,
  documentStatusColor,
  documentStatuses,
  documentStatusLabel,
  sourceTypeLabel,
} from "./legalLabels";

/**
 * Counted in characters of the text before the dots are added.
 */
const MOST = 140;
/** The beginning of a clause, for lists. */
export function clausePreview({ text = "", children = [] }: LegalBlockJson = {}): string {
  // A block without text of its own is previewed by its children, joined with spaces. The default
  // covers a clause that has no block at all.
  const whole = text || children.map((child) => child.text ?? "").join(" ");
  // A text of 140 characters stays whole; one of 141 is cut to 140 and gets three dots, 143 in
  // all.
  return whole.length > MOST ? `${whole.slice(0, MOST)}...` : whole;
}

export class LegalClauseService extends BaseCrudService<LegalClauseJson> {
  constructor() {
    super({
      calls: clauseCalls,
      entityKey: "legalClause",
      filterModule: "legaldocs_clause",
      findGridColumns: [
        { name: "title", caption: "Cláusula", width: 260 },
        { name: "category", caption: "Categoria", width: 200 },
        { name: "preview", caption: "Texto", width: "*", minWidth: 200, allowSorting: false },
      ],
      findFilters: [],
    });
    this.setRecord();
  }

  /**
   * The preview column is no field of the clause: its text is made here from the block, which is
   * also why it cannot be sorted.
   */
  styleCell = (field: string, { block }: LegalClauseJson): string | undefined =>
    field === "preview" ? `<span>${escapeHtml(clausePreview(block))}</span>` : undefined;

  override getModel(): LegalClauseJson {
    // Built anew on each call, so no two clauses share a block or its lists.
    return {
      id: null as unknown as undefined,
      title: "",
      category: "",
      inactive: false,
      block: { id: "", type: "BLOCK_TYPE_CLAUSE", title: "", text: "", children: [], rows: [] },
    };
  }

  override setModel(clause: LegalClauseJson): void {
    // Only a clause without a block gets the empty one; an existing block is left as it is, even
    // if its text is empty.
    clause.block ??= this.getModel().block;
  }

  async listActive(): Promise<LegalClauseJson[]> {
    // Inactive clauses are dropped after the answer has come, so they count towards the limit: of
    // 1000 clauses read, 50 of them inactive, 950 are returned.
    const { legalClauseList = [] } = await this.call(clauseCalls.list, { filter: { limit: 1000 } });
    return legalClauseList.filter(({ inactive }) => !inactive);
  }
}

export class LegalTemplateService extends BaseCrudService<LegalTemplateJson> {
  constructor() {
    super({
      calls: templateCalls,
      entityKey: "legalTemplate",
      filterModule: "legaldocs_template",
      findGridColumns: [
        { name: "name", caption: "Modelo", width: "*" },
        { name: "kind", caption: "Tipo", width: 130 },
        { name: "sourceType", caption: "Dados de", width: 190 },
        { name: "inactive", caption: "Situação", width: 110 },
      ],
      findFilters: [{ name: "main", label: "Buscar modelo", type: "textbox" }],
    });
    this.setRecord();
  }

  /**
   * The cells are functions, so only that of the asked column runs. A column without an entry
   * gives undefined.
   */
  styleCell = (field: string, { kind, sourceType, inactive }: LegalTemplateJson): string | undefined =>
    (
      ({
        kind: () => escapeHtml(documentKindLabel(kind)),
        sourceType: () => escapeHtml(sourceTypeLabel(sourceType)),
        // A template without the flag counts as active, since only a true value gives the grey
        // "Inativo" badge.
        inactive: () => (inactive ? statusBadgeHtml("Inativo") : statusBadgeHtml("Ativo", "success")),
      }) as Record<string, () => string>
    )[field]?.();

  override getModel(): LegalTemplateJson {
    // The source type is one of the values in legalSourceTypes and the kind one of those in
    // documentKinds; a new value must be known there to get its label.
    return { name: "", kind: "DOCUMENT_KIND_CONTRACT", sourceType: "contrato", blocks: [] };
  }

  override setModel(template: LegalTemplateJson): void {
    // Whoever edits the template can then add to the list directly.
    template.blocks ??= [];
  }
}

export class LegalDocumentService extends BaseCrudService<LegalDocumentJson> {
  constructor() {
    super({
      calls: documentCalls,
      entityKey: "legalDocument",
      filterModule: "legaldocs",
      findGridColumns: [
        { name: "status", caption: "Situação", width: 170 },
        { name: "number", caption: "Número", width: 85, alignment: "right" },
        { name: "kind", caption: "Tipo", width: 100 },
        { name: "title", caption: "Título", width: "*", minWidth: 180 },
        { name: "source.name", caption: "Origem", width: 200 },
        { name: "value", caption: "Valor", type: "currency", width: 120 },
        { name: "endDate", caption: "Até", type: "date", width: 105 },
      ],
      findFilters: [
        { name: "main", label: "Número ou título", type: "textbox" },
        {
          name: "status",
          label: "Situação",
          type: "combobox",
          pin: true,
          options: [
            { text: "Todas", value: "" },
            ...documentStatuses.map(({ value, label }) => ({ value, text: label })),
          ],
        },
      ],
    });
    this.setRecord();
  }

  /**
   * Label and colour are looked up separately, each with its own fallback for an unknown status.
   */
  styleCell = (field: string, { status, kind }: LegalDocumentJson): string | undefined =>
    field === "status"
      ? statusBadgeHtml(documentStatusLabel(status), documentStatusColor(status))
      : field === "kind"
        ? escapeHtml(documentKindLabel(kind))
        : undefined;

  /**
   * A new document starts as a draft contract drawn from a recurring contract that is not chosen
   * yet, hence the source with a type but an empty id.
   */
  override getModel(): LegalDocumentJson {
    return {
      title: "",
      kind: "DOCUMENT_KIND_CONTRACT",
      status: "DOCUMENT_STATUS_DRAFT",
      source: { type: "contrato", id: "", name: "" },
      blocks: [],
      values: {},
      parties: [],
      summary: "",
    };
  }

  override setModel(document: LegalDocumentJson): void {
    // Unlike in a new document, the type stays empty here: a document that came without a source
    // must not look as if it had one.
    document.source ??= { type: "", id: "", name: "" };
    document.blocks ??= [];
    document.values ??= {};
    document.parties ??= [];
  }

  /**
   * Answers arrive after a wait, so the id is compared with that of the record open now, and an
   * answer for any other document is dropped.
   */
  private take(document: LegalDocumentJson | undefined): void {
    // By now another document may be open.
    if (document?.id === this.record.id) this.setRecord(document);
  }

  /**
   * `shown` is the document as the user had it before him when he asked for it. `otherParties`: he knows that its record is that of
   * somebody who is no party.
   */
  async approve(shown: LegalDocumentJson, otherParties = false): Promise<void> {
    // Kept before the first wait, so that the reading after a refusal asks for the document that
    // was to be approved, whatever is open by then.
    const { id } = this.record;
    try {
      this.take((await this.call(documentCalls.approve, { id, shown, otherParties })).legalDocument);
    } catch (failure) {
      // Somebody has changed it since: whoever approves reads that first.
      if (isRefusal(failure, "CHANGED_MEANWHILE")) this.take((await this.getRecordsByIds([id!]))[0]);
      // Thrown on even after the fresh document was taken over: the approval did not happen, and
      // the caller has to learn that.
      throw failure;
    }
  }

  /**
   * The id is read when the request is made; the answer passes through take like that of approve.
   */
  async cancel(reason: string): Promise<void> {
    this.take((await this.call(documentCalls.cancel, { id: this.record.id, reason })).legalDocument);
  }

  async reopen(reason: string): Promise<void> {
    this.take((await this.call(documentCalls.reopen, { id: this.record.id, reason })).legalDocument);
  }
}
