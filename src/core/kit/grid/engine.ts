import {
  CellStyleModule,
  ClientSideRowModelModule,
  ColumnApiModule,
  LocaleModule,
  ModuleRegistry,
  PinnedRowModule,
  RenderApiModule,
  RowApiModule,
  RowDragModule,
  RowSelectionModule,
  RowStyleModule,
  ScrollApiModule,
  ValidationModule,
  checkboxStyleDefault,
  createGrid,
  createTheme,
  iconSetQuartzRegular,
  type ColDef,
  type GridOptions,
} from "ag-grid-community";
import { belongsToField, GridCell, ROW_ACTIONS, type CellHost } from "./cells";
import { columnFormat, columnName, columnTitle, formatValue, valueAt } from "./columns";
import { GroupLine } from "./GroupLine";
import { compareValues } from "./rows";
import type { GridColumn } from "./types";

export { createGrid, GroupLine };

// Each module is weight on every list: editors, filters and pages are the kit's own.
ModuleRegistry.registerModules([
  CellStyleModule,
  ClientSideRowModelModule,
  ColumnApiModule,
  LocaleModule,
  PinnedRowModule,
  RenderApiModule,
  RowApiModule,
  RowDragModule,
  RowSelectionModule,
  RowStyleModule,
  ScrollApiModule,
  // Names a missing module in the console; the product's build leaves it out.
  ...(import.meta.env.DEV ? [ValidationModule] : []),
]);

const theme = createTheme()
  .withPart(iconSetQuartzRegular)
  .withPart(checkboxStyleDefault)
  .withParams({
    accentColor: "var(--accent)",
    backgroundColor: "var(--surface)",
    foregroundColor: "var(--text)",
    borderColor: "var(--line)",
    browserColorScheme: "inherit",
    fontFamily: "var(--font)",
    fontSize: 13,
    spacing: 6,
    autoHeightMinBodyHeight: 64,
    cellHorizontalPadding: 8,
    headerBackgroundColor: "var(--surface-sunken)",
    headerTextColor: "var(--text-muted)",
    headerFontWeight: 600,
    headerColumnBorder: false,
    headerColumnResizeHandleColor: "var(--line-strong)",
    rowHoverColor: "color-mix(in srgb, var(--accent) 6%, transparent)",
    selectedRowBackgroundColor: "color-mix(in srgb, var(--accent) 14%, transparent)",
    pinnedRowBackgroundColor: "var(--surface-sunken)",
    pinnedRowFontWeight: 600,
    wrapperBorder: "1px solid var(--line)",
    wrapperBorderRadius: "var(--radius)",
    checkboxCheckedBackgroundColor: "var(--accent)",
    checkboxCheckedShapeColor: "var(--on-accent)",
    checkboxUncheckedBorderColor: "var(--line-strong)",
    checkboxUncheckedBackgroundColor: "var(--surface)",
    focusShadow: "0 0 0 2px var(--accent)",
  });

const localeText: Record<string, string> = {
  ariaChecked: "marcado",
  ariaUnchecked: "não marcado",
  ariaIndeterminate: "parcialmente marcado",
  ariaColumnSelectAll: "Selecionar todas as colunas",
  ariaRowSelect: "Pressione espaço para selecionar esta linha",
  ariaRowDeselect: "Pressione espaço para retirar a seleção desta linha",
  ariaRowToggleSelection: "Pressione espaço para mudar a seleção da linha",
  ariaRowSelectAll: "Pressione espaço para selecionar todas as linhas",
  ariaRowSelectionDisabled: "Esta linha não pode ser selecionada",
  ariaHeaderSelection: "Coluna com a seleção de todas as linhas",
  ariaSelectionColumn: "Seleção",
  ariaSortableColumn: "Pressione Enter para ordenar",
};

export const baseOptions: GridOptions = {
  theme,
  localeText,
  headerHeight: 32,
  // Rows are drawn while the list scrolls, not some frames later: no blank stretch under a fast wheel.
  suppressAnimationFrame: true,
  rowBuffer: 12,
  suppressMultiSort: true,
  suppressDragLeaveHidesColumns: true,
  suppressOverlays: ["loading", "noRows", "noMatchingRows"],
  suppressScrollOnNewData: true,
  enableCellTextSelection: true,
  animateRows: false,
  // One stop for the Tab key; arrows walk inside.
  tabToNextCell: () => false,
  tabToNextHeader: () => false,
};

export interface ColumnRules {
  host: CellHost;
  allowSorting: boolean;
  allowReordering: boolean;
  allowResizing: boolean;
  /** The owner brings the rows in order; the grid only shows the arrow. */
  remoteSort: boolean;
  rowDragging: boolean;
  isNarrow: boolean;
}

/** Room for the longest usual value, so that texts get the rest. */
const USUAL_WIDTHS: Record<string, number> = { date: 100, datetime: 160, boolean: 84, currency: 130, money: 130, "currency-no-symbol": 110, number: 100 };

/** Pixels of a column; nothing for one that shares the rest. */
function fixedWidth({ width, type = "" }: GridColumn): number | undefined {
  if (width == null || width === "") return USUAL_WIDTHS[type];
  return String(width).endsWith("%") ? undefined : Number.parseFloat(String(width)) || undefined;
}

/** The grid's own columns from the descriptions. */
export function buildColumns(columns: readonly GridColumn[], rules: ColumnRules): ColDef[] {
  const shown = columns.filter((column) => column.visible !== false && columnName(column) !== ROW_ACTIONS);
  // Where no column takes the rest of the width, the widest does.
  const widest = shown.every(fixedWidth) ? shown.toSorted((a, b) => fixedWidth(b)! - fixedWidth(a)!)[0] : undefined;
  return columns.map((column, index) => buildColumn(column, rules, column === widest, index));
}

function buildColumn(column: GridColumn, rules: ColumnRules, takesRest: boolean, index: number): ColDef {
  const name = columnName(column);
  const { display, alignment = "left", isNumber } = columnFormat(column);
  const side = column.alignment ?? (column.type === "boolean" ? "center" : alignment);
  const width = fixedWidth(column);
  const isActions = name === ROW_ACTIONS;
  return {
    colId: name || `column-${index}`,
    headerName: columnTitle(column),
    headerClass: `is-${side}`,
    headerComponentParams: column.helpMessage ? { innerHeaderComponent: HelpHeader, innerHeaderComponentParams: column } : undefined,
    cellClass: [`is-${side}`, column.cssClass ?? "", isNumber ? "is-number" : ""],
    valueGetter: ({ data }) => (!data ? undefined : column.calculateCellValue ? column.calculateCellValue(data) : valueAt(data, name)),
    valueFormatter: ({ value }) => {
      const valueText = formatValue(value, display);
      return column.customizeText?.({ value, valueText }) ?? valueText;
    },
    cellRenderer: GridCell,
    cellRendererParams: { column, host: rules.host },
    comparator: rules.remoteSort ? () => 0 : isNumber ? (a, b) => Number(a ?? -Infinity) - Number(b ?? -Infinity) : compareValues,
    sortable: !isActions && rules.allowSorting && column.allowSorting !== false,
    resizable: !isActions && rules.allowResizing,
    suppressMovable: isActions || !rules.allowReordering || column.allowReordering === false,
    hide: column.visible === false,
    // A column that is described narrower than the usual minimum may be that narrow. On a narrow page the list scrolls
    // sideways anyway, so texts keep room to be read.
    minWidth: column.minWidth ?? (width ? Math.min(width, 80) : rules.isNarrow ? 140 : 80),
    initialWidth: width,
    initialFlex: width && !takesRest ? undefined : 1,
    rowDrag: rules.rowDragging && index === 0,
    suppressKeyboardEvent: ({ event }) => belongsToField(event),
    pinned: isActions ? "right" : undefined,
    lockPinned: isActions,
  };
}

/** Caption with an explanation. */
class HelpHeader {
  private readonly gui = document.createElement("span");

  init({ displayName, helpMessage }: { displayName: string; helpMessage?: string }) {
    const mark = document.createElement("i");
    mark.className = "ri-question-line f-grid__help";
    mark.role = "img";
    this.gui.title = mark.ariaLabel = helpMessage ?? "";
    this.gui.append(displayName, mark);
  }

  getGui() {
    return this.gui;
  }
}
