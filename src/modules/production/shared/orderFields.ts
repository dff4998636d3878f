/** What the fields of production orders are called, for lists, filters and the history. */
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * Also stands in for a missing status in isOpen, and is the status that getModel gives to new and
 * copied orders.
 */
export const PENDING = "PENDING";
/**
 * Together with PENDING, one of the two statuses that isOpen accepts.
 */
export const IN_PROGRESS = "IN_PROGRESS";
export const FINISHED = "FINISHED";
export const CANCELLED = "CANCELLED";

/**
 * One row per status serves several places: label for texts and filter options, kind for the
 * colour of the badge in styleCell. The sequence here is the sequence in the status filter. A
 * status without a row is shown by its raw value with the default badge.
 */
export const orderStatuses = [
  { value: PENDING, label: "Pendente", kind: "default" },
  { value: IN_PROGRESS, label: "Em produção", kind: "info" },
  { value: FINISHED, label: "Finalizada", kind: "success" },
  { value: CANCELLED, label: "Cancelada", kind: "danger" },
] as const;

/** The order is not finished or cancelled. */
export const isOpen = ({ status = PENDING }: ProductionOrderJson): boolean =>
  status === PENDING || status === IN_PROGRESS;

/**
 * Keys are names of order fields, or paths into the rows of a list where they contain [*].
 * gridColumns takes entries from here by name and the service adds only widths and deviations, so
 * a caption changed here changes in the grid too.
 */
export const orderFields = {
  [OF]: "productionorder.ProductionOrder",
  number: { caption: "Número" },
  productName: { caption: "Produto" },
  productCode: { caption: "Código" },
  status: { caption: "Situação", options: orderStatuses.map(({ value, label }) => ({ value, label })) },
  plannedQuantity: { caption: "Qtd Planejada", type: "number" },
  producedQuantity: { caption: "Qtd Produzida", type: "number" },
  lostQuantity: { caption: "Qtd Perdida", type: "number" },
  lossPercentage: { caption: "Perda %", type: "number" },
  totalCost: { caption: "Custo Total", type: "currency" },
  unitCost: { caption: "Custo Unit.", type: "unit-price" },
  laborCost: { caption: "Mão de obra", type: "currency" },
  tags: { caption: "Tags" },
  batchCode: { caption: "Lote" },
  batchManufactureDate: { caption: "Fabricação do lote", type: "date" },
  batchExpirationDate: { caption: "Validade do lote", type: "date" },
  expectedDate: { caption: "Prevista", type: "date" },
  startDate: { caption: "Iniciada em", type: "datetime" },
  finishDate: { caption: "Finalizada em", type: "datetime" },
  inputStockName: { caption: "Local dos insumos" },
  outputStockName: { caption: "Local do produto" },
  explodeSubAssemblies: { caption: "Abrir subconjuntos", type: "boolean" },
  notes: { caption: "Observações" },
  createdAt: { caption: "Criado em", type: "datetime" },
  "inputs[*].productName": { caption: "Insumo" },
  "inputs[*].requiredQuantity": { caption: "Qtd/Unidade", type: "number" },
  "inputs[*].lossPercent": { caption: "Perda do insumo %", type: "number" },
  "extraCosts[*].description": { caption: "Custo extra" },
  "extraCosts[*].value": { caption: "Valor do custo extra", type: "currency" },
} satisfies Fields<ProductionOrderJson>;
