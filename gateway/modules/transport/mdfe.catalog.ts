/*
 * Describes manifests to the catalogs: the record schema, a where that adds no condition, and the
 * manifest fields offered as filters. The field definitions themselves come from manifestFields;
 * here they are only selected by path, some with pin.
 */
import { MdfeSchema } from "#schema/mdfe/mdfe_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { manifestFields } from "../../../src/modules/transport/shared/manifestFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "mdfe",
  record: MdfeSchema,
  where: () => ({}),
  fields: filterFields(manifestFields, {
    situacao: { pin: true },
    dataHoraEmissao: { pin: true },
    createdAt: {},
    "rodoviario.tracaoPlaca": { pin: true },
    numero: {},
    serie: {},
    chave: {},
    "condutores[*].nome": {},
    ufCarregamento: {},
    ufDescarregamento: {},
    valorCarga: {},
    informadoExternamente: {},
  }),
};
export default catalog;
