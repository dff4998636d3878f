/** Registers that hold records of several rights, such as quotes and sales: the generic calls ask which the user may reach. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "./context.ts";

export type GuardedRight = "consulta" | "exclui";
/** What the user's records have in common; it refuses users who may reach none. */
type Guard = (context: Context, right: GuardedRight) => FilterConditionJson[];

const guards = new Map<string, Guard>();
export const guardRecords = (record: DescMessage, guard: Guard): void => void guards.set(record.typeName, guard);

export const reachable = (context: Context, record: DescMessage, right: GuardedRight): FilterConditionJson[] => guards.get(record.typeName)?.(context, right) ?? [];
