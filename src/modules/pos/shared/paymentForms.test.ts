import { expect, it } from "vitest";
import { formOf, placeRest, summarize } from "./paymentForms";

const forms = () => [formOf({ id: "cash", nome: "DINHEIRO", tipoPagamento: "DINHEIRO" }), formOf({ id: "pix", nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5 }), formOf({ id: "card", tipoPagamento: "CARTAO DEBITO" })];

it("moves the amount that it placed, and never one that was typed", () => {
  const [cash, pix, card] = forms();
  const all = [cash!, pix!, card!];
  placeRest(all, cash!, 10000, true);
  placeRest(all, pix!, 10000, true);
  expect(all.map(({ valor }) => valor)).toEqual([null, 95, null]);
  card!.valor = 40;
  placeRest(all, pix!, 10000, true);
  expect(all.map(({ valor }) => valor)).toEqual([null, 57, 40]);
  expect(summarize(all, 10000, true)).toEqual({ discount: 300, paid: 9700, missing: 0, change: 0 });
});

it("knows what is missing and the change", () => {
  const [cash] = forms();
  cash!.valor = 100;
  expect(summarize([cash!], 6150, true)).toEqual({ discount: 0, paid: 10000, missing: 0, change: 3850 });
  expect(summarize([{ ...cash!, valor: 20 }], 6150, true).missing).toBe(4150);
});
