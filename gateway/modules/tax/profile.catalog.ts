import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { profileFields } from "../../../src/modules/tax/shared/profile.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "tributacao",
  record: TributacaoSchema,
  where: () => ({}),
  fields: filterFields(profileFields, {
    nome: {},
    cfopSaida: { pin: true },
    classificacaoTributaria: {},
    icmsAliquota: {},
    ipiAliquota: {},
  }),
};
export default catalog;
