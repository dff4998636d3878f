import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { speaksOf } from "../../core/filter.ts";
import { kitMeaning } from "./kits.ts";

const units = ["UN", "KG", "CX", "LT", "M", "M2", "M3", "ML", "CM"];

/** The list shows products in use, unless it is asked for others. */
const inUse = { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "ATIVO" } as const;

const catalog: Catalog = {
  module: "produto",
  record: ProdutoSchema,
  fields: [
    { fieldName: "categoriaId", label: "Categoria", fieldType: "LOOKUP", lookupComponent: "Categoria", lookupFieldName: "nome", pin: true },
    { fieldName: "fabricanteId", label: "Fabricante", fieldType: "LOOKUP", lookupComponent: "Fabricante", lookupFieldName: "nome", pin: true },
    {
      fieldName: "situacao",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: [
        { value: "ATIVO", label: "Ativo" },
        { value: "INATIVO", label: "Inativo" },
      ],
    },
    { fieldName: "un", label: "Unidade", fieldType: "MULTI_SELECT", operator: "IN", values: units.map((value) => ({ value, label: value })) },
    { fieldName: "tags[*].value", label: "Tags", fieldType: "MULTI_SELECT", operator: "IN", lookupUrl: "/tags/PRODUTO" },
    { fieldName: "quantidadeEstoqueTotal", label: "Estoque", fieldType: "FLOAT" },
    { fieldName: "valorUnitario", label: "Preço à vista", fieldType: "FLOAT" },
    { fieldName: "precoCusto", label: "Preço de custo", fieldType: "FLOAT" },
    { fieldName: "ncm", label: "NCM", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "promocao", label: "Em promoção", fieldType: "BOOLEAN", operator: "EQUALS" },
    { fieldName: "composto", label: "Composto", fieldType: "BOOLEAN", operator: "EQUALS" },
    { fieldName: "kit", label: "Kit, sem estoque próprio", fieldType: "BOOLEAN", operator: "EQUALS" },
    { fieldName: "fields.createdAt", label: "Cadastro", fieldType: "DATE" },
  ],
  presets: [
    {
      id: "sem-estoque",
      name: "Sem estoque",
      conditions: [
        inUse,
        { fieldName: "quantidadeEstoqueTotal", fieldType: "FLOAT", operator: "LTE", value: "0" },
        { fieldName: "kit", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" },
      ],
    },
    {
      id: "sem-preco",
      name: "Sem preço",
      conditions: [inUse, { fieldName: "valorUnitario", fieldType: "FLOAT", operator: "LTE", value: "0" }],
    },
    {
      id: "inativos",
      name: "Inativos",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "INATIVO" }],
    },
  ],
  // Variations are found through their parent.
  meaning: kitMeaning,
  where: (_context, filter) => ({
    conditions: [{ fieldName: "variation.hiddenFromProductSearch", value: "true", not: true }, ...(speaksOf(filter, "situacao") ? [] : [inUse])],
  }),
};
export default catalog;
