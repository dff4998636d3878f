import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { IN_PROGRESS, PENDING } from "../../../src/modules/production/shared/orderFields.ts";
import { localDay } from "../../core/zone.ts";

/** Open orders whose expected day is over. */
export const lateConditions = (): FilterConditionJson[] => [
  { fieldName: "status", operator: "IN", value: `${PENDING},${IN_PROGRESS}` },
  { fieldName: "expectedDate", operator: "LTE", value: new Date(localDay(Date.now()).start - 1).toISOString() },
];
