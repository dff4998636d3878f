/** The brand (white label) that the users of a company see. */
import type { OrgJson } from "#schema/org/org_pb.js";
import type { WhiteLabelJson } from "#schema/org/white_label_pb.js";
import type { Context } from "../../../core/context.ts";

/** Public members of a brand, without the messages between reseller and maker. */
const shown = [
  "systemName",
  "logoUrl",
  "logoSmallUrl",
  "faviconUrl",
  "domain",
  "siteUrl",
  "footerText",
  "status",
] as const;

/** The approved brand of the company's reseller; a reseller sees its own. */
export function brandOf(context: Context, org: OrgJson): WhiteLabelJson | undefined {
  const reseller = org.revenda ? org : org.revendaId ? context.orgs.find(org.revendaId) : undefined;
  const brand = reseller?.revenda?.whiteLabel;
  if (brand?.status !== "WHITE_LABEL_STATUS_ACTIVE") return undefined;
  return Object.fromEntries(shown.map((name) => [name, brand[name]]));
}
