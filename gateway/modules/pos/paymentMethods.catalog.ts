import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { paymentTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Catalog } from "../../core/catalogs.ts";

const fields = {
  nome: { caption: "Nome" },
  tipoPagamento: { caption: "Tipo de pagamento", options: paymentTypes.map((type) => ({ value: type, label: type })) },
  disponivelVenda: { caption: "Nas vendas", type: "boolean" },
  disponivelCheckout: { caption: "Na loja virtual", type: "boolean" },
  lancarContasReceber: { caption: "Lança em contas a receber", type: "boolean" },
} as const;

const catalog: Catalog = {
  module: "formapagamento",
  record: PaymentMethodSchema,
  fields: filterFields(fields, { nome: {}, tipoPagamento: { pin: true }, disponivelVenda: { pin: true }, disponivelCheckout: {}, lancarContasReceber: {} }),
  presets: [],
};
export default catalog;
