import { expect, it } from "vitest";
import { issRate, recompute } from "./rules";

it.each([
  [{ quantidade: 4.5, valorUnitario: 51.41 }, 3.5, [231.35, 231.35, 8.1]],
  [
    { quantidade: 2, valorUnitario: 150, descontoIncondicional: 20, impostos: { valorDeducoes: 30, aliquotaIss: 5 } },
    undefined,
    [300, 250, 12.5],
  ],
  [{ descontoIncondicional: 20 }, 5, [0, -20, -1]],
])("shows the cents that will be stored: %o", (item, rate, expected) => {
  const row = { impostos: {}, ...item };
  recompute(row, rate);
  const { baseCalculo, valorIss } = row.impostos as { baseCalculo?: number; valorIss?: number };
  expect([(row as { total?: number }).total, baseCalculo, valorIss]).toEqual(expected);
});

it.each([
  [{}, 3.5],
  [{ impostos: { issReter: true } }, 3.5],
  [{ optanteSimplesNacional: true }, 0],
  [{ localPrestacao: { exterior: true } }, 0],
])("takes the usual rate only where the note charges ISS: %o", (note, rate) => {
  expect(issRate(note, { impostos: { aliquotaIss: 0 } }, 3.5)).toBe(rate);
});
