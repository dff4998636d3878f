/** Fuels by the codes of the petroleum agency, with the ICMS that is charged once for each unit, by date. */
import type { AnpJson } from "#schema/anp/anp_pb.js";
import type { Day } from "../../../../src/core/money/dueDates.ts";

type Kind = "gasolina" | "diesel" | "glp" | "outro";

/** Reais for each unit from a day on, newest first. */
const rates: { from: Day; gasolina: number; diesel: number; glp: number }[] = [
  { from: "2026-01-01", gasolina: 1.57, diesel: 1.17, glp: 1.47 },
  { from: "2025-02-01", gasolina: 1.47, diesel: 1.12, glp: 1.39 },
];
const biodiesel: { from: Day; percent: number }[] = [
  { from: "2025-08-01", percent: 15 },
  { from: "2024-03-01", percent: 14 },
];

const fuels: [codigo: string, descricao: string, kind: Kind, hasBiodiesel?: boolean][] = [
  ["210203001", "GLP", "glp"],
  ["320101001", "Gasolina A comum", "gasolina"],
  ["320102001", "Gasolina C comum", "gasolina"],
  ["320102002", "Gasolina C aditivada", "gasolina"],
  ["320102003", "Gasolina C premium", "gasolina"],
  ["320103001", "Gasolina de aviação", "outro"],
  ["410102001", "Querosene de aviação", "outro"],
  ["410103001", "Querosene iluminante", "outro"],
  ["420105001", "Óleo diesel marítimo", "diesel"],
  ["510101001", "Óleo combustível A1", "outro"],
  ["810101001", "Etanol hidratado comum", "outro"],
  ["810101002", "Etanol hidratado aditivado", "outro"],
  ["810102001", "Etanol anidro", "gasolina"],
  ["820101001", "Biodiesel B100", "diesel"],
  ["820101012", "Óleo diesel B S500 comum", "diesel", true],
  ["820101013", "Óleo diesel B S500 aditivado", "diesel", true],
  ["820101033", "Óleo diesel B S10 aditivado", "diesel", true],
  ["820101034", "Óleo diesel B S10 comum", "diesel", true],
];

export const fuelName = (codigo: string): string | undefined => fuels.find(([code]) => code === codigo)?.[1];

/** The table as it stands on a day. */
export function fuelsOn(day: Day): AnpJson[] {
  const icms = rates.find(({ from }) => day >= from);
  const blend = biodiesel.find(({ from }) => day >= from)?.percent ?? 0;
  return fuels.map(([codigo, descricao, kind, hasBiodiesel]) => ({
    id: codigo.padStart(24, "0"),
    codigo,
    descricao,
    icmsMonofasico: kind === "outro" ? 0 : (icms?.[kind] ?? 0),
    unidadeMonofasico: kind === "outro" ? "" : kind === "glp" ? "kg" : "litro",
    percentualBiodiesel: hasBiodiesel ? blend : 0,
  }));
}
