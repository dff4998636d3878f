import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";

/** Condition for kits, which are composed at the sale and have no stock. Products made by a recipe have. */
export function kitMeaning(condition: FilterConditionJson): FilterConditionJson[] {
  if (condition.fieldName !== "kit") return [condition];
  if (condition.value === "true")
    return [
      { fieldName: "composto", value: "true" },
      { fieldName: "composicaoFixa", value: "false" },
    ];
  return [
    { fieldName: "composto", value: "false", filterOperator: "AND_GROUP" },
    { fieldName: "composicaoFixa", value: "true", filterOperator: "OR" },
  ];
}
