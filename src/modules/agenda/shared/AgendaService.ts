/*
 * Connects the schedules to the general record service: which calls to use, which columns and
 * filters the search shows, and what a new schedule contains. getModel supplies the starting
 * values, and setModel completes a schedule whose nested parts are absent. The lists come either
 * by buildListRequest with the user's filters or by crudListAtivas, which asks for the active ones
 * directly.
 */
import { ScheduleService as calls } from "#schema/agenda/schedule/schedule_calls.js";
import type { ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { gridColumns } from "@/core/fields/columns";
import {
  type FindFilter,
  type AnyRecord,
  BaseService,
  type GridColumn,
  type ListParams,
} from "@/core/services/BaseService";
import { scheduleFields } from "./fields";
import { USUAL_ZONE, zoneText } from "./zones";

const workdays = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY"] as const;

/** Schedules: hours, days off and the clock by which appointments are booked. */
export class AgendaService extends BaseService<ScheduleJson> {
  override calls = calls;
  override entityKey = "schedule";
  override filterModule = "agenda.schedule";
  override fields = scheduleFields;
  override findGridColumns: GridColumn[] = [
    { name: "color", caption: "", width: 40, allowSorting: false, cellTemplate: "custom-column-color" },
    ...gridColumns(scheduleFields, {
      name: { width: "*" },
      description: { width: 280 },
      "config.timezone": {
        width: 180,
        // An empty zone is shown as the usual one, so a schedule from getModel, which stores "",
        // has a readable text here.
        calculateCellValue: ({ config }: ScheduleJson) => zoneText(config?.timezone || USUAL_ZONE),
      },
      active: { width: 90 },
    }),
  ];
  override findFilters: FindFilter[] = [{ name: "main", label: "Buscar agenda", type: "textbox" }];

  constructor() {
    super();
    // Gives the service a record from the start; deleteAgenda, for one, writes to `record.id`
    // without setting a record first.
    this.setRecord();
  }

  /**
   * Five workdays with two periods each give ten availability entries, with a break from 12:00 to
   * 13:00. Each call builds new objects, so forms do not share them.
   */
  override getModel(): ScheduleJson {
    const hours = [
      ["08:00", "12:00"],
      ["13:00", "18:00"],
    ] as const;
    return {
      name: "",
      color: "#0f766e",
      active: true,
      config: { defaultEventDuration: 60, slotInterval: 30, timezone: "", closedOnNationalHolidays: true },
      googleCalendar: { enabled: false, integrationId: "", calendarId: "" },
      availability: workdays.flatMap((day) =>
        hours.map(([startTime, endTime]) => ({
          dayOfWeek: `DAY_OF_WEEK_${day}` as const,
          startTime,
          endTime,
          active: true,
        })),
      ),
      exceptions: [],
    };
  }

  /**
   * Changes the given object itself. The absent parts become empty, without the default values of
   * getModel.
   */
  override setModel(schedule: ScheduleJson): void {
    schedule.config ??= {};
    schedule.googleCalendar ??= {};
    schedule.availability ??= [];
    schedule.exceptions ??= [];
  }

  /**
   * onlyActive is taken out and sent only when it is set, so false is the same as leaving it out.
   */
  override buildListRequest({ onlyActive, ...params }: ListParams): AnyRecord {
    return { ...super.buildListRequest(params), ...(onlyActive ? { onlyActive } : {}) };
  }

  /**
   * An answer without a list becomes an empty one, so callers can map over it.
   */
  async crudListAtivas(): Promise<ScheduleJson[]> {
    return (await this.call(calls.list, { onlyActive: true })).scheduleList ?? [];
  }
}
