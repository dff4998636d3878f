import { ProductionCostService } from "#schema/productioncost/productioncost_pb.js";
import { rule } from "../../core/rules.ts";

rule(ProductionCostService.method.list, ({ onlyActive, onlyDefault, ...request }, _context, generic) => {
  const conditions = [...(request.filter?.conditions ?? [])];
  if (onlyActive) conditions.push({ fieldName: "active", value: "true" });
  if (onlyDefault) conditions.push({ fieldName: "applyByDefault", value: "true" });
  return generic({ ...request, filter: { ...request.filter, conditions } });
});
