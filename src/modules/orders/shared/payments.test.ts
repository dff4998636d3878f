import { expect, it } from "vitest";
import { discountsOfForms, givenBack, onCancelling } from "./payments.ts";

it.each([
  // remaining, forms, [discount, paid] of each
  [10000, [{ valor: 95, descontoPercentual: 5 }], [[500, 9500]]],
  [10000, [{ valor: 150, descontoPercentual: 10, tipoPagamento: "DINHEIRO" }], [[1000, 15000]]],
  [
    10000,
    [{ valor: 50, descontoPercentual: 10 }, { valor: 44.44 }],
    [
      [556, 5000],
      [0, 4444],
    ],
  ],
  [
    10000,
    [
      { valor: 0, descontoPercentual: 10 },
      { valor: 100, descontoPercentual: 10 },
    ],
    [
      [0, 0],
      [1000, 9000],
    ],
  ],
])("takes the methods' discounts off %i", (open, forms, expected) => {
  expect(discountsOfForms(open, forms).map(({ discount, paid }) => [discount, paid])).toEqual(expected);
});

it("tells whoever cancels a sale what was paid, and what becomes of it", () => {
  const paid = (formaPagamentoNome: string, tipoPagamento: string, valorPago: number, more = {}) => ({
    id: formaPagamentoNome,
    situacao: "EFETIVADO",
    formaPagamentoNome,
    tipoPagamento,
    valorPago,
    ...more,
  });
  const pagamentos = [
    paid("Pix", "PIX", 142.37, { pagamentoOnlineId: "p" }),
    paid("Débito", "CARTAO DEBITO", 10),
    paid("Carnê", "CREDIARIO", 20),
    paid("Boleto", "BOLETO", 5, { pagamentoOnlineId: "b" }),
    { ...paid("Pix antigo", "PIX", 7), situacao: "CANCELADO" },
    paid("Dinheiro", "DINHEIRO", 50),
  ];
  // Of the cash, 20.00 were given back as change.
  expect(givenBack({ valorTotal: 207.37, pagamentos }).map((text) => text.replace(/\s/g, " "))).toEqual([
    "R$ 142,37 em Pix: é devolvido ao cliente",
    "R$ 10,00 em Débito: cancele também na maquininha",
    "R$ 20,00 em Carnê: a conta a receber é cancelada",
    "R$ 5,00 em Boleto: é devolvido ao cliente",
    "R$ 30,00 em Dinheiro: devolva ao cliente",
  ]);
});

it("says of goods that are on their way or with the customer that they are not in stock again yet", () => {
  const order = { tipo: "ped", situacao: "FECHADO", produtos: [{ id: "a" }] };
  const [yesterday, now] = [86_400_000, 0].map((ago) => new Date(Date.now() - ago).toISOString());
  const told = [
    { acompanhamento: { code: "EM_ROTA" } },
    { dataHoraEntrega: yesterday },
    { dataHoraEntrega: now },
    { acompanhamento: { code: "SEPARACAO" } },
  ].map((more) => onCancelling({ ...order, ...more }).join());
  expect(told.map((text) => text.startsWith("A mercadoria já saiu"))).toEqual([true, true, false, false]);
});

it("says that a contract goes on when only a month of it is cancelled", () => {
  const contract = { status: "CONTRACT_STATUS_ACTIVE", recurrenceDueDate: "2027-05-19T03:00:00.000Z" } as const;
  const told = [
    contract,
    { ...contract, autoRenewDisabled: true },
    { ...contract, status: "CONTRACT_STATUS_CANCELED" },
  ];
  expect(told.map((own) => onCancelling({ contract: own } as object).join())).toEqual([
    expect.stringContaining("a partir de 19/05/2027"),
    "",
    "",
  ]);
});
