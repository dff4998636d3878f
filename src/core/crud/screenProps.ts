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
  /** The screen whose record holds this list, and the member that does. */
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
  /** Prefix of the permission keys, such as "vendas.os.marca". */
  permissao?: Resource;
  readonly?: boolean;
  /** Fixed filter values. */
  filters?: AnyRecord;
  viewMode?: CrudViewMode | "auto";
  /** Key under which the user's settings for the screen are stored; missing: the screen's name. */
  screenKey?: string;
  successMessage?: string;
  cloneFunction?: (place: "detail") => unknown;
  confirmSave?: (record: AnyRecord) => unknown;
  /** Replaces the creation of a record when "Incluir" is chosen in a lookup. */
  includeFunction?: () => unknown;
  menuOptions?: MenuOption[];
  /** Keys of the screen while a record is open, which override the usual ones: `{ F2: receive }`. */
  detailKeys?: Record<string, () => unknown>;
  // Styles the cells of the grid.
  styleCell?: CellStyler;
  rowActions?: GridRowAction<AnyRecord>[];
  styleRow?: (row: AnyRecord) => Record<string, string> | undefined;
  filterRow?: boolean;
  searchPainel?: boolean;
  rowDragging?: boolean;
  /** False: shows one page at a time, with buttons to turn it. */
  virtualScrolling?: boolean;
  enableCellClick?: boolean;
  enableAutoOpenLink?: boolean;
  selecionSingle?: boolean;
  height?: string | number;
  /** Row height in pixels, for cells with two lines; a function if only some rows are higher. */
  rowHeight?: number | ((row: AnyRecord, columns: readonly { name?: string; visible?: boolean }[]) => number);
}
