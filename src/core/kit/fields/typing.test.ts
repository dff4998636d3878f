import { describe, expect, it } from "vitest";
import { applyMask, caretAfter } from "./textMask";
import { readDate, type DaysTyped } from "@/core/format/typedDate";
import { NumberReader, numberStyle, readNumber, writeNumber, type NumberFormat } from "./typedNumber";

describe("numbers", () => {
  it.each([
    ["1.234,56", 1234.56],
    ["1234,56", 1234.56],
    ["12.5", 12.5],
    ["0.125", 0.125],
    ["1.234", 1234],
    ["1.234.567", 1234567],
    ["1,234.56", 1234.56],
    ["+2,25", 2.25],
    ["+2,25-", null],
    ["R$ 1.234,56", 1234.56],
    [",5", 0.5],
    ["-3,20", -3.2],
    ["5,", 5],
    ["", null],
    ["-", null],
    ["1,005", 1.01],
    ["123456789012", 123456789012],
    ["123.456.789.012.345,00", 123456789012345],
    ["1234567890123456", null],
    ["(10,00)", -10],
    ["R$ (1.234,50)", -1234.5],
    ["\u22125,00", -5],
    ["5,00 \u2013", -5],
    ["R$\u00a0-5,00", -5],
    ["\u20112,00", -2],
    ["\u20142,00", -2],
    ["90°", 90],
    ["12,5 %", 12.5],
    ["(5", null],
    ["10 - 20", null],
    ["1e5", null],
    ["31.12.2024", null],
    ["10 reais", null],
  ])("reads %o as %o", (text, amount) => {
    expect(readNumber(text, text === "1,005" ? 2 : 3)).toBe(amount);
  });

  it.each([
    [["1.23"], 123],
    [["12.345"], 12345],
    [["1.234,", "1.234,5"], 1234.5],
    [["1.234.", "1.234.5"], 12345],
    [["", "1", "1.", "1.5"], 1.5],
    [["12.5"], 12.5],
    [["1,234.56"], 1234.56],
  ])("1.234 changed to %o", (texts, amount) => {
    const reader = new NumberReader();
    reader.start("1.234");
    expect(texts.map((text) => reader.read(text)).at(-1)).toBe(amount);
  });

  it.each<[NumberFormat | undefined, number, string]>([
    [undefined, 5, "5"],
    [undefined, 1234.5, "1.234,5"],
    ["#0", 1234, "1234"],
    ["#,##0.00", 1234.5, "1.234,50"],
    ["0.##", 1.5, "1,5"],
    [{ precision: 4 }, 1.5, "1,5000"],
    [{ type: "fixedPoint", precision: 2 }, 1, "1,00"],
    ["R$ #,##0.00", 2, "2,00"],
    ["decimal", 1234.5, "1234,5"],
  ])("writes by %o", (format, amount, text) => {
    expect(writeNumber(amount, numberStyle(format))).toBe(text);
  });

  it("finds the signs around a number", () => {
    expect(numberStyle("R$ #,##0.00")).toMatchObject({ prefix: "R$ ", suffix: "" });
    expect(numberStyle("#0.00 '%'")).toMatchObject({ suffix: " %", maxDecimals: 2 });
  });
});

describe("dates", () => {
  const now = new Date(2025, 5, 10);
  const written = (text: string, withTime = false) => readDate(text, withTime, now)?.toLocaleString("pt-BR") ?? null;

  it.each([
    ["31/12/2024", "31/12/2024, 00:00:00"],
    ["31/12/24", "31/12/2024, 00:00:00"],
    ["311224", "31/12/2024, 00:00:00"],
    ["31122024", "31/12/2024, 00:00:00"],
    ["1-2-2024", "01/02/2024, 00:00:00"],
    ["31.12.24", "31/12/2024, 00:00:00"],
    ["2024-12-31", "31/12/2024, 00:00:00"],
    ["31/12", "31/12/2025, 00:00:00"],
    ["15/03/58", "15/03/1958, 00:00:00"],
    ["15/03/55", "15/03/2055, 00:00:00"],
    ["31/02/2024", null],
    ["99/99/99", null],
    ["31/12/2", null],
    ["hoje", null],
    ["31/12/24 10:00", "31/12/2024, 00:00:00"],
  ])("reads %o", (text, date) => {
    expect(written(text)).toBe(date);
  });

  it.each([
    ["31/12", "2027-01-04", [2026, 2027, 2026]],
    ["05/01", "2027-01-04", [2027, 2027, 2027]],
    ["05/01", "2026-12-30", [2026, 2027, 2027]],
    ["30/06", "2026-12-30", [2026, 2026, 2026]],
  ])("finds the year of %o on %s", (text, day, years) => {
    const read = (days: DaysTyped) => readDate(text, false, new Date(`${day}T12:00`), days)?.getFullYear();
    expect([read("past"), read("upcoming"), read("either")]).toEqual(years);
  });

  it.each([
    ["31/12/24 14:30", "31/12/2024, 14:30:00"],
    ["311224 1430", "31/12/2024, 14:30:00"],
    ["31/12/24 8h", "31/12/2024, 08:00:00"],
    ["31/12/24", "31/12/2024, 00:00:00"],
    ["31/12/24 25:00", null],
  ])("reads the time of %o", (text, date) => {
    expect(written(text, true)).toBe(date);
  });
});

describe("masks", () => {
  it.each([
    ["01310100", "#####-###", "01310-100"],
    ["01310", "#####-###", "01310"],
    ["12a3", "#######", "123"],
    ["123456789", "#######", "1234567"],
  ])("lays %o into %o", (text, mask, written) => {
    expect(applyMask(text, mask)).toBe(written);
  });

  it("keeps the caret behind the digit just typed", () => {
    expect(caretAfter("013109-100", 6, "01310-910", "#####-###")).toBe(7);
    expect(caretAfter("AB", 1, "AB")).toBe(1);
  });
});
