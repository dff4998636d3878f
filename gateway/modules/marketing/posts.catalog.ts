/*
 * Describes social posts as a catalog, with an empty condition and no fields.
 */
import { SocialPostSchema } from "#schema/socialpost/socialpost_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "social.post",
  record: SocialPostSchema,
  where: () => ({}),
  fields: [],
};
export default catalog;
