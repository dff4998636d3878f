/*
 * Checks the totals per fuel and the HTML of both reports by comparing exact fragments, including
 * empty, missing and markup-like input.
 */
import { expect, it } from "vitest";
import { htmlFechamentoBicos, htmlTanquesDoDia, totaisPorCombustivel } from "./relatorios";

// Adding 0.1 and 0.2 in floating point gives 0.30000000000000004; the expected 0.3 shows that sums
// are rounded.
it("sums what each fuel sold, also without a name or a value", () => {
  const lines = [
    { numBico: 1, produtoNome: "Etanol", litrosVendidos: 0.1, valorVendido: 4 },
    { numBico: 2, litrosVendidos: 1 },
    { numBico: 3, produtoNome: "Etanol", litrosVendidos: 0.2 },
  ];
  expect(
    totaisPorCombustivel(lines).map(({ produtoNome, litrosVendidos, valorVendido }) => [
      produtoNome,
      litrosVendidos,
      valorVendido,
    ]),
  ).toEqual([
    ["Etanol", 0.3, 4],
    ["SEM COMBUSTÍVEL", 1, 0],
  ]);
  expect(htmlFechamentoBicos([]).match(/<tbody><\/tbody>/g)).toHaveLength(2);
});

it("tells the day's tanks; what nobody measured is empty, and text is no markup", () => {
  const day = {
    diaBr: "31/03/2026",
    fechado: false,
    tanques: [{ numero: 1, produtoNome: "<b>S10</b>", capacidade: 1000 }],
    folhas: [{ produtoNome: "S10", estoqueEscritural: 17769.5, estoqueFechamento: 17742 }],
  };
  // The book stock is 17769.5 and the measured one 17742, hence the loss of -27,500.
  const html = htmlTanquesDoDia({ ...day, avisos: ["a < b"] });
  expect(html).toContain("Conciliação do dia 31/03/2026 (prévia)</h3>");
  expect(html).toContain(
    '&lt;b&gt;S10&lt;/b&gt;</td><td style="text-align: right">1.000,000</td><td style="text-align: right"></td>',
  );
  expect(html).toContain("-27,500</td></tr></tbody></table><ul><li>a &lt; b</li></ul>");
  // Once closed, the day loses its "(prévia)", and without warnings the page ends with the table.
  expect(htmlTanquesDoDia({ ...day, fechado: true })).toMatch(/31\/03\/2026<\/h3>.*<\/table>$/);
});
