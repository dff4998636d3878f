/*
 * Checks the limits of relative times, that a note survives being split and joined, and that a
 * deal's reference leaves out what it lacks.
 */
import { expect, it } from "vitest";
import { formatRelativeTime, joinNote, mapDealReference, splitNote } from "./timeline";

/**
 * Built in local time, as the formatter writes it; month 11 is December.
 */
const now = +new Date(2026, 11, 24, 15);
// Half a minute truncates to 0, and a time still to come is negative; both fall below 1 and read
// "agora".
it.each([
  [0.5, "agora"],
  [-60, "agora"],
  [59, "59min atrás"],
  [23 * 60, "23h atrás"],
  [6 * 1440, "6d atrás"],
])("%i minutes ago is %s", (minutes, text) => {
  expect(formatRelativeTime(new Date(now - minutes * 60_000), now)).toBe(text);
});

it("writes older days out, with the year where it is another", () => {
  // Seven full days are the first to be written as a date: the 24th less 7 is the 17th.
  expect(formatRelativeTime({ seconds: (now - 7 * 86_400_000) / 1000 }, now)).toMatch(/^17 de dez.*15:00$/);
  expect(formatRelativeTime(new Date(2025, 0, 2), now)).toContain("2025");
  expect([formatRelativeTime(""), formatRelativeTime("ontem")]).toEqual(["", ""]);
});

it("keeps a note as it was typed", () => {
  const text = "Ligou hoje\nQuer desconto\n\nRetornar";
  expect(splitNote(text)).toEqual({ title: "Ligou hoje", detail: "Quer desconto\n\nRetornar" });
  expect(joinNote(splitNote(text))).toBe(text);
});

it("tells of a deal only what it has", () => {
  // An amount of 0 counts as none, so no "Valor" appears.
  expect(mapDealReference({ dealData: { amount: 0, stageName: "Proposta" } })).toMatchObject({
    title: "Oportunidade sem título",
    code: "",
    fields: [{ label: "Etapa", value: "Proposta" }],
  });
  expect(
    mapDealReference({ title: "Bar", dealData: { sequence: 12, amount: 5, outcome: "DEAL_OUTCOME_LOST" } }),
  ).toMatchObject({ code: "#12", status: { label: "Perdida" }, fields: [{ label: "Valor" }] });
});
