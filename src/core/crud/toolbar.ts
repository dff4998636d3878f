import type { CrudMode } from "./host";

export interface ToolbarSituation {
  position?: "beside" | "above";
  keepVisible?: boolean;
  /** Number of filter fields besides the main text. */
  filters: number;
  mode: CrudMode;
  hasButtons: boolean;
  isMobile: boolean;
  /** Width of the list in pixels. */
  room: number;
}

/** Width for commands, search box and the first filters in one line. */
const ENOUGH = 900;
/** Width for commands and search box alone. */
const ENOUGH_FOR_TEXT = 320;

/** Whether the search fits beside the commands; otherwise it has a line of its own below them. */
export function isSearchBeside({
  position,
  keepVisible,
  filters,
  mode,
  hasButtons,
  isMobile,
  room,
}: ToolbarSituation): boolean {
  if (position === "above") return false;
  if (filters === 0) return room >= ENOUGH_FOR_TEXT;
  return !keepVisible && mode === "simples" && hasButtons && !isMobile && room >= ENOUGH;
}
