/*
 * Sets up what every list shares with the grid library and turns column descriptions into the
 * library's column definitions. Loading it registers the grid's modules, so importing createGrid
 * from here ensures that they are in place before a grid is created. The theme and the texts go
 * into baseOptions, while buildColumns runs each column through columnLayouts and then
 * buildColumn. The cells themselves are drawn by GridCell, which receives the column and the host
 * as renderer parameters.
 */
import {
  CellStyleModule,
  ClientSideRowModelApiModule,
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
import { belongsToField, GridCell, type CellHost } from "./cells";
import { type ColumnLayout, columnLayouts, columnTitle, formatValue, ROW_ACTIONS, valueAt } from "./columns";
import { GroupLine } from "./GroupLine";
import { compareValues } from "./rows";
import type { GridColumn } from "./types";

export { createGrid, GroupLine };

// Register only the needed modules of the grid: each makes every list slower to load. Editors, filters and paging are our own.
ModuleRegistry.registerModules([
  CellStyleModule,
  ClientSideRowModelApiModule,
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
  // Reports missing modules in the console, in development only.
  ...(import.meta.env.DEV ? [ValidationModule] : []),
]);

/**
 * Colours are CSS variables that the browser resolves, so a change of these variables on the page
 * recolours existing grids without a new theme.
 */
const theme = createTheme().withPart(iconSetQuartzRegular).withPart(checkboxStyleDefault).withParams({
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

/**
 * Replaces the library's English texts by key, which needs LocaleModule above. A key that is
 * missing here falls back to English.
 */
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

/** Rows that stand ready above and below the view, to avoid blank areas while scrolling. They are drawn once the visible ones are on the screen. */
export const ROWS_AHEAD = 12;

/**
 * With a rowBuffer of 0 the first drawing covers just the visible rows; ROWS_AHEAD is not applied
 * here. Sorting by one column at a time and keeping the scroll position when rows are replaced
 * also hold for each grid that uses these options.
 */
export const baseOptions: GridOptions = {
  theme,
  localeText,
  headerHeight: 32,
  // Draw rows while scrolling, not some frames later, to avoid blank areas.
  suppressAnimationFrame: true,
  rowBuffer: 0,
  suppressMultiSort: true,
  suppressDragLeaveHidesColumns: true,
  suppressOverlays: ["loading", "noRows", "noMatchingRows"],
  suppressScrollOnNewData: true,
  enableCellTextSelection: true,
  animateRows: false,
  // The grid is one stop of the Tab key; arrow keys move inside.
  tabToNextCell: () => false,
  tabToNextHeader: () => false,
};

/**
 * Permissions for the whole list. A column can narrow sorting and reordering with its own
 * allowSorting or allowReordering set to false, but it cannot widen them: both sides must agree.
 */
interface ColumnRules {
  host: CellHost;
  allowSorting: boolean;
  allowReordering: boolean;
  /**
   * Has no counterpart in the column: resizing is on or off for all columns except the row
   * actions.
   */
  allowResizing: boolean;
  /** The owner sorts the rows; the grid only shows the arrow. */
  remoteSort: boolean;
  /**
   * Puts the drag handle into the column at index 0 only.
   */
  rowDragging: boolean;
  isNarrow: boolean;
}

/** Converts column descriptions to those of the grid library. */
export function buildColumns(columns: readonly GridColumn[], rules: ColumnRules): ColDef[] {
  // The index is the position among the layouts. It names columns without a name and picks the one
  // with the drag handle.
  return columnLayouts(columns, rules.isNarrow).map((layout, index) => buildColumn(layout, rules, index));
}

/**
 * The colId ends up in the col-id attribute, by which the keyboard navigation and the replay of
 * early clicks find cells. A column without a name at index 2 gets "column-2", so its id changes
 * when columns are put before it.
 */
function buildColumn(
  { column, name, side, isNumber, display, width, minWidth, takesRest }: ColumnLayout,
  rules: ColumnRules,
  index: number,
): ColDef {
  // The column of row actions is pinned right and locked there, and cannot be sorted, resized or
  // moved, whatever the rules allow.
  const isActions = name === ROW_ACTIONS;
  return {
    colId: name || `column-${index}`,
    headerName: columnTitle(column),
    headerClass: `is-${side}`,
    headerComponentParams: column.helpMessage
      ? { innerHeaderComponent: HelpHeader, innerHeaderComponentParams: column }
      : undefined,
    cellClass: [`is-${side}`, column.cssClass ?? "", isNumber ? "is-number" : ""],
    // Follows the same rule as cellValue in rows.ts, which the static first rows and the grouping
    // use. Change both together, or values will differ once the grid takes over.
    valueGetter: ({ data }) =>
      !data ? undefined : column.calculateCellValue ? column.calculateCellValue(data) : valueAt(data, name),
    // Only null or undefined from customizeText falls back to the formatted text; an empty string
    // is kept and leaves the cell blank. shownText in rows.ts does the same for filters and static
    // rows.
    valueFormatter: ({ value }) => {
      const valueText = formatValue(value, display);
      return column.customizeText?.({ value, valueText }) ?? valueText;
    },
    cellRenderer: GridCell,
    cellRendererParams: { column, host: rules.host },
    comparator: rules.remoteSort
      ? () => 0
      : column.sortBy
        ? (_a, _b, one, other) => compareValues(valueAt(one.data, column.sortBy!), valueAt(other.data, column.sortBy!))
        : isNumber
          ? (a, b) => Number(a ?? -Infinity) - Number(b ?? -Infinity)
          : compareValues,
    sortable: !isActions && rules.allowSorting && column.allowSorting !== false,
    resizable: !isActions && rules.allowResizing,
    suppressMovable: isActions || !rules.allowReordering || column.allowReordering === false,
    hide: column.visible === false,
    minWidth,
    initialWidth: width,
    initialFlex: takesRest ? 1 : undefined,
    rowDrag: rules.rowDragging && index === 0,
    // True makes the grid ignore the key, so that it stays with the field inside the cell.
    suppressKeyboardEvent: ({ event }) => belongsToField(event),
    pinned: isActions ? "right" : undefined,
    lockPinned: isActions,
  };
}

/** A header with a help icon. */
class HelpHeader {
  /**
   * Exists from construction on, because the grid calls init first and then takes the element from
   * getGui.
   */
  private readonly gui = document.createElement("span");

  /**
   * The grid supplies displayName from headerName; helpMessage comes from the column, which is
   * passed whole as the parameters.
   */
  init({ displayName, helpMessage }: { displayName: string; helpMessage?: string }) {
    const mark = document.createElement("i");
    mark.className = "ri-question-line f-grid__help";
    mark.role = "img";
    this.gui.title = mark.ariaLabel = helpMessage ?? "";
    // A string given to append becomes a text node, so markup in a title is shown as plain text.
    this.gui.append(displayName, mark);
  }

  getGui() {
    return this.gui;
  }
}
