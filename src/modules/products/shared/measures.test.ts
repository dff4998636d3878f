import { expect, it } from "vitest";
import { measuresText } from "./measures";

it.each([
  [{ comprimento: 1.2, largura: 0.8, pecas: 2 }, "2 peças de 1,2 × 0,8 m"],
  [{ comprimento: 1.2, largura: 0.8, pecas: 1 }, "1,2 × 0,8 m"],
  // Charged by a smallest area: the piece stays as it is.
  [{ comprimento: 0.2, largura: 0.3, medida: 0.06, quantidade: 0.5 }, "0,2 × 0,3 m"],
  [{ medida: 8, quantidade: 8 }, ""],
])("says which pieces %o are", (line, text) => {
  expect(measuresText(line)).toBe(text);
});
