/*
 * Pins how a supplier's unit becomes a stock factor: from the name and units alone, from the
 * factor of an earlier note, and from the price beside a known cost. A 0 means that nothing is
 * converted.
 */
import { expect, it } from "vitest";
import { factorAfter, stockFactor } from "./stockUnits";

// Sides are scaled by the longer one: 3300 X 2140 is read as millimetres, so 3.3 × 2.14 gives
// 7.062.
it.each([
  ["FARINHA TRIGO SC 25KG", "SC", "KG", 25],
  ["ARROZ FD 6X5 KG", "FD", "KG", 30],
  ["MANTEIGA 0,5kg", "UN", "KG", 0.5],
  ["FARINHA TRIGO SC 25KG", "KG", "KG", 0],
  ["FARINHA TRIGO SC 25KG", "SC", "UN", 0],
  ["OVO BRANCO CX 30 DZ", "CX", "KG", 0],
  ["FERMENTO BIOLOGICO", "KG", "G", 1000],
  ["ADUBO NPK 20-05-20", "TN", "KG", 1000],
  ["FERMENTO BIOLOGICO 0,5KG", "UN", "G", 500],
  ["SAPATO SOCIAL", "PAR", "UN", 0],
  ["NPK 20-05-20 SC 50KG", "TON", "SC", 20],
  ["MILHO GRAO SACA 60 KG", "KG", "SC", 0],
  ["QUEIJO PRATO 4KG", "KG", "UN", 0],
  ["CHAPA GRANITO SAO GABRIEL 2CM 2,80X1,80", "PC", "M2", 5.04],
  ["VIDRO TEMPERADO 8MM 3300 X 2140 X 8", "CH", "M²", 7.062],
  ["MDF BRANCO TX 2,75X1,84X15MM", "CH", "M2", 5.06],
  ["GRANITO POLIDO 2,80X1,80X2,0CM", "PC", "M2", 5.04],
  ["PISO ESMALTADO 60X60 CX 2,16M2", "CX", "M2", 2.16],
  ["MARMORE TRAVERTINO 2,50 X 1,60 M2", "PC", "M2", 4],
  ["PORCELANATO 120X120", "CX", "M2", 0],
  ["CHAPA GRANITO 2,80X1,80", "M2", "M2", 0],
  ["GRAMA SINTETICA ROLO 2X10", "MT", "M2", 0],
])("%s, sold by %s and kept in %s, counts %d", (produtoNomeNfe, un, stockUnit, factor) => {
  // Equal quantities in the same unit tell nothing about packing, so the name has to; without a
  // cost, bare piece counts are ignored.
  expect(stockFactor({ produtoNomeNfe, un, quantidade: 4, unTribNfe: un, quantidadeTribNfe: 4 }, stockUnit)).toBe(
    factor,
  );
});

it.each([
  ["SABONETE 90G CX C/12", "CX", 12],
  ["SABONETE 90G CX C/24", "CX", 24],
  ["SABONETE 90G", "UN", 0],
  ["SABONETE FLOR 90G", "CX", 12],
])("after a box of 12, %s by %s counts %d", (produtoNomeNfe, un, factor) => {
  // Only the number equal to the old factor may differ: "C/24" gives 24, while a reworded name
  // keeps 12.
  const before = { produtoNomeNfe: "SABONETE 90G CX C/12", un: "CX", conversaoFator: 12 };
  expect(factorAfter(before, { produtoNomeNfe, un }, "UN")).toBe(factor);
});

// 19.5 / 0.5 is 39, within half above 30, so 30 holds; 10.5 / 7.7 is 1.36, nearer to 1 than to 2,
// so 0.
it.each([
  ["CERV LATA 350ML CX C/12", "CX", 37.2, 3.05, 12],
  ["OLEO SOJA 900ML CX20", "CX", 122, 6.05, 20],
  ["REFRIG COLA 2L C/6", "PCT", 46.2, 7.6, 6],
  ["OVO BRANCO GRANDE BDJ 30UN", "BDJ", 19.5, 0.5, 30],
  ["BISCOITO 20G", "CX", 36, 1.5, 0],
  ["PAPEL TOALHA C/2", "PCT", 10.5, 7.7, 0],
  ["REFRIG COLA 2L C/6", "PCT", 7.7, 7.6, 0],
  ["CERV LATA 350ML CX C/12", "CX", 37.2, 0, 0],
  ["SABAO 5 BARRAS 12", "UN", 36, 3, 0],
  ["ADUBO 04-14-08", "TN", 2400, 120, 0],
])("%s by %s for %d, where a piece costs %d, counts %d", (produtoNomeNfe, un, valorUnitario, cost, factor) => {
  expect(stockFactor({ produtoNomeNfe, un, valorUnitario }, "UN", cost)).toBe(factor);
});
