import { expect, it } from "vitest";
import type { OticaFormulaJson, OticaJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import { novaOtica, pecasVendidas } from "./block.ts";
import {
  acoesEtapaOtica,
  aplicaReceitaBase,
  comparaFormula,
  normalizaOtica,
  resultadoConferencia,
  textoFormula,
  toleranciasConferencia,
  transpoeFormula,
  validaFormula,
  validaOtica,
} from "./formula.ts";

const blank = null as unknown as undefined;

it("completes a block once, with blank fields instead of zeros", () => {
  const otica: OticaJson = {
    od: { esferico: -1, cilindro: 0 },
    pares: [{ id: "a", alturaOd: 0, conferencia: { oe: { eixo: 0 } } }],
  };
  expect(normalizaOtica(otica)).toBe(true);
  expect(otica).toMatchObject({
    od: { esferico: -1, cilindro: null },
    oe: {},
    receita: {},
    acuidadeVisual: { sc: { olhoDireito: {} } },
    ocorrencias: [],
  });
  expect(otica.pares![0]).toEqual({
    id: "a",
    alturaOd: null,
    medidas: {},
    laboratorio: {},
    conferencia: { od: {}, oe: { eixo: null } },
  });
  expect(normalizaOtica(otica)).toBe(false);
});

it.each<[OticaFormulaJson, string, string[]]>([
  [{ esferico: -1.3 }, "OD", ["Esférico OD: use passos de 0,25."]],
  [{ esferico: -1.25 }, "OD", []],
  [{ cilindro: -0.5 }, "OD", ["Eixo OD é obrigatório quando há cilindro (1 a 180)."]],
  [{ cilindro: -0.5, eixo: 190 }, "OE", ["Eixo OE é obrigatório quando há cilindro (1 a 180)."]],
  [{ cilindro: blank, eixo: 90 }, "OD", []],
  [{ adicao: 0.5 }, "OE", ["Adição OE deve estar entre +0,75 e +4,00."]],
  [{ adicao: 4.25 }, "OE", ["Adição OE deve estar entre +0,75 e +4,00."]],
  [{ adicao: 0.75 }, "OE", []],
  [{ adicao: 4 }, "OE", []],
  [
    { dnp: 19.5, dnpPerto: 41 },
    "OD",
    ["DNP OD deve estar entre 20 e 40 mm.", "DNP de perto OD deve estar entre 20 e 40 mm."],
  ],
  [{ dnp: 20, dnpPerto: 40 }, "OD", []],
  [{ prisma: 1 }, "OE", ["Informe a base do prisma OE."]],
  [
    { prisma: 1.1, adicao: 1.1, basePrisma: "Nasal" },
    "OE",
    ["Adição OE: use passos de 0,25.", "Prisma OE: use passos de 0,25."],
  ],
])("%j of %s: %j", (formula, eye, messages) => {
  expect(validaFormula(formula, eye).map(({ mensagem }) => mensagem)).toEqual(messages);
});

const far = { od: { esferico: -1, dnp: 31 }, oe: { esferico: -1, dnp: 31 } };
const prescribed = { tipo: "OCULOS", medicoNome: "Dra. Inês", data: "2026-11-01T03:00:00Z" };
const pair = (more: OticaParJson): OticaParJson => ({ id: "a", uso: "LONGE", lenteDescricao: "CR-39", ...more });
const contact = { curvaBase: "8.6", diametro: "14.2", marcaModelo: "Mensal" };

it.each<[string, OticaJson | undefined, boolean, string[]]>([
  ["no block", undefined, false, []],
  ["a right one", { ...far, receita: prescribed, pares: [pair({})] }, false, []],
  ["nothing yet", {}, false, ["Informe o médico da receita.", "Informe a data da receita.", "Inclua ao menos um par."]],
  [
    "near vision without its distances",
    { ...far, receita: prescribed, pares: [pair({ uso: "PERTO" })] },
    false,
    ["Par 1: informe a DNP de perto de OD e OE."],
  ],
  [
    "a lens with two powers",
    { ...far, receita: prescribed, pares: [pair({}), pair({ uso: "BIFOCAL", alturaOd: 18 })] },
    false,
    ["Par 2: informe a altura de montagem de OD e OE."],
  ],
  [
    "an empty pair",
    { receita: prescribed, pares: [{}] },
    false,
    ["Par 1: informe o uso.", "Par 1: escolha a lente.", "Par 1: informe a DNP de OD e OE."],
  ],
  [
    "wrong formulas",
    { od: { ...far.od, esferico: -1.3 }, oe: { ...far.oe, cilindro: 1 }, receita: prescribed, pares: [pair({})] },
    false,
    ["Corrija os 2 erros da fórmula."],
  ],
  [
    "an exam in the store",
    { ...far, receita: { origem: "EXAME_LOJA", medicoNome: "Rui", medicoRegistro: "CBO 1" }, pares: [pair({})] },
    false,
    ["Receita de exame na loja não está habilitada nas configurações de vendas."],
  ],
  [
    "an exam that is allowed",
    { ...far, receita: { origem: "EXAME_LOJA", medicoNome: "Rui" }, pares: [pair({})] },
    true,
    ["Exame na loja: informe o profissional com o registro."],
  ],
  [
    "the same power again",
    { ...far, receita: { origem: "REPOSICAO_MESMO_GRAU" }, pares: [pair({})] },
    false,
    ["Reposição: informe o nº do pedido de origem."],
  ],
  [
    "contact lenses",
    {
      od: { esferico: -1.3 },
      oe: {},
      receita: { ...prescribed, tipo: "LENTE_CONTATO" },
      lenteContato: { od: contact, oe: { ...contact, diametro: "" } },
    },
    false,
    ["Informe o poder (grau) de OD e OE.", "Informe o diâmetro de OD e OE."],
  ],
])("says what is missing: %s", (_name, otica, permiteExameLoja, texts) => {
  expect(validaOtica(otica, { permiteExameLoja })).toEqual(texts);
});

it.each<[OticaFormulaJson, OticaFormulaJson, string]>([
  [{ esferico: -1.25, cilindro: -0.5, eixo: 90 }, { esferico: -1.75, cilindro: 0.5, eixo: 180 }, "−1,75 +0,50 × 180°"],
  [
    { esferico: 1, cilindro: -0.5, eixo: 90, adicao: 2 },
    { esferico: 0.5, cilindro: 0.5, eixo: 180, adicao: 2 },
    "+0,50 +0,50 × 180° ad. +2,00",
  ],
  [{ esferico: 0.5, cilindro: 0.5, eixo: 91 }, { esferico: 1, cilindro: -0.5, eixo: 1 }, "+1,00 −0,50 × 1°"],
  [{ esferico: 2, eixo: 30 }, { esferico: 2, eixo: 30 }, "+2,00"],
])("transposes %j", (formula, transposed, text) => {
  expect(transpoeFormula(formula)).toEqual(transposed);
  expect(textoFormula(transposed)).toBe(text);
});

it.each<[OticaFormulaJson, string, object]>([
  [{ esferico: -1.25 }, "LONGE", { meridiano: 0.12, cilindro: 0.09, eixo: null }],
  [{ esferico: -3, cilindro: -0.75 }, "LONGE", { meridiano: 0.12, cilindro: 0.12, eixo: 6 }],
  [{ esferico: -7, cilindro: -1 }, "MULTIFOCAL", { meridiano: 0.18, cilindro: 0.18, eixo: 4 }],
  [{ esferico: 2, cilindro: -8, adicao: 4.25 }, "BIFOCAL", { meridiano: 0.12, cilindro: 0.25, eixo: 2, adicao: 0.18 }],
  [{ esferico: -25 }, "LONGE", { meridiano: 0.37, cilindro: 0.25 }],
])("tolerates for %j, %s", (formula, use, tolerances) => {
  expect(toleranciasConferencia(formula, use)).toMatchObject(tolerances);
});

const astigmatic = { esferico: -1.25, cilindro: -0.5, eixo: 178 };
it.each<[string, OticaFormulaJson, OticaFormulaJson, string, string[]]>([
  ["0.12 off is within 0.12", { esferico: -1.25 }, { esferico: -1.37 }, "LONGE", []],
  ["0.13 is not", { esferico: -1.25 }, { esferico: -1.38 }, "LONGE", ["esferico"]],
  ["reading glasses have the addition in the sphere", { esferico: -1.25, adicao: 2 }, { esferico: 0.75 }, "PERTO", []],
  ["half of it for the screen", { esferico: -1.25, adicao: 2 }, { esferico: -0.25 }, "MEIA_DISTANCIA", []],
  ["none of it for the distance", { esferico: -1.25, adicao: 2 }, { esferico: -1.25 }, "LONGE", []],
  [
    "a multifocal lens measures its addition",
    { esferico: -1.25, adicao: 2 },
    { esferico: -1.25, adicao: 1.75 },
    "MULTIFOCAL",
    ["adicao"],
  ],
  ["from 178 to 2 degrees it is 4", astigmatic, { ...astigmatic, eixo: 2 }, "LONGE", []],
  ["a tenth degree is too many", astigmatic, { ...astigmatic, eixo: 8 }, "LONGE", ["eixo"]],
  ["a missing axis never passes", { ...astigmatic, eixo: 2 }, { ...astigmatic, eixo: blank }, "LONGE", ["eixo"]],
  ["the other way to write it is the same lens", astigmatic, transpoeFormula(astigmatic), "LONGE", []],
  [
    "a cylinder that nobody ordered",
    { esferico: 1 },
    { esferico: 1, cilindro: -0.25, eixo: 10 },
    "LONGE",
    ["meridiano", "cilindro"],
  ],
])("checks lenses: %s", (_name, ordered, measured, use, failing) => {
  expect(
    comparaFormula(ordered, measured, use)
      .filter(({ ok }) => !ok)
      .map(({ campo }) => campo),
  ).toEqual(failing);
});

it("names eye, quantity, values and tolerance of a wrong lens, and nothing before the check", () => {
  const otica = { ...far, pares: [] };
  expect(resultadoConferencia(otica, pair({ conferencia: { od: {}, oe: {} } }))).toEqual({
    conferido: false,
    divergencias: [],
  });
  const conferencia = { od: { esferico: -1 }, oe: { esferico: -1.13 }, conferidoEm: "2026-11-20T12:00:00Z" };
  expect(resultadoConferencia(otica, pair({ conferencia }))).toEqual({
    conferido: true,
    divergencias: ["OE esférico: pedido −1,00, medido −1,13 (tolerância 0,12)."],
  });
});

it("takes an earlier prescription as the base of this one", () => {
  const own = {
    ...novaOtica(""),
    receita: { medicoNome: "Rui", data: "2026-01-01T00:00:00Z", origem: "RECEITA_MEDICA" },
    pares: [pair({})],
  };
  const base: OticaJson = {
    receita: { tipo: "LENTE_CONTATO", data: "2020-01-01T00:00:00Z" },
    od: { esferico: -2 },
    lenteContato: { od: contact, caixas: 2 },
    pares: [],
  };
  aplicaReceitaBase(own, base);
  expect(own).toMatchObject({
    receita: { tipo: "LENTE_CONTATO", medicoNome: "", data: "2026-01-01T00:00:00Z" },
    od: { esferico: -2 },
    lenteContato: { od: contact, oe: {}, caixas: 2 },
  });
  expect(own.pares).toHaveLength(1);
  own.od!.esferico = -3;
  expect(base.od!.esferico).toBe(-2);
  aplicaReceitaBase(own, {});
  expect(own.receita).toMatchObject({ tipo: "LENTE_CONTATO", medicoId: "" });
});

it("offers what can be done at each stage", () => {
  expect(acoesEtapaOtica("ENTREGUE")).toEqual(["imprimirTermo", "retrabalho"]);
  expect(acoesEtapaOtica("ENTREGUE", { podeGerarNota: true })[0]).toBe("emitirNota");
  expect(acoesEtapaOtica("EM_ROTA")).toEqual(["enviarLaboratorio", "montarNaLoja", "imprimirOs"]);
});

it("a new pair takes the sold lens and frame that no other pair has", () => {
  const produtos = [
    { produtoId: "case", nome: "Estojo", ncm: "42023100" },
    { produtoId: "contact", nome: "Lente de contato", ncm: "90013000" },
    { produtoId: "lens", nome: "Lente 1.56", ncm: "9001.50.00" },
    { produtoId: "frame", nome: "Aurora", ncm: "90031100" },
    { produtoId: "second", nome: "Lume", ncm: "90031910" },
  ];
  const first = pecasVendidas({ produtos });
  expect(first).toEqual({
    lenteProdutoId: "lens",
    lenteDescricao: "Lente 1.56",
    armacaoProdutoId: "frame",
    armacaoDescricao: "Aurora",
  });
  expect(pecasVendidas({ produtos, otica: { pares: [first] } })).toEqual({
    armacaoProdutoId: "second",
    armacaoDescricao: "Lume",
  });
});
