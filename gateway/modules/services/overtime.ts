/** Suggests overtime and night hours; the user can change them. */
import type { HorasSugeridasJson, RdoEquipeJson } from "#schema/rdo/rdo_pb.js";
import { nationalHoliday } from "../../../src/core/brazil/holidays.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { minutosTrabalhados } from "../../../src/modules/orders/shared/horas.ts";
import { mesmoNome } from "../../../src/modules/services/shared/crew.ts";

/** Minutes of a regular day; overtime is paid with 50 % extra. */
const DAY_MINUTES = 8 * 60;
/** No report accepts a longer one. */
const LONGEST_SHIFT = 86_400_000;

/** Minutes between 22:00 and 05:00. */
function nightMinutes(from: Date, to: Date): number {
  let minutes = 0;
  const night = new Date(from);
  night.setDate(night.getDate() - 1);
  for (; night <= to; night.setDate(night.getDate() + 1)) {
    const [year, month, day] = [night.getFullYear(), night.getMonth(), night.getDate()];
    const start = Math.max(+from, +new Date(year, month, day, 22));
    const end = Math.min(+to, +new Date(year, month, day + 1, 5));
    if (end > start) minutes += Math.floor((end - start) / 60_000);
  }
  return minutes;
}

/** Suggested hours for each row. Several rows of a person on one day are added up; a shift counts for the day on which it begins. */
export function suggestHours(equipe: readonly RdoEquipeJson[]): HorasSugeridasJson[] {
  const soFar = new Map<string, number>();
  const suggested = new Map<RdoEquipeJson, HorasSugeridasJson>();
  for (const row of equipe.toSorted((a, b) => +new Date(a.entrada ?? 0) - +new Date(b.entrada ?? 0))) {
    const worked = minutosTrabalhados(row);
    const [from, to] = [new Date(row.entrada!), new Date(row.saida!)];
    // A mistyped year would have thousands of nights.
    if (!worked || +to - +from > LONGEST_SHIFT) continue;
    const day = formatDatetime(from, "YYYY-MM-DD");
    const person = `${day} ${row.pessoaId || mesmoNome(row.pessoaNome)}`;
    const before = soFar.get(person) ?? 0;
    soFar.set(person, before + worked);
    const isFree = from.getDay() === 0 || Boolean(nationalHoliday(day));
    suggested.set(row, {
      horas50Minutos: isFree ? 0 : Math.min(worked, Math.max(0, before + worked - DAY_MINUTES)),
      horas100Minutos: isFree ? worked : 0,
      noturnoMinutos: Math.min(worked, nightMinutes(from, to)),
    });
  }
  return equipe.map((row) => suggested.get(row) ?? { horas50Minutos: 0, horas100Minutos: 0, noturnoMinutos: 0 });
}
