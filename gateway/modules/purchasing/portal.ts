/** Links with which suppliers answer a quotation without an account: each opens one proposal, as long as prices are taken. */
import type { ProposalJson, QuotationJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { createHash, randomBytes } from "node:crypto";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { Context } from "../../core/context.ts";
import { notFound } from "../../core/errors.ts";
import { localDay } from "../../core/zone.ts";
import { quotations } from "./shared/quotations.ts";

const KIND = "gateway.QuotationLink";

/** Only what can check a token is kept, so each link is a new one; earlier ones stay good. */
const digest = (token: string) => createHash("sha256").update(token).digest("hex");

export function portalPath({ store, orgId }: Context, quotationId: string, proposalId: string): string {
  const token = randomBytes(24).toString("base64url");
  store.put(KIND, "", { id: digest(token), data: { orgId, quotationId, proposalId } });
  return `/cotacao/${token}`;
}

/** Why no prices are taken any more; empty while they are. */
export function closedText({ status, expirationDate }: QuotationJson): string {
  if (status === "QUOTATION_STATUS_APPROVED") return "O comprador já escolheu os fornecedores desta cotação.";
  if (status === "QUOTATION_STATUS_CANCELED") return "Esta cotação foi cancelada.";
  if (status === "QUOTATION_STATUS_CLOSED") return "Esta cotação foi encerrada.";
  if (expirationDate && localDay(Date.parse(expirationDate)).end < Date.now()) return `O prazo desta cotação terminou em ${dayText(dayOf(expirationDate))}.`;
  return "";
}

export interface Portal {
  context: Context;
  quotation: QuotationJson;
  proposal: ProposalJson;
}

/** What the link opens, in the name of the supplier. */
export function openPortal({ store }: Context, token: string): Portal {
  const link = store.get(KIND, "", digest(token))?.data as Record<"orgId" | "quotationId" | "proposalId", string> | undefined;
  const reader = link && new Context(store, { orgId: link.orgId });
  const quotation = reader && quotations(reader).find(link.quotationId);
  const proposal = quotation?.proposals?.find(({ id }) => id === link!.proposalId);
  if (!quotation || !proposal) throw notFound("Este link não vale mais. Peça outro ao comprador.");
  return { context: new Context(store, { orgId: link!.orgId, user: { id: "", name: `${proposal.vendorName} (pelo link)` } }), quotation, proposal };
}
