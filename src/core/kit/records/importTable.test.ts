import { describe, expect, it } from "vitest";
import { parseCsvText } from "@/core/format/csv";
import { matchColumns, readRows, readText, type ImportField } from "./importTable";

const fields: ImportField[] = [
  { name: "nome", caption: "Descrição", required: true, aliases: ["Produto"] },
  { name: "preco", caption: "Preço", type: "number" },
  { name: "validade", caption: "Validade", type: "date" },
  { name: "ativo", caption: "Ativo", type: "boolean" },
];

describe("import of a table", () => {
  it("finds the columns whatever their case, accents and order", () => {
    expect(matchColumns(fields, ["PRECO", "", "produto"])).toEqual({ nome: 2, preco: 0, validade: -1, ativo: -1 });
  });

  it("reads good lines and names what is wrong in the others", () => {
    const lines = parseCsvText("Descrição;Preço;Validade;Ativo\nCafé;1.234,56;31/12/24 00:00:00;Sim\n;2;;\n\nPão;dois;31/02/2024;não\n");
    expect(readRows(fields, lines, matchColumns(fields, lines[0]!))).toEqual({
      rows: [{ line: 2, record: { nome: "Café", preco: 1234.56, validade: "2024-12-31", ativo: true } }],
      errors: [
        { line: 3, message: "Falta preencher Descrição" },
        { line: 5, message: "Preço: “dois” não é um número; Validade: “31/02/2024” não é uma data" },
      ],
    });
  });

  it("reads both encodings in which spreadsheets save", async () => {
    expect(await readText(new Blob(["ação"]))).toBe("ação");
    expect(await readText(new Blob([new Uint8Array([0x61, 0xe7, 0xe3, 0x6f])]))).toBe("ação");
  });
});
