/*
 * Sets up a catalogue over the note records that demands a permission first and then narrows them
 * to those whose tipo is nfeentrada.
 */
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { incomingNoteFields } from "./filterFields.ts";

const catalog: Catalog = {
  module: "nfe_entrada",
  record: NfeSchema,
  fields: incomingNoteFields,
  where: (context) => {
    context.demand("fiscal.nfe_entrada.consulta");
    return { conditions: [{ fieldName: "tipo", value: "nfeentrada" }] };
  },
};
export default catalog;
