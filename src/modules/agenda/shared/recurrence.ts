/** Repetitions as the dialog offers them, and as they are stored: the text after "RRULE:". */
type Frequency = "" | "DAILY" | "WEEKLY" | "MONTHLY" | "YEARLY";

/**
 * A rule taken apart for editing. `ends` decides whether `count` or `until` is written; the other
 * may hold a value that has no effect.
 */
export interface Recurrence {
  frequency: Frequency;
  interval: number;
  ends: "never" | "count" | "until";
  count: number;
  /** "2027-12-31" */
  until: string;
  /** Parts that the dialog does not know, such as certain weekdays; they stay. */
  rest: string;
}

/**
 * `text` words an interval of one, `many` the plural after a number: "Toda semana", but "A cada 2
 * semanas".
 */
export const frequencies: { value: Frequency; text: string; many: string }[] = [
  { value: "", text: "Não se repete", many: "" },
  { value: "DAILY", text: "Todos os dias", many: "dias" },
  { value: "WEEKLY", text: "Toda semana", many: "semanas" },
  { value: "MONTHLY", text: "Todo mês", many: "meses" },
  { value: "YEARLY", text: "Todo ano", many: "anos" },
];

/**
 * Parts named here have members of their own in `Recurrence`; a name missing from this set would
 * land in `rest` and be written twice.
 */
const own = new Set(["FREQ", "INTERVAL", "COUNT", "UNTIL"]);

export function readRecurrence(rule = ""): Recurrence {
  const parts = rule
    .split(";")
    .filter(Boolean)
    .map((part) => part.split("=") as [string, string]);
  const value = Object.fromEntries(parts);
  // Only the date is taken: "20271231T235959Z" gives "2027-12-31".
  const until = /^(\d{4})(\d\d)(\d\d)/.exec(value.UNTIL ?? "");
  // COUNT wins over UNTIL if a rule has both. An interval of 0 or one that is no number becomes 1.
  // Without COUNT, `count` is 10, which is not written while `ends` is something else.
  return {
    frequency: (value.FREQ ?? "") as Frequency,
    interval: Number(value.INTERVAL ?? 1) || 1,
    ends: value.COUNT ? "count" : until ? "until" : "never",
    count: Number(value.COUNT ?? 10),
    until: until ? until.slice(1).join("-") : "",
    rest: parts
      .filter(([name]) => !own.has(name))
      .map((part) => part.join("="))
      .join(";"),
  };
}

/**
 * Builds the parts in a fixed order, with `rest` last, and drops the empty ones. An interval of 1
 * is left out, being the default, and a count below 1 is raised to 1.
 */
export function writeRecurrence({ frequency, interval, ends, count, until, rest }: Recurrence): string {
  if (!frequency) return "";
  return [
    `FREQ=${frequency}`,
    interval > 1 ? `INTERVAL=${Math.trunc(interval)}` : "",
    ends === "count" ? `COUNT=${Math.max(1, Math.trunc(count))}` : "",
    // The whole day, at the place of the schedule.
    ends === "until" && until ? `UNTIL=${until.replaceAll("-", "")}T235959Z` : "",
    rest,
  ]
    .filter(Boolean)
    .join(";");
}

/** "A cada 2 semanas, 6 vezes" */
export function recurrenceText(rule = ""): string {
  const { frequency, interval, ends, count, until } = readRecurrence(rule);
  const kind = frequencies.find(({ value }) => value === frequency);
  // A frequency outside the list, such as HOURLY, gives no text, just like an empty rule. Parts in
  // `rest` are not worded either.
  if (!frequency || !kind) return "";
  const often = interval > 1 ? `A cada ${interval} ${kind.many}` : kind.text;
  return ends === "count"
    ? `${often}, ${count} vezes`
    : ends === "until"
      ? `${often}, até ${until.split("-").reverse().join("/")}`
      : often;
}
