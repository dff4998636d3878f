/** Columns and actions of `PortalTable`. */
export interface PortalColumn<Row> {
  name: string;
  caption: string;
  align?: "left" | "right";
  /** How its value is written; missing: as it is. */
  text?: (row: Row) => string;
}

export interface PortalRowAction {
  id: string;
  caption: string;
  icon?: string;
}
