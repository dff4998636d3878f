/*
 * Describes the fields of a batch once, with captions, types and lookups, for the grid of
 * BatchControlService and other users.
 */
import type { BatchJson } from "#schema/batch/batch_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * The same words stand in the status table of batchCells.ts, so a changed label has to be changed
 * in both.
 */
export const batchStatuses = [
  { value: "BATCH_STATUS_ACTIVE", label: "Ativo" },
  { value: "BATCH_STATUS_EXPIRED", label: "Vencido" },
  { value: "BATCH_STATUS_BLOCKED", label: "Bloqueado" },
  { value: "BATCH_STATUS_DEPLETED", label: "Esgotado" },
];

/**
 * With satisfies, the compiler checks the entries against BatchJson yet keeps their exact types.
 * The two id fields carry a lookup, which names the screen to choose from and the field that holds
 * the name.
 */
export const batchFields = {
  [OF]: "batch.Batch",
  status: { caption: "Status", options: batchStatuses },
  batchNumber: { caption: "Número do Lote" },
  productName: { caption: "Produto" },
  supplierName: { caption: "Fornecedor" },
  quantity: { caption: "Quantidade", type: "number", decimals: 3 },
  manufacturingDate: { caption: "Data Fabricação", type: "date" },
  expirationDate: { caption: "Vencimento", type: "date" },
  stockName: { caption: "Estoque" },
  stockId: { caption: "Local", lookup: { screen: "Estoque", name: "nome" } },
  supplierId: { caption: "Fornecedor", lookup: { screen: "Person", name: "name" } },
} satisfies Fields<BatchJson>;
