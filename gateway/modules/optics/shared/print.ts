/** Printed data of glasses: for the laboratory with the prescription, for the customer without it. */
import type { OticaConfigJson } from "#schema/config/sales_pb.js";
import type { OticaFormulaJson, OticaMedidasJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "../../../../src/core/format/dates.ts";
import { LENTE_CONTATO, numero, tipoReceita, tituloPar } from "../../../../src/modules/optics/shared/block.ts";
import { dioptrias } from "../../../../src/modules/optics/shared/formula.ts";

const DAY = 86_400_000;
/**
 * Whatever counts as zero gives an empty text, so a measure nobody took prints as a blank instead
 * of 0. A value of 31.5 becomes "31,5".
 */
const decimal = (value: unknown) => (numero(value) ? numero(value).toLocaleString("pt-BR") : "");
const signed = (value: unknown) => (numero(value) ? dioptrias(value) : "");

/**
 * A missing eye still gets its row, because the formula defaults to an empty object. The sphere is
 * formatted even if it is zero, while a zero cylinder, axis or addition leaves its cell blank.
 */
const eyeRow = (
  olho: string,
  { esferico, cilindro, eixo, adicao, dnp, dnpPerto, prisma, basePrisma }: OticaFormulaJson = {},
) => ({
  olho,
  esferico: dioptrias(esferico),
  cilindro: signed(cilindro),
  eixo: numero(eixo) ? `${eixo}°` : "",
  adicao: signed(adicao),
  dnp: decimal(dnp),
  dnpPerto: decimal(dnpPerto),
  prisma: [decimal(prisma), basePrisma].filter(Boolean).join(" "),
});

/**
 * The order here is the order on paper. The first entry of each pair is the field that is read,
 * the second the label that is printed.
 */
const measures: [keyof OticaMedidasJson, string][] = [
  ["horizontal", "horizontal"],
  ["vertical", "vertical"],
  ["ponte", "ponte"],
  ["diagonal", "diagonal maior"],
  ["haste", "haste"],
  ["pantoscopico", "pantoscópico"],
  ["vertice", "vértice"],
  ["curvatura", "curvatura"],
];
/**
 * Parts without a value drop out together with their label: a width of 52, no height and a bridge
 * of 18 give "horizontal 52 · ponte 18".
 */
const listed = (parts: [string, unknown][]) =>
  parts
    .filter(([, value]) => numero(value))
    .map(([name, value]) => `${name} ${decimal(value)}`)
    .join(" · ");

/**
 * Shared by both exports below. The laboratory gets the whole result, the warranty picks three
 * fields from it, so a field added here reaches the laboratory's paper but not the warranty.
 */
function pairOnPaper(par: OticaParJson, index: number) {
  const { lenteDescricao, armacaoDescricao, armacaoPropria, alturaOd, alturaOe, medidas = {}, laboratorio = {} } = par;
  return {
    titulo: tituloPar(par, index),
    lente: lenteDescricao,
    armacao: [armacaoDescricao, armacaoPropria && "do cliente"].filter(Boolean).join(", "),
    alturas: listed([
      ["OD", alturaOd],
      ["OE", alturaOe],
    ]),
    medidas: listed(measures.map(([member, name]) => [name, medidas[member]])),
    laboratorio: laboratorio.pessoaNome,
    numeroOs: laboratorio.numeroOs,
    previsao: laboratorio.previsao,
  };
}

/** Data of the lenses for the laboratory. */
export function laboratoryOrder(
  { otica }: PedidoJson,
  { oticoResponsavelNome, oticoResponsavelRegistro }: OticaConfigJson = {},
) {
  // Without a type of prescription the sale has no optical data to print, and the result has no
  // fields at all.
  if (!otica?.receita?.tipo) return {};
  const { receita, od, oe, pares = [], lenteContato = {} } = otica;
  const isContact = receita.tipo === LENTE_CONTATO;
  const lens = (olho: string, eye = lenteContato.od) => ({ olho, ...eye });
  // Pairs and contact lenses exclude each other: the list that does not apply stays empty, while
  // the rows for both eyes are filled either way.
  return {
    tipoReceita: tipoReceita(receita.tipo),
    olhos: [eyeRow("Direito", od), eyeRow("Esquerdo", oe)],
    pares: isContact ? [] : pares.map(pairOnPaper),
    lentes: isContact ? [lens("Direito"), lens("Esquerdo", lenteContato.oe)] : [],
    descarte: isContact
      ? [lenteContato.descarte, numero(lenteContato.caixas) && `${lenteContato.caixas} caixa(s)`]
          .filter(Boolean)
          .join(", ")
      : "",
    optico: [oticoResponsavelNome, oticoResponsavelRegistro].filter(Boolean).join(", "),
  };
}

/** Warranty of glasses: lens, frame, and the period for getting used to them. */
export function glassesUnderWarranty({ otica, dataHoraEntrega }: PedidoJson, { diasAdaptacao }: OticaConfigJson = {}) {
  if (!otica?.receita?.tipo || otica.receita.tipo === LENTE_CONTATO) return {};
  // A period of zero counts as not set and becomes 30 days, too.
  const days = numero(diasAdaptacao) || 30;
  // A missing or unreadable delivery date parses to NaN, so the period then runs from the moment
  // of printing. Glasses delivered on 1 April with 30 days can be returned to until 1 May.
  const from = Date.parse(dataHoraEntrega ?? "") || Date.now();
  return {
    oculos: (otica.pares ?? []).map(pairOnPaper).map(({ titulo, lente, armacao }) => ({ titulo, lente, armacao })),
    adaptacao: `${days} dias, até ${formatDatetime(from + days * DAY, "DD/MM/YYYY")}`,
  };
}
