/** A date as the system meets it: date, milliseconds, text, or the object form of a wire timestamp. */
export type DateValue =
  Date | number | string | { seconds?: number | string | bigint; nanos?: number } | null | undefined;

const DAY_MS = 86_400_000;
// "2024-05-31", "2024-05-31 14:30", "2024-05-31T14:30:00": a text without zone is local time.
const LOCAL_ISO = /^(\d{4})-(\d{2})-(\d{2})(?:[T ](\d{2}):(\d{2})(?::(\d{2})(?:\.(\d{1,3})\d*)?)?)?$/;
const BRAZILIAN = /^(\d{2})\/(\d{2})\/(\d{4})(?:,?\s+(\d{2}):(\d{2})(?::(\d{2}))?)?$/;

const pad = (value: number, length = 2) => String(value).padStart(length, "0");

function localDate(year: string, month: string, day: string, ...time: (string | undefined)[]): Date | null {
  const [hours, minutes, seconds, fraction] = time.map((part) => Number(part ?? 0));
  const date = new Date(0);
  date.setFullYear(Number(year), Number(month) - 1, Number(day));
  date.setHours(hours, minutes, seconds, fraction || 0);
  // Refuse overflowing dates: 31/02 is no day in March.
  return date.getMonth() === Number(month) - 1 && date.getDate() === Number(day) ? date : null;
}

function parseText(text: string): Date | null {
  const iso = LOCAL_ISO.exec(text);
  if (iso) return localDate(iso[1], iso[2], iso[3], iso[4], iso[5], iso[6], iso[7]?.padEnd(3, "0"));
  const brazilian = BRAZILIAN.exec(text);
  if (brazilian) return localDate(brazilian[3], brazilian[2], brazilian[1], brazilian[4], brazilian[5], brazilian[6]);
  const date = new Date(text);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** The date of a value, or null. Texts without a zone are local, a day alone is its local midnight. */
export function toDate(value: DateValue): Date | null {
  if (value == null || value === "") return null;
  if (typeof value === "string") return parseText(value.trim());
  const isWire = typeof value === "object" && !(value instanceof Date);
  const date = new Date(
    isWire ? Number(value.seconds ?? Number.NaN) * 1000 + Math.floor((value.nanos ?? 0) / 1e6) : value,
  );
  return Number.isNaN(date.getTime()) ? null : date;
}

/** Stored form of a day without a time: midnight in Brasília. The end of a whole day is stored as its last second. */
const KEPT_DAY = /^(\d{4}-\d{2}-\d{2})T(?:03:00:00(?:\.0+)?Z|00:00:00-03:00)$/;
const KEPT_END = /^\d{4}-\d{2}-\d{2}T02:59:59(?:\.\d+)?Z$/;
const DAY_END = /^(\d{4}-\d{2}-\d{2})T23:59:59-03:00$/;

/** The local midnight of a value that is read as a day: a stored day is the same one in every time zone. */
export function toDayDate(value: DateValue): Date | null {
  if (typeof value !== "string") return toDate(value);
  const text = value.trim();
  // In UTC this is already the next day.
  if (KEPT_END.test(text)) return toDate(new Date(Date.parse(text) - DAY_MS).toISOString().slice(0, 10));
  return toDate(KEPT_DAY.exec(text)?.[1] || text);
}

function offset(date: Date): string {
  const minutes = -date.getTimezoneOffset();
  const size = Math.abs(minutes);
  return `${minutes < 0 ? "-" : "+"}${pad(Math.floor(size / 60))}:${pad(size % 60)}`;
}

/** Local time in a pattern of YYYY, MM, DD, HH, mm, ss and Z (offset); other characters stay. Nothing for no date. */
export function formatDatetime(value: DateValue, format = "DD/MM/YYYY HH:mm:ss"): string {
  const date = /HH|mm|ss/.test(format) ? toDate(value) : toDayDate(value);
  if (!date) return "";
  return format.replace(/YYYY|MM|DD|HH|mm|ss|Z/g, (token) => {
    switch (token) {
      case "YYYY":
        return pad(date.getFullYear(), 4);
      case "MM":
        return pad(date.getMonth() + 1);
      case "DD":
        return pad(date.getDate());
      case "HH":
        return pad(date.getHours());
      case "mm":
        return pad(date.getMinutes());
      case "ss":
        return pad(date.getSeconds());
      default:
        return offset(date);
    }
  });
}

/** The local day as "2024-05-31". */
export const toDayText = (value: DateValue): string => formatDatetime(value, "YYYY-MM-DD");

/** ISO 8601 text in local time with its offset: "2024-05-31T14:30:00-03:00". */
export const toStringIso = (value: DateValue): string => formatDatetime(value, "YYYY-MM-DDTHH:mm:ssZ");

/** Whole days from b to a. */
export function DiffInDays(a: DateValue, b: DateValue): number {
  const [end, start] = [toDayDate(a), toDayDate(b)];
  if (!end || !start) return 0;
  // Correct for a change of the clock, whose day has 23 or 25 hours.
  const clockChange = (end.getTimezoneOffset() - start.getTimezoneOffset()) * 60_000;
  return Math.trunc((end.getTime() - start.getTime() - clockChange) / DAY_MS) || 0;
}

/** Formats the date columns of the rows in place; `this` describes the columns in `grid`. */
export function formatDatetimeFromList(
  this: { grid: { name: string; type?: string }[] },
  rows: Record<string, unknown>[],
) {
  const columns = this.grid.filter(({ type }) => type === "date" || type === "datetime");
  for (const row of rows) {
    for (const { name, type } of columns) {
      row[name] = formatDatetime(row[name] as DateValue, type === "date" ? "DD/MM/YYYY" : undefined);
    }
  }
  return rows;
}

export function startOfDay(value: DateValue): Date | null {
  const date = toDayDate(value);
  date?.setHours(0, 0, 0, 0);
  return date;
}

export function endOfDay(value: DateValue): Date | null {
  const date = toDayDate(value);
  date?.setHours(23, 59, 59, 0);
  return date;
}

/**
 * A bound of a list request: local clock time written with "Z", as the server reads such bounds. It takes a day,
 * local time with its offset ("2024-05-31T00:00:00-03:00") and UTC ("2024-05-31T03:00:00.000Z") alike. A bound at
 * midnight means its day: "to" is moved to the day's last second. Another time of day stays as it is.
 */
export function dayBound(value: DateValue, side: "from" | "to"): string | undefined {
  const last = typeof value === "string" && DAY_END.exec(value)?.[1];
  const date = last ? endOfDay(last) : toDayDate(value);
  if (!date) return undefined;
  const isMidnight = date.getHours() === 0 && date.getMinutes() === 0 && date.getSeconds() === 0;
  return formatDatetime(side === "to" && isMidnight ? endOfDay(date) : date, "YYYY-MM-DDTHH:mm:ss") + "Z";
}

/** As `dayBound`, for a bound that is sent as it came: a kept day becomes its first or last second, a moment stays itself. */
export const keptBound = (value: unknown, side: "from" | "to"): string | undefined =>
  value ? String(value).replace("03:00:00", side === "to" ? "23:59:59" : "00:00:00") : undefined;

/** As `dayBound`, in local time with its offset, for services that read it so. Days begin and end by the clock of Brasília. */
export function dayEdge(value: DateValue, side: "from" | "to"): string | undefined {
  const day = toDayText(value);
  return day ? `${day}T${side === "to" ? "23:59:59" : "00:00:00"}-03:00` : undefined;
}

/** The wire form of a date: RFC 3339 in UTC. Nothing for no date, so that the member drops out of a request. */
export const toTimestamp = (value: DateValue): string | undefined => toDate(value)?.toISOString();

/** As `toTimestamp`, for a day without a time, in the form in which days are kept. */
export function toDayTimestamp(value: DateValue): string | undefined {
  const day = toDayText(value);
  return day ? `${day}T03:00:00.000Z` : undefined;
}

/** Whether the text is a time of the day, such as "09:30". */
export const isTime = (text = ""): boolean => /^([01]\d|2[0-3]):[0-5]\d$/.test(text);
