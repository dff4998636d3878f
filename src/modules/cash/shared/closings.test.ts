import { expect, it } from "vitest";
import { closingNotes, shortageOf } from "./closings";
import { compareCounted } from "./counting";

const found = new Map([
  ["DINHEIRO", 100_00],
  ["PIX", 300_00],
  ["CREDIARIO", 6_960_00],
]);
const closing = (pix?: number) => ({
  situacao: "PENDENTE",
  diferenca: -7_270 + (pix ?? 0),
  apuracoes: compareCounted(found, { dinheiro: 90, pix }),
});

it("whoever counted the cash alone answers neither for sales on credit nor for Pix, which is for the bank to tell", () => {
  expect(shortageOf(closing())).toBe(10);
  expect(closingNotes(closing())).toEqual(["R$ 300,00 em Pix, que ninguém contou. Confira no extrato."]);
  expect(shortageOf({ ...closing(), pixNoBanco: 300 })).toBe(10);
});

it("whoever counted the Pix answers for what it lacks, unless the bank shows it", () => {
  expect(shortageOf(closing(250))).toBe(60);
  expect(shortageOf({ ...closing(250), pixNoBanco: 50 })).toBe(10);
  expect(shortageOf({ ...closing(250), explicacoes: [{ modalidade: "PIX", valor: -50 }] })).toBe(10);
});
