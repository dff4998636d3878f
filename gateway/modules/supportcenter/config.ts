/** The general settings of the company's support. */
import type { SupportConfigJson } from "#schema/supportcenter/config/config_pb.js";
import type { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";

const KIND = "supportcenter.config.SupportConfig";
const ID = "config";

const usual: SupportConfigJson = {
  autoCloseTimeoutMinutes: 0,
  rescueMinutes: 0,
  businessHours: { timeZone: "America/Sao_Paulo", days: [] },
};

export const configOf = ({ store, orgId }: Context): SupportConfigJson => ({
  ...usual,
  ...store.get(KIND, orgId, ID)?.data,
});

export const saveConfig = ({ store, orgId }: Context, config: SupportConfigJson): void =>
  store.put(KIND, orgId, { id: ID, data: { ...config, id: ID } as unknown as JsonObject });

/** Whether the support works now. Without an active day it always does. */
export function isWithinHours(context: Context, time = new Date()): boolean {
  const { timeZone = "America/Sao_Paulo", days = [] } = configOf(context).businessHours ?? {};
  if (!days.some(({ active }) => active)) return true;
  const parts = new Intl.DateTimeFormat("en-US", {
    timeZone,
    weekday: "short",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).formatToParts(time);
  const part = (type: string) => parts.find((one) => one.type === type)?.value ?? "";
  const weekday = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"].indexOf(part("weekday"));
  const clock = part("hour") + part("minute");
  return days.some(
    (day) => day.active && (day.weekday ?? 0) === weekday && (day.start ?? "") <= clock && clock < (day.end || "2400"),
  );
}
