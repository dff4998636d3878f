import { expect, it } from "vitest";
import { questionOf, rulesOf } from "./itemEntry";
import { bearsCode, hitOf, isCode, quantityOn, readScaleLabel, withVariation } from "./itemLookup";

it("reads labels of the shop's scale", () => {
  expect(readScaleLabel("2001234003500")).toBeUndefined();
  expect(readScaleLabel("2001234003506")).toEqual({ codigo: "1234", peso: 0.35 });
  expect(readScaleLabel("2001234017473", "valor")).toEqual({ codigo: "1234", total: 17.47 });
  expect(readScaleLabel("7891234500007")).toBeUndefined();
});

it.each([
  ["7891234567895", true],
  ["1001", true],
  ["AV-1", true],
  ["AB123", true],
  ["café", false],
  ["vinho 750", false],
  ["12", false],
  ["mel", false],
])("takes %s for a code: %s", (text, expected) => expect(isCode(text)).toBe(expected));

it.each([
  ["789", { nome: "Suco - Uva", variationProductId: "uva", valorUnitario: 9.5 }, undefined],
  ["790", { nome: "Suco - Laranja", variationProductId: "laranja", valorUnitario: 8.9 }, undefined],
  ["suco", { nome: "Suco", valorUnitario: 9.5 }, "variation"],
])("the code %s says which variation is sold", (text, expected, question) => {
  const variations = {
    a: { id: "uva", displayName: "Uva", barcode: "789" },
    b: { id: "laranja", displayName: "Laranja", barcode: "790", valorUnitario: 8.9 },
  };
  const hit = withVariation(hitOf({ id: "suco", nome: "Suco", valorUnitario: 9.5, variations }), text);
  expect(hit).toMatchObject({ id: "suco", ...expected });
  expect(questionOf(hit, rulesOf("sale"))).toBe(question);
});

it.each([
  ["1305", true],
  ["7890000023058", true],
  ["REF-9", true],
  ["00230", false],
  ["305", false],
])("the code %s is the product's own: %s", (code, expected) => {
  expect(
    bearsCode(
      hitOf({ id: "1", nome: "Alpiste", codigoProduto: "01305", codigoBarra: "7890000023058", codes: ["Ref-9"] }),
      code,
    ),
  ).toBe(expected);
});

it("a scale's label that names a price means the same weight to whoever pays or books another one", () => {
  const bread = { id: "pao", nome: "Pão", un: "KG", valorUnitario: 20, precoVendaAtacado: 16, precoCusto: 3 };
  const label = readScaleLabel("2000101010005", "valor")!;
  for (const price of [20, 16, 3]) expect(quantityOn(label, { ...hitOf(bread), valorUnitario: price })).toBe(0.5);
});
