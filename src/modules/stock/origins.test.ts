/*
 * Checks that a movement's source and reference lead to the right document text and the right
 * screen.
 */
import { expect, it, vi } from "vitest";
import { documentText, linkOf } from "./origins";

// linkOf drops a link whose screen is not found, so here every name finds one.
vi.mock("@/core/screens", () => ({ findScreen: () => () => Promise.resolve({}) }));

/**
 * Twenty digits come first, so the model lands at positions 20 and 21, where origins.ts reads it.
 * With 22 zeros the key has 44 digits.
 */
const keyOf = (model: string) => `31261212345678000195${model}${"0".repeat(22)}`;

// The last two rows share the source MANUAL: only the words "Entrada nº" at the start of the
// reference earn a link.
it.each([
  [{ origem: "NFE", referencia: keyOf("55"), origemNumero: "12" }, "NF-e nº 12", "Nfe"],
  [{ origem: "NFE", referencia: keyOf("65"), origemNumero: "7" }, "NFC-e nº 7", "Nfce"],
  [{ origem: "NFE_ENTRADA", referencia: keyOf("55"), origemNumero: "3" }, "NF-e nº 3", "NfeEntrada"],
  [
    { origem: "PRODUCAO", referencia: "Ordem de produção 4", origemNumero: "4" },
    "Ordem de produção 4",
    "ProductionOrder",
  ],
  [{ origem: "MANUAL", referencia: "Entrada nº 9" }, "Entrada nº 9", "EntradaEstoque"],
  [{ origem: "MANUAL", referencia: "Estoque inicial" }, "Estoque inicial", undefined],
])("a movement opens its document: %o", (movement, text, screen) => {
  expect([documentText(movement), linkOf(movement)?.componente]).toEqual([text, screen]);
});
