/*
 * Checks who wins a comparison, as a whole and item by item. Each case sets short price lists
 * against one fixed quotation, three of item "0" and one of item "1", so the totals can be worked
 * out by hand.
 */
import { expect, it } from "vitest";
import type { ProposalJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { compareProposals } from "./comparison";

/**
 * The place of a price in the list is the id of the item it belongs to; a 0 leaves that item
 * unquoted.
 */
const offer = (id: string, prices: number[], more: ProposalJson = {}): ProposalJson => ({
  id,
  vendorName: id,
  items: prices.map((unitPrice, index) => ({ quotationItemId: String(index), unitPrice })),
  ...more,
});
const compare = (...proposals: ProposalJson[]) =>
  compareProposals({
    items: [
      { id: "0", quantity: 3 },
      { id: "1", quantity: 1 },
    ],
    proposals,
  });

// In the first case "a" comes to 3 + 1 + 2 = 6 and "b" to 3 + 2 = 5, so "b" wins despite its
// dearer second item.
it.each<[string, ProposalJson[], string | undefined]>([
  ["freight counts", [offer("a", [1, 1], { freightAmount: 2 }), offer("b", [1, 2])], "b"],
  ["an incomplete proposal wins nothing as a whole", [offer("a", [1, 0]), offer("b", [9, 9])], "b"],
  ["nobody quotes everything", [offer("a", [1, 0])], undefined],
  [
    "same price: the shorter delivery, and none told is the longest",
    [offer("a", [1, 1]), offer("b", [1, 1], { deliveryDays: 5 }), offer("c", [1, 1], { deliveryDays: 3 })],
    "c",
  ],
  [
    "then the earlier answer",
    [
      offer("a", [1, 1], { receivedDate: "2026-01-02T00:00:00Z" }),
      offer("b", [1, 1], { receivedDate: "2026-01-01T00:00:00Z" }),
    ],
    "b",
  ],
])("%s", (_, proposals, winner) => {
  expect(compare(...proposals).bestProposalId).toBe(winner);
});

it("marks one best price of each item, and never an empty one", () => {
  // Three at 0.333 are 0.999, rounded to 1. Both ask the same for item "0", so the delivery in 2
  // days decides.
  const { items } = compare(offer("a", [0.333, 0]), offer("b", [0.333, 2], { deliveryDays: 2 }));
  expect(items!.map(({ pricesByProposal }) => pricesByProposal)).toMatchObject([
    [
      { proposalId: "a", totalAmount: 1, bestPrice: false },
      { proposalId: "b", bestPrice: true },
    ],
    [{ proposalId: "b", bestPrice: true }],
  ]);
});
