import type { Resource } from "#schema/permissions.ts";
import type { GridRowAction } from "@/core/kit/grid/types";
import type { CrudViewMode } from "@/core/stores/app";
import type { ValidatingForms } from "./detailValidation";
import type { CrudMode, MenuOption } from "./host";
import type { AnyRecord, CellStyler, CrudService } from "./service";
import type { ParentDetail } from "./record/options";

/** What a screen sets on `f-crud-form`. */
export interface CrudScreenProps {
  /** The service whose records the screen shows. */
  schema: CrudService;
  screenName?: string;
  /** Page of the user manual. */
  linkDoc?: string;
  mode?: CrudMode;
  /** The screen whose record holds this list, and the member; the service of the list knows that one too. */
  formParent?: { formDetail?: ParentDetail } | null;
  formParentField?: string;
  formTitle?: string;
  /** Forms that must be valid before a record is saved. */
  formsValidation?: ValidatingForms;
  formValidation?: ValidatingForms;
  showFindButtons?: boolean;
  enableButtonNew?: boolean;
  enableButtonInclude?: boolean;
  enableButtonEdit?: boolean;
  enableButtonDelete?: boolean;
  enableButtonClone?: boolean;
  /** Prefix of the permission keys, "vendas.os.marca". */
  permissao?: Resource;
  readonly?: boolean;
  /** Fixed filter values. */
  filters?: AnyRecord;
  viewMode?: CrudViewMode | "auto";
  /** Under this key the user's choices for the screen are kept; missing: the screen's name. */
  screenKey?: string;
  successMessage?: string;
  cloneFunction?: (place: "detail") => unknown;
  confirmSave?: (record: AnyRecord) => unknown;
  /** What "Incluir" does below the list of a lookup, where it is not a new record. */
  includeFunction?: () => unknown;
  menuOptions?: MenuOption[];
  /** What keys do while a record is open, in place of the frame's own: `{ F2: receive }`. */
  detailKeys?: Record<string, () => unknown>;
  // For the grid.
  styleCell?: CellStyler;
  rowActions?: GridRowAction<AnyRecord>[];
  styleRow?: (row: AnyRecord) => Record<string, string> | undefined;
  filterRow?: boolean;
  searchPainel?: boolean;
  rowDragging?: boolean;
  /** False: one page at a time, with buttons to turn it. */
  virtualScrolling?: boolean;
  enableCellClick?: boolean;
  enableAutoOpenLink?: boolean;
  selecionSingle?: boolean;
  height?: string | number;
  /** Pixels, for cells with two lines; or a function, where only some rows need more. */
  rowHeight?: number | ((row: AnyRecord) => number);
}
