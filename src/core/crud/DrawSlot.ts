import type { FunctionalComponent, Slot } from "vue";

/**
 * Draws a slot of the screen somewhere further in. The parts of a register get the screen's slots as they are, because
 * slots that each part hands on anew would draw all of them again at every change.
 */
export const DrawSlot: FunctionalComponent<{ draw?: Slot; info?: object }> = ({ draw, info }) => draw?.(info ?? {});
DrawSlot.props = ["draw", "info"];
