/*
 * Registers raffles as a catalog, with an empty condition and no fields.
 */
import { SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "vendas.sorteio",
  record: SorteioSchema,
  where: () => ({}),
  fields: [],
};
export default catalog;
