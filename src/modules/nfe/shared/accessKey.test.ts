/*
 * Checks how an access key is cut by position into its parts, and how model and issuer then choose
 * the note's family. Both functions clean the text first, so one set of sample keys serves typed,
 * copied and broken input.
 */
import { expect, it } from "vitest";
import { parseChaveAcesso, tipoDocumentoPorChave } from "./accessKey.ts";

/**
 * 6 + 14 + 2 + 3 + 9 + 10 characters make 44; another length in an argument would shift the slices
 * and give null.
 */
const key = (cnpj: string, model = "55", series = "010", number = "000001234") =>
  `310524${cnpj}${model}${series}${number}1148213907`;
/**
 * Puts the year before the month, as the parser slices them: "24" and "05" become "05/2024".
 */
const own = key("12345678000195").replace("310524", "312405");

it("takes a key apart, also one typed with blanks or copied out of an XML", () => {
  const parts = {
    uf: "31",
    competencia: "05/2024",
    cpfCnpj: "12345678000195",
    modelo: "55",
    modeloNome: "NF-e",
    serie: "10",
    numero: "1234",
  };
  expect(parseChaveAcesso(own)).toEqual(parts);
  expect(parseChaveAcesso(own.replace(/(.{4})/g, "$1 "))).toEqual(parts);
  expect(parseChaveAcesso(`NFe${own}`)).toEqual(parts);
});

it("reads a CNPJ with letters", () => {
  // Falling back to digits alone would leave 39 of the 44 characters, so the form with letters
  // must be recognised first.
  expect(parseChaveAcesso(key("12ABC34501DE35"))?.cpfCnpj).toBe("12ABC34501DE35");
});

// Lengths 43 and 45 miss by one on either side; 44 letters have the right length but no digit.
it.each(["", null, own.slice(1), `${own}0`, "A".repeat(44)])("reads no other text: %s", (text) => {
  expect(parseChaveAcesso(text)).toBeNull();
  expect(tipoDocumentoPorChave(text, "12345678000195")).toBeNull();
});

it.each([
  [own, "12.345.678/0001-95", "nfe"],
  [own, "98.765.432/0001-98", "nfe-entrada"],
  [key("12345678000195", "65"), "", "nfce"],
  [key("12345678000195", "57"), "12345678000195", null],
  [key("12ABC34501DE35"), "12.ABC.345/01DE-35", "nfe"],
])("finds the family of %s", (text, cnpj, family) => expect(tipoDocumentoPorChave(text, cnpj)).toBe(family));
