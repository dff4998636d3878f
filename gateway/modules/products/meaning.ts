import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";

/** What the list's own conditions ask of the records. */
export function productMeaning(condition: FilterConditionJson): FilterConditionJson[] {
  const isWanted = condition.value === "true";
  if (condition.fieldName === "semNcm") return [{ fieldName: "ncm", operator: isWanted ? "NULL" : "NOT_NULL" }];
  if (condition.fieldName !== "kit") return [condition];
  // Kits are composed at the sale and have no stock. Products made by a recipe have.
  if (isWanted)
    return [
      { fieldName: "composto", value: "true" },
      { fieldName: "composicaoFixa", value: "false" },
    ];
  return [
    { fieldName: "composto", value: "false", filterOperator: "AND_GROUP" },
    { fieldName: "composicaoFixa", value: "true", filterOperator: "OR" },
  ];
}
