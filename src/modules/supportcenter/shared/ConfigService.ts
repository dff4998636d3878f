/*
 * Keeps the company-wide support settings as one record and stores chosen parts of it. Loading
 * lays the server's answer over the defaults, so screens find a full week and a time zone even
 * when nothing was stored. A deep copy of that result stays in seen, and saving sends the old
 * values from there beside the new ones. Call loadConfig before saveFields: until then seen is
 * empty and the old values go out undefined.
 */
import { SupportConfigService as calls } from "#schema/supportcenter/config/config_calls.js";
import type { BusinessDayJson, SupportConfigJson } from "#schema/supportcenter/config/config_pb.js";
import { LONG_WEEKDAYS } from "@/core/format/calendar";
import { fieldNameOf } from "@/core/format/text";
import { BaseService } from "@/core/services/BaseService";
import { cloneDeep } from "@/core/services/records";

export const SUPPORT_TIME_ZONES = [
  { value: "America/Sao_Paulo", text: "Brasília (GMT-3)" },
  { value: "America/Manaus", text: "Manaus (GMT-4)" },
  { value: "America/Belem", text: "Belém (GMT-3)" },
  { value: "America/Cuiaba", text: "Cuiabá (GMT-4)" },
  { value: "America/Fortaleza", text: "Fortaleza (GMT-3)" },
  { value: "America/Recife", text: "Recife (GMT-3)" },
  { value: "America/Rio_Branco", text: "Rio Branco (GMT-5)" },
];

/** "0830" as "08:30"; anything else as it is. */
export const formatHHMM = (time = ""): string => (/^\d{4}$/.test(time) ? `${time.slice(0, 2)}:${time.slice(2)}` : time);

/**
 * Builds one entry for each of LONG_WEEKDAYS, in that order, however few days are stored. A stored
 * day without a weekday counts as 0; of duplicates the first wins. Given only { weekday: 1,
 * active: true, start: "0900" }, entry 1 is active from 0900 to 1800 and the others are inactive
 * from 0800 to 1800.
 */
const days = (stored: readonly BusinessDayJson[] = []): Required<BusinessDayJson>[] =>
  LONG_WEEKDAYS.map((_, weekday) => {
    const { active = false, start = "", end = "" } = stored.find((day) => (day.weekday ?? 0) === weekday) ?? {};
    return { weekday, active, start: start || "0800", end: end || "1800" };
  });

/** What holds for all conversations of the company. */
export class ConfigService extends BaseService<SupportConfigJson> {
  override record: SupportConfigJson = this.getModel();
  private seen: SupportConfigJson = {};

  override getModel(): SupportConfigJson {
    return {
      autoCloseTimeoutMinutes: 0,
      alertTeamOnAiCases: false,
      rescueMinutes: 0,
      resolvedNotice: false,
      csat: false,
      aiLearning: false,
      signWithName: false,
      businessHours: { timeZone: SUPPORT_TIME_ZONES[0].value, days: days() },
    };
  }

  async loadConfig(): Promise<SupportConfigJson> {
    const { config = {} } = await this.call(calls.get, {});
    const { timeZone, days: stored } = config.businessHours ?? {};
    // The spread would take businessHours over whole, so it is rebuilt last to fill gaps inside
    // it.
    this.record = {
      ...this.getModel(),
      ...config,
      businessHours: { timeZone: timeZone || SUPPORT_TIME_ZONES[0].value, days: days(stored) },
    };
    // Must be a deep copy: screens edit record in place, nested days included, and seen has to
    // keep the loaded values.
    this.seen = cloneDeep(this.record);
    return this.record;
  }

  /** Saves the named fields alone: another page may be changing the rest. */
  async saveFields(fields: readonly (keyof SupportConfigJson)[]): Promise<void> {
    const valuesOf = (from: SupportConfigJson) => Object.fromEntries(fields.map((field) => [field, from[field]]));
    // Copied before the call, so an edit made while it runs is not taken for a saved value
    // afterwards. If the call fails, seen stays as it was and a retry sends the same old values.
    const config = cloneDeep(valuesOf(this.record));
    const updateMask = { paths: fields.map(fieldNameOf) };
    await this.call(calls.update, { config, updateMask, seen: valuesOf(this.seen) });
    Object.assign(this.seen, config);
  }
}
