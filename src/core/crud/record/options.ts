import type { ValidatingForms } from "../detailValidation";
import type { AnyRecord, CrudService } from "../service";

/** "view": shown; "edit" and "new": being written. */
export type RecordStatus = "view" | "edit" | "new";

/** What the form of a record asks of the screen around it. */
interface CrudFormHost {
  /** The list is nested in another record. */
  isChild: boolean;
  /** Set when a lookup opened the screen: to create a record, or to look for one. */
  lookupMode?: "new" | "consulta" | "";
  hasPermission: (action: string) => boolean;
  /** The screen's own function for copying a record. */
  cloneFunction?: (place: "detail") => unknown;
  /** Asked before saving; false keeps the record as it is. */
  confirmSave?: (record: AnyRecord) => unknown;
  /** Text typed into the lookup, which becomes the new record's name. */
  lookupText?: () => string | undefined;
  closeLookup?: () => void;
  lookupRecordCreated?: (record: AnyRecord) => void;
}

/** The form of the record that owns a nested list. */
export interface ParentDetail {
  save: (options?: SaveOptions) => Promise<unknown>;
  absorb: (step: () => unknown) => Promise<void>;
  /** Whether the user may change the record as it stands. */
  mayWrite: () => boolean;
}

export interface DetailOptions {
  schema: CrudService;
  formsValidation?: ValidatingForms;
  parentDetail?: ParentDetail;
  readonly?: boolean;
  successMessage?: string;
  crudForm: CrudFormHost;
}

export interface SaveOptions {
  /** Skips a new record that is not filled in yet, without a message. */
  onlyIfComplete?: boolean;
  /** An autosave: the fields stay editable, and keep what is typed meanwhile. */
  inBackground?: boolean;
  /** Part of a step that tells by itself what was done. */
  quietly?: boolean;
}

interface DetailEvents {
  beforeSave: [record: AnyRecord];
  save: [record: AnyRecord];
  clone: [service: CrudService];
  deleted: [record: AnyRecord];
  loadRecord: [record: AnyRecord];
  newRecord: [record: AnyRecord];
  selectTab: [tab: "0"];
  /** The record was changed on the server in another way than by saving it. */
  absorbed: [record: AnyRecord];
  /** Records were deleted on the server. */
  gone: [ids: string[]];
}
export type Emit = <Name extends keyof DetailEvents>(event: Name, ...payload: DetailEvents[Name]) => void;

/** Rows of a nested list, and the one to show. */
export interface NestedSelection {
  list: AnyRecord[];
  currentRecord: AnyRecord;
}
