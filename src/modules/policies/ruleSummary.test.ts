/*
 * Checks the summary one line at a time. A table row gives a caption, a rule record and the text
 * expected under that caption, with an optional flag for a rule without a validity period. The
 * record is summarised in full, then the line with that caption is picked out and compared.
 */
import { expect, it } from "vitest";
import type { DescontoJson } from "#schema/desconto/desconto_pb.js";
import { ruleSummary } from "./ruleSummary";

/**
 * Monday to Thursday only: a case adds Friday to get "dias úteis", or Sunday to get five days that
 * must still be named one by one.
 */
const working = { diaSemanaSegunda: true, diaSemanaTerca: true, diaSemanaQuarta: true, diaSemanaQuinta: true };
/**
 * Holds t1 but not t9, so one case shows both a table's name and the bare id of one that is not
 * listed.
 */
const tabelas = [{ value: "t1", text: "Atacado" }];
/**
 * Formatted money can hold a non-breaking space after "R$", which would not equal the plain space
 * typed in the expected text.
 */
const plain = (text: string) => text.replace(/\u00a0/g, " ");

it.each<[string, DescontoJson, string, { permanente?: boolean }?]>([
  ["Para", {}, "Qualquer venda"],
  [
    "Para",
    {
      tipoGrupo: "TIPO_GRUPO_PESSOAS",
      grupoId: "g",
      grupoNome: "Revenda",
      valorVendaMaiorQue: 50,
      tabelasPreco: ["t1", "t9"],
      somentePrimeiraCompra: true,
    },
    "Grupo Revenda, a partir de R$ 50,00, tabela Atacado, t9, primeira compra",
  ],
  ["Itens", { todosOsItens: true }, "Todos os itens"],
  ["Itens", { todosOsItens: true, itens: [{ excecao: true }, { excecao: true }, {}] }, "Todos os itens, exceto 2"],
  ["Itens", { itens: [{}, {}, {}, { excecao: true }] }, "3 item(ns) ou categoria(s), 1 exceção(ões)"],
  ["Quando", {}, "Permanente, todos os dias", { permanente: true }],
  [
    "Quando",
    { validadeAPartir: "2026-03-06T12:00:00Z", diaSemanaSabado: true, horaInicio: "08:00" },
    "de 06/03/2026 sem fim, sábado, 08:00 às 24:00",
  ],
  ["Quando", { ...working, diaSemanaSexta: true, horaFim: "11:00" }, "sem fim, dias úteis, 00:00 às 11:00"],
  [
    "Quando",
    { ...working, diaSemanaDomingo: true, validadeAte: "2026-03-06T12:00:00Z" },
    "até 06/03/2026, segunda, terça, quarta, quinta, domingo",
  ],
  ["Canais", { canais: ["CANAL_VENDA_LOJA_FISICA", "CANAL_VENDA_LOJA_VIRTUAL"] }, "Todos"],
  ["Canais", { canais: ["CANAL_VENDA_LOJA_VIRTUAL"] }, "Loja virtual"],
  ["Aplicação", { coupon: { code: "VELHO" } }, "Automática, prioridade 0"],
  [
    "Aplicação",
    { tipo: "TIPO_DESCONTO_CUPOM", coupon: { code: "" }, prioridade: 3 },
    "Cupom (sem código), prioridade 3",
  ],
])("%s: %j", (caption, record, expected, { permanente = false } = {}) => {
  // A caption that the summary lacks makes `find` give undefined, and reading its value then
  // throws, so the case fails.
  expect(plain(ruleSummary(record, { permanente, tabelas }).find((line) => line.caption === caption)!.value)).toBe(
    expected,
  );
});
