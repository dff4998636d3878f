/*
 * Checks the limits and wordings for an agent's sources: documents and typed texts by length,
 * sites by address, and the notice drawn from a site check. The cases lie right at the borders,
 * such as 19 and 20 letters or 50,000 and 50,001 characters.
 */
import { expect, it } from "vitest";
import { documentProblem, siteNotice, SOURCE_LIMIT, sourceProblems, titleOf } from "./sources";

it.each([
  ["19 letters and blanks", `${"a".repeat(19)}${" ".repeat(50)}`, "não tem texto para ler"],
  ["20 letters", "a".repeat(20), ""],
  ["the limit", "a".repeat(SOURCE_LIMIT), ""],
  ["one more", "a".repeat(SOURCE_LIMIT + 1), "tem 50.001 caracteres, e cada fonte aceita até 50.000."],
])("judges a document of %s", (_, text, problem) => {
  expect(documentProblem("x.pdf", text)).toContain(problem);
  // Any string contains "", so the line above proves nothing for a good document; this one does.
  if (!problem) expect(documentProblem("x.pdf", text)).toBe("");
});

const site = "KNOWLEDGE_SOURCE_TYPE_SITE";
it.each([
  [{ title: " ", content: "" }, ["Informe o título.", "Informe o texto."]],
  [{ title: "A", content: "a".repeat(SOURCE_LIMIT) }, []],
  [{ title: "A", content: "a".repeat(SOURCE_LIMIT + 1) }, ["O texto passa de 50.000 caracteres."]],
  [{ type: site, title: "A", url: "http://loja.example" }, ["Informe o endereço completo, começando com https://"]],
  [{ type: site, title: "A", url: "https://" }, ["Informe o endereço completo, começando com https://"]],
  [{ type: site, title: "A", url: "https://loja.example/ajuda" }, []],
] as const)("finds what a source lacks", (source, problems) => {
  expect(sourceProblems(source)).toEqual(problems);
});

// The rows follow the order of the branches in `siteNotice`, from an unreachable site to one whose
// index is used in full.
it.each([
  [{}, "error", "Não foi possível abrir"],
  [{ reachable: true }, "attention", "não publica o índice"],
  [{ reachable: true, indexUrl: "x", indexPages: 40 }, "attention", "ele usa as 40 páginas do índice"],
  [{ reachable: true, indexUrl: "x", indexPages: 40, pagesUsed: 12 }, "attention", "usa 12 das 40 páginas"],
  [{ reachable: true, indexUrl: "x", indexPages: 1, pagesUsed: 1 }, "ok", "com 1 página."],
] as const)("tells what an agent sees of a site", (check, kind, text) => {
  expect(siteNotice(check)).toMatchObject({ kind, text: expect.stringContaining(text) });
});

// Only the last extension is cut, so the dot before 2026 stays.
it("makes a title of a file's name", () => expect(titleOf("tabela_de-frete.2026.pdf")).toBe("Tabela de frete.2026"));
