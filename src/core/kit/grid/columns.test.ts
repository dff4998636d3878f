/*
 * Checks the path from a column's description through its pattern to the shown text, and how
 * values are read from a row by a dotted path.
 */
import { describe, expect, it } from "vitest";
import { columnFormat, formatValue, valueAt } from "./columns";

describe("column formats", () => {
  // Currency ignores a given format and uses more than two places only if decimals exceeds 2, so
  // 1.23456 with 4 gives 1,2346. The row with 17:30Z expects a local time three hours behind UTC.
  it.each([
    [{ type: "currency" }, 1234.5, "R$ 1.234,50"],
    [{ type: "money", decimals: 2 }, "1234.5", "R$ 1.234,50"],
    [{ type: "currency", decimals: 4, format: "#0" }, 1.23456, "R$ 1,2346"],
    [{ type: "currency" }, -10, "R$ -10,00"],
    [{ type: "unit-price" }, 0.1275, "R$ 0,1275"],
    [{ type: "unit-price" }, 12.5, "R$ 12,50"],
    [{ type: "currency-no-symbol", decimals: 3 }, 2, "2,000"],
    [{ type: "%" }, 12.345, "12,35"],
    [{ type: "number" }, 12345, "12345"],
    [{ type: "number" }, 0.1 + 0.2, "0,3"],
    [{ type: "float", decimals: 3 }, 1234.5, "1.234,5"],
    [{ type: "datetime" }, "2024-05-31T17:30:00Z", "31/05/2024 14:30:00"],
    [{ type: "date" }, "2024-05-31", "31/05/2024"],
    [{ type: "date", format: "MM/yyyy" }, "2024-05-31", "05/2024"],
    [{ type: "date" }, "a combinar", "a combinar"],
    [{ type: "number" }, null, ""],
    [{ format: "#0.0 '%'" }, 12.5, "12,5 %"],
    [{}, 0, "0"],
    [{ format: (value: unknown) => `${value} un` }, 3, "3 un"],
  ])("%o shows %s as %s", (column, value, text) => {
    expect(formatValue(value, columnFormat(column).display)).toBe(text);
  });

  it("edits money with up to two decimals", () => {
    // Decimals widen only the display pattern; the edit pattern has optional places, so no zero is
    // added to 12,5.
    expect(formatValue(12.5, columnFormat({ type: "currency", decimals: 4 }).edit)).toBe("R$ 12,5");
  });
});

it("reads members by path, missing ones as nothing", () => {
  expect(valueAt({ pessoa: { nome: "Ana" } }, "pessoa.nome")).toBe("Ana");
  expect(valueAt({ pessoa: null }, "pessoa.nome")).toBeUndefined();
});
