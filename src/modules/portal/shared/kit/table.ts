/** Columns and actions of `PortalTable`. */
export interface PortalColumn<Row> {
  name: string;
  caption: string;
  align?: "left" | "right";
  /** Formats the column's value; without it the value shows as it is. */
  text?: (row: Row) => string;
}

export interface PortalRowAction {
  id: string;
  caption: string;
  icon?: string;
}
