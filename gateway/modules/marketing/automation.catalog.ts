/*
 * Exports a catalog over the journey records, with an empty filter and no fields.
 */
import { AutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "marketing.automation",
  record: AutomationSchema,
  where: () => ({}),
  fields: [],
};
export default catalog;
