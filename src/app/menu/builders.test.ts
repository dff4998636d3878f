/*
 * Checks which entries the general registers menu shows, and in what order: Cidade is added for
 * one organisation id alone.
 */
import { describe, expect, it } from "vitest";
import { generalRegisters } from "./builders";

describe("general registers", () => {
  it.each([
    ["serra-azul", "Pessoas, Veículos, Serviços, Etiquetas, Tags, Etapas"],
    ["tavensa", "Pessoas, Veículos, Serviços, Etiquetas, Tags, Etapas, Cidade"],
  ])("%s", (id, expected) => {
    expect(
      generalRegisters({ id })
        ?.items.map(({ text }) => text)
        .join(", "),
    ).toBe(expected);
  });
});
