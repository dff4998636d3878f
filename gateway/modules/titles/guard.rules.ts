/** Rights for the generic calls (history, deleted records) by kind of title. A restored title counts for its customer's debt again. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { titleKinds, type TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import { Context } from "../../core/context.ts";
import { forbidden } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";
import { followRecords } from "../../core/records.ts";
import { tellPerson } from "./shared/titles.ts";

guardRecords(ContasSchema, (context, right) => {
  // Each kind is checked by its own permission, so a person can hold the right for one kind of
  // title and lack it for another.
  const kinds = (Object.keys(titleKinds) as TitleKind[]).filter((kind) =>
    context.can(`${titleKinds[kind].permission}.${right}`),
  );
  // Without this stop the filter below would get an empty list; the refusal names the permission
  // of rec, whichever kind was wanted.
  if (!kinds.length) throw forbidden(undefined, `${titleKinds.rec.permission}.${right}`);
  // With the right for rec alone, the filter is tipo IN "rec".
  return [{ fieldName: "tipo", operator: "IN", value: kinds.join(",") }];
});

followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== ContasSchema.typeName || action !== "RESTORE") return;
  const context = new Context(store, { orgId: org });
  // The event brings just an id, so the customer is read from the restored title.
  tellPerson(context, (context.records(ContasSchema).get(id) as ContasJson).pessoaId);
});
