/*
 * Checks the text that sums of titles get in one or several currencies.
 */
import { expect, it } from "vitest";
import { totalText } from "./totals.ts";

const reais = { divida: 350.9 };
/**
 * At this rate they are 7893.66 reais, and 8244.56 with the 350.90.
 */
const dollars = { divida: 1453.15, tipoMoeda: "USD", cotacaoMoeda: 5.4321 };

it.each([
  [[], "R$ 0,00"],
  [[reais, dollars], "R$ 8.244,56"],
  [[reais, { ...dollars, cotacaoMoeda: 0 }], "R$ 350,90 + $ 1.453,15"],
  [[{ divida: 10, tipoMoeda: "USD" }], "$ 10,00"],
])("adds up %j", (titles, text) => {
  expect(totalText(titles)).toBe(text);
});
