/*
 * Wraps the create, update, get and list calls of a service, so that a register can adjust records
 * on their way in and out. Each wrapper gets the generic call as a function and decides what it
 * receives. On create and update, take runs first, then the generic call stores its result, and
 * show completes the answer, all in one transaction, so an error in any step undoes the writes of
 * take as well. Reading calls use show only.
 */
import type { DescMethodUnary } from "@bufbuild/protobuf";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { FieldMaskJson } from "#schema/metadata/metadata_pb.js";
import type { Context } from "../../../core/context.ts";
import { withoutSecrets, type JsonObject } from "../../../core/protoJson.ts";
import { changed } from "../../../core/registers.ts";
import { rule } from "../../../core/rules.ts";
import { registers } from "../../../core/schema.ts";

interface Ways<RecordType> {
  /** Member by which the list is sorted by default. */
  order: keyof RecordType & string;
  /** Prepares a sent record for storing. */
  take?: (context: Context, record: RecordType, isNew: boolean, id: string) => RecordType;
  /** Completes a record in answers. */
  show?: (context: Context, record: RecordType) => RecordType;
}

type Work = (request: JsonObject, context: Context, generic: (request: JsonObject) => JsonObject) => JsonObject;
type Register = Record<"create" | "update" | "get" | "list", DescMethodUnary>;
const work = (method: DescMethodUnary, run: Work) => rule(method, run as never);

/** Adds such functions to a register's generic calls. */
export function completeRegister<RecordType extends object>(
  service: { method: object },
  key: string,
  { order, take = (_, record) => record, show = (_, record) => record }: Ways<RecordType>,
): void {
  const { create, update, get, list } = service.method as Register;
  const shown = (context: Context, answer: JsonObject) =>
    ({ ...answer, [key]: show(context, answer[key] as RecordType) }) as JsonObject;
  work(create, (request, context, generic) => {
    // Without a record, take is skipped and the generic call deals with the request as it came.
    const sent = request[key] as RecordType | undefined;
    return context.transaction(() =>
      shown(context, generic({ ...request, ...(sent && { [key]: take(context, sent, true, "") as JsonObject }) })),
    );
  });
  const { record } = registers.get(update.parent)!;
  // updateMask is taken out of the request because it is applied here. The generic call then gets
  // the whole record, including members that take changed outside the mask.
  work(update, ({ updateMask, ...request }, context, generic) => {
    const sent = request[key] as JsonObject | undefined;
    const id = String(request.id || sent?.id || "");
    return context.transaction(() => {
      // Without a record or an id there is nothing to merge, so the generic call answers alone,
      // but no longer sees the mask.
      if (!sent || !id) return generic(request);
      // Apply the mask to the stored record first, since the whole result is checked.
      const stored = withoutSecrets(record, context.records(record).get(id) as JsonObject);
      const next = changed(record, stored, sent, updateMask as FieldMaskJson | undefined) as RecordType;
      return shown(context, generic({ ...request, id, [key]: take(context, next, false, id) as JsonObject }));
    });
  });
  work(get, (request, context, generic) => shown(context, generic(request)));
  work(list, (request, context, generic) => {
    const filter = (request.filter ?? {}) as FilterJson;
    // The default order applies only if the request names none; its other filters stay.
    const answer = generic({
      ...request,
      filter: { ...filter, orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: order }] } as JsonObject,
    });
    return {
      ...answer,
      [`${key}List`]: (answer[`${key}List`] as RecordType[]).map((record) => show(context, record)) as JsonObject[],
    };
  });
}
