import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { IN_PROGRESS, PENDING } from "../../../src/modules/production/shared/orderFields.ts";
import { localDay } from "../../core/zone.ts";

/** Conditions for open orders after their expected day. */
export const lateConditions = (): FilterConditionJson[] => [
  { fieldName: "status", operator: "IN", value: `${PENDING},${IN_PROGRESS}` },
  { fieldName: "expectedDate", operator: "LTE", value: new Date(localDay(Date.now()).start - 1).toISOString() },
];
