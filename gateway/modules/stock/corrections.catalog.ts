import { CorrecaoMovimentoSchema } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { correctionFields } from "../../../src/modules/stock/shared/documentFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "correcaomovimento",
  record: CorrecaoMovimentoSchema,
  fields: filterFields(correctionFields, {
    situacao: { pin: true },
    createdAt: { fieldType: "DATE" },
    produtoOrigemId: {},
    produtoDestinoId: {},
  }),
  where: () => ({}),
};
export default catalog;
