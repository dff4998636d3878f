import { expect, it } from "vitest";
import { fromCents, lineTotal } from "@/core/money/money";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import { bearsCode, hitOf, isCode, isUntold, calculaQuantidade, questionOf, readScaleLabel, withVariation } from "./itemLookup";

it("reads labels of the shop's scale", () => {
  expect(readScaleLabel("2001234003500")).toBeUndefined();
  expect(readScaleLabel("2001234003506")).toEqual({ codigo: "1234", peso: 0.35 });
  expect(readScaleLabel("2001234017473", "valor")).toEqual({ codigo: "1234", total: 17.47 });
  expect(readScaleLabel("7891234500007")).toBeUndefined();
});

it.each([[17.47, 49.9], [50, 6.49], [3.33, 89.9], [100, 74.9], [5.02, 129.9]])("buys for exactly %d at %d", (total, price) => {
  expect(fromCents(lineTotal(price, calculaQuantidade(total, price)))).toBe(total);
});

it.each([
  ["7891234567895", true], ["1001", true], ["AV-1", true], ["AB123", true], ["café", false], ["vinho 750", false], ["12", false], ["mel", false],
])("takes %s for a code: %s", (text, expected) => expect(isCode(text)).toBe(expected));

it.each([
  ["789", { nome: "Suco - Uva", variationProductId: "uva", valorUnitario: 9.5 }, undefined],
  ["790", { nome: "Suco - Laranja", variationProductId: "laranja", valorUnitario: 8.9 }, undefined],
  ["suco", { nome: "Suco", valorUnitario: 9.5 }, "variation"],
])("the code %s says which variation is sold", (text, expected, question) => {
  const variations = { a: { id: "uva", displayName: "Uva", barcode: "789" }, b: { id: "laranja", displayName: "Laranja", barcode: "790", valorUnitario: 8.9 } };
  const hit = withVariation(hitOf({ id: "suco", nome: "Suco", valorUnitario: 9.5, variations }), text);
  expect(hit).toMatchObject({ id: "suco", ...expected });
  expect(questionOf(hit)).toBe(question);
});

it.each([
  ["bought goods", {}, true],
  ["what was produced by a recipe", { composto: true, composicaoFixa: true }, true],
  ["a kit, whose parts leave in its place", { composto: true }, false],
])("asks for the batch of %s: %s is %s", (_, product, asks) => {
  expect(isUntold({ produto: { hasBatchControl: true, ...product } } as ItemModel)).toBe(asks);
});

it.each([["1305", true], ["7890000023058", true], ["REF-9", true], ["00230", false], ["305", false]])("the code %s is the product's own: %s", (code, expected) => {
  expect(bearsCode(hitOf({ id: "1", nome: "Alpiste", codigoProduto: "01305", codigoBarra: "7890000023058", codes: ["Ref-9"] }), code)).toBe(expected);
});
