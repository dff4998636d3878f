/*
 * Describes payment methods as a catalog, with the record they come from and the fields they can
 * be filtered by, and exports it for use elsewhere.
 */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { paymentMethodFields } from "../../../src/modules/pos/shared/paymentMethodFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "formapagamento",
  record: PaymentMethodSchema,
  // An empty condition, so no payment method is left out.
  where: () => ({}),
  fields: filterFields(paymentMethodFields, {
    nome: {},
    tipoPagamento: { pin: true },
    disponivelVenda: { pin: true },
    disponivelCheckout: {},
    lancarContasReceber: {},
  }),
  presets: [],
};
export default catalog;
