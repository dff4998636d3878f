import { expect, it } from "vitest";
import { itemOf } from "./SugestaoComprasService";
import { chosenRows, rowsOf, totalsByVendor } from "./suggestionRows";

it("tells rows of one product apart, also those that are alike in everything", () => {
  const rows = rowsOf([
    { productId: "p", sourceProductId: "a" },
    { productId: "p", sourceProductId: "b" },
    { productId: "p" },
    { productId: "p" },
    {},
  ]);
  expect(rows.map(({ id }) => id)).toEqual(["p:a:0", "p:b:1", "p::2", "p::3", "row-4"]);
  expect(rows.every(({ incluir }) => incluir)).toBe(true);
});

it("orders what is included and has a quantity, at the last price or else the usual one", () => {
  const rows = rowsOf([
    {
      productId: "a",
      suggestedQuantity: 42,
      lastPurchasePrice: 19,
      unitPrice: 25,
      vendorId: "v",
      vendorName: "Mirante",
    },
    { productId: "b", suggestedQuantity: 3, unitPrice: 0.1 },
    { productId: "c", suggestedQuantity: 0, quantity: 5 },
    { productId: "d", suggestedQuantity: 1 },
  ]);
  rows[3]!.incluir = false;
  const chosen = chosenRows(rows);
  expect(chosen.map(({ productId }) => productId)).toEqual(["a", "b"]);
  expect(totalsByVendor(chosen)).toEqual([
    { vendor: "Mirante", items: 1, total: 798 },
    { vendor: "Sem fornecedor", items: 1, total: 0.3 },
  ]);
  expect(itemOf(rows[2]!)).toMatchObject({ quantity: 5, unitPrice: 0, vendorId: "", vendorName: "" });
});
