/*
 * Checks that owedAdvice names customer and amount for a typed note, and stays empty for notes
 * from a sale, imported or cancelled.
 */
import { expect, it } from "vitest";
import { owedAdvice } from "./cells";

/**
 * The net value of 570 is expected, not the total of 600.
 */
const note = { total: 600, tomador: { nome: "Clínica Sol" }, impostos: { valorLiquido: 570 } };
it.each([
  ["a typed note", note, "Clínica Sol deve (R$ 570,00)"],
  ["of a sale", { ...note, origens: ["pedido:1"] }, ""],
  ["issued elsewhere", { ...note, importada: true }, ""],
  ["cancelled", { ...note, situacao: "CANCELADA" }, ""],
])("who owes for %s", (_, given, text) =>
  text ? expect(owedAdvice(given)).toContain(text) : expect(owedAdvice(given)).toBe(""),
);
