/** Schedules and resources: their hours are read strictly, and nothing goes that people still have appointments with. */
import type { AvailabilityExceptionJson, AvailabilityRuleJson } from "#schema/agenda/common/common_pb.js";
import { ResourceSchema, ResourceService, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, ScheduleService, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { isZone, minutesOf } from "../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { eventsToCome, type Where } from "./shared/events.ts";

const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;
const DATE = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/;
const isPeriod = (start = "", end = "") =>
  TIME.test(start) && (TIME.test(end) || end === "24:00") && (end === "00:00" || minutesOf(end) > minutesOf(start));

function checkHours({
  availability = [],
  exceptions = [],
}: {
  availability?: AvailabilityRuleJson[];
  exceptions?: AvailabilityExceptionJson[];
}): void {
  for (const { startTime, endTime, dayOfWeek } of availability) {
    if (!dayOfWeek || dayOfWeek === "DAY_OF_WEEK_UNSPECIFIED")
      throw invalid("Escolha o dia da semana de cada horário.", "availability");
    if (!isPeriod(startTime, endTime))
      throw invalid(
        `O horário das ${startTime || "?"} às ${endTime || "?"} não é válido. Ele precisa terminar depois de começar.`,
        "availability",
      );
  }
  for (const { date = "", endDate, startTime, endTime } of exceptions) {
    if (!DATE.test(date) || (endDate && (!DATE.test(endDate) || endDate < date)))
      throw invalid("Confira as datas das exceções: a última não pode vir antes da primeira.", "exceptions");
    if ((startTime || endTime) && !isPeriod(startTime || "00:00", endTime || "24:00"))
      throw invalid("Confira os horários das exceções: eles precisam terminar depois de começar.", "exceptions");
  }
}

function checkSchedule(schedule: ScheduleJson): ScheduleJson {
  checkHours(schedule);
  const { timezone = "" } = schedule.config ?? {};
  if (timezone && !isZone(timezone)) throw invalid(`O fuso horário "${timezone}" não existe.`, "timezone");
  return schedule;
}

function demandUnused(context: Context, where: Where, what: string): void {
  const count = eventsToCome(context, where).length;
  if (count)
    throw invalid(
      `${what} tem ${count === 1 ? "1 compromisso marcado" : `${count} compromissos marcados`}. Cancele ou mude os compromissos antes, ou deixe o cadastro inativo.`,
    );
}

const schedules = (context: Context) => context.records(ScheduleSchema);

rule(ScheduleService.method.list, ({ onlyActive, name, filter = {}, ...request }, _context, generic) => {
  const conditions = [
    ...(filter.conditions ?? []),
    ...(onlyActive ? [{ fieldName: "active", value: "true" }] : []),
    ...(name ? [{ fieldName: "name", operator: "CONTAINS" as const, value: name }] : []),
  ];
  return generic({ ...request, filter: { ...filter, conditions } });
});
rule(ScheduleService.method.create, ({ schedule = {} }, context) => ({
  schedule: schedules(context).create(checkSchedule(schedule)),
}));
rule(ScheduleService.method.update, ({ id, schedule = {}, updateMask }, context) => {
  const key = id || schedule.id || "";
  return {
    schedule: schedules(context).update(
      key,
      checkSchedule(changed(ScheduleSchema, schedules(context).get(key), schedule, updateMask)),
    ),
  };
});
rule(ScheduleService.method.delete, (request, context, generic) => {
  demandUnused(context, { scheduleIds: [request.id ?? ""] }, "Esta agenda");
  return generic(request);
});

const resources = (context: Context) => context.records(ResourceSchema);

function checkResource(context: Context, resource: ResourceJson): ResourceJson {
  checkHours(resource);
  const nameOf = (id: string | undefined, name = "") =>
    id ? (context.records(PersonSchema).find(id)?.name ?? name) : "";
  return {
    ...resource,
    type: resource.type && resource.type !== "RESOURCE_TYPE_UNSPECIFIED" ? resource.type : "RESOURCE_TYPE_PROFESSIONAL",
    personName: nameOf(resource.personId, resource.personName),
    scheduleName: resource.scheduleId ? (schedules(context).find(resource.scheduleId)?.name ?? "") : "",
  };
}

rule(ResourceService.method.create, ({ resource = {} }, context) => ({
  resource: resources(context).create(checkResource(context, resource)),
}));
rule(ResourceService.method.update, ({ id, resource = {}, updateMask }, context) => {
  const key = id || resource.id || "";
  return {
    resource: resources(context).update(
      key,
      checkResource(context, changed(ResourceSchema, resources(context).get(key), resource, updateMask)),
    ),
  };
});
rule(ResourceService.method.delete, (request, context, generic) => {
  demandUnused(context, { resourceIds: [request.id ?? ""] }, "Este recurso");
  return generic(request);
});
