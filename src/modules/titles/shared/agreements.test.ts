/*
 * Pins down the sentences that describe an agreement and the days on which it next closes and
 * falls due.
 */
import { expect, it } from "vitest";
import { fraseCaixa, fraseFatura, fraseLimites, proximoFechamento, resumoConvenio } from "./agreements";

// A missing `fechamento` reads as monthly, like 3, while 1 is weekly with 7 as Sunday. A missing
// day shows up in the text instead of failing.
it.each([
  [{ prazoVencimentoDias: 0 }, "Mensal, fecha todo dia ?. Vence no dia do fechamento."],
  [{ fechamento: 3, diaFechamento: 5, prazoVencimentoDias: 1 }, "Mensal, fecha todo dia 5. Vence 1 dia depois."],
  [{ fechamento: 1, diaFechamento: 7, prazoVencimentoDias: 5 }, "Semanal, fecha toda domingo. Vence 5 dias depois."],
  [{ fechamento: 1 }, "Semanal, fecha toda dia da semana não informado. Vence no dia do fechamento."],
])("says when %j closes", (convenio, text) => expect(fraseFatura(convenio)).toBe(text));

// Limits per fill-up share one part, joined by "e"; a semicolon sets off the limit per invoice.
it.each([
  [{}, "Sem limite."],
  [{ limiteLitrosDia: 80 }, "80 litros por dia."],
  [
    { limiteLitrosAbastecimento: 50.5, limiteValorAbastecimento: 300, limiteValorFatura: 9000 },
    "50,5 litros e R$ 300,00 por abastecimento; R$ 9.000,00 por fatura.",
  ],
])("says the limits of %j", (convenio, text) => expect(fraseLimites(convenio)).toBe(text));

// Null has to give the same sentences as an agreement with nothing filled in.
it("tells the cards also of a missing agreement", () => {
  expect(
    resumoConvenio(null)
      .map(({ texto }) => texto)
      .slice(0, 3),
  ).toEqual([
    "Forma de pagamento não escolhida.",
    "Mensal, fecha todo dia ?. Vence no dia do fechamento.",
    "Não bloqueia por atraso.",
  ]);
  expect(fraseCaixa({ viasComprovante: 1, exigeKm: true })).toBe(
    "Pede o km. Aceita veículo não cadastrado. 1 via do comprovante.",
  );
});

// The last text holds closing and due day: from 16 April the fortnight closes on the 30th and, one
// day later, is due on 1 May. Empty means no closing.
it.each([
  [
    "on a closing day, that day",
    { fechamento: 3, diaFechamento: 25, prazoVencimentoDias: 10 },
    "2026-01-25",
    "2026-01-25 2026-02-04",
  ],
  ["in a month without the day, its last", { fechamento: 3, diaFechamento: 31 }, "2026-02-02", "2026-02-28 2026-02-28"],
  ["fortnightly", { fechamento: 2, prazoVencimentoDias: 1 }, "2026-04-16", "2026-04-30 2026-05-01"],
  ["weekly, on Monday", { fechamento: 1, diaFechamento: 1 }, "2026-12-23", "2026-12-28 2026-12-28"],
  ["never", { fechamento: 3 }, "2026-12-23", ""],
])("closes %s", (_, convenio, today, days) => {
  // A time without a zone is read as local, whereas a bare date would be taken as UTC and could
  // shift the day.
  const next = proximoFechamento(convenio, new Date(`${today}T15:00:00`));
  // The Swedish locale writes local dates as 2026-01-25.
  expect(next ? [next.fecha, next.vence].map((date) => date.toLocaleDateString("sv")).join(" ") : "").toBe(days);
});
