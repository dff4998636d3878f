/*
 * Checks debt arithmetic on one sample title, whose members each case overrides. Payments are
 * booked by dividing them over the debt of their day, so a later debt depends on the earlier ones
 * and payments must be added in order. Amounts are compared in currency units or in cents, and
 * days are passed in, except where the clock itself is tested.
 */
import "../../../core/zone.ts";
import { expect, it, vi } from "vitest";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { startOf } from "../../../../src/core/money/days.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { debtOn, divide, isPast, settled } from "./debt.ts";

/**
 * Due on a Tuesday, so no weekend shifts it. Late, it costs 6.00 once and 0.10 a day.
 */
const title = (members: ContasJson = {}): ContasJson => ({
  valor: 300,
  vencimento: startOf("2026-11-10"),
  multaPercentual: 2,
  jurosMesPercentual: 1,
  ...members,
});

/** The title after a payment on a day, as the gateway books it. */
const paid = (before: ContasJson, valor: number, day: string): ContasJson => ({
  ...before,
  pagamentos: [
    ...(before.pagamentos ?? []),
    { valor, dataHora: startOf(day), situacao: "LANCADO", ...divide(toCents(valor), debtOn(before, day)) },
  ],
});

const owed = (record: ContasJson, day: string) => {
  const { open, fine, interest, total } = debtOn(record, day);
  return [open, fine, interest, total].map((cents) => cents / 100);
};

it("charges fine and interest, covers them first, and goes on with what is open", () => {
  // Ten days late: 2% of 300 is 6, and 1% a month for 10 of 30 days is 1. Of the 107 paid, 7 cover
  // these and 100 the principal. The fine doesn't come back; a day's interest on 200 rounds to
  // 0.07.
  expect(owed(title(), "2026-11-20")).toEqual([300, 6, 1, 307]);
  const part = paid(title(), 107, "2026-11-20");
  expect(owed(part, "2026-11-20")).toEqual([200, 0, 0, 200]);
  expect(owed(part, "2026-11-21")).toEqual([200, 0, 0.07, 200.07]);
  const rest = paid(part, 200.07, "2026-11-21");
  expect(settled(rest, "2026-12-30")).toMatchObject({
    situacao: "QUITADO",
    divida: 0,
    totalPago: 307.07,
    situacaoDias: "Quitada",
  });
});

// With eight days late and interest from the fifth, four days count: 0.40. The fine needs ten. A
// discount of 5% takes 15 off 300.
it.each([
  ["on the due date", {}, "2026-11-10", 300],
  ["due on a Saturday, paid on Monday", { vencimento: startOf("2026-11-14") }, "2026-11-16", 300],
  ["due on a Saturday, paid on Tuesday: three days", { vencimento: startOf("2026-11-14") }, "2026-11-17", 306.3],
  ["the daily amount goes before the rates", { jurosDiaValor: 0.5, jurosDiaPercentual: 9 }, "2026-11-20", 311],
  ["the daily rate goes before the monthly one", { jurosDiaPercentual: 0.1 }, "2026-11-20", 309],
  [
    "interest from the fifth day, fine from the tenth",
    { jurosDiasAposVencimento: 5, multaDiasAposVencimento: 10 },
    "2026-11-18",
    300.4,
  ],
  ["a discount until two days before", { descontoDiaPercentual: 5, descontoDiasAteVencimento: 2 }, "2026-11-08", 285],
  ["and no longer", { descontoDiaPercentual: 5, descontoDiasAteVencimento: 2 }, "2026-11-09", 300],
])("%s", (_, members, day, total) => expect(debtOn(title(members), day).total / 100).toBe(total));

it("takes what was due on Sunday, and its boleto, for good until Monday is over", () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2027-04-05T15:00:00Z") });
  expect(["2027-04-02", "2027-04-04"].map((day) => isPast(startOf(day)))).toEqual([true, false]);
  vi.useRealTimers();
});

it("lets a discount settle the title, and no part of it when only a part is paid", () => {
  // The discount of 10 counts only if the payment settles the title: 290 does, while 100 leaves
  // the full 200.
  const early = title({ descontoDiaValor: 10 });
  expect(settled(paid(early, 290, "2026-11-05"), "2026-11-06")).toMatchObject({ situacao: "QUITADO", totalPago: 290 });
  expect(debtOn(paid(early, 100, "2026-11-05"), "2026-11-10").open / 100).toBe(200);
});

it("lets off as much for two payments in time as for one", () => {
  const early = title({ descontoDiaPercentual: 5, descontoDiasAteVencimento: 5 });
  const part = paid(early, 100, "2026-11-05");
  // 5% of 300 is 15, so 285 less 100 leaves 185 on the last day of the discount, and 200 after it.
  expect([debtOn(part, "2026-11-05").total, debtOn(part, "2026-11-06").total]).toEqual([185_00, 200_00]);
  expect(settled(paid(part, 185, "2026-11-05"), "2026-11-20")).toMatchObject({ situacao: "QUITADO", totalPago: 285 });
  // His note withheld 60, and was cancelled after he had paid the rest.
  const withheld = { valorDesconto: 60, dataHora: startOf("2026-11-04"), situacao: "LANCADO" } as const;
  // With 60 withheld, 5% of 240 leaves 228 to pay. Without that note the discount is 15 again, and
  // 285 less 228 leaves 57.
  const { pagamentos = [] } = paid({ ...early, pagamentos: [withheld] }, 228, "2026-11-05");
  expect(debtOn({ ...early, pagamentos: pagamentos.slice(1) }, "2026-11-05").total).toBe(57_00);
});

it.each([
  ["2026-11-10", "Vence HOJE"],
  ["2026-11-11", "Atrasada 1 dia"],
  ["2026-11-13", "Atrasada 3 dias"],
  ["2026-11-05", "A vencer em 5 dias"],
])("on %s it says %s", (day, text) => expect(settled(title(), day).situacaoDias).toBe(text));

it("customers are not late on the first day on which banks work again", () => {
  // Monday still counts as the due day, but Tuesday counts from Saturday: three days.
  const onSaturday = title({ vencimento: startOf("2026-11-07") });
  const texts = ["2026-11-06", "2026-11-07", "2026-11-09", "2026-11-10"].map(
    (day) => settled(onSaturday, day).situacaoDias,
  );
  expect(texts).toEqual(["A vencer em 1 dia", "Vence HOJE", "Vence HOJE", "Atrasada 3 dias"]);
});

it("card companies are late from the first day after one on which banks work", () => {
  // Here the due day itself moves to Monday, so Sunday is still one day early and Tuesday one day
  // late.
  const onSaturday = title({ vencimento: startOf("2026-11-07"), tipoPagamento: "CARTAO CREDITO" });
  const texts = ["2026-11-08", "2026-11-09", "2026-11-10"].map((day) => settled(onSaturday, day).situacaoDias);
  expect(texts).toEqual(["A vencer em 1 dia", "Vence HOJE", "Atrasada 1 dia"]);
});
