import type { CrudMode } from "./host";

export interface ToolbarSituation {
  position?: "beside" | "above";
  keepVisible?: boolean;
  /** Search fields besides the main text. */
  filters: number;
  mode: CrudMode;
  hasButtons: boolean;
  isMobile: boolean;
  /** Width of the list in pixels. */
  room: number;
}

/** The commands and a search box with one line of filters. */
const ENOUGH = 900;

/** Whether the filters stand beside the commands; otherwise they take a line of their own below them. */
export const hasRoomBeside = ({ position, keepVisible, filters, mode, hasButtons, isMobile, room }: ToolbarSituation): boolean =>
  position !== "above" && !keepVisible && filters > 0 && mode === "simples" && hasButtons && !isMobile && room >= ENOUGH;
