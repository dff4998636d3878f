import { type FunctionalComponent, h, type Slot, Teleport } from "vue";

interface SlotCellProps {
  element: HTMLElement;
  info: object;
  draw?: Slot;
}

/** A slot in a cell. Each is drawn on its own: new rows leave the cells alone that are there already. */
export const SlotCell: FunctionalComponent<SlotCellProps> = ({ element, info, draw }) =>
  draw ? h(Teleport, { to: element }, draw(info)) : null;
SlotCell.props = ["element", "info", "draw"];
