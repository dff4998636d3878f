/** When a plan sends, in words and on the clock, and which closed period it then covers. */
import type { CanalJson, PeriodicidadeJson } from "#schema/reportplan/reportplan_pb.js";
import { LONG_WEEKDAYS } from "../../../core/format/calendar.ts";
import { formatDatetime } from "../../../core/format/dates.ts";

export interface Schedule {
  periodicidade?: PeriodicidadeJson;
  hora?: number;
  diaDaSemana?: number;
  diaDoMes?: number;
}

/** A week begins on Monday here, and Sunday is its seventh day. */
export const weekdays = [1, 2, 3, 4, 5, 6, 7].map((value) => ({ value, text: LONG_WEEKDAYS[value % 7]! }));

export const periodicities: { value: PeriodicidadeJson; text: string }[] = [
  { value: "PERIODICIDADE_DIARIA", text: "Diária" },
  { value: "PERIODICIDADE_SEMANAL", text: "Semanal" },
  { value: "PERIODICIDADE_MENSAL", text: "Mensal" },
];

export const planChannels: { value: CanalJson; text: string }[] = [
  { value: "CANAL_EMAIL", text: "E-mail" },
  { value: "CANAL_WHATSAPP", text: "WhatsApp" },
];

const LAST_DAY = 31;
const hourOf = ({ hora }: Schedule) => hora || 8;

/** "toda segunda-feira às 08h, com a semana anterior" */
export function scheduleText(schedule: Schedule): string {
  const { periodicidade, diaDaSemana, diaDoMes } = schedule;
  const hour = `às ${String(hourOf(schedule)).padStart(2, "0")}h`;
  if (periodicidade === "PERIODICIDADE_DIARIA") return `todo dia ${hour}, com o dia anterior`;
  if (periodicidade === "PERIODICIDADE_SEMANAL") {
    const day = weekdays.find(({ value }) => value === (diaDaSemana || 1))?.text.toLowerCase() ?? "";
    return `${day.endsWith("feira") ? "toda" : "todo"} ${day} ${hour}, com a semana anterior`;
  }
  return `${diaDoMes === LAST_DAY ? "no último dia do mês" : `todo dia ${diaDoMes || 1}`} ${hour}, com o mês anterior`;
}

/** The moment of the send on a day, if the plan sends on that day. */
function sendOn(schedule: Schedule, year: number, month: number, day: number): Date | undefined {
  const moment = new Date(year, month, day, hourOf(schedule));
  const { periodicidade, diaDaSemana, diaDoMes } = schedule;
  if (periodicidade === "PERIODICIDADE_DIARIA") return moment;
  if (periodicidade === "PERIODICIDADE_SEMANAL")
    return (moment.getDay() || 7) === (diaDaSemana || 1) ? moment : undefined;
  const last = new Date(moment.getFullYear(), moment.getMonth() + 1, 0).getDate();
  return moment.getDate() === Math.min(diaDoMes || 1, last) ? moment : undefined;
}

function findSend(schedule: Schedule, from: Date, step: 1 | -1): Date {
  for (let days = 0; days <= 62; days++) {
    const moment = sendOn(schedule, from.getFullYear(), from.getMonth(), from.getDate() + step * days);
    if (moment && (step > 0 ? moment > from : moment <= from)) return moment;
  }
  throw new Error("A schedule without a send in two months.");
}

/** The first send after a moment. */
export const nextSend = (schedule: Schedule, after: Date): Date => findSend(schedule, after, 1);

/** The last send that was due by then. */
export const lastDue = (schedule: Schedule, by: Date): Date => findSend(schedule, by, -1);

export interface Period {
  /** First day, as "2026-12-01". */
  from: string;
  /** Last day. */
  to: string;
}

/** The last closed day, week from Monday to Sunday, or month. */
export function closedPeriod({ periodicidade }: Schedule, at: Date): Period {
  const [year, month, day] = [at.getFullYear(), at.getMonth(), at.getDate()];
  const text = (date: Date) => formatDatetime(date, "YYYY-MM-DD");
  if (periodicidade === "PERIODICIDADE_DIARIA") {
    const yesterday = text(new Date(year, month, day - 1));
    return { from: yesterday, to: yesterday };
  }
  if (periodicidade === "PERIODICIDADE_SEMANAL") {
    const monday = day - ((at.getDay() || 7) - 1);
    return { from: text(new Date(year, month, monday - 7)), to: text(new Date(year, month, monday - 1)) };
  }
  return { from: text(new Date(year, month - 1, 1)), to: text(new Date(year, month, 0)) };
}

/** "22/12/2026", or "14/12/2026 a 20/12/2026". */
export function periodText({ from, to }: Period): string {
  const [first, last] = [from, to].map((day) => formatDatetime(day, "DD/MM/YYYY"));
  return first === last ? first! : `${first} a ${last}`;
}
