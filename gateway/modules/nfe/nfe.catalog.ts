/*
 * Lists notes of tipo "nfe", a schema they share with consumer notes, once the right to consult
 * them is demanded.
 */
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { ownNoteFields } from "./filterFields.ts";

const catalog: Catalog = {
  module: "nfe",
  record: NfeSchema,
  fields: ownNoteFields,
  where: (context) => {
    context.demand("fiscal.nfe.consulta");
    return { conditions: [{ fieldName: "tipo", value: "nfe" }] };
  },
};
export default catalog;
