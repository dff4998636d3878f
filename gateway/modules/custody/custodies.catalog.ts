/*
 * Describes how the list of custodies can be filtered: one pinned field for the status and a ready
 * filter for those still with the customer. The choices are taken from the shared vocabulary, so a
 * status added there appears here too.
 */
import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import { situacaoCustodia } from "../../../src/modules/custody/shared/vocabulary.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "custodia",
  record: CustodiaSchema,
  fields: [
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: Object.entries(situacaoCustodia).map(([value, { text }]) => ({ value, label: text })),
    },
  ],
  presets: [
    {
      id: "active",
      name: "Com o cliente",
      conditions: [{ fieldName: "status", fieldType: "SELECT", operator: "EQUALS", value: "CUSTODIA_STATUS_ATIVA" }],
    },
  ],
};
export default catalog;
