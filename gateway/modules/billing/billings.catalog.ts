/*
 * Declares how the register of charges can be filtered: by status, with choices built from the
 * shared vocabulary, and by a range of creation dates. The two presets go through one helper,
 * which uses the same field, type and operator as the pinned status filter, so a change to that
 * filter has to be made in the helper too.
 */
import { BillingSchema } from "#schema/billing/billing_pb.js";
import { statusCobranca } from "../../../src/modules/billing/shared/vocabulary.ts";
import type { Catalog } from "../../core/catalogs.ts";

const having = (value: string) => [
  { fieldName: "status", fieldType: "SELECT" as const, operator: "EQUALS" as const, value },
];

const catalog: Catalog = {
  module: "billing",
  record: BillingSchema,
  fields: [
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: Object.entries(statusCobranca).map(([value, { text }]) => ({ value, label: text })),
    },
    { fieldName: "createdAt", label: "Enviada", fieldType: "DATE", operator: "BETWEEN", pin: true },
  ],
  presets: [
    {
      id: "failed",
      name: "Com falha",
      description: "Cobranças que não chegaram",
      conditions: having("BILLING_STATUS_FAILED"),
    },
    {
      id: "claimed",
      name: "Dizem que pagaram",
      description: "Confira e dê baixa",
      conditions: having("BILLING_STATUS_PAYMENT_CLAIMED"),
    },
  ],
  where: () => ({}),
};
export default catalog;
