/*
 * Declares the catalog entry for creatives, with an empty condition and no listed fields.
 */
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "marketing.creative",
  record: CreativeSchema,
  where: () => ({}),
  fields: [],
};
export default catalog;
