import { describe, expect, it } from "vitest";
import { columnPriority, linkColumn } from "./columnPriority";
import { moneySum, type SummaryItem, summaryRow, summaryText, summaryValue } from "./summary";

describe("the column that opens the record", () => {
  it.each([
    [{ name: "x", openRecordLink: true }, -1],
    [{ name: "Numero", type: "number" }, 0],
    [{ name: "pessoa.Nome" }, 1],
    [{ name: "fullName" }, 1],
    [{ name: "descricaoCurta" }, 2],
    [{ name: "produtoCodigo" }, 3],
    [{ name: "doc" }, 3],
    [{ name: "docs" }, 10],
    [{ name: "status" }, 60],
    [{ name: "total", type: "currency" }, 90],
    [{ name: "" }, 999],
  ])("%o has priority %i", (column, priority) => expect(columnPriority(column)).toBe(priority));

  it("is the first of the best, among those shown", () => {
    const columns = [{ name: "cor" }, { name: "nome", visible: false }, { name: "tipo" }, { name: "status" }];
    expect(linkColumn(columns)).toBe("cor");
    expect(linkColumn([])).toBeUndefined();
  });
});

describe("summary", () => {
  const rows = [{ v: 0, t: { q: "2.5" } }, { v: "", t: { q: 4 } }, { v: null }, { v: "x", t: { q: 1 } }];

  it.each<[SummaryItem, number]>([
    [{ operation: "count" }, 4],
    [{ operation: "count", field: "v" }, 2],
    [{ field: "t.q" }, 7.5],
    [{ field: "t.q", operation: "avg" }, 2.5],
    [{ field: "t.q", operation: "min" }, 1],
    [{ field: "t.q", operation: "max" }, 4],
    [{ field: "none", operation: "avg" }, 0],
    [{ field: "v", value: (row) => (row.v === 0 ? 3 : 1) }, 6],
  ])("%o is %d", (item, expected) => expect(summaryValue(item, rows)).toBe(expected));

  it.each<[SummaryItem, number, string]>([
    [{ field: "total" }, 1234.5, "R$ 1.234,50"],
    [{ field: "total", type: "currency-no-symbol", decimals: 3 }, 1234.5, "1.234,500"],
    [{ type: "currency" }, -5, "R$ -5,00"],
    [{ type: "percent" }, 12.345, "12,35%"],
    [{ operation: "count", field: "total" }, 1234, "1.234"],
    [{ type: "currency", currency: "USD", locale: "en-US" }, 5, "$5.00"],
    [{}, Number.NaN, "0,00"],
    [{ formatter: (value) => `${value} kg` }, 5, "5 kg"],
  ])("%o shows %d as %s", (item, value, text) => {
    expect(summaryText(item, value, [{ name: "total", type: "currency" }]).replaceAll("\u00a0", " ")).toBe(text);
  });
});

it("adds each currency up by itself, leaves out what was cancelled, and says how many rows it covers", () => {
  const rows = [
    { valor: 0.1 },
    { valor: 0.2, tipoMoeda: "BRL" },
    { valor: 10, tipoMoeda: "USD" },
    { valor: 500, situacao: "CANCELADO" },
    { valor: 400, situacao: "USADO EM MESCLAGEM" },
  ];
  const row = summaryRow([moneySum("valor")], rows, [{ name: "nome", width: "*" }, { name: "valor" }]);
  expect(row.valor!.replaceAll("\u00a0", " ")).toBe("R$ 0,30 + $ 10,00");
  expect(row.nome).toBe("Soma de 3 linhas");
});
