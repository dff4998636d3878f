/** Simulates the GNRE portal: it checks guides, tells what each state requires, and returns the bar code for payment. */
import { randomInt } from "node:crypto";
import type { ConfigUfCampoAdicionalJson, ConfigUfJson, RejeicaoJson } from "#schema/gnre/gnre_pb.js";
import { guideLine, makeGuideBarcode } from "../../../src/core/brazil/guide.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { defineCounterpart, type Decision } from "../../core/counterparts.ts";
import { allAt, at, localTime, numberAt, readXml, textAt, writeXml } from "../../core/xml.ts";

/**
 * Which optional fields are filled depends on the outcome: a config query carries only config and
 * an empty recibo, a rejected guide carries rejeicoes and xml, and an accepted one carries the bar
 * code fields and xml. Check situacao before relying on any of them.
 */
export interface PortalAnswer {
  /** "402": accepted; "403": rejected. */
  situacao: string;
  texto: string;
  recibo: string;
  at: string;
  rejeicoes?: RejeicaoJson[];
  codigoBarras?: string;
  linhaDigitavel?: string;
  nossoNumero?: string;
  xml?: string;
  config?: ConfigUfJson;
}

export type PortalRequest = { kind: "guide"; xml: string } | { kind: "config"; uf: string };

/** How many seconds the portal says that it needs for a batch. */
export const ESTIMATE = 60;
export const PROCESSING = { code: "401", text: "Lote em Processamento" };

const receitas = [
  { codigo: "100030", descricao: "ICMS Transporte" },
  { codigo: "100099", descricao: "ICMS Substituição Tributária por Operação" },
  { codigo: "100102", descricao: "ICMS Consumidor Final Não Contribuinte Outra UF por Operação" },
  { codigo: "100129", descricao: "ICMS Fundo Estadual de Combate à Pobreza por Operação" },
];
const documentosOrigem = [{ codigo: "10", descricao: "Nota Fiscal" }];

/** Additional fields that some states require. */
const further: Record<string, ConfigUfCampoAdicionalJson[]> = {
  SC: [
    { codigo: "84", titulo: "Chave de Acesso da NF-e", tipo: "T", tamanho: 44, casasDecimais: 0, obrigatorio: true },
  ],
  PR: [{ codigo: "87", titulo: "Chave da NF-e", tipo: "T", tamanho: 44, casasDecimais: 0, obrigatorio: false }],
};

/**
 * The receitas are the same for each state; only camposAdicionais differ. "SC" gets field 84,
 * while a state without an entry, such as "SP", gets an empty list. The time is taken anew at each
 * call, so two results for one state are not equal.
 */
const configOf = (uf: string): ConfigUfJson => ({
  uf,
  receitas,
  documentosOrigem,
  produtos: [],
  camposAdicionais: further[uf] ?? [],
  atualizadoEm: new Date().toISOString(),
});

/** The state's company number in the bar code. */
const ownerOf = (uf: string): string =>
  String(10 + uf.charCodeAt(0) - 65).padStart(2, "0") + String(10 + uf.charCodeAt(1) - 65).padStart(2, "0");

/**
 * Judges the XML that was sent, not the stored guide. Faults of all items are gathered instead of
 * stopping at the first, and an empty list means that the guide is accepted.
 */
function faultsOf(xml: string): RejeicaoJson[] {
  const guide = at(readXml(xml), "TLote_GNRE.guias.TDadosGNRE");
  const uf = textAt(guide, "ufFavorecida");
  const items = allAt(guide, "itensGNRE.item");
  const faults: RejeicaoJson[] = [];
  for (const item of items) {
    // If a code comes twice in an item, the last value wins. An empty value fails the check below
    // just like a missing field.
    const told = new Map(
      allAt(item, "camposExtras.campoExtra").map((field) => [textAt(field, "codigo"), textAt(field, "valor")]),
    );
    if (!receitas.some(({ codigo }) => codigo === textAt(item, "receita")))
      faults.push({ descricao: "Receita não habilitada para a UF favorecida", campo: "receita" });
    // For SC, an item without field 84 is rejected. For PR, leaving out field 87 is no fault,
    // since it is not obrigatorio.
    for (const { codigo = "", titulo, obrigatorio } of further[uf] ?? [])
      if (obrigatorio && !told.get(codigo))
        faults.push({
          descricao: `Campo adicional obrigatório não informado: ${titulo}`,
          campo: `campoExtra ${codigo}`,
        });
  }
  return faults;
}

function decide(request: PortalRequest): PortalAnswer {
  const now = new Date().toISOString();
  // Six digits of the local date and four random ones: 2031-05-09 gives "310509" and then a number
  // from 1000 to 9998, as randomInt excludes its upper bound.
  const recibo = `${localTime(now).slice(2, 10).replaceAll("-", "")}${randomInt(1000, 9999)}`;
  if (request.kind === "config")
    return {
      situacao: "450",
      texto: "Consulta realizada com sucesso",
      recibo: "",
      at: now,
      config: configOf(request.uf),
    };
  const rejeicoes = faultsOf(request.xml);
  // Shares recibo with the answer object, so the XML and the field that callers read show the same
  // receipt.
  const answer = (situacao: string, texto: string, guide = {}) =>
    writeXml("TResultLote_GNRE", {
      "@xmlns": "http://www.gnre.pe.gov.br",
      ambiente: "2",
      numeroRecibo: recibo,
      situacaoProcess: { codigo: situacao, descricao: texto },
      resultado: guide,
    });
  if (rejeicoes.length) {
    const texto = "Processado com pendencia";
    return {
      situacao: "403",
      texto,
      recibo,
      at: now,
      rejeicoes,
      xml: answer("403", texto, {
        motivosRejeicao: { motivo: rejeicoes.map(({ descricao, campo }) => ({ descricao, campo })) },
      }),
    };
  }
  const guide = at(readXml(request.xml), "TLote_GNRE.guias.TDadosGNRE");
  // The last 12 digits of the clock in milliseconds plus 4 random digits make 16 digits.
  const nossoNumero = `${String(Date.now()).slice(-12)}${randomInt(1000, 9999)}`;
  // The last argument has 25 digits: 8 of the date, a "0" and the 16 of nossoNumero. The owner for
  // "SC" is "2812", because S counts as 28 and C as 12.
  const codigoBarras = makeGuideBarcode(
    ownerOf(textAt(guide, "ufFavorecida")),
    toCents(numberAt(guide, "valorGNRE")),
    `${localTime(now).slice(0, 10).replaceAll("-", "")}0${nossoNumero}`,
  );
  const texto = "Lote Processado com sucesso";
  return {
    situacao: "402",
    texto,
    recibo,
    at: now,
    nossoNumero,
    codigoBarras,
    linhaDigitavel: guideLine(codigoBarras),
    xml: answer("402", texto, {
      guia: { nossoNumero, linhaDigitavel: onlyNumber(guideLine(codigoBarras)), codigoBarras },
    }),
  };
}

/**
 * The refusal "404" is separate from a "403" answer: it brings no receipt and no XML. The decide
 * function here does not return it by itself.
 */
export const gnrePortal = defineCounterpart<PortalRequest, PortalAnswer, "404">({
  name: "gnre",
  title: "Portal GNRE",
  refusals: { "404": "Erro no processamento do Lote. Enviar o lote novamente." },
  decide: (request) => decide(request),
  timeoutSeconds: 10,
  // Answer queries about a state's rules anew, since they may change.
  decideAgain: (request, before) => (request.kind === "config" ? decide(request) : before),
});

export const sampleConfig = configOf;
/**
 * Wraps the same decision for callers that judge a guide directly, so both ways apply the same
 * checks.
 */
export const judgeGuide = (request: PortalRequest): Decision<PortalAnswer> => ({ answer: decide(request) });
