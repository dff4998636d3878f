import type { ICellRendererComp, ICellRendererParams } from "ag-grid-community";
import { iconClass } from "../icons";
import type { GroupRow } from "./groups";

/** Draws the header line of a group over the whole width. */
export class GroupLine implements ICellRendererComp {
  private readonly gui = document.createElement("div");
  private readonly icon = document.createElement("i");
  private readonly text = document.createElement("span");

  init(params: ICellRendererParams) {
    this.gui.className = "f-grid__group";
    this.gui.append(this.icon, this.text);
    this.refresh(params);
  }

  getGui() {
    return this.gui;
  }

  refresh({ data, eGridCell }: ICellRendererParams) {
    const { level, caption, isFolded } = data as GroupRow;
    this.icon.className = iconClass(isFolded ? "chevronright" : "chevrondown");
    this.text.textContent = caption;
    this.gui.style.setProperty("--level", String(level));
    // The row has the focus, so the state is announced there.
    eGridCell.ariaExpanded = String(!isFolded);
    return true;
  }
}
