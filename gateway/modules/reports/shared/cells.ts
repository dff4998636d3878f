/** Building blocks for printed fiscal documents. */
import type { Block } from "../../../../src/modules/reports/shared/layout.ts";

export const cell = (label: string, text: string, width = 1, more: Partial<Block> = {}): Block => ({
  label,
  text,
  width,
  size: 8,
  ...more,
});
/** Cells side by side in a frame. */
export const row = (...columns: Block[]): Block => ({ columns, box: true });
export const heading = (text: string): Block => ({ text, bold: true, size: 7, space: 1.5 });
