import { CorrecaoMovimentoSchema } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "correcaomovimento",
  record: CorrecaoMovimentoSchema,
  fields: [
    { fieldName: "situacao", label: "Situação", fieldType: "MULTI_SELECT", operator: "IN", pin: true, values: [{ value: "SITUACAO_PENDENTE", label: "Pendentes" }, { value: "SITUACAO_EFETIVADA", label: "Efetivadas" }] },
    { fieldName: "createdAt", label: "Criada em", fieldType: "DATE" },
    { fieldName: "produtoOrigemId", label: "Produto de origem", fieldType: "LOOKUP", lookupComponent: "Produto", lookupFieldName: "nome" },
    { fieldName: "produtoDestinoId", label: "Produto de destino", fieldType: "LOOKUP", lookupComponent: "Produto", lookupFieldName: "nome" },
  ],
  where: () => ({}),
};
export default catalog;
