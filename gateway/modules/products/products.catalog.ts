/*
 * Describes how products are listed, filtered and searched. The filter fields come from the
 * product fields shared with the application, adjusted here, plus two flags written by hand for
 * kits and missing NCMs. The condition in where always applies and hides flagged variations; it
 * also limits the list to active products unless the user's filter mentions the status itself. The
 * presets build on this: those for missing stock, price or NCM state the active status themselves,
 * while the one for inactive products replaces it.
 */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { productFields } from "../../../src/modules/products/shared/fields.ts";
import { precosDaVariacao } from "../../../src/modules/products/shared/prices.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { speaksOf } from "../../core/filter.ts";
import { productMeaning } from "./meaning.ts";

/**
 * Each unit serves as both value and label of the filter, so users see the codes exactly as they
 * are stored.
 */
const units = ["UN", "KG", "CX", "LT", "M", "M2", "M3", "ML", "CM"];

/** The list shows active products by default. */
const inUse = { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "ATIVO" } as const;

/**
 * filterFields is called a second time at the end so that the creation date comes after the two
 * flags written by hand. The preset for missing stock excludes kits, since they have no stock of
 * their own and would otherwise fill the list.
 */
const catalog: Catalog = {
  module: "produto",
  record: ProdutoSchema,
  fields: filterFields(productFields, {
    categoriaId: { pin: true },
    fabricanteId: { pin: true },
    situacao: { fieldType: "SELECT", operator: "EQUALS", pin: true },
    un: { fieldType: "MULTI_SELECT", operator: "IN", values: units.map((value) => ({ value, label: value })) },
    "tags[*].value": { fieldType: "MULTI_SELECT", operator: "IN", lookupUrl: "/tags/PRODUTO" },
    quantidadeEstoqueTotal: {},
    valorUnitario: {},
    precoCusto: {},
    ncm: {},
    promocao: { operator: "EQUALS" },
    composto: { operator: "EQUALS" },
  }).concat(
    { fieldName: "kit", label: "Kit, sem estoque próprio", fieldType: "BOOLEAN", operator: "EQUALS" },
    { fieldName: "semNcm", label: "Sem NCM", fieldType: "BOOLEAN", operator: "EQUALS" },
    filterFields(productFields, { "fields.createdAt": {} }),
  ),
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
    // Without it no note goes out for them.
    {
      id: "sem-ncm",
      name: "Sem NCM",
      conditions: [inUse, { fieldName: "semNcm", fieldType: "BOOLEAN", operator: "EQUALS", value: "true" }],
    },
    {
      id: "inativos",
      name: "Inativos",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "INATIVO" }],
    },
  ],
  // Variations are found through their parent.
  meaning: productMeaning,
  // A price list for customers names what the till charges: the cash price may have changed alone.
  told: (product) => precosDaVariacao(product as ProdutoJson),
  // A filter for "INATIVO" speaks of situacao, so the default is left out. If both applied, a
  // product would have to be active and inactive at once and the list would be empty. The
  // condition on hidden variations stays in either case.
  where: (_context, filter) => ({
    conditions: [
      { fieldName: "variation.hiddenFromProductSearch", value: "true", not: true },
      ...(speaksOf(filter, "situacao") ? [] : [inUse]),
    ],
  }),
};
export default catalog;
