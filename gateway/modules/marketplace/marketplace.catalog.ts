/*
 * Describes how listings can be searched, offering a chosen few of their fields as filters, with
 * the status pinned.
 */
import { ListingSchema } from "#schema/marketplace/marketplace_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { listingFields } from "../../../src/modules/marketplace/shared/listingFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "marketplace",
  record: ListingSchema,
  // Adds no condition of its own.
  where: () => ({}),
  fields: filterFields(listingFields, {
    title: {},
    produtoNome: {},
    status: { pin: true },
    publishedPrice: {},
    lastSyncAt: {},
  }),
};
export default catalog;
