import { toRaw } from "vue";
import type { FieldTable } from "@/core/fields/fields";
import type { DateValue } from "@/core/format/dates";
import { formatDatetime, toDate, toTimestamp } from "@/core/format/dates";
import type { Call } from "#schema/call.js";
import { isRows, joinChanges } from "./bothChanged";
import { type ErrorRecord, errorRecord } from "./errors";
import { OnceKey } from "./once";
import {
  type AnyRecord,
  changedMembers,
  type CloneStrategy,
  cloneDeep,
  cloneRecord,
  idOf,
  isSameData,
  nextLocalId,
  positionOf,
  readPath,
  writePath,
} from "./records";
import {
  type DeleteAnswer,
  type DeleteResult,
  type ListParams,
  type RegisterCalls,
  type UpdateParams,
  registerCall,
  registerOperations,
} from "./register";
import { type CallOptions, ServiceTransport, type TransportOptions } from "./ServiceTransport";

export { apiRoot, serverUrl } from "./http";
export { installServiceBase, type CallOptions, type Headers } from "./ServiceTransport";
export type { AnyRecord, DeleteResult, ListParams, RegisterCalls, UpdateParams };

// Handlers take whatever their event carries.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
type EventHandler = (payload: any) => void;

export interface ServiceOptions extends TransportOptions {
  /** "shallow" copies only the top level of records, for those with large lists of items. */
  listCloneStrategy?: string;
  /** The service whose record owns this list. */
  parent?: AnyService;
  /** Position of the list in the parent's record: a member or a dotted path. */
  parentField?: string;
  onRecordChange?: EventHandler;
}

// Any service may own or hold any other, whatever their records are.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type AnyService = BaseService<any>;

/** Column of a register's list. */
export interface GridColumn {
  /** Member of the row; dotted for nested ones. */
  name: string;
  caption?: string;
  type?: string;
  width?: number | string;
  minWidth?: number;
  alignment?: "left" | "center" | "right";
  decimals?: number;
  /** Bounds for numbers typed into a cell. */
  min?: number;
  max?: number;
  visible?: boolean;
  allowSorting?: boolean;
  /** Field to sort by, if the column shows a text made for the list. */
  sortBy?: string;
  openRecordLink?: boolean;
  /** Always shown on a phone's card, even if many name columns come before; or what people look for there first. */
  onCard?: boolean | "title";
  helpMessage?: string;
  /** Name of a cell template of the screen, or a function that writes the cell. */
  cellTemplate?: string | ((cell: HTMLElement, info: { data: AnyRecord; value?: unknown }) => unknown);
  template?: GridColumn["cellTemplate"];
  calculateCellValue?: (row: AnyRecord) => unknown;
  customizeText?: (info: { value: unknown; valueText?: string }) => string;
  [member: string]: unknown;
}

/** Types of inputs that the filter bar has. */
export type FindFilterType =
  | "textbox"
  | "text"
  | "combobox"
  | "lookup"
  | "date"
  | "datetime"
  | "number"
  | "currency"
  | "checkbox"
  | "tagbox"
  | "tag";

export interface FindFilter {
  /** "main" for the main search text. */
  name: string;
  label?: string;
  type?: FindFilterType;
  width?: number | string;
  value?: unknown;
  default?: unknown;
  visible?: boolean;
  /** Always shown in the filter bar. */
  pin?: boolean;
  /** Screen whose register a lookup searches. */
  tela?: string;
  lookupFieldName?: string;
  lookupFilter?: AnyRecord;
  lookupValueId?: string;
  options?: { value: unknown; text?: string; label?: string }[];
  opcoes?: FindFilter["options"];
  /** Hidden behind the button for further filters. */
  extraFilter?: boolean;
  readonly?: boolean;
  /** For a date: usually a single day is wanted. */
  isDay?: boolean;
  /** Field of the condition, when it is not `name`. */
  campoFiltro?: string;
  [member: string]: unknown;
}

/**
 * The model of a register screen: the record being edited, the list, and the calls of the entity. Subclasses say
 * where their register lives (`calls`, `resourceUrl` or `collectionPath`, with `entityKey`), or bring operations of
 * their own. A list without any of these lives inside its parent's record.
 */
/** Warning before a deletion, possibly with a page to look at first. */
export type DeleteWarning = string | { text: string; look: string; to: string } | undefined;

export class BaseService<RecordType extends object = AnyRecord> extends ServiceTransport {
  record = {} as RecordType;
  /** The record as last loaded or saved. */
  oldRecord = {} as RecordType;
  /**
   * The record as received. `oldRecord` also includes what fields and services completed later, which is no change by the user, but must still be
   * sent.
   */
  receivedRecord = {} as RecordType;
  list: RecordType[] = [];
  currentIndex = 0;
  isNewRecord = false;
  appendMode = false;
  ids: string[] = [];
  lastRecord = {} as RecordType;
  lastIndex = 0;
  dateTimeFormat = "dd/MM/yyyy HH:mm:ss";
  readonly listCloneStrategy: CloneStrategy;
  readonly parent?: AnyService;
  readonly parentField?: string;

  declare calls?: RegisterCalls;
  declare resourceUrl?: string;
  declare collectionPath?: string;
  /** Name of the record in requests and answers ("tag"); its list is "tagList". */
  declare entityKey?: string;
  /** Updates send the whole record, for servers that accept nothing else; usually only changed fields are sent. */
  declare updatesWholeRecord?: boolean;

  /** The register's table of fields, whose captions the history and error messages use. */
  declare fields?: FieldTable;
  declare findGridColumns?: GridColumn[];
  declare findFilters?: FindFilter[];
  declare internalFilters?: { name: string; type?: string; value?: unknown }[];
  declare keepAdditionalFiltersVisible?: boolean;
  declare filterModule?: string;
  declare moduleName?: string;

  /** A new, empty record with every member that the screen binds to. */
  getModel?(): RecordType;
  /** Completes a received record in place. */
  setModel?(record: RecordType): void;
  /** The warning for the question before a deletion. Never rejects. */
  deleteWarning?(records: RecordType[]): DeleteWarning | Promise<DeleteWarning>;
  /** Set by a screen; called after each record is loaded or created. */
  declare onAfterLoad?: (record: RecordType) => unknown;

  // Defined only if the service has a register, or by a subclass.
  crudList?(params?: ListParams): Promise<RecordType[]>;
  crudGet?(id: string): Promise<RecordType | { record: RecordType } | null | undefined>;
  crudCreate?(record?: RecordType): Promise<{ record: RecordType }>;
  crudUpdate?(params?: UpdateParams): Promise<{ record: RecordType }>;
  crudDelete?(id?: string): Promise<DeleteResult>;

  /** Idempotency key of the new record, with which the server stores it only once. */
  protected readonly creation = new OnceKey();
  private isCreating = false;
  /** Versions of the new record that were sent without an answer; any of them may be stored. */
  protected tries: RecordType[] = [];
  /** Fields of an update whose answer was lost. They may be stored, so they are sent again even if the user has restored them. */
  unanswered: string[] = [];
  private readonly children: AnyService[] = [];
  private readonly listeners: Record<string, EventHandler[]> = {};
  private lastFilter: ListParams = {};
  private lastQuery = 0;

  constructor(options: ServiceOptions = {}) {
    super(options);
    this.listCloneStrategy = options.listCloneStrategy === "shallow" ? "shallow" : "deep";
    this.parent = options.parent;
    this.parentField = options.parentField;
    if (options.parentField) options.parent?.children.push(this);
    if (options.onRecordChange) this.on("onRecordChange", options.onRecordChange);
  }

  /** Adds a listener; the returned function removes it. */
  on(event: string, handler: EventHandler): () => void {
    (this.listeners[event] ??= []).push(handler);
    return () => {
      this.listeners[event] = this.listeners[event].filter((listener) => listener !== handler);
    };
  }

  dispatch(event: string, payload?: unknown): void {
    for (const handler of [...(this.listeners[event] ?? [])]) handler(payload);
  }

  /** Makes a bare record the current one; an empty argument means a new model. */
  setRecord(record?: RecordType | null): void {
    const isGiven = record && Object.keys(record).length > 0;
    const isUndone = isGiven && toRaw(record) === toRaw(this.oldRecord);
    // Clone deeply: what is typed into the record must not change the list before it is saved.
    this.record = isGiven ? cloneDeep(record) : (this.getModel?.() ?? ({} as RecordType));
    this.setModel?.(this.record);
    this.numberRows();
    this.creation.renew();
    this.tries = [];
    this.unanswered = [];
    this.syncBaseline();
    if (!isUndone) this.receivedRecord = this.oldRecord;
    this.selectChildrenData();
  }

  /** Gives ids to nested rows, by which they are found; other programs store them without. */
  private numberRows(): void {
    for (const { crudCreate, crudUpdate, parentField } of this.children) {
      const rows = crudCreate || crudUpdate ? undefined : readPath(this.record, parentField!);
      if (Array.isArray(rows)) for (const row of rows as AnyRecord[]) row.id ||= nextLocalId(rows);
    }
  }

  /** Takes over a newer state from the server. Unsaved changes stay, except in the list at `savedList`. */
  mergeRecord(received: RecordType, savedList?: string): void {
    const before: AnyRecord = this.record;
    const old: AnyRecord = this.oldRecord;
    const typed = changedMembers(before, old);
    this.setRecord(received);
    const rows = savedList && readPath(this.record, savedList);
    const place = this.getIndexByRecord(this.record);
    if (place >= 0) this.list[place] = cloneDeep(this.record);
    const now: AnyRecord = this.record;
    // Lists are saved as a whole, so an edited one must include the rows that others have changed.
    for (const name of typed)
      now[name] = isRows(before[name]) ? joinChanges(old[name], before[name], now[name]) : before[name];
    if (savedList) writePath(this.record, savedList, rows);
    this.selectChildrenData();
  }

  /** Takes the current record as unchanged, for `recordChanged`. */
  syncBaseline(): void {
    this.oldRecord = cloneDeep(this.record);
  }

  recordChanged(): boolean {
    return !isSameData(this.record, this.oldRecord);
  }

  setList(records: RecordType[]): void {
    this.list = records.map((record) => cloneRecord(record, this.listCloneStrategy));
  }

  select(index: number): void {
    this.currentIndex = index;
    this.isNewRecord = false;
    this.setRecord(this.list[index]);
  }

  getIndexByRecord(record: RecordType): number {
    return positionOf(this.list, idOf(record));
  }

  newRecord(): void {
    this.isNewRecord = true;
    this.setRecord();
    this.onAfterLoad?.(this.record);
  }

  /** Starts a new record as a copy of the current one, which stays the usual one of its register where there is such a choice. */
  cloneRecord(): void {
    const copy: AnyRecord = cloneDeep(this.record);
    for (const own of ["id", "createdAt", "updatedAt", "fields", "padrao", "isDefault"]) delete copy[own];
    this.newRecord();
    this.record = { ...this.record, ...copy };
    this.selectChildrenData();
  }

  addRecordToList(record: RecordType): void {
    this.list.push(record);
  }

  /** Removes a record from the list: the current one, or one found by its id. */
  remove(record: RecordType = this.record): void {
    const id = idOf(record);
    const index = id ? this.getIndexByRecord(record) : this.isNewRecord ? -1 : this.currentIndex;
    if (index < 0) return;
    this.list.splice(index, 1);
    if (id && id !== idOf(this.record) && index < this.currentIndex) this.currentIndex--;
    this.currentIndex = Math.max(Math.min(this.currentIndex, this.list.length - 1), 0);
  }

  async delete(id = idOf(this.record)): Promise<DeleteResult> {
    const result = this.crudDelete ? await this.crudDelete(id) : false;
    if (result === false || (result as DeleteAnswer | undefined)?.success === false)
      throw errorRecord("O registro não foi excluído.");
    return result;
  }

  /** Queries the list; without an argument it repeats the last query. */
  async find(filter: ListParams = this.lastFilter): Promise<RecordType[]> {
    this.lastFilter = filter;
    const query = ++this.lastQuery;
    const records = (await this.crudList?.(filter)) ?? [];
    // Ignore the answer if a later query was sent.
    if (query === this.lastQuery) this.list = records;
    return records;
  }

  async loadRecord(id: string): Promise<void> {
    const [record] = await this.getRecordsByIds([id]);
    if (!record) throw errorRecord("O registro não existe mais.");
    this.isNewRecord = false;
    this.setRecord(record);
    this.onAfterLoad?.(this.record);
  }

  async crudListByIds(ids: string[]): Promise<RecordType[]> {
    const records = (await this.crudList?.({ ids })) ?? [];
    return records.filter((record) => ids.includes(idOf(record) ?? ""));
  }

  /** The full records of these identifiers, in their order. */
  async getRecordsByIds(ids: string[]): Promise<RecordType[]> {
    if (!ids.length) return [];
    let records = await this.crudListByIds(ids);
    if (!records.length && this.crudGet) records = await Promise.all(ids.map((id) => this.getOne(id)));
    const place = (record: RecordType) => ids.indexOf(idOf(record) ?? "");
    return records.filter(Boolean).toSorted((a, b) => place(a) - place(b));
  }

  private async getOne(id: string): Promise<RecordType> {
    const answer = await this.crudGet!(id);
    return (answer as { record?: RecordType } | null)?.record ?? (answer as RecordType);
  }

  async save(params?: UpdateParams): Promise<{ record: RecordType } | RecordType> {
    const updates = Boolean(idOf(this.record) && this.crudUpdate);
    if (!updates && !this.crudCreate) {
      if (!this.parentField) throw errorRecord("Este cadastro não permite gravar.");
      return this.saveLocally();
    }
    const take = this.taker(params?.isTypedOn);
    const result = updates ? await this.crudUpdate!(params) : await this.createRecord(take);
    take(result?.record ?? this.record);
    return result;
  }

  /** Returns a function that makes the saved record current, and puts it into the list as it was before the save. */
  private taker(isTypedOn = false): (answered: RecordType) => void {
    const sent = isTypedOn ? cloneDeep(this.record) : undefined;
    const id = idOf(this.record);
    const target = this.isNewRecord ? this.list.length : this.currentIndex;
    const known = new Set(toRaw(this.list).map(idOf));
    const isNew = (row?: RecordType) => row !== undefined && !known.has(idOf(row));
    return (answered) => {
      // The answer for a nested list may be the whole parent record.
      if (this.parent && this.parentField && Array.isArray(readPath(answered, this.parentField))) {
        this.parent.mergeRecord(this.parent.mapRecord(answered), this.parentField);
        const places = [positionOf(this.list, id), isNew(this.list[target]) ? target : this.list.findIndex(isNew)];
        this.select(places.find((place) => place >= 0) ?? Math.max(Math.min(target, this.list.length - 1), 0));
        return;
      }
      const before: AnyRecord = this.record;
      this.setRecord(answered);
      // A record that was loaded by itself is not in the list, and must not replace another one.
      const place = this.isNewRecord ? target : this.getIndexByRecord(this.record);
      if (place >= 0) this.list[place] = cloneDeep(this.record);
      this.currentIndex = place >= 0 ? place : target;
      this.isNewRecord = false;
      for (const name of sent ? changedMembers(before, sent) : []) (this.record as AnyRecord)[name] = before[name];
      this.parent?.takeSavedList(this);
    };
  }

  /** Adds the idempotency key to the call that stores a new record, also in services with a `crudCreate` of their own. */
  override call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ) {
    const create = this.isCreating ? registerCall(this, "create") : undefined;
    const isCreation = create?.verb === method.verb && create.path === method.path;
    return super.call(method, request, isCreation ? { once: this.creation, ...options } : options);
  }

  /** Stores the new record. If an earlier try was stored although its answer was lost, updates it with the changes since. */
  private async createRecord(take: (stored: RecordType) => void): Promise<{ record: RecordType }> {
    const { record, tries } = this;
    this.tries = [...tries, cloneDeep(record)];
    this.isCreating = true;
    try {
      return await this.crudCreate!();
    } catch (failure) {
      const { code, body } = (failure ?? {}) as Partial<ErrorRecord>;
      const answer = code === "ALREADY_DONE" ? (body as { answer?: AnyRecord }).answer : undefined;
      const stored = answer && this.getRecordFromResponse(answer);
      if (!stored || !this.crudUpdate) throw failure;
      take(this.mapRecord(stored));
      const changed = new Set(tries.flatMap((tried) => changedMembers(record, tried)));
      for (const name of changed) (this.record as AnyRecord)[name] = (record as AnyRecord)[name];
      return await this.crudUpdate();
    } finally {
      this.isCreating = false;
    }
  }

  /** Saves a row of a list that is part of its parent's record. */
  private saveLocally(): RecordType {
    const record: AnyRecord = this.record;
    record.id ||= nextLocalId(this.list);
    const row = cloneDeep(this.record);
    const index = this.getIndexByRecord(row);
    if (index < 0) this.addRecordToList(row);
    else this.list[index] = row;
    this.currentIndex = this.getIndexByRecord(row);
    this.isNewRecord = false;
    this.syncBaseline();
    this.setParentField();
    return this.record;
  }

  /** Nested rows that the server already has do not count as unsaved changes of this record. */
  private takeSavedList(child: AnyService): void {
    if (!child.parentField) return;
    writePath(this.record, child.parentField, child.list);
    for (const record of [this.oldRecord, this.receivedRecord])
      writePath(record, child.parentField, cloneDeep(child.list));
  }

  /** Writes the list into the parent's record, and that into its own parent, up to the top. */
  setParentField(): void {
    if (!this.parent || !this.parentField) return;
    writePath(this.parent.record, this.parentField, this.list);
    this.parent.dispatch("onRecordChange", this.parent.record);
    this.parent.setParentField();
  }

  /** Reloads all nested lists from the record. */
  selectChildrenData(): void {
    for (const child of this.children) {
      child.list = (readPath(this.record, child.parentField!) as AnyRecord[] | undefined) ?? [];
    }
  }

  getNestedField(object: unknown, path: string): unknown {
    return readPath(object, path);
  }

  // Steps of the register operations; subclasses shape them.

  /** Converts a record from the server for the screen. */
  mapRecord(record: AnyRecord): RecordType {
    return record as RecordType;
  }

  /** Converts the server's records for the list. */
  mapList(records: AnyRecord[]): RecordType[] {
    return records.map((record) => this.mapRecord(record));
  }

  /** Converts the record for the server. */
  prepareRecord(record: RecordType): AnyRecord {
    return record;
  }

  buildListRequest({ ids, ...filter }: ListParams): AnyRecord {
    return { filter, ...(ids && { ids }) };
  }

  /** Finds the record in an answer. */
  getRecordFromResponse(answer: AnyRecord): AnyRecord | undefined {
    const body: AnyRecord = (answer.config && answer.headers ? answer.data : answer) ?? {};
    if (this.entityKey) return body[this.entityKey];
    return Object.values(body).find((value) => typeof value === "object" && value !== null && !Array.isArray(value));
  }

  /** Paths of the changed parts, for a member whose parts are saved separately. Nothing: the whole member is sent. */
  changedParts?(member: string, record: AnyRecord, stored: AnyRecord): string[] | undefined;

  /** Called before a record is saved, for services whose forms leave texts in integer fields. */
  sanitizeIntFields(_record: RecordType): void {}

  toTimestamp = toTimestamp;
  fromTimestamp = toDate;

  formatTimestamp(date: DateValue): string {
    return formatDatetime(date, this.dateTimeFormat.replace("dd", "DD").replace("yyyy", "YYYY"));
  }

  toISOString(date: DateValue): string {
    return toTimestamp(date) ?? "";
  }
}

const OPERATIONS = {
  crudList: "list",
  crudGet: "get",
  crudCreate: "create",
  crudUpdate: "update",
  crudDelete: "delete",
} as const;

// Define only existing operations: screens check for the methods before they offer them.
for (const name of Object.keys(OPERATIONS) as (keyof typeof OPERATIONS)[]) {
  Object.defineProperty(BaseService.prototype, name, {
    configurable: true,
    get(this: BaseService) {
      return registerCall(this, OPERATIONS[name]) && registerOperations[name];
    },
    set(this: BaseService, value: unknown) {
      Object.defineProperty(this, name, { value, configurable: true, enumerable: true, writable: true });
    },
  });
}
