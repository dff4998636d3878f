import { RdoSchema } from "#schema/rdo/rdo_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { rdoFields } from "../../../src/modules/services/shared/rdoFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "rdo",
  record: RdoSchema,
  fields: filterFields(rdoFields, {
    dataExecucao: { pin: true },
    status: { pin: true },
    situacaoServico: {},
    "pessoa.nome": {},
    unidade: {},
    servicoRealizado: {},
    impedimentos: {},
  }),
  where: () => ({}),
};
export default catalog;
