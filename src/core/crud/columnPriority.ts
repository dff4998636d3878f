import type { GridColumn } from "@/core/services/BaseService";

const plainTypes = new Set(["currency", "unit-price", "number", "float", "int", "date", "datetime", "boolean"]);
const states = new Set(["situacao", "status", "ativo", "inativo"]);

/** How well a column names its record; the smallest number does it best. */
export function columnPriority(column: GridColumn): number {
  if (column.openRecordLink) return -1;
  const name = column.name?.toLowerCase();
  // An id does not help people to recognise a record.
  if (!name || name === "id") return 999;
  if (name === "numero" || name === "número") return 0;
  if (name.endsWith("nome") || name.endsWith("name")) return 1;
  if (name.includes("descr") || name === "titulo" || name === "title") return 2;
  if (name.includes("codigo") || name.includes("code") || ["chave", "documento", "doc"].includes(name)) return 3;
  if (states.has(name)) return 60;
  return plainTypes.has(column.type ?? "") ? 90 : 10;
}

/** The column whose cells open the record: the one that names it best. */
export function linkColumn(columns: readonly GridColumn[]): string | undefined {
  const shown = columns.filter((column) => column.visible !== false);
  const best = Math.min(...shown.map(columnPriority));
  return shown.find((column) => columnPriority(column) === best)?.name;
}
