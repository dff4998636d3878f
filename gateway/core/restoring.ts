/**
 * While a record was deleted, somebody may have given its code, its person or its hours to another one. It comes back only where
 * it could be registered today:
 *
 *     beforeRestoring(ServicoSchema, demandOwnCode);
 *
 * The record is in its register again when the check reads it. What the check refuses has not happened.
 */
import type { DescMessage, MessageJsonType } from "@bufbuild/protobuf";
import { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { followRecords } from "./records.ts";

export const beforeRestoring = <Desc extends DescMessage>(
  desc: Desc,
  check: (context: Context, record: MessageJsonType<Desc>) => void,
): void =>
  followRecords((store, { typeName }, { org, id, action }) => {
    if (typeName !== desc.typeName || action !== "RESTORE") return;
    const context = new Context(store, { orgId: org });
    check(context, context.records(desc).get(id));
  });

/** For registers with one default record: a restored one loses the mark if another has become the default. */
export const restoresOneDefault = (desc: DescMessage, member: string): void =>
  beforeRestoring(desc, (context, restored) => {
    const record = restored as JsonObject;
    if (record[member] && context.records(desc).count({ conditions: [{ fieldName: member, value: "true" }] }) > 1)
      context.records(desc).update(String(record.id), { ...record, [member]: false } as typeof restored);
  });
