/** The general settings of the company's support. */
import type { BusinessDayJson, BusinessHoursJson, SupportConfigJson } from "#schema/supportcenter/config/config_pb.js";
import { joinChanges } from "../../../src/core/services/bothChanged.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";

const KIND = "supportcenter.config.SupportConfig";
const ID = "config";

const usual: SupportConfigJson = {
  autoCloseTimeoutMinutes: 0,
  rescueMinutes: 0,
  businessHours: { timeZone: "America/Sao_Paulo", days: [] },
};

/**
 * The merge is shallow: a stored businessHours replaces the usual one whole, so its time zone may
 * be missing here.
 */
export const configOf = ({ store, orgId }: Context): SupportConfigJson => ({
  ...usual,
  ...store.get(KIND, orgId, ID)?.data,
});

/**
 * The fixed id is written last and wins over any id in the config, which leaves one record per
 * organization.
 */
export const saveConfig = ({ store, orgId }: Context, config: SupportConfigJson): void =>
  store.put(KIND, orgId, { id: ID, data: { ...config, id: ID } as unknown as JsonObject });

/** Merges the business hours with what others have changed in them since the page read them, each weekday by itself. */
export function withOthersHours(
  sent: SupportConfigJson,
  stored: SupportConfigJson,
  seen?: SupportConfigJson,
): SupportConfigJson {
  // Without the hours that the page had read, or without hours in the request, there is nothing to
  // compare, and the request stands as it is.
  if (!seen?.businessHours || !sent.businessHours) return sent;
  // Keyed by weekday, a day is compared with the same day, wherever it stands in the list. A
  // missing weekday counts as 0, Sunday; of two entries for one weekday the later wins.
  const byWeekday = ({ timeZone, days = [] }: BusinessHoursJson = {}) => ({
    timeZone,
    days: Object.fromEntries(days.map((day) => [day.weekday ?? 0, day])) as Record<string, BusinessDayJson>,
  });
  const { timeZone, days } = joinChanges(
    byWeekday(seen.businessHours),
    byWeekday(sent.businessHours),
    byWeekday(stored.businessHours),
  );
  // Numeric keys come out in ascending order, so the days are sorted from Sunday on; those without
  // a value after the merge are dropped.
  return { ...sent, businessHours: { timeZone, days: Object.values(days).filter(Boolean) } };
}

/** The end of a day; "0000" means midnight. */
const endOf = ({ end = "" }: BusinessDayJson): string => (end === "" || end === "0000" ? "2400" : end);

export function checkHours({ businessHours }: SupportConfigJson): void {
  const days = businessHours?.days ?? [];
  const isTime = (text = "") => text === "" || /^([01]\d|2[0-3])[0-5]\d$/.test(text);
  // Times of four digits compare correctly as text. From "2200" to "0000" passes, since the end is
  // read as "2400"; from "2200" to "0200" is refused, so hours can't run past midnight. Inactive
  // days need only well-formed times.
  if (!days.every((day) => isTime(day.start) && isTime(day.end) && (!day.active || (day.start ?? "") < endOf(day))))
    throw invalid("O fim do horário vem depois do início.", "config.businessHours.days");
}

/** The weekday, from Sunday as 0, and the time as "0930", by the support's clock. */
export function supportClock(context: Context, time = new Date()): { weekday: number; clock: string } {
  const parts = new Intl.DateTimeFormat("en-US", {
    timeZone: configOf(context).businessHours?.timeZone || "America/Sao_Paulo",
    weekday: "short",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).formatToParts(time);
  const part = (type: string) => parts.find((one) => one.type === type)?.value ?? "";
  // The English names match because the formatter's locale is fixed to en-US.
  const weekday = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"].indexOf(part("weekday"));
  return { weekday, clock: part("hour") + part("minute") };
}

/** Whether it is within the support's business hours. Without any active day it always is. */
export function isWithinHours(context: Context, time = new Date()): boolean {
  const { days = [] } = configOf(context).businessHours ?? {};
  if (!days.some(({ active }) => active)) return true;
  const { weekday, clock } = supportClock(context, time);
  // The start belongs to the hours, the end doesn't: with "0900" to "1800", "0900" is within and
  // "1800" is not. An empty start means from midnight.
  return days.some(
    (day) => day.active && (day.weekday ?? 0) === weekday && (day.start ?? "") <= clock && clock < endOf(day),
  );
}
