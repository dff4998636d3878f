/** The official indexes by which contracts are readjusted. None is estimated: newer months are typed in as they are published. */
import type { IndiceJson, IndiceMesJson } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { addMonths } from "../../../src/core/money/dueDates.ts";
import { round } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";

/**
 * Leaving out the unspecified value makes the three records below exhaustive: an index added to
 * the schema does not compile until it has a source, a name and a table of months.
 */
type Index = Exclude<IndiceJson, "INDICE_UNSPECIFIED">;

const sources: Record<Index, string> = { INDICE_IPCA: "IBGE", INDICE_INPC: "IBGE", INDICE_IGPM: "FGV IBRE" };
export const indexNames: Record<Index, string> = { INDICE_IPCA: "IPCA", INDICE_INPC: "INPC", INDICE_IGPM: "IGP-M" };

/** Percent of each month, January first. */
const published: Record<Index, Record<number, number[]>> = {
  INDICE_IPCA: {
    2023: [0.53, 0.84, 0.71, 0.61, 0.23, -0.08, 0.12, 0.23, 0.26, 0.24, 0.28, 0.56],
    2024: [0.42, 0.83, 0.16, 0.38, 0.46, 0.21, 0.38, -0.02, 0.44, 0.56, 0.39, 0.52],
    2025: [0.16, 1.31, 0.56, 0.43, 0.26, 0.24, 0.26, -0.11, 0.48, 0.09, 0.18, 0.33],
  },
  INDICE_INPC: {
    2023: [0.46, 0.77, 0.64, 0.53, 0.36, -0.1, -0.09, 0.2, 0.11, 0.12, 0.1, 0.55],
    2024: [0.57, 0.81, 0.19, 0.37, 0.46, 0.25, 0.26, -0.14, 0.48, 0.61, 0.33, 0.48],
    2025: [0, 1.48, 0.51, 0.48, 0.35, 0.23, 0.21, -0.21, 0.52, 0.03, 0.03, 0.21],
  },
  INDICE_IGPM: {
    2023: [0.21, -0.06, 0.05, -0.95, -1.84, -1.93, -0.72, -0.14, 0.37, 0.5, 0.59, 0.74],
    2024: [0.07, -0.52, -0.47, 0.31, 0.89, 0.81, 0.61, 0.29, 0.62, 1.52, 1.3, 0.94],
    2025: [0.27, 1.06, -0.34, 0.24, -0.49, -1.67, -0.77, 0.36, 0.42, -0.36, 0.27, -0.01],
  },
};

const TYPED = "gateway.IndexMonth";

/** Monthly values of an index, by months such as "2026-11". Published values come before those typed by the company. */
function monthsOf({ store, orgId }: Context, indice: Index): Map<string, IndiceMesJson> {
  const typed = store
    .list(TYPED, orgId)
    .map(({ data }) => data as IndiceMesJson)
    .filter((entry) => entry.indice === indice);
  // The position in the array is the month: the first value of 2025 becomes "2025-01". An array
  // may therefore end early, but must not skip a month.
  const known = Object.entries(published[indice]).flatMap(([year, values]) =>
    values.map((valor, index): IndiceMesJson => ({
      indice,
      mes: `${year}-${String(index + 1).padStart(2, "0")}`,
      valor,
      fonte: sources[indice],
    })),
  );
  // A Map keeps the last entry of a key, so the order of the two spreads decides which value wins.
  // The keys are not in order of time; callers sort them.
  return new Map([...typed, ...known].map((entry) => [entry.mes!, entry]));
}

export const listIndexes = (context: Context): IndiceMesJson[] =>
  (Object.keys(published) as Index[])
    .flatMap((indice) => [...monthsOf(context, indice).values()])
    .sort((a, b) => b.mes!.localeCompare(a.mes!) || a.indice!.localeCompare(b.indice!));

export function typeIndex(context: Context, { indice, mes = "", valor = 0 }: IndiceMesJson): void {
  // Only own keys of the table pass, which also refuses the unspecified value and makes the later
  // cast to Index hold.
  if (!indice || !Object.hasOwn(published, indice)) throw invalid("Escolha o índice.", "indiceMes.indice");
  // The pattern comes first because the comparison is one of text. In March 2026 "2026-02" is
  // accepted and "2026-03" refused.
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(mes) || mes >= today().slice(0, 7))
    throw invalid("Informe um mês que já terminou.", "indiceMes.mes");
  const own = monthsOf(context, indice as Index).get(mes);
  // A value typed earlier bears "Informado por …" as its source and may be corrected; one from the
  // table bears a name from `sources` and stays.
  if (own && Object.values(sources).includes(own.fonte!))
    throw invalid(`O valor de ${mes.slice(5)}/${mes.slice(0, 4)} já está no sistema.`, "indiceMes.mes");
  // The id consists of index and month, so a correction takes the place of the earlier entry. A
  // missing value is stored as 0.
  context.store.put(TYPED, context.orgId, {
    id: `${indice}-${mes}`,
    data: {
      indice,
      mes,
      valor: round(valor, 2),
      fonte: `Informado por ${context.user.name}`,
    } satisfies IndiceMesJson as JsonObject,
  });
}

/** Months by which the last published value may lie back: it appears up to six weeks after its month. */
const LATEST = -2;

/** The accumulated change over the last months, in percent with two decimals; refused if a month is missing that should be published. */
export function indexOver(context: Context, indice: IndiceJson | undefined, count: number): number {
  if (!indice || !Object.hasOwn(published, indice))
    throw invalid("Escolha o índice do plano.", "readjustmentPlan.indice");
  const months = monthsOf(context, indice as Index);
  // Counting from the first of the month avoids days that a shorter month lacks: any day in March
  // 2026 gives "2026-01".
  const wanted = addMonths(`${today().slice(0, 7)}-01`, LATEST).slice(0, 7);
  // The tables above are not empty, so there is a last month even if the company has typed none.
  let last = [...months.keys()].sort().at(-1)!;
  if (last < wanted) {
    throw invalid(
      `O ${indexNames[indice as Index]} conhecido aqui vai até ${last.slice(5)}/${last.slice(0, 4)}. Informe os meses seguintes em "Índices" para calcular o reajuste.`,
      "readjustmentPlan.indice",
    );
  }
  let factor = 1;
  // The months are counted back from the newest known one, not from a date of the contract: 12
  // from "2025-12" reach to "2025-01".
  for (let left = count; left > 0; left--) {
    const month = months.get(last);
    // A gap arises when a later month was typed before an earlier one.
    if (!month)
      throw invalid(
        `Falta o ${indexNames[indice as Index]} de ${last.slice(5)}/${last.slice(0, 4)}. Informe-o em "Índices".`,
        "readjustmentPlan.indice",
      );
    // Changes compound: 1% and 2% give 1.01 × 1.02 = 1.0302, so 3.02% and not 3%. Rounding waits
    // until the end.
    factor *= 1 + Number(month.valor ?? 0) / 100;
    last = addMonths(`${last}-01`, -1).slice(0, 7);
  }
  return round((factor - 1) * 100, 2);
}
