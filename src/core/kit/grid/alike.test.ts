/*
 * Checks which texts of a column count as alike by their first 16 letters, and where such a text
 * is cut.
 */
import { expect, test } from "vitest";
import { beginsAlike, splitEnd } from "./alike";

test("texts that begin alike are found, equal and short ones are left alone", () => {
  const isAlike = beginsAlike([
    "Queijo Canastra curado kg",
    "Queijo Canastra curado peça",
    "Queijo coalho com ervas finas",
    "Azeite",
    "Doce de leite cremoso 400 g",
    "Doce de leite cremoso 400 g",
  ]);
  expect(
    ["Queijo Canastra curado kg", "Queijo coalho com ervas finas", "Azeite", "Doce de leite cremoso 400 g"].map(
      isAlike,
    ),
  ).toEqual([true, false, false, false]);
});

// The cut starts 16 letters before the end and moves past the next blank: with 36 letters it goes
// from 20 to 23. Without a blank it stays at 16.
test.each([
  ["Queijo Canastra curado Vale Verde kg", "Queijo Canastra curado ", "Vale Verde kg"],
  ["Azeite extravirgem frutado Horta 500 ml", "Azeite extravirgem frutado ", "Horta 500 ml"],
  ["AB-0000000000000000000001234", "AB-000000000", "0000000000001234"],
])("%s keeps its last words", (text, start, end) => {
  expect(splitEnd(text)).toEqual([start, end]);
});
