import { expect, it } from "vitest";
import {
  countForms,
  firstDue,
  formOf,
  payFrom,
  type PaymentForm,
  placeRest,
  readForms,
  receiptOf,
  renewForms,
  summarize,
} from "./paymentForms";

const cashMethod = { id: "cash", nome: "DINHEIRO", tipoPagamento: "DINHEIRO" };
const pixMethod = { id: "pix", nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5 };
const forms = () =>
  [formOf(cashMethod), formOf(pixMethod), formOf({ id: "card", tipoPagamento: "CARTAO DEBITO" })] as [
    PaymentForm,
    PaymentForm,
    PaymentForm,
  ];

it("moves the amount that it placed, and never one that was typed", () => {
  const all = forms();
  const [cash, pix, card] = all;
  placeRest(all, cash, 10000, true);
  placeRest(all, pix, 10000, true);
  expect(all.map(({ valor }) => valor)).toEqual([null, 95, null]);
  card.valor = 40;
  placeRest(all, pix, 10000, true);
  expect(all.map(({ valor }) => valor)).toEqual([null, 57, 40]);
  expect(summarize(all, 10000, true)).toEqual({ discount: 300, paid: 9700, missing: 0, change: 0 });
});

it("counts the forms in the order in which they are recorded", () => {
  const [cash, pix] = forms();
  cash.valor = pix.valor = 50;
  expect(summarize([pix, cash], 10000, true)).toMatchObject({ discount: 263, change: 263 });
  pix.cobrancaPresencial = true;
  // In person it comes last, wherever it is listed.
  expect(countForms([pix, cash], 10000, true).map(({ form, discount, paid }) => [form.id, discount, paid])).toEqual([
    ["cash", 0, 5000],
    ["pix", 250, 4750],
  ]);
});

it("lets the customer choose when he pays first: the others follow the plan, or the same day of the next months", () => {
  const form = (...dias: number[]) => ({
    ...formOf({ id: "house", tipoPagamento: "CREDIARIO", parcelas: dias.map((days) => ({ dias: days })) }),
    quantidadeParcelas: dias.length,
  });
  const due = (own: PaymentForm) => own.vencimentos.map((day) => day.slice(0, 10));
  const [monthly, fortnightly] = [form(30, 60, 90), form(15, 30)];
  for (const own of [monthly, fortnightly]) payFrom(own, "2027-01-31");
  expect([due(monthly), due(fortnightly), firstDue(monthly)]).toEqual([
    ["2027-01-31", "2027-02-28", "2027-03-31"],
    ["2027-01-31", "2027-02-15"],
    "2027-01-31",
  ]);
  placeRest([monthly, fortnightly], monthly, 10000, true);
  payFrom(monthly, null);
  expect(due(monthly)).toEqual([]);
  // What was said of it keeps the amount there.
  placeRest([monthly, fortnightly], fortnightly, 10000, true);
  expect([monthly.valor, fortnightly.valor]).toEqual([100, null]);
});

it("gives change for cash alone", () => {
  const [cash, , card] = forms();
  cash.valor = 100;
  expect(summarize([cash], 6150, true)).toEqual({ discount: 0, paid: 10000, missing: 0, change: 3850 });
  expect(summarize([{ ...cash, valor: 20 }], 6150, true).missing).toBe(4150);
  card.valor = 80;
  expect(countForms([card], 6150, true)[0]!.paid).toBe(6150);
});

it("opens with the methods that the tab remembers, and keeps what was typed when they change", () => {
  const stored = readForms(JSON.stringify([{ ...forms()[1], valor: 9, paymentId: "old" }]), "tef");
  expect(stored[0]).toMatchObject({ id: "pix", valor: null, descontoPercentual: 5 });
  stored[0]!.valor = 30;
  const renewed = renewForms(stored, [formOf(cashMethod), formOf({ ...pixMethod, descontoPercentual: 3 })]);
  expect(renewed.map(({ id, valor, descontoPercentual }) => [id, valor, descontoPercentual])).toEqual([
    ["cash", null, 0],
    ["pix", 30, 3],
  ]);
  expect([readForms("{}", "pos"), readForms("…", "pos"), readForms(null, "pos")]).toEqual([[], [], []]);
});

it("keeps a single receipt alone, else both copies", () => {
  const answer = { comprovanteViaCliente: "C", comprovanteViaEstabelecimento: "E" } as Parameters<typeof receiptOf>[0];
  expect([receiptOf(answer), receiptOf({ ...answer, comprovanteViaUnica: "U" })]).toEqual(["C\n\nE", "U"]);
});
