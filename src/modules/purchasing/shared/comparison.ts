/** Proposals beside each other: who is cheapest, as a whole and item by item. */
import type {
  ComparisonItemJson,
  ProposalComparisonJson,
  ProposalItemJson,
  ProposalJson,
  QuotationJson,
} from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { fromCents, lineTotal, sum } from "../../../core/money/money.ts";

/** A price of 0 is none: the line was left empty. */
export const isQuoted = ({ unitPrice = 0 }: ProposalItemJson): boolean => unitPrice > 0;

/** What a proposal quotes, by the quotation's items. */
const pricesIn = ({ items = [] }: ProposalJson): Map<string | undefined, ProposalItemJson> =>
  new Map(items.filter(isQuoted).map((line) => [line.quotationItemId, line]));

/** What the proposal asks for all that it quotes, with its freight. */
export function proposalTotal({ items: asked = [] }: QuotationJson, proposal: ProposalJson): number {
  // Should a proposal have two quoted lines for one item, the later one counts.
  const prices = pricesIn(proposal);
  // Items without a price give an empty array, which `flatMap` drops. Each line is rounded to
  // cents before the sum, just as the comparison shows it.
  const lines = asked.flatMap(({ id, quantity }) => {
    const price = prices.get(id);
    return price ? fromCents(lineTotal(price.unitPrice, quantity)) : [];
  });
  // Freight alone is no offer: a proposal that quotes nothing comes to 0.
  return lines.length ? sum([...lines, proposal.freightAmount]) : 0;
}

export function isComplete({ items = [] }: QuotationJson, proposal: ProposalJson): boolean {
  const prices = pricesIn(proposal);
  // `every` is true of an empty list, so a quotation without items has to be ruled out first.
  return items.length > 0 && items.every(({ id }) => prices.has(id));
}

/** At the same price the shorter delivery wins, then the earlier answer. Who tells no time of delivery comes last. */
function best<Offer extends { proposal: ProposalJson; amount: number }>(offers: readonly Offer[]): Offer | undefined {
  // A missing or zero delivery time and a date that can't be parsed (NaN) turn into Infinity,
  // which sorts them last.
  const order = ({ amount, proposal }: Offer) => [
    amount,
    proposal.deliveryDays || Infinity,
    Date.parse(proposal.receivedDate ?? "") || Infinity,
  ];
  const [first] = offers.toSorted((a, b) => {
    const [mine, other] = [order(a), order(b)];
    // The first criterion that differs decides: [5, 3, Infinity] beats [5, Infinity, 0] at index
    // 1. Comparing instead of subtracting matters, as Infinity minus Infinity is NaN. If none
    // differs, the stable sort keeps the order given.
    const place = mine.findIndex((value, index) => value !== other[index]);
    return place < 0 ? 0 : mine[place] < other[place] ? -1 : 1;
  });
  return first;
}

export function compareProposals(quotation: QuotationJson): ProposalComparisonJson {
  const { items = [], proposals = [] } = quotation;
  const totals = proposals.map((proposal) => ({ proposal, amount: proposalTotal(quotation, proposal) }));
  // Incomplete proposals are left out before the choice, as they would look cheap merely for
  // quoting less. `winner` is undefined if nobody is complete.
  const winner = best(totals.filter(({ proposal }) => isComplete(quotation, proposal)));
  const prices = proposals.map((proposal) => ({ proposal, lines: pricesIn(proposal) }));
  return {
    proposals: totals.map(({ proposal, amount }) => ({
      proposalId: proposal.id,
      vendorName: proposal.vendorName,
      totalAmount: amount,
      deliveryDays: proposal.deliveryDays,
      paymentTerms: proposal.paymentTerms,
      overallBestPrice: proposal === winner?.proposal,
      receivedDate: proposal.receivedDate,
      validityDate: proposal.validityDate,
    })),
    items: items.map(({ id, productName, unit, quantity }): ComparisonItemJson => {
      // Here incomplete proposals do take part, each with the items that it quotes.
      const offers = prices.flatMap(({ proposal, lines }) => {
        const price = lines.get(id);
        return price ? { proposal, amount: price.unitPrice! } : [];
      });
      // Decided by unit price, without freight. `best` returns one of the very objects it was
      // given, so the marks below can compare by identity.
      const cheapest = best(offers);
      return {
        itemId: id,
        productName,
        unit,
        quantity,
        pricesByProposal: offers.map((offer) => ({
          proposalId: offer.proposal.id,
          unitPrice: offer.amount,
          totalAmount: fromCents(lineTotal(offer.amount, quantity)),
          bestPrice: offer === cheapest,
        })),
      };
    }),
    ...(winner && {
      bestProposalId: winner.proposal.id,
      bestProposalName: winner.proposal.vendorName,
      bestProposalAmount: winner.amount,
    }),
  };
}
