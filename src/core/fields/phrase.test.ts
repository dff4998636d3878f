import { expect, it } from "vitest";
import { fieldPhrase } from "./phrase";

it.each([
  ["quantidadeMinima", "Quantidade mínima"],
  ["clienteId", "Cliente"],
  ["setorNome", "Setor"],
  ["id", "Id"],
  ["horas50Minutos", "Horas 50 minutos"],
  ["constructor", "Constructor"],
  ["6b2d130fe9a7400bfe7b2bf6", "6b2d130fe9a7400bfe7b2bf6"],
  ["b6d130fe9a", "b6d130fe9a"],
  ["Azul|M", "Azul|M"],
])("%s is read as %s", (field, phrase) => {
  expect(fieldPhrase(field)).toBe(phrase);
});
