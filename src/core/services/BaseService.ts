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
  /** "shallow" copies only the top level of a record; for records with large item lists. */
  listCloneStrategy?: string;
  /** The service whose record owns this list. */
  parent?: AnyService;
  /** Where the list stands in the parent's record: a member or a dotted path. */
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
  /** Bounds of what is typed into a cell. */
  min?: number;
  max?: number;
  visible?: boolean;
  allowSorting?: boolean;
  /** The record's field by which it is sorted, where it shows a text made for the list. */
  sortBy?: string;
  openRecordLink?: boolean;
  /** A phone shows it in any case, such as whom the record is about where many names come before. */
  onCard?: boolean;
  helpMessage?: string;
  /** Name of a cell template of the screen, or a function that writes the cell. */
  cellTemplate?: string | ((cell: HTMLElement, info: { data: AnyRecord; value?: unknown }) => unknown);
  template?: GridColumn["cellTemplate"];
  calculateCellValue?: (row: AnyRecord) => unknown;
  customizeText?: (info: { value: unknown; valueText?: string }) => string;
  [member: string]: unknown;
}

/** Search field above a register's list. */
/** What the filter bar can draw. */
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
  /** Stands ready in the filter bar. */
  pin?: boolean;
  /** Screen whose register a lookup searches. */
  tela?: string;
  lookupFieldName?: string;
  lookupFilter?: AnyRecord;
  lookupValueId?: string;
  options?: { value: unknown; text?: string; label?: string }[];
  opcoes?: FindFilter["options"];
  /** Stands behind the toggle of the additional filters. */
  extraFilter?: boolean;
  readonly?: boolean;
  /** Of a date: most look for one day. */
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
/** What to know before a record is deleted; with a page on which the user can look first. */
export type DeleteWarning = string | { text: string; look: string; to: string } | undefined;

export class BaseService<RecordType extends object = AnyRecord> extends ServiceTransport {
  record = {} as RecordType;
  /** The record as last loaded or saved. */
  oldRecord = {} as RecordType;
  /**
   * The record as it came in. `oldRecord` also takes up what fields and services complete later, which is no change of
   * the user's, but has to reach the server all the same.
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
  /** Updates send the whole record, for registers whose server knows no other; usually only what changed is sent. */
  declare updatesWholeRecord?: boolean;

  /** The register's table of fields; the history and refusals take their words from it. */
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
  /** What the question before a deletion should tell. Never rejects. */
  deleteWarning?(records: RecordType[]): DeleteWarning | Promise<DeleteWarning>;
  /** Set by a screen; runs once after every record load, new records included. */
  declare onAfterLoad?: (record: RecordType) => unknown;

  // A service has these only when it says where its register lives, or defines them.
  crudList?(params?: ListParams): Promise<RecordType[]>;
  crudGet?(id: string): Promise<RecordType | { record: RecordType } | null | undefined>;
  crudCreate?(record?: RecordType): Promise<{ record: RecordType }>;
  crudUpdate?(params?: UpdateParams): Promise<{ record: RecordType }>;
  crudDelete?(id?: string): Promise<DeleteResult>;

  /** The server stores the new record once under this key. */
  protected readonly creation = new OnceKey();
  private isCreating = false;
  /** The new record as the server was asked to store it; nobody knows which of these tries it has. */
  protected tries: RecordType[] = [];
  /** Fields of an update whose answer was lost: they may be stored, also where the user has put the old value back. */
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

  /** Adds a listener; the function it returns takes it away again. */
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
    // Always deep: what is typed into the record must not reach the list before it is saved.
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

  /** Rows that live in the record alone are found by their `id`; other programs store them without one. */
  private numberRows(): void {
    for (const { crudCreate, crudUpdate, parentField } of this.children) {
      const rows = crudCreate || crudUpdate ? undefined : readPath(this.record, parentField!);
      if (Array.isArray(rows)) for (const row of rows as AnyRecord[]) row.id ||= nextLocalId(rows);
    }
  }

  /** Takes a newer state of the record from the server. What was typed and not saved stays, but for the list at `savedList`. */
  mergeRecord(received: RecordType, savedList?: string): void {
    const before: AnyRecord = this.record;
    const old: AnyRecord = this.oldRecord;
    const typed = changedMembers(before, old);
    this.setRecord(received);
    const rows = savedList && readPath(this.record, savedList);
    const place = this.getIndexByRecord(this.record);
    if (place >= 0) this.list[place] = cloneDeep(this.record);
    const now: AnyRecord = this.record;
    // A list is typed and saved as a whole: the rows that others have changed belong to it.
    for (const name of typed)
      now[name] = isRows(before[name]) ? joinChanges(old[name], before[name], now[name]) : before[name];
    if (savedList) writePath(this.record, savedList, rows);
    this.selectChildrenData();
  }

  /** The record as it now stands becomes what `recordChanged` compares with. */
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

  /** Starts a new record as a copy of the current one. */
  cloneRecord(): void {
    const copy: AnyRecord = cloneDeep(this.record);
    for (const own of ["id", "createdAt", "updatedAt", "fields"]) delete copy[own];
    this.newRecord();
    this.record = { ...this.record, ...copy };
    this.selectChildrenData();
  }

  addRecordToList(record: RecordType): void {
    this.list.push(record);
  }

  /** Takes a record out of the list: the current one, or one that the list names by its id. */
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
    // An answer that a later query has overtaken does not replace the later list.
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

  /** Makes the record that a save answers the current one, and gives it its place in the list as it was before. */
  private taker(isTypedOn = false): (answered: RecordType) => void {
    const sent = isTypedOn ? cloneDeep(this.record) : undefined;
    const id = idOf(this.record);
    const target = this.isNewRecord ? this.list.length : this.currentIndex;
    const known = new Set(toRaw(this.list).map(idOf));
    const isNew = (row?: RecordType) => row !== undefined && !known.has(idOf(row));
    return (answered) => {
      // A nested list may answer with its parent's whole record.
      if (this.parent && this.parentField && Array.isArray(readPath(answered, this.parentField))) {
        this.parent.mergeRecord(this.parent.mapRecord(answered), this.parentField);
        const places = [positionOf(this.list, id), isNew(this.list[target]) ? target : this.list.findIndex(isNew)];
        this.select(places.find((place) => place >= 0) ?? Math.max(Math.min(target, this.list.length - 1), 0));
        return;
      }
      const before: AnyRecord = this.record;
      this.setRecord(answered);
      // A record that was read on its own has no place in the list, and takes nobody's.
      const place = this.isNewRecord ? target : this.getIndexByRecord(this.record);
      if (place >= 0) this.list[place] = cloneDeep(this.record);
      this.currentIndex = place >= 0 ? place : target;
      this.isNewRecord = false;
      for (const name of sent ? changedMembers(before, sent) : []) (this.record as AnyRecord)[name] = before[name];
      this.parent?.takeSavedList(this);
    };
  }

  /** The call that stores the new record carries the record's key, also in services with a `crudCreate` of their own. */
  override call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ) {
    const create = this.isCreating ? registerCall(this, "create") : undefined;
    const isCreation = create?.verb === method.verb && create.path === method.path;
    return super.call(method, request, isCreation ? { once: this.creation, ...options } : options);
  }

  /** Stores the new record. If an earlier try was stored although its answer was lost, only what changed since is. */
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

  /** A row of a list that travels inside its parent's record. */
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

  /** The rows of a nested list that the server already has are no unsaved change of this record. */
  private takeSavedList(child: AnyService): void {
    if (!child.parentField) return;
    writePath(this.record, child.parentField, child.list);
    for (const record of [this.oldRecord, this.receivedRecord])
      writePath(record, child.parentField, cloneDeep(child.list));
  }

  /** Writes the list into the parent's record, and so on up to the top record. */
  setParentField(): void {
    if (!this.parent || !this.parentField) return;
    writePath(this.parent.record, this.parentField, this.list);
    this.parent.dispatch("onRecordChange", this.parent.record);
    this.parent.setParentField();
  }

  /** Every nested list takes its rows again from the record. */
  selectChildrenData(): void {
    for (const child of this.children) {
      child.list = (readPath(this.record, child.parentField!) as AnyRecord[] | undefined) ?? [];
    }
  }

  getNestedField(object: unknown, path: string): unknown {
    return readPath(object, path);
  }

  // Steps of the register operations; subclasses shape them.

  /** The server's record as the screen uses it. */
  mapRecord(record: AnyRecord): RecordType {
    return record as RecordType;
  }

  /** The server's records as rows of the list. */
  mapList(records: AnyRecord[]): RecordType[] {
    return records.map((record) => this.mapRecord(record));
  }

  /** The record as it is sent. */
  prepareRecord(record: RecordType): AnyRecord {
    return record;
  }

  buildListRequest({ ids, ...filter }: ListParams): AnyRecord {
    return { filter, ...(ids && { ids }) };
  }

  /** The record in an HTTP answer or in its bare body. */
  getRecordFromResponse(answer: AnyRecord): AnyRecord | undefined {
    const body: AnyRecord = (answer.config && answer.headers ? answer.data : answer) ?? {};
    if (this.entityKey) return body[this.entityKey];
    return Object.values(body).find((value) => typeof value === "object" && value !== null && !Array.isArray(value));
  }

  /** For a member whose parts are saved by themselves: the paths of those that were changed. Nothing: the whole member. */
  changedParts?(member: string, record: AnyRecord, stored: AnyRecord): string[] | undefined;

  /** Runs before a create or update; a service whose form leaves texts in whole-number fields mends them here. */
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

// Screens ask whether an operation exists before they offer it, so a service without a register must not have it.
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
