import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "stockmovement",
  record: StockMovementSchema,
  fields: [
    { fieldName: "situacao", label: "Situação", fieldType: "MULTI_SELECT", operator: "IN", pin: true, values: [{ value: "PENDENTE", label: "Pendentes" }, { value: "FINALIZADA", label: "Finalizadas" }, { value: "CANCELADA", label: "Canceladas" }] },
    { fieldName: "createdAt", label: "Criado", fieldType: "DATE", pin: true },
    { fieldName: "pessoa.id", label: "Pessoa", fieldType: "LOOKUP", lookupComponent: "Person", lookupFieldName: "name" },
    { fieldName: "produtos[*].produtoId", label: "Produto", fieldType: "LOOKUP", lookupComponent: "Produto", lookupFieldName: "nome" },
  ],
  where: () => ({}),
};
export default catalog;
