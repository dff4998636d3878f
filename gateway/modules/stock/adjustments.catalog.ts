import { AjusteEstoqueSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "ajusteestoque",
  record: AjusteEstoqueSchema,
  fields: [
    { fieldName: "situacao", label: "Situação", fieldType: "MULTI_SELECT", operator: "IN", pin: true, values: [{ value: "SITUACAO_PENDENTE", label: "Em contagem" }, { value: "SITUACAO_FINALIZADO", label: "Finalizados" }] },
    { fieldName: "createdAt", label: "Criado em", fieldType: "DATE" },
    { fieldName: "estoqueId", label: "Local", fieldType: "LOOKUP", lookupComponent: "Estoque", lookupFieldName: "nome" },
    { fieldName: "produtos[*].produtoId", label: "Produto", fieldType: "LOOKUP", lookupComponent: "Produto", lookupFieldName: "nome" },
  ],
  where: () => ({}),
};
export default catalog;
