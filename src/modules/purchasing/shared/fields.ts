import type { ProposalItemJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const proposalItemFields = {
  [OF]: "apps.purchasing.quotation.ProposalItem",
  notes: { caption: "Observação" },
} satisfies Fields<ProposalItemJson>;
