/** The appointment of an authorization is with whoever serves: another professional gets it into his agenda. */
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { dayText } from "../../../src/core/money/days.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { Refusal } from "../../core/errors.ts";
import { changeEvent, resourceOf } from "../agenda/shared/bookings.ts";
import { events, isCancelled, timeOf, zoneOf } from "../agenda/shared/events.ts";
import { openHours } from "../agenda/shared/hours.ts";
import { joinSales } from "../orders/shared/joining.ts";

joinSales("agreementAppointments", {
  of: ["TIPO_AUTHORIZATION"],
  stored: (context, { partnership, agendaEventId = "" }, before) => {
    const { professionalId = "", professionalName = "" } = partnership ?? {};
    const former = before?.partnership?.professionalId ?? "";
    if (!former || former === professionalId || before!.agendaEventId !== agendaEventId) return;
    const event = agendaEventId ? events(context).find(agendaEventId) : undefined;
    if (!event || isCancelled(event) || event.status === "EVENT_STATUS_COMPLETED") return;
    const isFormer = ({ resourceId = "" }) => context.records(ResourceSchema).find(resourceId)?.personId === former;
    const { resources = [], startTime, endTime } = event;
    if (!resources.some(isFormer)) return;
    const others = resources.filter((resource) => !isFormer(resource));
    const next = resourceOf(context, professionalId);
    const schedule = next && context.records(ScheduleSchema).find(next.scheduleId!);
    const { day, time } = wallOf(startTime!, zoneOf(schedule));
    const isOpen =
      !schedule ||
      openHours(schedule, [next], day).open.some(([from, to]) => from <= timeOf(startTime) && timeOf(endTime) <= to);
    const isBooked =
      isOpen &&
      changeEvent(context, agendaEventId, (stored) => ({
        ...stored,
        resources: next ? [...others, { resourceId: next.id }] : others,
        scheduleId: next?.scheduleId ?? stored.scheduleId,
      })).event;
    if (!isBooked)
      throw new Refusal(
        409,
        "SLOT_TAKEN",
        `${professionalName} não está livre em ${dayText(day)} às ${time}. Mude antes o horário do compromisso na agenda.`,
      );
  },
});
