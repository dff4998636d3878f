import { CceSchema } from "#schema/cce/cce_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { letterFields } from "../../../src/modules/nfe/shared/letterFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "cce",
  record: CceSchema,
  where: () => ({}),
  fields: filterFields(letterFields, {
    situacao: { pin: true },
    createdAt: { pin: true },
    nfeNumero: {},
    pessoaNome: {},
    chave: {},
  }),
};
export default catalog;
