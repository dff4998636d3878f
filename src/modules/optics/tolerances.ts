/**
 * How far finished lenses may be from what was ordered, after the tables of ISO 21987 for mounted spectacle lenses. The
 * values were entered without the printed standard at hand: compare them with it before changing or relying on one.
 */
import type { OticaFormulaJson } from "#schema/pedido/optics_pb.js";
import { numero, usoDoPar } from "./shared/block.ts";

interface Tolerancias {
  meridiano: number;
  cilindro: number;
  /** Null where the cylinder is too weak for its axis to matter. */
  eixo: number | null;
  adicao: number;
}

/** Each row reaches up to its power, that one included, and has a cylinder tolerance for each of the classes below. */
interface PowerRow {
  ate: number;
  meridiano: number;
  cilindro: readonly number[];
}

const cylinderClasses = [0.75, 4, 6, Infinity];

const visaoSimples: PowerRow[] = [
  { ate: 3, meridiano: 0.12, cilindro: [0.09, 0.12, 0.18, 0.25] },
  { ate: 6, meridiano: 0.12, cilindro: [0.12, 0.12, 0.18, 0.25] },
  { ate: 9, meridiano: 0.12, cilindro: [0.12, 0.18, 0.18, 0.25] },
  { ate: 12, meridiano: 0.18, cilindro: [0.12, 0.18, 0.25, 0.25] },
  { ate: 20, meridiano: 0.25, cilindro: [0.18, 0.25, 0.25, 0.25] },
  { ate: Infinity, meridiano: 0.37, cilindro: [0.25, 0.25, 0.37, 0.37] },
];

const potenciaVariavel: PowerRow[] = [
  { ate: 6, meridiano: 0.12, cilindro: [0.12, 0.18, 0.18, 0.25] },
  { ate: 9, meridiano: 0.18, cilindro: [0.18, 0.18, 0.18, 0.25] },
  { ate: 12, meridiano: 0.18, cilindro: [0.18, 0.18, 0.25, 0.25] },
  { ate: 20, meridiano: 0.25, cilindro: [0.18, 0.25, 0.25, 0.25] },
  { ate: Infinity, meridiano: 0.37, cilindro: [0.25, 0.25, 0.37, 0.37] },
];

/** Degrees. */
const eixo = [
  { ate: 0.25, graus: 16 },
  { ate: 0.5, graus: 9 },
  { ate: 0.75, graus: 6 },
  { ate: 1.5, graus: 4 },
  { ate: 2.5, graus: 3 },
  { ate: Infinity, graus: 2 },
];
const WEAKEST_WITH_AXIS = 0.125;

const adicao = [
  { ate: 4, dioptrias: 0.12 },
  { ate: Infinity, dioptrias: 0.18 },
];

/** 0.1 + 0.2 is a little more than 0.3. */
const EPSILON = 1e-6;
const rowFor = <Row extends { ate: number }>(rows: readonly Row[], power: number): Row =>
  rows.find(({ ate }) => power <= ate + EPSILON)!;

export function toleranciasConferencia(formula: OticaFormulaJson, uso?: string): Tolerancias {
  const [sphere, cylinder] = [numero(formula.esferico), numero(formula.cilindro)];
  const size = Math.abs(cylinder);
  const power = Math.max(Math.abs(sphere), Math.abs(sphere + cylinder));
  const row = rowFor(usoDoPar(uso)?.isVariable ? potenciaVariavel : visaoSimples, power);
  return {
    meridiano: row.meridiano,
    cilindro: row.cilindro[cylinderClasses.findIndex((bound) => size <= bound + EPSILON)]!,
    eixo: size < WEAKEST_WITH_AXIS - EPSILON ? null : rowFor(eixo, size).graus,
    adicao: rowFor(adicao, numero(formula.adicao)).dioptrias,
  };
}
