import type { PartnershipJson } from "#schema/partnership/partnership_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const partnershipFields = {
  [OF]: "partnership.Partnership",
  name: { caption: "Convênio" },
  obs: { caption: "Observações" },
} satisfies Fields<PartnershipJson>;
