/** A week in half hours: what the access schedule's grid paints, and the windows that it reports. */
import type { AccessScheduleRangeJson } from "#schema/user_group/user_group_pb.js";

export const CELLS = 48;
/** One row for each weekday from Sunday on, one flag for each half hour. */
export type Week = boolean[][];

const toCell = (time = "", round: (value: number) => number): number => {
  const [hours, minutes = 0] = time.split(":").map(Number);
  return Math.min(Math.max(round((hours * 60 + minutes) / 30) || 0, 0), CELLS);
};

export const cellTime = (cell: number): string =>
  `${String(Math.floor(cell / 2)).padStart(2, "0")}:${cell % 2 ? "30" : "00"}`;

/** A window that starts or ends inside a cell fills it: nobody loses minutes by a look at the grid. */
export function weekOf(ranges: readonly AccessScheduleRangeJson[]): Week {
  const week: Week = Array.from({ length: 7 }, () => Array<boolean>(CELLS).fill(false));
  for (const { weekday = 0, timeFrom, timeTo } of ranges)
    week[weekday]?.fill(true, toCell(timeFrom, Math.floor), toCell(timeTo, Math.ceil));
  return week;
}

/** Neighbouring cells make one window. */
export const rangesOf = (week: Week): AccessScheduleRangeJson[] =>
  week.flatMap((day, weekday) =>
    windowsOfDay(day).map(([from, to]) => ({ weekday, timeFrom: cellTime(from), timeTo: cellTime(to) })),
  );

function windowsOfDay(day: boolean[]): [from: number, to: number][] {
  const windows: [number, number][] = [];
  day.forEach((isOn, cell) => {
    if (!isOn) return;
    if (day[cell - 1]) windows.at(-1)![1] = cell + 1;
    else windows.push([cell, cell + 1]);
  });
  return windows;
}

export function daySummary(day: boolean[]): string {
  if (day.every(Boolean)) return "Dia inteiro";
  // Short, so that a day with a break fits: "8–12, 13:30–18".
  const short = (cell: number) => cellTime(cell).replace(/^0/, "").replace(":00", "");
  return (
    windowsOfDay(day)
      .map(([from, to]) => `${short(from)}–${short(to)}`)
      .join(", ") || "Sem acesso"
  );
}

export interface Cell {
  weekday: number;
  cell: number;
}

/** The cells between two corners, whichever was painted first. */
export interface Run {
  start: Cell;
  end: Cell;
  isOn: boolean;
}

const isBetween = (value: number, a: number, b: number) => value >= Math.min(a, b) && value <= Math.max(a, b);

export const isInRun = ({ start, end }: Run, weekday: number, cell: number): boolean =>
  isBetween(weekday, start.weekday, end.weekday) && isBetween(cell, start.cell, end.cell);

export const runTime = ({ start, end }: Run): string =>
  `${cellTime(Math.min(start.cell, end.cell))}–${cellTime(Math.max(start.cell, end.cell) + 1)}`;

export const paint = (week: Week, run: Run): Week =>
  week.map((day, weekday) => day.map((isOn, cell) => (isInRun(run, weekday, cell) ? run.isOn : isOn)));

/** A click on a label fills what it names, or empties it when all of it is on. */
export const toggleDay = (week: Week, weekday: number): Week =>
  paint(week, { start: { weekday, cell: 0 }, end: { weekday, cell: CELLS - 1 }, isOn: !week[weekday]!.every(Boolean) });

export function toggleHour(week: Week, hour: number): Week {
  const [first, second] = [hour * 2, hour * 2 + 1];
  const isOn = !week.every((day) => day[first] && day[second]);
  return paint(week, { start: { weekday: 0, cell: first }, end: { weekday: 6, cell: second }, isOn });
}

const WORKDAYS = [1, 2, 3, 4, 5];
const range = (weekday: number, timeFrom: string, timeTo: string): AccessScheduleRangeJson => ({
  weekday,
  timeFrom,
  timeTo,
});

export const alwaysOpen = [0, 1, 2, 3, 4, 5, 6].map((day) => range(day, "00:00", "24:00"));

export interface Preset {
  text: string;
  ranges: AccessScheduleRangeJson[];
  isDanger?: boolean;
}

export const presets: Preset[] = [
  { text: "Horário comercial", ranges: WORKDAYS.map((day) => range(day, "08:00", "18:00")) },
  { text: "Comércio", ranges: [...WORKDAYS.map((day) => range(day, "08:00", "18:00")), range(6, "08:00", "13:00")] },
  { text: "Sempre", ranges: alwaysOpen },
  { text: "Limpar", ranges: [], isDanger: true },
];
