import type { PopupEntry } from "@/core/kit/PopupMenu.vue";
import type { GridRowAction } from "@/core/kit/grid/types";
import type { AnyRecord, CellStyler } from "./service";

/** "simples": a register of its own; "child" and "child-tab": a list inside a record; "search": to pick a record. */
export type CrudMode = "simples" | "child" | "child-tab" | "search";

/** An entry that a screen adds to the options menu. It reports `command` when the user chooses it. */
export interface MenuOption extends Omit<PopupEntry, "action"> {
  command?: string;
}

/** Options that screens pass to the grid as they are. */
export interface GridOptions {
  filterRow?: boolean;
  searchPainel?: boolean;
  styleRow?: (row: AnyRecord) => Record<string, string> | undefined;
  rowDragging?: boolean;
  enableCellClick?: boolean;
  enableAutoOpenLink?: boolean;
  selecionSingle?: boolean;
  paging?: boolean;
  height?: string | number;
  rowHeight?: number | ((row: AnyRecord, columns: readonly { name?: string; visible?: boolean }[]) => number);
}

/** What the list asks of the screen around it. */
export interface CrudListHost {
  mode: CrudMode;
  isChild: boolean;
  /** The list is for picking records, not for opening them. */
  isPicker: boolean;
  title: string;
  /** Key under which the user's settings for the screen are stored; empty: they are not. */
  screenKey: string;
  /** Key under which the filter is kept for the browser session. */
  sessionKey: string;
  /** Commands that the screen offers. */
  can: { new: boolean; include: boolean; open: boolean; delete: boolean };
  showFindButtons: boolean;
  filters?: AnyRecord;
  styleCell?: CellStyler;
  rowActions?: GridRowAction<AnyRecord>[];
  gridOptions: GridOptions;
  menuOptions: MenuOption[];
  hasReports: boolean;
}
