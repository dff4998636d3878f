/*
 * Checks instalmentsOf by worked sums: how cents are split, where due dates come from, and what
 * the acquirer keeps.
 */
import { expect, it } from "vitest";
import { instalmentsOf } from "./instalments.ts";

it("splits a payment into instalments by the method's plan, typed dates or months", () => {
  const days = (parts: ReturnType<typeof instalmentsOf>) =>
    parts.map(({ vencimento, valor }) => [vencimento!.slice(0, 10), valor]);
  const plan = {
    parcelas: [
      { dias: 30, taxa: 2 },
      { dias: 60, taxa: 3 },
    ],
    taxaValorFixo: 0.4,
  };
  const parts = instalmentsOf(10001, 2, "2026-01-31", plan);
  // 10001 cents don't halve evenly, so the first part gets the odd cent. From 31 January, 30 days
  // lead to 2 March and 60 to 1 April.
  expect(days(parts)).toEqual([
    ["2026-03-02", 50.01],
    ["2026-04-01", 50],
  ]);
  // 2% of 50.01 is rounded to 1.00, 3% of 50 is 1.50; the fixed fee is charged once, on the first
  // part.
  expect(parts.map(({ taxaAdmValor, taxaValorFixo }) => [taxaAdmValor, taxaValorFixo])).toEqual([
    [1, 0.4],
    [1.5, 0],
  ]);
  // Two typed dates make two parts, although the count says 1.
  expect(
    days(instalmentsOf(9000, 1, "2026-01-31", {}, ["2026-02-05T03:00:00.000Z", "2026-03-05T03:00:00.000Z"])),
  ).toEqual([
    ["2026-02-05", 45],
    ["2026-03-05", 45],
  ]);
  expect(days(instalmentsOf(9000, 3, "2026-01-01"))).toEqual([
    ["2026-01-31", 30],
    ["2026-03-02", 30],
    ["2026-04-01", 30],
  ]);
  expect(days(instalmentsOf(9000, 1, "2026-01-01"))).toEqual([["2026-01-01", 90]]);
  // A single part without a plan falls due after the acquirer's days, but only if the type is
  // passed on.
  const dueOf = (tipoPagamento: string) =>
    days(instalmentsOf(9000, 1, "2026-01-01", { tipoPagamento, adquirenteDiasRecebimentoTotal: 1 }));
  expect(dueOf("CARTAO DEBITO"), "when the acquirer pays").toEqual([["2026-01-02", 90]]);
  expect(dueOf("CARTEIRA DIGITAL"), "when the delivery app pays").toEqual([["2026-01-02", 90]]);
  expect(dueOf("CREDIARIO"), "which was once a card").toEqual([["2026-01-01", 90]]);
});

it("takes all instalments from an acquirer that pays in advance at once, for his further fee", () => {
  const method = {
    tipoPagamento: "CARTAO CREDITO",
    taxaAdm: 3,
    parcelas: [{ dias: 30 }, { dias: 60, taxa: 4 }],
    taxaAntecipacao: 1.5,
    adquirenteDiasRecebimentoTotal: 1,
  };
  const told = (terms: object) =>
    instalmentsOf(20_000, 2, "2026-01-01", { ...method, ...terms }).map(({ vencimento, taxaAdmValor }) => [
      vencimento!.slice(0, 10),
      taxaAdmValor,
    ]);
  // Each half is 100.00: 3% + 1.5% gives 4.50, and the second part's own 4% + 1.5% gives 5.50.
  expect(told({})).toEqual([
    ["2026-01-02", 4.5],
    ["2026-01-02", 5.5],
  ]);
  const usual = [
    ["2026-01-31", 3],
    ["2026-03-02", 4],
  ];
  // Without an advance fee the single acquirer day is ignored and the plan's 30 and 60 days count
  // again.
  expect(told({ taxaAntecipacao: 0 })).toEqual(usual);
  expect(told({ tipoPagamento: "CREDIARIO" }), "which was once a card").toEqual(usual);
});
