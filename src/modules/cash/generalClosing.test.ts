/*
 * Checks the closing's HTML: payment codes turn into words, empty parts vanish, and names can't
 * act as markup.
 */
import { expect, it } from "vitest";
import { paymentTypes } from "@/modules/titles/shared/paymentTypes";
import { printDocument, summaryHtml } from "./generalClosing";

it("says every way of payment in words", () => {
  const page = summaryHtml({
    formasPagamento: paymentTypes.map((modalidade) => ({ modalidade, valor: 1 })),
    sangriasPorModalidade: paymentTypes.map((modalidade) => ({ modalidade, quantidade: 1, valor: 1 })),
  });
  expect(page).toContain("Cartão de crédito (1)");
  // Four or more capitals right after a tag would be a raw payment code that got no wording.
  expect(page).not.toMatch(/>[A-Z]{4,}/);
});

it("leaves out what is empty, and writes names as text", () => {
  const page = summaryHtml({
    totalEntradas: 10,
    outrasSaidas: 0,
    pagamentosLista: [{ descricao: "Gelo <b>", categoria: "Copa", valor: 4 }],
  });
  expect(page).toContain("Vendas (0)");
  expect(page).toContain("Gelo &lt;b&gt; · Copa");
  // "Outras" must be missing for both reasons at once: `outrasSaidas` is 0 and `outrasEntradas`
  // isn't given.
  for (const missing of ["Outras", "Formas de pagamento", "Sangrias por modalidade", "operadores"])
    expect(page).not.toContain(missing);
  // The `s` flag lets `.` run across the line breaks that join the sections.
  expect(summaryHtml({ outrasEntradas: 3, operadores: [{ operador: "Ana", numero: 7, diferenca: -5 }] })).toMatch(
    /Outras entradas.*Ana \(nº 7\).*R\$ -5,00/s,
  );
  expect(printDocument("A & B", "Loja")).toContain("<title>A &amp; B</title>");
});
