/*
 * Checks by worked sums what settleOrder derives from lines, discounts, payments and commission
 * rates, and what the functions that read payments make of the result. Documents hold decimal
 * amounts while the helpers return whole cents, hence 3850 beside 61.5. Several cases share the
 * coffee and cheese lines, so a changed price there shifts their expected values.
 */
import { expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  changeCents,
  changeText,
  isCovered,
  keptCents,
  openCents,
  sellersDiscount,
  settleOrder,
  totaisPorNatureza,
} from "./totals.ts";

/**
 * 3 × 18.90 less 1.70 makes 55.00; with the 80.00 of cheese that is 135.00, of which 13.50 is a
 * tenth.
 */
const coffee = { id: "1", quantidade: 3, valorUnitario: 18.9, descontoValor: 1.7 };
const cheese = { id: "2", quantidade: 1.25, valorUnitario: 64 };

it("adds up lines, discount, surcharge and freight, and shares the discount over the lines", () => {
  const order = settleOrder({ produtos: [coffee, cheese] });
  expect([order.produtos!.map(({ valorTotal }) => valorTotal), order.valorTotal]).toEqual([[55, 80], 135]);
  // Surcharge and freight raise the total but not the shares: 135 + 2 + 10 - 13.50 = 133.50.
  const cheaper = settleOrder({ ...order, descontoValor: 13.5, acrescimoValor: 2, valorFrete: 10 });
  expect(cheaper.produtos!.map(({ descontoRateado }) => descontoRateado)).toEqual([5.5, 8]);
  expect([cheaper.valorSubtotal, cheaper.valorTotal]).toEqual([135, 133.5]);
});

it("closes with the cash that covers the rest, and knows the change", () => {
  const card = { valorPago: 60, situacao: "EFETIVADO" };
  const half = settleOrder({
    produtos: [coffee, cheese],
    descontoValor: 13.5,
    pagamentos: [card, { valorPago: 500, situacao: "LANCADO" }],
  });
  // The 500 that is only entered leaves 121.50 - 60 = 61.50 owed; it counts only with withEntered.
  expect([half.divida, isCovered(half), openCents(half, { withEntered: true })]).toEqual([61.5, false, 0]);
  const paid = settleOrder({ ...half, pagamentos: [card, { valorPago: 100, situacao: "EFETIVADO" }] });
  expect([isCovered(paid), changeCents(paid), paid.divida]).toEqual([true, 3850, 0]);
  const cash = [20, 100].map((valorPago) => ({
    id: String(valorPago),
    valorPago,
    tipoPagamento: "DINHEIRO",
    situacao: "EFETIVADO",
  }));
  const sold = { valorTotal: 71.44, pagamentos: cash };
  // Of 120.00 in cash 48.56 goes back, all from the later payment, which keeps 51.44.
  expect(cash.map((payment) => keptCents(sold, payment))).toEqual([2000, 5144]);
  // Nothing paid would cover nothing owed, so a document without lines is ruled out separately.
  expect(isCovered(settleOrder({}))).toBe(false);
});

it("shares 9,95 over 500 equal items in whole cents", () => {
  const produtos = Array.from({ length: 500 }, (_, index) => ({
    id: String(index),
    quantidade: 1,
    valorUnitario: 1.99,
  }));
  const order = settleOrder({ produtos, descontoValor: 9.95 });
  const shares = order.produtos!.map(({ descontoRateado }) => descontoRateado);
  // 995 cents over 500 lines come to 1.99 each: 495 × 2 + 5 × 1 = 995, with no cent lost.
  expect([
    order.valorSubtotal,
    shares.filter((value) => value === 0.02).length,
    shares.filter((value) => value === 0.01).length,
  ]).toEqual([995, 495, 5]);
});

it("pays commission on what the customer pays, and leaves typed commissions alone", () => {
  const order = settleOrder(
    { produtos: [coffee, { ...cheese, comissaoManual: true, comissaoValor: 7 }], descontoValor: 13.5 },
    () => 10,
  );
  // Coffee earns 10 % of 55.00 - 5.50, so 4.95. The typed 7 stays because that line has no
  // percentage to recalculate from.
  expect([order.produtos!.map(({ comissaoValor }) => comissaoValor), order.comissaoValor]).toEqual([[4.95, 7], 11.95]);
});

it("charges nothing for what is lent, and never less than nothing", () => {
  const order: PedidoJson = {
    produtos: [
      { ...cheese, comodato: true },
      { ...coffee, descontoValor: 99 },
    ],
    descontoValor: 5,
  };
  // Lent cheese counts 0 and the coffee's 56.70 - 99 stops at 0, so the document's discount finds
  // nothing to reduce.
  expect(settleOrder(order)).toMatchObject({ valorSubtotal: 0, valorTotal: 0 });
});

it("leaves the discounts of payment methods out of the seller's", () => {
  const pagamentos = [
    { situacao: "EFETIVADO", descontoValor: 5 },
    { situacao: "CANCELADO", descontoValor: 9 },
  ];
  // The cancelled payment's 9 is not deducted: 20 - 5 = 15.00.
  expect(sellersDiscount({ descontoValor: 20, pagamentos })).toBe(1500);
});

it("adds up services by their nature", () => {
  const servicos = [
    { categoria: "SERVICO_CATEGORIA_OUTROS", total: 5 },
    { categoria: "SERVICO_CATEGORIA_DESLOCAMENTO", total: 30.1 },
    { categoria: "SERVICO_CATEGORIA_DESLOCAMENTO", total: 0.2 },
    { categoria: "SERVICO_CATEGORIA_TERCEIROS", total: 0 },
    { total: 80 },
  ] as const;
  // The order is that of the natures, not of the input; a zero sum and the line without a category
  // drop out.
  expect(totaisPorNatureza({ servicos: [...servicos] })).toEqual([
    { label: "Deslocamento", value: 30.3 },
    { label: "Outros custos", value: 5 },
  ]);
});

it("gives change in the currency of the cash that came last", () => {
  const cash = { situacao: "EFETIVADO", tipoPagamento: "DINHEIRO" };
  const reais = { ...cash, id: "r", valorPago: 10 };
  const dollars = {
    ...cash,
    id: "d",
    valorPago: 108.64,
    moedaTipoRecebimento: "USD",
    moedaCotacao: 5.4321,
    valorTipoMoeda: 20,
  };
  const change = (...pagamentos: object[]) => changeText({ valorTotal: 54.9, pagamentos });
  // Change is 63.74. With dollars last, 44.90 is kept, or $ 8.27 of 20. With reais last, their
  // 10.00 goes back first and the dollars give the rest.
  expect([change(reais, dollars), change(dollars, reais), change({ ...reais, valorPago: 54.9 })]).toEqual([
    "$ 11,73",
    "R$ 10,00 e $ 9,89",
    "",
  ]);
});
