/** Registers that hold records of several rights, such as quotes and sales: the generic calls ask which the user may reach. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";

export type GuardedRight = "consulta" | "exclui";
/** What all records that the user may reach have in common, or one of several things; it refuses users who may reach none. */
type Reach = Required<Pick<FilterJson, "conditions" | "orConditions">>;
type Guard = (context: Context, right: GuardedRight) => FilterConditionJson[] | Partial<Reach>;

const guards = new Map<string, Guard>();
export const guardRecords = (record: DescMessage, guard: Guard): void => void guards.set(record.typeName, guard);

export function reachable(context: Context, record: DescMessage, right: GuardedRight): Reach {
  const reach = guards.get(record.typeName)?.(context, right) ?? [];
  return { conditions: [], orConditions: [], ...(Array.isArray(reach) ? { conditions: reach } : reach) };
}

interface Closed {
  member: string;
  permission: string;
}
const closed = new Map<string, Closed[]>();

/** A member that not everybody reads who may open the record, such as the prescription in a sale. */
export const closeMember = (record: DescMessage, member: string, permission: string): void =>
  void closed.set(record.typeName, [...(closed.get(record.typeName) ?? []), { member, permission }]);

/** The record without the members that are closed to the user. */
export function openTo(context: Context, { typeName }: DescMessage, data: JsonObject): JsonObject {
  const hidden = closed.get(typeName)?.filter(({ member, permission }) => member in data && !context.can(permission)) ?? [];
  if (!hidden.length) return data;
  const copy = { ...data };
  for (const { member } of hidden) delete copy[member];
  return copy;
}

/** The same for the records of an answer, one or a list of them. */
export function answerOpenTo(context: Context, { fields }: DescMessage, answer: JsonObject): JsonObject {
  const copy = { ...answer };
  for (const { message, jsonName } of fields) {
    const value = copy[jsonName];
    if (!value || !message || !closed.has(message.typeName)) continue;
    copy[jsonName] = Array.isArray(value) ? value.map((entry) => openTo(context, message, entry as JsonObject)) : openTo(context, message, value as JsonObject);
  }
  return copy;
}
