/*
 * Follows one ad through `takeProduct`, which changes it in place: a first product, then another,
 * then a size of that one. Each step starts from what the one before left, so their order matters.
 */
import { expect, it } from "vitest";
import { listingOf, offeredVariation, takeProduct } from "./listingDraft";

it("an ad has price, title and bar code of the product that it offers, not of one chosen before", () => {
  const cup = { id: "cup", nome: "Xícara", valorUnitario: 10, codigoBarra: "111" };
  const machine = { id: "machine", nome: "Cafeteira", valorUnitario: 500, codigoBarra: "222" };
  // The empty `produtoId` marks an ad without a product, which lets the typed title and price win
  // over "Xícara" and 10.
  const ad = { ...listingOf(cup), produtoId: "", title: "Presente", publishedPrice: 12 };
  takeProduct(ad, [], cup);
  expect(ad).toMatchObject({ produtoId: "cup", title: "Presente", publishedPrice: 12 });
  const rows = takeProduct(
    ad,
    [
      { key: "GTIN", value: "111" },
      { key: "COLOR", value: "Azul" },
    ],
    machine,
  );
  expect(ad).toMatchObject({ produtoId: "machine", title: "Cafeteira", publishedPrice: 500 });
  expect(rows.map(({ value }) => value)).toEqual(["222", "Azul"]);
  // A size with a price of its own isn't sold for that of its parent.
  const big = offeredVariation(machine, { id: "big", attributes: { Tamanho: "Grande" }, valorUnitario: 900 });
  const typed = [
    { key: "GTIN", value: "222" },
    { key: "BRAND", value: "Serra" },
  ];
  // The size has no bar code, so its parent's "222" is emptied instead of kept, while the typed
  // brand stays.
  expect(takeProduct(ad, typed, big, true).map(({ value }) => value)).toEqual(["", "Serra"]);
  expect(ad).toMatchObject({ produtoId: "big", title: "Cafeteira - Grande", publishedPrice: 900 });
});
