/*
 * Pins down how imported files and typed text are turned into lessons, one to a line.
 */
import { expect, it } from "vitest";
import { linhasLicoes, textoImportacao } from "./lessons";

// The cases cover extensions in capitals, the precedence of lessons over licoes, and broken JSON
// returned as plain text.
it.each([
  ["licoes.TXT", "Uma\nDuas", "Uma\nDuas"],
  ["L.JSON", '[{"licao":"Uma"},{"content":"Duas\\nlinhas"},"Três",{"outra":1}]', "Uma\nDuas linhas\nTrês"],
  ["a.json", '{"lessons":["Uma"],"licoes":["Duas"]}', "Uma"],
  ["a.json", '{"licoes":["Duas"]}', "Duas"],
  ["a.json", "null", ""],
  ["a.json", "isto não é JSON", "isto não é JSON"],
])("reads the lessons of %s: %s", (name, text, read) => {
  expect(textoImportacao(name, text)).toBe(read);
});

it("takes each line that says something as a lesson", () => {
  expect(linhasLicoes("  Uma \r\n\r\n\tDuas\n")).toEqual(["Uma", "Duas"]);
});
