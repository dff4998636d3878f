/*
 * Checks the rules for crew rows, the reading and moving of typed hours, and the dashboard cards.
 * Rows are validated, carried over from an earlier report and merged with a draft; hours are then
 * read against a report's day and shifted when that day changes. The cases share a fixed day and a
 * helper for moments on it, so the expected texts do not depend on when the tests run.
 */
import { describe, expect, it } from "vitest";
import type { RdoEquipeJson, RdoJson } from "#schema/rdo/rdo_pb.js";
import { dashboardCards } from "./reports/dashboard";
import { momentText, moveDays, readMoment } from "./reports/moments";
import { comEquipeAnterior, erroDaLinha, mesclaRelatorio } from "./shared/crew";

/**
 * Months count from zero, so this is noon on 16 November 2026 in local time.
 */
const day = new Date(2026, 10, 16, 12).toISOString();
const at = (hour: number, date = 16) => new Date(2026, 10, date, hour).toISOString();

describe("the crew of a report", () => {
  // An empty expected text means that the row is valid. The limits are met exactly: a 60 minute
  // break fills the hour from 8 to 9, and 30 plus 31 minutes of overtime exceed it by one.
  it.each<[string, RdoEquipeJson, string]>([
    ["right", { entrada: at(8), saida: at(17), intervaloMinutos: 60, horas50Minutos: 60 }, ""],
    ["without a time", { entrada: at(8) }, "Informe a entrada e a saída de Ana."],
    ["that leaves when it comes", { entrada: at(8), saida: at(8) }, "A saída de Ana precisa ser depois da entrada."],
    [
      "of another month",
      { entrada: at(8), saida: at(9, 26) },
      "A saída de Ana está mais de 24 horas depois da entrada.",
    ],
    [
      "that only rests",
      { entrada: at(8), saida: at(9), intervaloMinutos: 60 },
      "O intervalo de Ana toma todo o tempo trabalhado.",
    ],
    [
      "with more overtime than time",
      { entrada: at(8), saida: at(9), horas50Minutos: 30, horas100Minutos: 31 },
      "As horas extras de Ana passam do tempo trabalhado.",
    ],
  ])("has a row %s", (_name, row, expected) => expect(erroDaLinha({ pessoaNome: "Ana", ...row })).toBe(expected));

  it("takes each person of the previous report once, without hours", () => {
    const previous = [
      { id: "1", pessoaId: "a", pessoaNome: "Ana", funcao: "Técnica", entrada: at(8) },
      { pessoaNome: "Bia" },
    ];
    // Ana is matched by pessoaId although her name differs, and the current row's name stays.
    const crew = comEquipeAnterior([{ pessoaId: "a", pessoaNome: "Ana M." }], previous);
    expect(crew).toMatchObject([
      { pessoaNome: "Ana M." },
      { id: "", pessoaNome: "Bia", entrada: null, horas50Minutos: 0 },
    ]);
    // A second run adds nobody: Bia, who has no pessoaId, is recognised by her name.
    expect(comEquipeAnterior(crew, previous)).toHaveLength(2);
  });

  it("is merged with that of a draft by its names", () => {
    const report: RdoJson = {
      codigo: "7-1",
      situacaoServico: "SITUACAO_SERVICO_PARCIAL",
      servicoRealizado: "Limpeza",
      equipe: [{ pessoaId: "a", pessoaNome: "José  Lima", entrada: at(8), noturnoMinutos: 30 }],
    };
    // An unspecified situation does not replace the known one, while the work texts are joined by
    // a line break.
    mesclaRelatorio(report, {
      situacaoServico: "SITUACAO_SERVICO_UNSPECIFIED",
      servicoRealizado: "Teste",
      equipe: [{ pessoaId: "b", pessoaNome: "jose lima", funcao: "Técnico", saida: at(12) }, { pessoaNome: "Bia" }],
    });
    expect(report).toMatchObject({
      codigo: "7-1",
      situacaoServico: "SITUACAO_SERVICO_PARCIAL",
      servicoRealizado: "Limpeza\nTeste",
    });
    // Accents, case and double spaces do not count, so both spellings are one person and the
    // report's pessoaId "a" wins over "b". The draft fills in the missing exit and role, and the
    // night minutes go from 30 to 0.
    expect(report.equipe).toMatchObject([
      { pessoaId: "a", funcao: "Técnico", entrada: at(8), saida: at(12), noturnoMinutos: 0 },
      { pessoaNome: "Bia", intervaloMinutos: 0 },
    ]);
  });
});

describe("hours are typed", () => {
  it.each([
    ["8:00", at(8)],
    ["0800", at(8)],
    ["17h", at(17)],
    ["17/11/2026 06:00", at(6, 17)],
    ["25:00", undefined],
    ["cedo", undefined],
  ])("%s", (text, expected) => {
    // A bare hour takes its date from the given day, a typed date overrides it, and unreadable
    // text gives undefined.
    expect(readMoment(text, day)).toBe(expected);
  });

  it("and an exit before the entry is that of the next morning, unless its day was typed", () => {
    // With an entry at 22:00, 05:00 falls on the 17th and 23:00 stays on the 16th. The dated 05:00
    // stays on the 16th although it precedes the entry.
    expect(["05:00", "23:00", "16/11/2026 05:00"].map((text) => readMoment(text, day, at(22)))).toEqual([
      at(5, 17),
      at(23),
      at(5),
    ]);
  });

  it("and go along when the report turns out to be of another day", () => {
    const crew = [{ entrada: at(22), saida: at(6, 17) }];
    // The rows are changed in place. From noon on the 16th to midnight on the 18th is only 36
    // hours, yet the rows move two days, because calendar days count.
    moveDays(crew, day, at(0, 18));
    expect(crew).toEqual([{ entrada: at(22, 18), saida: at(6, 19) }]);
    // The date is shown only where it differs from the report's day.
    expect([momentText(crew[0].entrada, at(0, 18)), momentText(crew[0].saida, at(0, 18))]).toEqual([
      "22:00",
      "19/11 06:00",
    ]);
  });
});

it("shows figures of a period, and none without reports", () => {
  const shown = (answer: object) =>
    dashboardCards(answer).map(({ value, subtitle, type = "" }) =>
      [value, subtitle, type].filter((part) => part !== "").join(" | "),
    );
  // An empty answer must give zeros in the averages and percentages too, where the divisor is
  // zero.
  expect(shown({})).toEqual([
    "00:00 | 0 relatórios",
    "00:00 | 0% do total",
    "00:00 | 0,0% · 50% e 100%",
    "00:00 | fora do total",
    "0 | média 00:00 por pessoa",
    "00:00 | 0 OS no período",
    "0 | nenhum bloqueio | success",
    "00:00 | lançado 0% · 0 rascunhos | success",
  ]);
  const busy = {
    totalMinutos: 1000,
    horasNormaisMinutos: 750,
    horas50Minutos: 250,
    percentualExtras: 25,
    colaboradores: 3,
    relatorios: 2,
    ordens: 1,
    comImpedimento: 1,
    aLancarMinutos: 90,
  };
  // 1000 minutes read 16:40; over 3 people they give 05:33 each, and over 2 reports 08:20. The 750
  // normal minutes are 75% of the total.
  expect(shown(busy)).toEqual([
    "16:40 | 2 relatórios",
    "12:30 | 75% do total",
    "04:10 | 25,0% · 50% e 100% | warning",
    "00:00 | fora do total",
    "3 | média 05:33 por pessoa",
    "08:20 | 1 OS no período",
    "1 | relatórios Impedido ou com impedimentos | danger",
    "01:30 | lançado 0% · 0 rascunhos | danger",
  ]);
});
