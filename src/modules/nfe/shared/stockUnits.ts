/** In which unit the goods of a supplier's note enter stock. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { converteUnidade } from "../../../core/format/numbers.ts";
import { round } from "../../../core/money/money.ts";
import { isMeasured } from "../../products/shared/counted.ts";

/** Issuers write units in their own ways: a ton is TN, TO or TL as well. */
const unitOf = (un = "") =>
  un
    .trim()
    .toUpperCase()
    .replace("²", "2")
    .replace("³", "3")
    .replace(/^UN.*/, "UN")
    .replace(/^T[NOL]$/, "TON");

export const isOtherUnit = (un?: string, other?: string): boolean => unitOf(un) !== unitOf(other);

/** How many of the stock's unit are in one of what was sold, when the note tells: a box of tiles is taxed as its 1.44 m². */
export function piecesEach(
  { un, quantidade, unTribNfe, quantidadeTribNfe }: NfeProdutoJson,
  stockUnit?: string,
): number | undefined {
  const pieces = round(Number(quantidadeTribNfe) / Number(quantidade), 6);
  if (!(pieces > 0 && Number.isFinite(pieces)) || isOtherUnit(unTribNfe, stockUnit)) return undefined;
  // Many issuers repeat the quantity whatever the unit.
  return isOtherUnit(un, unTribNfe)
    ? pieces === 1
      ? undefined
      : pieces
    : Number.isInteger(pieces)
      ? pieces
      : undefined;
}

/** Yeast is sold by the kilo and kept in grams. What is counted has no such size: a pair of shoes may be one piece. */
function measured(un?: string, stockUnit?: string): number | undefined {
  if (!isOtherUnit(un, stockUnit) || converteUnidade(1, un, "UN") !== null) return undefined;
  return converteUnidade(1, unitOf(un), unitOf(stockUnit)) ?? undefined;
}

/** Many issuers say what a bag weighs in the name alone: "FARINHA SC 25KG", "ARROZ FD 6X5 KG". */
function weightNamed({ un, produtoNomeNfe = "" }: NfeProdutoJson, stockUnit?: string): number | undefined {
  const eachKilo = converteUnidade(1, "KG", stockUnit);
  if (!eachKilo || !isOtherUnit(un, "KG") || !isOtherUnit(un, stockUnit)) return undefined;
  const [, bags = "1", kilos = ""] = /(?:(\d+) ?X ?)?(\d+(?:[.,]\d+)?) ?KG\b/i.exec(produtoNomeNfe) ?? [];
  return round(Number(bags) * Number(kilos.replace(",", ".")) * eachKilo, 6) || undefined;
}

/** Fertilizer and grain are sold by weight and kept in bags: a ton of "NPK 20-05-20 SC 50KG" is 20 of them. */
function bagsNamed({ un, produtoNomeNfe = "" }: NfeProdutoJson, stockUnit = ""): number | undefined {
  const kilos = converteUnidade(1, unitOf(un), "KG");
  const each = Number(/(\d+(?:[.,]\d+)?) ?KG\b/i.exec(produtoNomeNfe)?.[1]?.replace(",", "."));
  // A part of a bag is no factor: 7,200 kg would become 120.0024 bags of 60.
  return kilos && each && !(kilos % each) && /^(SC|SAC|BAG)/i.test(stockUnit.trim()) ? kilos / each : undefined;
}

/**
 * What is kept in square metres is often sold by the box or the slab, and its name alone tells the size: "PISO 60X60 CX 2,16M2", "CHAPA SAO GABRIEL
 * 2CM 2,80X1,80". The sides of a tile don't say how many are in a box.
 */
function areaNamed({ un = "", produtoNomeNfe = "" }: NfeProdutoJson, stockUnit?: string): number | undefined {
  if (isOtherUnit(stockUnit, "M2") || isMeasured({ un: un.trim() })) return undefined;
  const numbers = (text = "") => (text.match(/\d+(?:[.,]\d+)?/g) ?? []).map((one) => Number(one.replace(",", ".")));
  const [told] = numbers(/(?<!\d ?X ?|[\d.,])\d+(?:[.,]\d+)? ?M[2²]/i.exec(produtoNomeNfe)?.[0]);
  if (told) return told;
  const sides = /\d+(?:[.,]\d+)?(?: ?X ?\d+(?:[.,]\d+)?)+/i.exec(produtoNomeNfe)?.[0];
  // The thickness may follow in another unit: "2,75X1,84X15MM".
  const inMetres = numbers(sides?.match(/\d+[.,]\d+/g)?.join(" ")).slice(0, 2);
  const [length = 0, width = 0] = (inMetres.length > 1 ? inMetres : numbers(sides)).sort((a, b) => b - a);
  // Sides are written in metres, centimetres or millimetres.
  const metre = length >= 1000 ? 1000 : length >= 20 ? 100 : 1;
  const area = round((length / metre) * (width / metre), 4);
  return area > 1 && !/^(CX|CAIXA|PCT|PAL)/i.test(un.trim()) ? area : undefined;
}

/**
 * Boxes may tell their pieces in the name alone, "OLEO 900ML CX20": the number by which the price comes near the known cost of a piece, which may
 * have risen by half since. What a piece weighs or holds is no such number, and a ton of "ADUBO 04-14-08" holds none.
 */
function piecesNamed(
  { un, produtoNomeNfe = "", valorUnitario }: NfeProdutoJson,
  stockUnit?: string,
  cost?: number,
): number | undefined {
  if (!isOtherUnit(un, stockUnit) || !cost || isMeasured({ un: unitOf(un) })) return undefined;
  const ratio = Number(valorUnitario) / cost;
  const distance = (pieces: number) => Math.abs(Math.log(ratio / pieces));
  const named = [...produtoNomeNfe.matchAll(/(\d+) ?(\p{L}*)/gu)].flatMap(([, number, unit]) =>
    isMeasured({ un: unit }) ? [] : Number(number),
  );
  // A pack that is sold whole may have become dearer.
  const [nearest = 0] = [1, ...named].sort((a, b) => distance(a) - distance(b));
  return nearest > 1 && distance(nearest) < Math.log(1.5) ? nearest : undefined;
}

/** The conversion factor as records keep it: 0 where nothing is converted. The known cost of a piece helps where the note tells too little. */
export function stockFactor(item: NfeProdutoJson, stockUnit?: string, cost?: number): number {
  const pieces =
    piecesEach(item, stockUnit) ??
    measured(item.un, stockUnit) ??
    weightNamed(item, stockUnit) ??
    bagsNamed(item, stockUnit) ??
    areaNamed(item, stockUnit) ??
    piecesNamed(item, stockUnit, cost) ??
    1;
  return pieces === 1 ? 0 : pieces;
}

/**
 * The factor of a supplier's goods after that of his last note, which may have been typed. It holds for the same packing: his "CX C/12" may now be
 * a "CX C/24", or come by the piece.
 */
export function factorAfter(before: NfeProdutoJson, item: NfeProdutoJson, stockUnit?: string): number {
  const told = stockFactor(item, stockUnit);
  if (isOtherUnit(item.un, before.un) || told !== stockFactor(before, stockUnit)) return told;
  const [then, now] = [before, item].map(({ produtoNomeNfe = "" }) => produtoNomeNfe.split(/(\d+)/));
  const place = then.findLastIndex((part) => Number(part) === Number(before.conversaoFator));
  const isSameBut = then.length === now.length && then.every((part, index) => index === place || part === now[index]);
  return Number(isSameBut && now[place]) || Number(before.conversaoFator ?? 0);
}
