import { expect, it } from "vitest";
import { shortageOf } from "./closings";
import { compareCounted } from "./counting";

it("whoever counted the cash alone answers neither for sales on credit nor for Pix that the bank shows", () => {
  const found = new Map([
    ["DINHEIRO", 100_00],
    ["PIX", 300_00],
    ["CREDIARIO", 6_960_00],
  ]);
  const closing = { diferenca: -7_270, apuracoes: compareCounted(found, { dinheiro: 90 }) };
  expect(shortageOf(closing)).toBe(310);
  expect(shortageOf({ ...closing, pixNoBanco: 300 })).toBe(10);
  expect(shortageOf({ ...closing, explicacoes: [{ valor: -300 }] })).toBe(10);
});
