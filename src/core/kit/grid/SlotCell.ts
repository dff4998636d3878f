import { type FunctionalComponent, h, type Slot, Teleport } from "vue";

interface SlotCellProps {
  element: HTMLElement;
  info: object;
  draw?: Slot;
}

/** Draws a slot in a cell. Each is mounted separately, so that new rows do not redraw the others. */
export const SlotCell: FunctionalComponent<SlotCellProps> = ({ element, info, draw }) =>
  draw ? h(Teleport, { to: element }, draw(info)) : null;
SlotCell.props = ["element", "info", "draw"];
