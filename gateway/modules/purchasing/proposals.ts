/** Stores suppliers' proposals, typed by themselves or by the company. */
import type { ProposalJson, QuotationJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { isQuoted } from "../../../src/modules/purchasing/shared/comparison.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { quotationLabel, quotations, settledQuotation, shownQuotation } from "./shared/quotations.ts";

/** States in which proposals are accepted. */
export const OPEN = ["QUOTATION_STATUS_DRAFT", "QUOTATION_STATUS_REQUESTED", "QUOTATION_STATUS_IN_PROGRESS"];

/**
 * Reads the quotation inside the transaction and hands it to `change`, so that a check made in
 * there judges the stored state. What `change` throws ends the call before anything is updated.
 */
export function changeQuotation(
  context: Context,
  id: string | undefined,
  change: (quotation: QuotationJson) => QuotationJson,
  { version = true } = {},
): QuotationJson {
  return context.transaction(() => {
    const quotation = quotations(context).get(id ?? "");
    const changed = change(quotation);
    // Compared by identity: a callback that has nothing to do must return the object it was given,
    // since a copy with equal members is stored.
    if (changed === quotation) return shownQuotation(context, quotation);
    const records = quotations(context);
    // Asked before the update; true forces a version even where the caller passed `version:
    // false`.
    const isOther = records.endSteps(quotation.id!);
    return shownQuotation(
      context,
      records.update(quotation.id!, settledQuotation(changed), { version: version || isOther }),
    );
  });
}

export function demandOpen(quotation: QuotationJson): void {
  if (!OPEN.includes(quotation.status!))
    throw new Refusal(409, "QUOTATION_CLOSED", `${quotationLabel(quotation)} não recebe mais itens nem preços.`);
}

export function proposalOf({ proposals = [] }: QuotationJson, id: string | undefined): ProposalJson {
  const proposal = proposals.find((candidate) => candidate.id === id);
  if (!proposal) throw invalid("Esta proposta não está mais na cotação.", "proposalId");
  return proposal;
}

/**
 * Has no items yet; withAnswer maps over `items` and would throw on a proposal in this state.
 */
export const newProposal = ({ id, name }: PersonJson): ProposalJson => ({
  id: newId(),
  vendorId: id,
  vendorName: name,
});

export const replaceProposal = (quotation: QuotationJson, proposal: ProposalJson): QuotationJson => ({
  ...quotation,
  proposals: quotation.proposals!.map((other) => (other.id === proposal.id ? proposal : other)),
});

/** Adds a supplier's proposal; of its lines only prices and notes are taken. */
export function withAnswer(
  quotation: QuotationJson,
  proposal: ProposalJson,
  answer: ProposalJson,
  by: Pick<ProposalJson, "answeredById" | "answeredByName">,
): QuotationJson {
  // A member left out of the answer comes out undefined here and clears the stored one further
  // down.
  const { deliveryDays, paymentTerms, freightAmount, notes, validityDate, items: lines = [] } = answer;
  // Goes through the stored lines, so an answer can add none: a line for an unknown item is
  // dropped, and one the answer leaves out keeps its price.
  const items = proposal.items!.map((line) => {
    const given = lines.find(({ quotationItemId }) => quotationItemId === line.quotationItemId);
    return given ? { ...line, unitPrice: given.unitPrice, notes: given.notes } : line;
  });
  // Make the time unique, since it identifies the version of a proposal.
  const receivedDate = new Date(Math.max(Date.now(), (Date.parse(proposal.receivedDate ?? "") || 0) + 1)).toISOString();
  const answered = {
    ...proposal,
    deliveryDays,
    paymentTerms,
    freightAmount,
    notes,
    validityDate,
    items,
    receivedDate,
    ...by,
  };
  // One quoted line is enough to move on; without any the status stays as it was, even where
  // prices were withdrawn.
  const status = items.some(isQuoted) ? "QUOTATION_STATUS_IN_PROGRESS" : quotation.status;
  return { ...replaceProposal(quotation, answered), status };
}
