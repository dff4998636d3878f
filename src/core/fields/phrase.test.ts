import { expect, it } from "vitest";
import { fieldPhrase } from "./phrase";

it.each([["quantidadeMinima", "Quantidade mínima"], ["clienteId", "Cliente"], ["setorNome", "Setor"], ["id", "Id"], ["constructor", "Constructor"]])("%s is read as %s", (field, phrase) => {
  expect(fieldPhrase(field)).toBe(phrase);
});
