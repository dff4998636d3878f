/** When a laboratory delivers, and what the customer is promised. */
import type { OticaConfigJson } from "#schema/config/sales_pb.js";
import { isWorkday } from "@/core/brazil/holidays";
import { toDayText, toDayTimestamp } from "@/core/format/dates";
import { addDays, type Day } from "@/core/money/dueDates";

function addBusinessDays(day: Day, count: number): Day {
  let next = day;
  for (let left = Math.max(0, Math.trunc(count)); left > 0;) {
    next = addDays(next, 1);
    if (isWorkday(next)) left--;
  }
  return next;
}

/** Working days of this laboratory, else those of any. */
const prazoDoLaboratorio = (
  { prazoLaboratorioDiasUteis = {}, prazoPadraoDiasUteis }: OticaConfigJson,
  pessoaId = "",
): number =>
  Number(
    (Object.hasOwn(prazoLaboratorioDiasUteis, pessoaId) && prazoLaboratorioDiasUteis[pessoaId]) ||
      prazoPadraoDiasUteis ||
      0,
  );

/** Nothing where the company has not said how long it takes. */
export function previsaoLaboratorio(sent: Day, settings: OticaConfigJson, pessoaId?: string): Day | undefined {
  const days = prazoDoLaboratorio(settings, pessoaId);
  return days > 0 ? addBusinessDays(sent, days) : undefined;
}

/** The last pair decides; the shop still has to assemble it. */
export const entregaPrometida = (
  forecasts: readonly (Day | undefined)[],
  settings: OticaConfigJson,
): Day | undefined => {
  const last = forecasts
    .filter((day) => day !== undefined)
    .toSorted()
    .at(-1);
  return last && addBusinessDays(last, Number(settings.diasMontagem ?? 0));
};

/** A day as records keep it. */
export const dayToTimestamp = (day: Day | undefined): string | null => toDayTimestamp(day) ?? null;
export const dayOf = (timestamp: unknown): Day => toDayText(timestamp as string);
