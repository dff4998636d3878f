import { expect, it } from "vitest";
import {
  falhaNasHoras,
  hhmmParaMinutos,
  minutosDigitados,
  minutosParaHHMM,
  minutosTrabalhados,
  totaisDaEquipe,
} from "./horas";

it.each([
  [0, "00:00"],
  [90, "01:30"],
  [-45, "-00:45"],
  [6000, "100:00"],
  ["oito", "00:00"],
])("writes %s minutes as %s", (minutes, text) => {
  expect(minutosParaHHMM(minutes)).toBe(text);
});

it.each([
  ["8h30 8:30 8 h 30 8H30 8,5 8.5", 510],
  ["8h 8: 8 0800", 480],
  ["8:75", 555],
  ["1000:00 -1 abc ", 0],
])("reads %s", (texts, minutes) => {
  for (const text of texts.replaceAll(" h ", "_h_").split(" "))
    expect(hhmmParaMinutos(text.replaceAll("_", " ")), text).toBe(minutes);
});

it("counts what was worked, and never less than nothing", () => {
  const day = (entrada: string, saida: string, intervaloMinutos = 0) => ({
    entrada: entrada && `2026-03-10T${entrada}:00`,
    saida: saida && `2026-03-10T${saida}:00`,
    intervaloMinutos,
  });
  expect(
    [day("08:00", "17:30", 60), day("08:00", "08:00"), day("08:00", "09:00", 90), day("08:00", "")].map(
      minutosTrabalhados,
    ),
  ).toEqual([510, 0, 0, 0]);
  expect(totaisDaEquipe([{ ...day("08:00", "13:00"), horas50Minutos: 400 }, {}])).toEqual({
    pessoas: 2,
    total: 300,
    normais: 0,
    horas50: 400,
    horas100: 0,
    noturno: 0,
  });
  expect(totaisDaEquipe()).toMatchObject({ pessoas: 0, total: 0 });
});

it.each([
  ["45 min", 45],
  ["1 hora", 60],
  ["1h 15min", 75],
  ["1 hora e 5 minutos", 65],
  ["0:45", 45],
  ["8,5", 510],
  ["", 0],
  ["0", 0],
  ["00:00", 0],
  ["meia hora", Number.NaN],
  ["1:75", Number.NaN],
])("reads %j as %d minutes", (text, minutes) => {
  expect(minutosDigitados(text)).toBe(minutes);
  expect(Boolean(falhaNasHoras(text))).toBe(Number.isNaN(minutes));
});

it("takes no break that is as long as the day", () => {
  expect(falhaNasHoras("15", 540)).toContain("15:00 horas não cabem");
  expect(falhaNasHoras("1", 540)).toBe("");
});
