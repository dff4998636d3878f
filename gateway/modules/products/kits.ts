import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";

/** A kit is put together at the sale and has no stock of its own; what is made by a recipe has. */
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
