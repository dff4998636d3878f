/*
 * Describes segment records as a catalog, with an empty condition and no listed fields.
 */
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "marketing.segment",
  record: SegmentSchema,
  where: () => ({}),
  fields: [],
};
export default catalog;
