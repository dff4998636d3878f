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
