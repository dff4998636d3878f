/*
 * Captions for the fields of two requests, each object naming its message under OF; satisfies
 * checks them against the request type without widening them.
 */
import type { AddEntryRequestJson, QuickRequestJson } from "#schema/productionorder/productionorder_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const productionEntryFields = {
  [OF]: "productionorder.AddEntryRequest",
  notes: { caption: "Observação" },
} satisfies Fields<AddEntryRequestJson>;

export const quickProductionFields = {
  [OF]: "productionorder.QuickRequest",
  batchCode: { caption: "Lote" },
  notes: { caption: "Observações" },
} satisfies Fields<QuickRequestJson>;
