import { InventarioSchema } from "#schema/inventario/inventario_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "inventario",
  record: InventarioSchema,
  fields: [
    { fieldName: "data", label: "Data", fieldType: "DATE", pin: true },
    {
      fieldName: "estoqueId",
      label: "Local",
      fieldType: "LOOKUP",
      lookupComponent: "Estoque",
      lookupFieldName: "nome",
    },
    {
      fieldName: "categoriaId",
      label: "Categoria",
      fieldType: "LOOKUP",
      lookupComponent: "Categoria",
      lookupFieldName: "nome",
    },
  ],
  where: () => ({}),
};
export default catalog;
