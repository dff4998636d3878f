import { expect, it } from "vitest";
import { descontoManual, desvioDePreco, excessOf, fraseDosMotivos, isReleased, limitsOf } from "./limits.ts";

const sales = { descontoMaximo: 10, limiteVariacaoPrecoMin: 10, limiteVariacaoPrecoMax: 5, variacaoPrecoExigeLiberacao: true };

it("counts only the discount that the seller typed, cut after two decimals", () => {
  const line = { id: "1", valorSubtotal: 300, descontoValor: 200 };
  expect(descontoManual(line, {})).toBe(66.66);
  expect(descontoManual({ ...line, valorSubtotal: 0 }, {})).toBe(0);
  const shares = { cupomAplicado: { itens: [{ itemId: "1", valor: 150 }, { itemId: "1", valor: 9, servico: true }] }, descontoAplicado: { itens: [{ itemId: "1", valor: 50 }] } };
  expect(descontoManual(line, shares)).toBe(0);
});

it("lets prices move inside the variation, and checks only what is switched on", () => {
  const limits = limitsOf(sales, undefined);
  const deviation = (valorUnitario: number, more = {}) => desvioDePreco({ valorUnitario, valorUnitarioOriginal: 100, ...more }, limits);
  expect([deviation(89.99), deviation(90), deviation(150), deviation(0, { comodato: true }), deviation(50, { composto: true })]).toEqual([-10.01, 0, 0, 0, 0]);
});

it("takes the seller's own limits before the company's", () => {
  expect(limitsOf(sales, { descontoMaximo: 15, limiteVariacaoPrecoMin: 0 })).toEqual({ desconto: 15, abaixo: 10, acima: 0 });
});

it("releases up to the percent that was granted", () => {
  const limits = limitsOf(sales, undefined);
  const order = (descontoValor: number) => ({ valorSubtotal: 300, descontoValor, liberacao: { descontoPercentual: 20 } });
  expect(excessOf(order(30), limits).desconto).toBe(0);
  expect(isReleased(excessOf(order(60), limits), order(60))).toBe(true);
  expect(isReleased(excessOf(order(75), limits), order(75))).toBe(false);
  expect(fraseDosMotivos({ desconto: 20, abaixo: 11, acima: 0 })).toBe("desconto acima do limite e preço fora da variação permitida");
});
