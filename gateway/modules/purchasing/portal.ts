/** Public links for suppliers' proposals. Each opens a single proposal while the quotation is open. */
import type { ProposalJson, QuotationJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import { Context } from "../../core/context.ts";
import { notFound } from "../../core/errors.ts";
import { localDay } from "../../core/zone.ts";
import { quotations } from "./shared/quotations.ts";

const PURPOSE = "quotation";
/** Long enough: the quotation has its own deadline. */
const VALID_DAYS = 730;

/**
 * `to` is the supplier's address; after its correction, the link at the wrong one shows nothing. `holder` is the user who gets the link
 * into his own hands: what comes by it may be his own answer, so it is a link of its own.
 */
export function portalPath(
  context: Context,
  quotationId: string,
  proposalId: string,
  to: string,
  holder?: UserJson,
): string {
  const same = [quotationId, proposalId, holder?.id].filter(Boolean).join("/");
  const data = { quotationId, proposalId, ...(holder && { holder: holder.name }) };
  return `/cotacao/${makeLink(context, PURPOSE, data, { days: VALID_DAYS, same, to })}`;
}

/** Why proposals are no longer accepted; empty while they are. */
export function closedText({ status, expirationDate }: QuotationJson): string {
  if (status === "QUOTATION_STATUS_APPROVED") return "O comprador já escolheu os fornecedores desta cotação.";
  if (status === "QUOTATION_STATUS_CANCELED") return "Esta cotação foi cancelada.";
  if (status === "QUOTATION_STATUS_CLOSED") return "Esta cotação foi encerrada.";
  if (expirationDate && localDay(Date.parse(expirationDate)).end < Date.now())
    return `O prazo desta cotação terminou em ${dayText(dayOf(expirationDate))}.`;
  return "";
}

export interface Portal {
  context: Context;
  quotation: QuotationJson;
  proposal: ProposalJson;
  holder?: string;
}

/** Opens a link with the supplier's rights. */
export function openPortal({ store }: Context, token: string): Portal {
  const { context, data } = openLink<{ quotationId: string; proposalId: string; holder?: string }>(
    store,
    PURPOSE,
    token,
  );
  const quotation = quotations(context).find(data.quotationId);
  const proposal = quotation?.proposals?.find(({ id }) => id === data.proposalId);
  if (!quotation || !proposal) throw notFound("Este link não vale mais. Peça outro ao comprador.");
  return {
    context: new Context(store, { orgId: context.orgId, user: { id: "", name: `${proposal.vendorName} (pelo link)` } }),
    quotation,
    proposal,
    holder: data.holder,
  };
}
