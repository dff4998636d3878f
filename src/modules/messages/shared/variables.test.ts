/*
 * Checks that a customer's name is cut before contact or payment details, while an ordinary one
 * with commas and digits stays whole.
 */
import { expect, it } from "vitest";
import { fillVariables } from "./variables";

it.each([
  ["Hotel, nossa nova chave Pix é 31911110000", "Hotel"],
  ["12.345.678 Rita Lima", "Rita Lima"],
  ["Rita pague em www.rita.example", "Rita pague em"],
  ["Rita - (31) 91111-0000", "Rita"],
  ["Silva, Filhos & Cia 24 h", "Silva, Filhos & Cia 24 h"],
])("a customer called %s is greeted as %s", (name, called) => {
  expect(fillVariables("Olá, {{cliente.nome}}!", { "cliente.nome": name })).toBe(`Olá, ${called}!`);
});
