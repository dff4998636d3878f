/** The requested period, and the one before it. */
import type { PeriodoRequestJson } from "#schema/parceiro/parceiro_pb.js";
import { addDays, addMonths, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { invalid } from "../../core/errors.ts";
import { daySpan } from "../../core/zone.ts";

/**
 * Turns a request into the days to show and the earlier days to compare them with. A given
 * competencia wins, and de and ate are read only when it is empty. A month is compared with the
 * whole month before it, any other period with as many days directly before its start. Both ends
 * belong to a period.
 */
export interface Period {
  first: Day;
  last: Day;
}

const MOST_DAYS = 400;
/**
 * For 2026-02 this goes to 2026-03-01 and one day back, to 2026-02-28.
 */
const endOf = (month: string): Day => addDays(addMonths(`${month}-01`, 1), -1);
const monthOf = (month: string): Period => ({ first: `${month}-01`, last: endOf(month) });

export function readPeriod({
  competencia = "",
  de = "",
  ate = "",
}: PeriodoRequestJson): Period & { before: Period; rotulo: string; competencia: string } {
  if (competencia) {
    if (!daySpan(`${competencia}-01`)) throw invalid("Escolha o mês.", "competencia");
    const monthBefore = addMonths(`${competencia}-01`, -1).slice(0, 7);
    // Noon UTC in mid-month falls in the same month in every time zone.
    const rotulo = new Date(`${competencia}-15T12:00:00Z`).toLocaleDateString("pt-BR", {
      month: "long",
      year: "numeric",
    });
    return { ...monthOf(competencia), before: monthOf(monthBefore), rotulo, competencia };
  }
  if (!daySpan(de) || !daySpan(ate) || ate < de)
    throw invalid("Escolha um período que comece antes de terminar.", "de");
  // From 2026-03-10 to 2026-03-12 is 3 days, so the period before runs from 2026-03-07 to
  // 2026-03-09.
  const days = daysBetween(de, ate) + 1;
  if (days > MOST_DAYS) throw invalid("Escolha um período de até um ano.", "ate");
  return {
    first: de,
    last: ate,
    before: { first: addDays(de, -days), last: addDays(de, -1) },
    rotulo: `${dayText(de)} a ${dayText(ate)}`,
    competencia: ate.slice(0, 7),
  };
}
