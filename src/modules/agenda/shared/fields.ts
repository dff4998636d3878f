/*
 * Describes the agenda's messages field by field for screens: captions, value types and choices,
 * each map tagged under `OF` with the name of its message. `satisfies` checks a map against its
 * message type and still keeps the exact keys. `resourceFields` also feeds `RecursoService`, both
 * as its fields and as the source of its grid columns.
 */
import type { AvailabilityExceptionJson } from "#schema/agenda/common/common_pb.js";
import type { EventJson, CancelEventRequestJson } from "#schema/agenda/event/event_pb.js";
import type { ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import type { ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * Keys with a dot reach into a nested message, so "config.timezone" is the `timezone` inside
 * `config`.
 */
export const scheduleFields = {
  [OF]: "agenda.schedule.Schedule",
  name: { caption: "Agenda" },
  description: { caption: "Descrição" },
  active: { caption: "Ativa", type: "boolean" },
  "config.timezone": { caption: "Fuso horário" },
  "config.defaultEventDuration": { caption: "Duração usual", type: "number" },
  "config.slotInterval": { caption: "Intervalo entre horários", type: "number" },
  "googleCalendar.calendarId": { caption: "Calendário no Google" },
} satisfies Fields<ScheduleJson>;

/**
 * The values are names, as `ResourceJson` holds them, unlike `resourceTypeOptions` in
 * `RecursoService`, whose values are numbers. A new kind of resource has to be added in both
 * places.
 */
const resourceTypes = [
  { value: "RESOURCE_TYPE_PROFESSIONAL", label: "Profissional" },
  { value: "RESOURCE_TYPE_ROOM", label: "Sala" },
  { value: "RESOURCE_TYPE_EQUIPMENT", label: "Equipamento" },
];

export const resourceFields = {
  [OF]: "agenda.resource.Resource",
  name: { caption: "Nome" },
  type: { caption: "Tipo", options: resourceTypes },
  personName: { caption: "Pessoa" },
  scheduleName: { caption: "Agenda" },
  inactive: { caption: "Inativo", type: "boolean" },
} satisfies Fields<ResourceJson>;

/**
 * In "reminders[*].minutesBefore" the star stands for the position in the list, so one caption
 * serves whichever reminder is shown.
 */
export const eventFields = {
  [OF]: "agenda.event.Event",
  title: { caption: "Título" },
  customerName: { caption: "Cliente" },
  scheduleId: { caption: "Agenda" },
  description: { caption: "Descrição" },
  location: { caption: "Local" },
  notes: { caption: "Observações" },
  recurrenceRule: { caption: "Repetição" },
  "reminders[*].minutesBefore": { caption: "Lembrete", type: "number" },
} satisfies Fields<EventJson>;

export const availabilityExceptionFields = {
  [OF]: "agenda.common.AvailabilityException",
  reason: { caption: "Motivo" },
} satisfies Fields<AvailabilityExceptionJson>;

export const cancelEventFields = {
  [OF]: "agenda.event.CancelEventRequest",
  reason: { caption: "Motivo" },
} satisfies Fields<CancelEventRequestJson>;
