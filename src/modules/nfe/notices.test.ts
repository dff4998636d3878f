/*
 * Checks the texts that warn about a note, by calling each function with small plain notes and
 * looking for a telling fragment. Tables start from a note that does warn and change what should
 * silence it or alter the text. An empty expected text means no warning at all; it is compared
 * with `toBe("")` or `!text`, since each string contains the empty one and `toContain("")` would
 * pass for anything.
 */
import { describe, expect, it } from "vitest";
import { cfops } from "@/core/brazil/data/cfop";
import { dayOf } from "@/core/money/days";
import {
  avisoCfopDeVenda,
  avisoContaAPagar,
  avisoContaAReceber,
  duplicataMesmoDiaEmissaoMessage,
  itensNoSentidoContrario,
  itensSeraoRefeitos,
} from "./notices";

describe("items against the operation", () => {
  // One outgoing and one incoming code, so that either direction finds exactly one wrong item:
  // 1102 on an outgoing note, 5102 on an incoming one.
  const produtos = [{ cfop: "5102" }, { cfop: "1102" }];
  it.each([
    ["s", "1 item(ns) estão com CFOP de entrada e a nota é de SAÍDA"],
    ["e", "1 item(ns) estão com CFOP de saída e a nota é de ENTRADA"],
  ])("%s", (tipoOperacao, text) =>
    expect(itensNoSentidoContrario({ tipo: "nfe", tipoOperacao, produtos })).toContain(text),
  );
  it("says nothing about consumer notes", () =>
    expect(itensNoSentidoContrario({ tipo: "nfce", tipoOperacao: "s", produtos })).toBe(""));
});

it("warns of instalments that are due today, while the note is typed", () => {
  // Without an issue date the due date is compared with today. The last case sets an issue date in
  // 2020, and the same instalment is then no longer due on the day of issue.
  const note = { tipo: "nfe", situacao: "DIGITADA", duplicatas: [{ vencimento: new Date().toISOString() }] };
  expect(duplicataMesmoDiaEmissaoMessage(note)).toContain("Rejeição 853");
  expect(duplicataMesmoDiaEmissaoMessage({ ...note, situacao: "AUTORIZADA" })).toBe("");
  expect(duplicataMesmoDiaEmissaoMessage({ ...note, dataHoraEmissao: `${dayOf("2020-01-01")}T12:00:00Z` })).toBe("");
});

describe("what is owed for a purchase on the company's own note", () => {
  // This purchase carries no ICMS, so its text has no sentence on credit; the second row adds the
  // tax and expects one.
  const note = { tipo: "nfe", tipoOperacao: "e", pessoa: { nome: "José" }, produtos: [{ cfop: "1102" }] };
  it.each([
    ["a farmer's harvest", note, "deve a José"],
    ["with a tax that he has not paid", { ...note, valorIcms: 1339.2 }, "credita R$ 1.339,20 de ICMS"],
    ["a sale", { ...note, tipoOperacao: "s", produtos: [{ cfop: "5102" }] }, ""],
    ["goods that a customer brings back", { ...note, finalidadeEmissao: "dev", produtos: [{ cfop: "1202" }] }, ""],
    ["a supplier's note", { ...note, tipo: "nfeentrada" }, ""],
  ])("%s", (_, given, text) =>
    text ? expect(avisoContaAPagar(given)).toContain(text) : expect(avisoContaAPagar(given)).toBe(""),
  );
});

// The third column is a fragment of the warning. "não for" stands in each warning, so it proves
// only that there is one; a code such as 6910 also proves the suggestion, which keeps the first
// digit of the item: 6102 leads to 6910, 5101 to 5922.
it.each([
  ["REMESSA EM GARANTIA", "5102", "não for"],
  ["Transferência entre filiais", "6108", "não for"],
  ["BONIFICAÇÃO", "6102", "6910"],
  ["Venda para entrega futura", "5101", "5922"],
  ["VENDA PARA ENTREGA FUTURA", "5117", ""],
  ["REMESSA EM GARANTIA", "5949", ""],
  ["VENDA DE MERCADORIA", "5102", ""],
  ["Venda a consumidor", "5405", ""],
  ["Mercadorias", "5102", ""],
])("%s under %s: a sale that is none is told", (naturezaOperacao, cfop, told) => {
  const text = avisoCfopDeVenda({ tipo: "nfe", naturezaOperacao, produtos: [{ cfop }] }, cfops());
  expect(told ? text.includes(told) : !text).toBe(true);
});

describe("what a customer owes for a note without a sale", () => {
  // Nothing is paid yet, so the whole 428.80 is owed; with `totalPago` of 428.80 the difference is
  // 0 and the text is empty. The row that is billed ahead warns because of its instalment, which
  // counts as a charge whatever the CFOP.
  const note = { tipo: "nfe", total: 428.8, pessoa: { nome: "Boa Obra" }, produtos: [{ cfop: "5102" }] };
  it.each([
    ["a typed sale", note, "Boa Obra deve (R$ 428,80)"],
    ["billed ahead", { ...note, produtos: [{ cfop: "5922" }], duplicatas: [{ valor: 428.8 }] }, "deve"],
    ["delivered after its bill", { ...note, produtos: [{ cfop: "5117" }] }, ""],
    ["of a sale", { ...note, origens: ["pedido:1"] }, ""],
    ["paid at once", { ...note, totalPago: 428.8 }, ""],
    ["lent", { ...note, produtos: [{ cfop: "5912" }] }, ""],
    ["given back", { ...note, finalidadeEmissao: "dev", produtos: [{ cfop: "5202" }] }, ""],
  ])("%s", (_, given, text) =>
    text ? expect(avisoContaAReceber(given)).toContain(text) : expect(avisoContaAReceber(given)).toBe(""),
  );
});

describe("items that the server writes anew", () => {
  // The company sits in MG, like the customer. The row without items also changes the purpose, and
  // the incoming one also changes the state: both must stay false in spite of that.
  const before = { id: "1", tipo: "nfe", finalidadeEmissao: "nor", pessoa: { endUf: "MG" }, produtos: [{}] };
  it.each([
    ["another state", { ...before, pessoa: { endUf: "SP" } }, true],
    ["another city", { ...before, pessoa: { endUf: "MG", endCidade: "Ouro Preto" } }, false],
    ["a reseller", { ...before, pessoa: { endUf: "MG", revenda: true } }, true],
    ["another purpose", { ...before, finalidadeEmissao: "deb" }, true],
    ["no items", { ...before, finalidadeEmissao: "deb", produtos: [] }, false],
    ["an incoming note", { ...before, tipo: "nfeentrada", pessoa: { endUf: "SP" } }, false],
  ])("%s", (_, note, expected) => expect(itensSeraoRefeitos(note, before, "MG")).toBe(expected));
});
