/*
 * Checks the CSV reader on its choice of delimiter, line endings, quoted cells and empty input.
 */
import { expect, it } from "vitest";
import { parseCsvText } from "./csv";

// In a,b,c;d the comma wins with three pieces against two, so the semicolon stays in its cell.
it.each([
  ["a;b\r\n", [["a", "b"]]],
  [
    "\uFEFFnome;valor\nAna;1,5",
    [
      ["nome", "valor"],
      ["Ana", "1,5"],
    ],
  ],
  ["a;b,c", [["a", "b,c"]]],
  ["a,b,c;d", [["a", "b", "c;d"]]],
  [
    "a\tb\rc\td",
    [
      ["a", "b"],
      ["c", "d"],
    ],
  ],
  ['"linha 1\nlinha ""2""";b', [['linha 1\nlinha "2"', "b"]]],
  [
    "a;;\n;b;",
    [
      ["a", "", ""],
      ["", "b", ""],
    ],
  ],
  ["", []],
  [undefined, []],
])("%j", (text, rows) => expect(parseCsvText(text)).toEqual(rows));
