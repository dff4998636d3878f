// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { isValidCnpj } from "@/core/format/text";
import { adquirentes } from "./adquirentes";
import { FormaPagamentoService } from "./FormaPagamentoService";
import { instalmentPlan } from "./paymentMethods";

beforeEach(() => setActivePinia(createPinia()));

it.each([
  [{ disponivelVenda: "true" }, { disponivelVenda: true, filter: {} }],
  [
    { disponivelVenda: "false" },
    { filter: { conditions: [{ fieldName: "disponivelVenda", operator: "EQUALS", value: "false" }] } },
  ],
  [{ disponivelVenda: "" }, { filter: {} }],
  [{ conditions: [{ fieldName: "disponivelCheckout", value: true }] }, { checkoutAvailable: true, filter: {} }],
  [
    { main: "pix", tipoPagamento: "PIX", ids: ["1"] },
    {
      ids: ["1"],
      filter: { main: "pix", conditions: [{ fieldName: "tipoPagamento", operator: "EQUALS", value: "PIX" }] },
    },
  ],
])("asks for %o", (params, request) =>
  expect(new FormaPagamentoService().buildListRequest(params as never)).toEqual(request),
);

it("offers for the checkout what is marked for it or has a gateway", async () => {
  const service = new FormaPagamentoService();
  const paymentMethodList = [
    { id: "1", nome: "Pix", disponivelCheckout: true },
    { id: "2", nome: "Boleto", integration: { id: "i" } },
    { id: "3", nome: "Dinheiro" },
  ];
  vi.spyOn(service, "call").mockResolvedValue({ paymentMethodList });
  expect(await service.formasPagamentoDisponivelCheckout()).toEqual([
    { text: "Pix", value: "1" },
    { text: "Boleto", value: "2" },
  ]);
});

it.each([
  [
    [{ id: "card" }, { id: "cash", tipoPagamento: "DINHEIRO" }, { id: "pix" }],
    ["cash", "card", "pix"],
  ],
  [
    [{ id: "pix", padrao: true }, { id: "card" }, { id: "cash", tipoPagamento: "DINHEIRO" }],
    ["pix", "card", "cash"],
  ],
])("offers at the counter the usual method first, else cash", async (paymentMethodList, expected) => {
  const service = new FormaPagamentoService();
  vi.spyOn(service, "call").mockResolvedValue({ paymentMethodList });
  expect((await service.formasPagamentoDisponivelVenda()).map(({ id }) => id)).toEqual(expected);
});

it("completes what a received record lacks, and leaves what it says", () => {
  const service = new FormaPagamentoService();
  service.setRecord({
    id: "1",
    parcelas: "x" as never,
    antifraudPolicy: { holdPaymentWhilePending: false },
    manualReviewPolicy: {},
  });
  expect(service.record).toMatchObject({
    parcelas: [],
    integration: {
      gateway: null,
      modalidadeCartao: "MODALIDADE_CARTAO_TRANSPARENTE",
      gatewayPix: { chavePix: null, certificadoPix: { validade: null } },
    },
    antifraudPolicy: { holdPaymentWhilePending: false, criteria: { checkoutOnly: true, paymentTypes: [] } },
    manualReviewPolicy: { holdPaymentWhilePending: true },
  });
});

it("fills the plan at even intervals and keeps typed fees", () => {
  expect(
    instalmentPlan(2, 30, [{ id: "a", taxa: 2.5, dias: 5 }]).map(({ id, dias, taxa }) => [id, dias, taxa]),
  ).toEqual([
    ["a", 30, 2.5],
    ["2", 60, 0],
  ]);
});

it("knows acquirers by valid documents", () =>
  expect(adquirentes.filter(({ cnpj }) => !isValidCnpj(cnpj))).toEqual([]));
