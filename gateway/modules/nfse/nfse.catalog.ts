/*
 * Describes the notes to the shared catalog: their record type, the five fields offered as
 * filters, with a fixed operator on some, and the permission a query demands.
 */
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { nfseFields } from "../../../src/modules/nfse/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "nfse",
  record: NfseSchema,
  fields: filterFields(nfseFields, {
    "tomador.id": { lookupFilter: { type: "customer" } },
    numero: { operator: "EQUALS" },
    "servicos[*].servicoNome": {},
    "servicos[*].codigoTributacaoNacional": { operator: "EQUALS" },
    "impostos.issValor": { operator: "GTE" },
  }),
  // The demand runs before any condition is returned; the empty object then narrows nothing.
  where: (context) => {
    context.demand("fiscal.nfse.consulta");
    return {};
  },
};
export default catalog;
