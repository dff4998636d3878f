import { FavoriteSchema } from "#schema/favorite/favorite_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { favoriteFields } from "../../../src/modules/store/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "favorite",
  record: FavoriteSchema,
  where: () => ({}),
  fields: filterFields(favoriteFields, { productName: {}, email: {}, addedAt: {} }),
};
export default catalog;
