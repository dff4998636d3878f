import { expect, it } from "vitest";
import { descontoManual, desvioDePreco, fraseDosMotivos, limitsOf, lowerOf, termsOf, unreleased } from "./limits.ts";

const sales = {
  descontoMaximo: 10,
  limiteVariacaoPrecoMin: 10,
  limiteVariacaoPrecoMax: 5,
  variacaoPrecoExigeLiberacao: true,
};

it("counts only the discount that the seller typed, cut after two decimals", () => {
  const line = { id: "1", valorSubtotal: 300, descontoValor: 200 };
  expect(descontoManual(line, {})).toBe(66.66);
  expect(descontoManual({ ...line, valorSubtotal: 0 }, {})).toBe(0);
  const shares = {
    cupomAplicado: {
      itens: [
        { itemId: "1", valor: 150 },
        { itemId: "1", valor: 9, servico: true },
      ],
    },
    descontoAplicado: { itens: [{ itemId: "1", valor: 50 }] },
  };
  expect(descontoManual(line, shares)).toBe(0);
});

it("lets prices move inside the variation, and checks only what is switched on", () => {
  const limits = limitsOf(sales, undefined);
  const deviation = (valorUnitario: number, more = {}) =>
    desvioDePreco({ valorUnitario, valorUnitarioOriginal: 100, ...more }, limits);
  expect([
    deviation(89.99),
    deviation(90),
    deviation(150),
    deviation(0, { comodato: true }),
    deviation(50, { composto: true }),
  ]).toEqual([-10.01, 0, 0, 0, -50]);
});

it("takes the seller's own limits before the company's", () => {
  expect(limitsOf(sales, { descontoMaximo: 15, limiteVariacaoPrecoMin: 0 })).toEqual({
    desconto: 15,
    abaixo: 10,
    acima: 0,
  });
});

it("two discounts within the limit, on a line and on the whole, need a release together", () => {
  const limits = { desconto: 10, abaixo: 0, acima: 0 };
  const order = (descontoValor: number, ofLine: number) => ({
    valorSubtotal: 200,
    descontoValor,
    produtos: [
      { id: "1", valorSubtotal: 100, descontoValor: ofLine },
      { id: "2", valorSubtotal: 100 },
    ],
  });
  expect(
    [order(20, 0), order(10, 10), order(11, 10), order(0, 10)].map((one) => unreleased(one, limits).desconto),
  ).toEqual([0, 0, 10.5, 0]);
});

it("a lower price and a discount on it, each within its limit, need a release together", () => {
  const limits = { desconto: 10, abaixo: 10, acima: 0 };
  const wanted = (ofLine: number, ofWhole: number) => ({
    produtos: [
      {
        id: "1",
        quantidade: 2,
        valorUnitario: 90,
        valorUnitarioOriginal: 100,
        valorSubtotal: 180,
        descontoValor: ofLine,
      },
    ],
    valorSubtotal: 180 - ofLine,
    descontoValor: ofWhole,
  });
  expect([wanted(0, 0), wanted(18, 0), wanted(0, 18)].map((one) => unreleased(one, limits))).toEqual(
    [0, 19, 19].map((desconto) => ({ desconto, abaixo: 0, acima: 0 })),
  );
});

const clock = {
  id: "1",
  produtoId: "clock",
  nome: "Relógio",
  quantidade: 2,
  valorUnitario: 90,
  valorUnitarioOriginal: 100,
  valorSubtotal: 180,
  descontoValor: 36,
};

it("a release covers the lines that it was given for, and less", () => {
  const limits = { desconto: 10, abaixo: 5, acima: 5 };
  const order = { produtos: [clock], valorSubtotal: 144, descontoValor: 0 };
  expect(unreleased(order, limits)).toEqual({ desconto: 20, abaixo: 10, acima: 0 });
  const rest = (line: object, more: object = {}) => {
    const { desconto, abaixo, acima } = unreleased(
      { ...order, liberacao: termsOf(order), produtos: [{ ...clock, ...line }], ...more },
      limits,
    );
    return [desconto, abaixo, acima];
  };
  const covered: object[] = [
    {},
    { quantidade: 1, valorSubtotal: 90, descontoValor: 18 },
    { valorUnitario: 95, valorSubtotal: 190, descontoValor: 38 },
    { id: "entered again" },
  ];
  for (const line of covered) expect(rest(line), JSON.stringify(line)).toEqual([0, 0, 0]);
  expect(rest({ descontoValor: 45 })).toEqual([25, 10, 0]);
  expect(rest({ quantidade: 3, valorSubtotal: 270, descontoValor: 54 })).toEqual([20, 10, 0]);
  expect(rest({ valorUnitario: 80, valorSubtotal: 160, descontoValor: 32 })).toEqual([20, 20, 0]);
  expect(rest({ produtoId: "cabinet" })).toEqual([20, 10, 0]);
  expect(rest({}, { produtos: [clock, { ...clock, id: "2" }] }), "once").toEqual([20, 10, 0]);
  expect(rest({}, { descontoValor: 30 }), "on the whole").toEqual([20.83, 0, 0]);
});

it("the stricter of two limits counts, and 0 is none", () => {
  expect(lowerOf({ desconto: 10, abaixo: 0, acima: 0 }, { desconto: 60, abaixo: 5, acima: 0 })).toEqual({
    desconto: 10,
    abaixo: 5,
    acima: 0,
  });
});

it("names the reasons", () =>
  expect(fraseDosMotivos({ desconto: 20, abaixo: 11, acima: 0 })).toBe(
    "desconto acima do limite e preço fora da variação permitida",
  ));
