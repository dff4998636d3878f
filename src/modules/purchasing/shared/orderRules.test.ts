/*
 * Checks how the goods of a supplier's note are spread over the items of an order, from plain
 * matches to unlinked goods.
 */
import { expect, it } from "vitest";
import { quantitiesOfNote } from "./orderRules";

/**
 * "cola" stands in two items, with 465 and 10 - 4 = 6 still open.
 */
const order = [
  { id: "1", productId: "cola", quantity: 465 },
  { id: "2", productId: "chips", quantity: 100 },
  { id: "3", productId: "cola", quantity: 10, receivedQuantity: 4 },
];

// Of 480 "cola" the first item takes its open 465, and the last one the remaining 15, though only
// 6 were open.
it.each([
  ["part of the order", [{ produtoId: "cola", quantidade: 120 }], { 1: 120, 2: 0, 3: 0 }],
  [
    "one product in two items, and more than was ordered",
    [
      { produtoId: "cola", quantidade: 400 },
      { produtoId: "cola", quantidade: 80 },
    ],
    { 1: 465, 2: 0, 3: 15 },
  ],
  ["boxes of twelve", [{ produtoId: "chips", quantidade: 5, conversaoFator: 12 }], { 1: 0, 2: 60, 3: 0 }],
  [
    "variations of a product that had none when it was ordered",
    [
      { produtoId: "chips", variationProductId: "small", quantidade: 30 },
      { produtoId: "chips", variationProductId: "large", quantidade: 50 },
    ],
    { 1: 0, 2: 30, 3: 0 },
  ],
  ["goods that are linked to no product yet", [{ produtoId: "cola", quantidade: 120 }, { quantidade: 3 }], undefined],
])("a note brings %s", (_, goods, expected) => {
  expect(quantitiesOfNote(order, goods)).toEqual(expected);
});
