/**
 * What the register screen reads from the service object of a register. `BaseService` brings the operations; a module's
 * service adds columns, filters and calls. Every optional member may also appear or change later: the screen follows.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { OrderByJson, ValuesJson } from "#schema/metadata/metadata_pb.js";
import type { CrudRecord } from "./record";
import type { SummaryItem } from "./summary";

export interface SelectOption {
  text?: string;
  value: unknown;
  label?: string;
}

/** One input of the search. */
export interface FindFilter {
  /** "main": the main search text. Date bounds end in "Gte" or "Lte". */
  name: string;
  label?: string;
  type?: string;
  width?: string | number;
  visible?: boolean;
  /** Start value; a date takes "today" as well. */
  value?: unknown;
  default?: unknown;
  options?: SelectOption[];
  opcoes?: SelectOption[];
  /** Screen whose register a lookup searches. */
  tela?: string;
  lookupFieldName?: string;
  lookupFilter?: Record<string, unknown>;
  lookupValueId?: string;
  /** Field of the condition, where it is not `name`. */
  campoFiltro?: string;
  /** Behind the toggle of the further filters; the others stay in view. */
  extraFilter?: boolean;
  pin?: boolean;
  readonly?: boolean;
}

export interface CellInfo {
  data: CrudRecord;
  value?: unknown;
}

/** One column of the list. */
export interface FindGridColumn {
  name?: string;
  caption?: string;
  type?: string;
  /** Pixels, a length, or "*" for the rest. */
  width?: number | string;
  minWidth?: number;
  alignment?: "left" | "center" | "right";
  decimals?: number;
  visible?: boolean;
  allowSorting?: boolean;
  helpMessage?: string;
  /** Name of a cell template of the screen, or a function that writes the cell. */
  cellTemplate?: string | ((cell: HTMLElement, info: CellInfo) => void);
  template?: FindGridColumn["cellTemplate"];
  calculateCellValue?: (row: never) => unknown;
  customizeText?: (info: never) => string;
  openRecordLink?: boolean;
  options?: SelectOption[];
  opcoes?: SelectOption[];
}

/** A way to show the list besides the grid. */
export interface FindView {
  id: string;
  icon?: string;
  hint?: string;
  keepToolbar?: boolean;
  /** Replaces the grid; without one, the screen's slot of the same name does. */
  component?: unknown;
}

export interface ReportSource {
  grpcReportCategory: string;
}

/** The one argument of `crudList`: the filter of the request, with the values of the find filters beside it. */
export interface FindParameters {
  main?: string;
  conditions?: FilterConditionJson[];
  orConditions?: FilterConditionJson[];
  orderBy?: OrderByJson[];
  limit?: number;
  page?: number;
  ids?: string[];
  [name: string]: unknown;
}

export type CellStyler = (field: string, row: never) => string | object | null | undefined;

export interface CrudService {
  record: CrudRecord;
  oldRecord: CrudRecord;
  list: CrudRecord[];
  currentIndex: number;
  isNewRecord: boolean;
  loading: boolean;
  loadingMessage: string;
  parent?: unknown;
  parentField?: string;

  setRecord(record: CrudRecord): void;
  setList(records: CrudRecord[]): void;
  select(index: number): void;
  getIndexByRecord(record: CrudRecord): number;
  getRecordsByIds(ids: string[]): Promise<CrudRecord[] | { result: CrudRecord[] }>;
  newRecord(): void;
  cloneRecord(): void;
  remove(): void;
  delete(): Promise<unknown>;
  save(): Promise<unknown>;
  setParentField(): void;
  dispatch(event: string, payload?: unknown): void;
  on(event: string, handler: (payload: never) => void): unknown;
  recordChanged(): boolean;
  syncBaseline(): void;

  crudList?(parameters: FindParameters): Promise<CrudRecord[] | null | undefined>;
  crudListByIds?(ids: string[]): Promise<CrudRecord[]>;
  crudGet?: unknown;
  crudCreate?: unknown;
  crudUpdate?: unknown;
  crudDelete?: unknown;
  /** Serves registers without `crudList`. */
  find?(filter?: unknown): Promise<CrudRecord[]>;

  findGridColumns?: FindGridColumn[];
  findFilters?: FindFilter[];
  internalFilters?: { name: string; type?: string; value?: unknown }[];
  filtersModel?: Record<string, unknown>;
  filterModule?: string;
  onFilterConditions?(conditions: FilterConditionJson[]): FilterConditionJson[] | undefined;
  keepAdditionalFiltersVisible?: boolean;
  showMainFilter?: boolean;
  allowFindWithoutCurrentOrg?: boolean;
  findViewModes?: (string | FindView)[];
  extraFindViewModes?: FindView[];
  defaultFindViewMode?: string;
  summaryItems?: SummaryItem[];
  styleCell?: CellStyler;
  getReportConfig?(): ReportSource[];
  reportConfig?: unknown;
  reportHelpMessage?: string;
  deleteWarning?(records: never): string | null | undefined;
  onAfterLoad?(record?: never): void;
}

export type { ValuesJson };
