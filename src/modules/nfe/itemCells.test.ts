import { describe, expect, it } from "vitest";
import { msgAlteracaoPreco, styleCell } from "./itemCells";

describe("cells of items", () => {
  it("shows origin and code of the tax together", () => {
    expect(styleCell("impostos.icms.cst", { impostos: { icms: { origem: "1", cst: "10" } } })).toBe("1.10");
  });
  it("writes a supplier's name as text", () => {
    expect(styleCell("produtoNomeNfe", { produtoNomeNfe: "<b>Queijo</b>" }, true)).toContain("&lt;b&gt;Queijo");
  });
  it("says what does not enter stock, and what still needs a product", () => {
    expect(styleCell("produtoNomeNfe", { produtoNomeNfe: "Papel" }, true, "Uso e consumo")).toContain(
      "Uso e consumo: não entra no estoque",
    );
    expect(styleCell("produtoNomeNfe", { produtoNomeNfe: "Papel" }, true)).toContain("--danger");
  });
  it("tells how many a box holds", () => {
    expect(styleCell("un", { un: "CX", conversaoFator: 12, conversaoUn: "UN" }, true)).toContain("×12 UN");
    expect(styleCell("un", { un: "CX", conversaoFator: 12 }, false)).toEqual({});
  });
});

it("an equal price counts as not updated", () => {
  const text = msgAlteracaoPreco({
    vendaPrecoAvista: 10,
    vendaPrecoAvistaAnterior: 10,
    vendaPrecoAprazo: 12,
    vendaPrecoAprazoAnterior: 11,
  });
  expect(text).toMatch(
    /^ Valor à vista não foi atualizado.* Valor a prazo foi atualizado para R\$\s12,00\. Valor atacado não/,
  );
});
