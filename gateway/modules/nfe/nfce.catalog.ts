/*
 * Lists consumer notes from the note schema, kept to tipo "nfce", after demanding the caller's
 * right to consult them.
 */
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { consumerNoteFields } from "./filterFields.ts";

const catalog: Catalog = {
  module: "nfce",
  record: NfeSchema,
  fields: consumerNoteFields,
  where: (context) => {
    context.demand("fiscal.nfce.consulta");
    return { conditions: [{ fieldName: "tipo", value: "nfce" }] };
  },
};
export default catalog;
