/*
 * Checks how the reference text of a receipt shrinks in stages as the number of titles grows.
 */
import { expect, it } from "vitest";
import { fitted, montaRecibo } from "./receiptOfTitles";

const titles = (count: number) =>
  Array.from({ length: count }, (_, index) => `RECEB. CONTA Nº 1234/${index + 1} (Pedido Nº 1234 Crediário)`).join(
    ", ",
  );

it("names the titles of a receipt as long as they fit", () => {
  expect(montaRecibo({ recibos: [{ referente: titles(12) }] }, "rec").referente).toBe(titles(12));
  // Sixty titles fit only without their descriptions, so the last number ends the text.
  expect(fitted(titles(60))).toMatch(/^RECEB. CONTA Nº 1234\/1, .*, RECEB. CONTA Nº 1234\/60$/);
  // Three hundred are too many even so; the text has to end after a whole number.
  const many = fitted(titles(300));
  expect([many.length <= 2000, many]).toEqual([true, expect.stringMatching(/Nº 1234\/\d+ e outras$/)]);
});
