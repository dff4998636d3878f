/** Registers that hold records of several rights, such as quotes and sales: the generic calls ask which the user may reach. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "./context.ts";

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
