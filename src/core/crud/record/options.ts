import type { ValidatingForms } from "../detailValidation";
import type { AnyRecord, CrudService } from "../service";

/** "view": shown; "edit" and "new": being written. */
export type RecordStatus = "view" | "edit" | "new";

/** What the form of a record asks of the screen around it. */
interface CrudFormHost {
  /** The list lives inside the record of another screen. */
  isChild: boolean;
  /** Set when a lookup opened the screen: to create a record, or to look for one. */
  lookupMode?: "new" | "consulta" | "";
  hasPermission: (action: string) => boolean;
  /** The screen's own way to copy a record. */
  cloneFunction?: (place: "detail") => unknown;
  /** Asked before saving; false keeps the record as it is. */
  confirmSave?: (record: AnyRecord) => unknown;
  /** What was typed into the lookup; the new record takes it as its name. */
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
  /** A record that was never stored and is not filled in yet stays as it is, without a word. */
  onlyIfComplete?: boolean;
  /** Nobody asked for it, and somebody may be typing: the fields stay open, and keep what comes in meanwhile. */
  inBackground?: boolean;
}

interface DetailEvents {
  beforeSave: [record: AnyRecord];
  save: [record: AnyRecord];
  clone: [service: CrudService];
  deleted: [record: AnyRecord];
  loadRecord: [record: AnyRecord];
  newRecord: [record: AnyRecord];
  selectTab: [tab: "0"];
  /** The server holds changes that came in by other ways than a save. */
  absorbed: [record: AnyRecord];
  /** The server does not have these records any more. */
  gone: [ids: string[]];
}
export type Emit = <Name extends keyof DetailEvents>(event: Name, ...payload: DetailEvents[Name]) => void;

/** Rows of a nested list, and the one to show. */
export interface NestedSelection {
  list: AnyRecord[];
  currentRecord: AnyRecord;
}
