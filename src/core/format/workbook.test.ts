/*
 * Runs sheets through the writer and the reader. The first test checks both the raw XML and the
 * round trip, since a day could come back right and still be stored as plain text.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, it } from "vitest";
import { readWorkbook, TooLong } from "./readWorkbook.ts";
import { writeSheet } from "./workbook.ts";

it("writes days as days and numbers as numbers, in columns that are wide enough, and reads them again as they were", () => {
  const texts = ["23/12/2026", "23/12/2026 22:11", "31/02/2026", "00123", "=1+1"];
  const file = writeSheet({
    name: "Contas",
    lines: [
      { cells: [{ text: "Valor" }, ...texts.map((text) => ({ text }))] },
      { cells: [{ number: 1234567.89, decimals: 2 }, { text: "x" }] },
    ],
  });
  // "31/02/2026", "00123" and "=1+1" must not match here: they are written as inline strings. The
  // time 22:11 is 1331 of 1440 minutes, hence .92431.
  const sheet = strFromU8(unzipSync(file)["xl/worksheets/sheet1.xml"]!);
  expect([...sheet.matchAll(/<c s="\d+"><v>([^<]*)/g)].map(([, value]) => Number(value))).toEqual([
    46379,
    expect.closeTo(46379.92431, 4),
    1234567.89,
  ]);
  expect(Number(/width="(\d+)"/.exec(sheet)![1])).toBeGreaterThanOrEqual("1.234.567,89".length);
  expect(readWorkbook(file)[0]!.slice(1)).toEqual(texts);
});

it("reads a damaged or boundless sheet in one pass", () => {
  const book = (sheet: string) =>
    zipSync({
      "xl/workbook.xml": strToU8('<workbook><sheet name="A" r:id="1"/></workbook>'),
      "xl/worksheets/sheet1.xml": strToU8(`<sheetData>${sheet}</sheetData>`),
    });
  const cell = '<c t="inlineStr"><is><t>a</t></is></c>';
  // Gone through anew for each of them, this would take hours.
  expect(readWorkbook(book(`<row r="2">${cell}</row>${"<row>".repeat(2_000_000)}`))).toEqual([[], ["a"]]);
  // A cell with an absurd column adds nothing, and the next one still lands first.
  expect(readWorkbook(book(`<row><c r="ZZZZZZZ1"/>${cell}</row>`))).toEqual([["a"]]);
  // The texts hold only 50 characters, so the limit counts more than them.
  expect(() => readWorkbook(book(`<row>${cell.repeat(50)}</row>`), { characters: 60 })).toThrow(TooLong);
  // Blanks pack to almost nothing, so `bytes` must limit the unpacked size.
  expect(() => readWorkbook(book(" ".repeat(5000)), { bytes: 5000 })).toThrow(TooLong);
});
