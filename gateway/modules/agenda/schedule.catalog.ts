/*
 * Default-exports a plain Catalog value for ScheduleSchema, with `name` and a pinned `active`
 * picked from the shared fields; its `where` is an empty condition whatever the caller.
 */
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { scheduleFields } from "../../../src/modules/agenda/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "agenda.schedule",
  record: ScheduleSchema,
  where: () => ({}),
  fields: filterFields(scheduleFields, { name: {}, active: { pin: true } }),
};
export default catalog;
