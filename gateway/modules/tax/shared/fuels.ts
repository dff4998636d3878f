/** Fuels by ANP code, with the fixed ICMS for each unit (monophasic taxation) by date. */
import type { AnpJson } from "#schema/anp/anp_pb.js";
import { anpCodes } from "../data/anpCodes.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";

type Kind = "gasolina" | "diesel" | "glp" | "outro";

interface Rates {
  from: Day;
  gasolina: number;
  diesel: number;
  glp: number;
}

/** ICMS in reais for each unit from a day on, newest first. */
const published: Rates[] = [
  { from: "2026-01-01", gasolina: 1.57, diesel: 1.17, glp: 1.47 },
  { from: "2025-02-01", gasolina: 1.47, diesel: 1.12, glp: 1.39 },
];
const biodiesel: { from: Day; percent: number }[] = [
  { from: "2025-08-01", percent: 15 },
  { from: "2024-03-01", percent: 14 },
];

/** Groups of ANP codes with the same rate: gasoline and ethanol, diesel and biodiesel, bottled gas. */
const kinds: [group: RegExp, kind: Kind][] = [
  [/^(3201|810102)/, "gasolina"],
  [/^(42|8201)/, "diesel"],
  [/^210203/, "glp"],
];
const kindOf = (codigo: string): Kind => kinds.find(([group]) => group.test(codigo))?.[1] ?? "outro";

/** The gas of which notes say what it is made of. */
export const BOTTLED_GAS = "210203001";
/** Taxed by the kilo, though it is sold by the bottle. */
export const isBottledGas = (codigo = ""): boolean => kindOf(codigo) === "glp";

const names = new Map(anpCodes);
export const fuelName = (codigo: string): string | undefined => names.get(codigo);

/**
 * Reads "2027-01-01=1.60/1.20/1.50": the ICMS of gasoline, diesel and bottled gas from a day on, which the installation's operator sets for years
 * whose rates were published after this version; undefined if any part is invalid.
 */
export function readFuelIcms(text = process.env.ORBIVA_ICMS_COMBUSTIVEIS ?? ""): Rates[] | undefined {
  const rates = text
    .trim()
    .split(/\s+/)
    .filter(Boolean)
    .map((part): Rates => {
      const [from = "", amounts = ""] = part.split("=");
      const [gasolina = 0, diesel = 0, glp = 0] = amounts.split("/").map((rate) => Number(rate.replace(",", ".")));
      return { from, gasolina, diesel, glp };
    });
  const isRight = ({ from, gasolina, diesel, glp }: Rates) =>
    /^20\d\d-\d\d-\d\d$/.test(from) && [gasolina, diesel, glp].every((rate) => rate > 0 && rate < 100);
  return rates.every(isRight) ? rates : undefined;
}

const icmsRates = (): Rates[] =>
  [...(readFuelIcms() ?? []), ...published].toSorted((a, b) => (a.from < b.from ? 1 : a.from > b.from ? -1 : 0));

/** Whether the year of the day has a rate of its own; until it has, that of the year before goes on. */
export const hasFuelIcms = (day: Day): boolean => icmsRates().some(({ from }) => from.slice(0, 4) === day.slice(0, 4));

/** The fuel table with the rates of a day. */
export function fuelsOn(day: Day): AnpJson[] {
  const icms = icmsRates().find(({ from }) => day >= from);
  const blend = biodiesel.find(({ from }) => day >= from)?.percent ?? 0;
  return anpCodes.map(([codigo, descricao]) => {
    const kind = kindOf(codigo);
    return {
      id: codigo.padStart(24, "0"),
      codigo,
      descricao,
      icmsMonofasico: kind === "outro" ? 0 : (icms?.[kind] ?? 0),
      unidadeMonofasico: kind === "outro" ? "" : kind === "glp" ? "kg" : "litro",
      percentualBiodiesel: descricao.startsWith("Óleo diesel B ") ? blend : 0,
    };
  });
}
