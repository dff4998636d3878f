/*
 * Describes campaigns to the catalog and turns status numbers in a filter into the full status
 * names that campaign records carry. A comma-separated list is translated value by value, and a
 * value that is no known number stays as it is.
 */
import { CampaignSchema, CampaignStatus } from "#schema/marketing/campaign/campaign_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

/** Converts a status number in a filter to its name. */
export const withStatusName = (condition: FilterConditionJson): FilterConditionJson =>
  condition.fieldName === "status" && condition.value
    ? {
        ...condition,
        value: condition.value
          .split(",")
          .map((value) => (CampaignStatus[Number(value)] ? `CAMPAIGN_STATUS_${CampaignStatus[Number(value)]}` : value))
          .join(","),
      }
    : condition;

const catalog: Catalog = {
  module: "marketing.campaign",
  record: CampaignSchema,
  where: () => ({}),
  // Gives back one condition for one condition; at most its value differs.
  meaning: (condition) => [withStatusName(condition)],
  fields: [],
};
export default catalog;
