import { VendaCartaoSchema } from "#schema/vendacartao/venda_cartao_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { cardSaleFields } from "../../../src/modules/cash/shared/cardSales.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "vendacartao",
  record: VendaCartaoSchema,
  // The list's own rule only sorts.
  where: () => ({}),
  fields: filterFields(cardSaleFields, {
    dataHora: { pin: true },
    situacao: { pin: true },
    tipoPagamento: { pin: true },
    adquirenteNome: {},
    bandeira: {},
    nsu: {},
    codigoAutorizacao: {},
    terminal: {},
    valorBruto: {},
    pedidoNumero: {},
    vendedorNome: {},
    origem: {},
  }),
  presets: [
    {
      id: "pendentes",
      name: "Fora do caixa",
      description: "A adquirente informou, e o caixa não tem como cartão",
      conditions: [{ fieldName: "situacao", fieldType: "MULTI_SELECT", operator: "IN", value: "SITUACAO_PENDENTE" }],
    },
  ],
};
export default catalog;
