/** Professionals that customers can book online, and their free times. */
import { EventSchema, type EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { ListSlotsResponseJson } from "#schema/portal/portal_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { USUAL_ZONE } from "../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { freeTimes } from "../agenda/shared/bookings.ts";
import { isActive } from "../membershipcards/shared/plans.ts";
import { professionalsOf, shownAgreements } from "./agreements.ts";

export const zoneOf = (context: Context, scheduleId = ""): string =>
  context.records(ScheduleSchema).find(scheduleId)?.config?.timezone || USUAL_ZONE;

/** Professionals shown in the portal. */
export const bookable = (context: Context): ResourceJson[] =>
  context
    .records(ResourceSchema)
    .list({ match: { type: "RESOURCE_TYPE_PROFESSIONAL" }, orderBy: [{ fieldName: "name" }] })
    .filter(({ inactive, scheduleId, personId }) => {
      const person = !inactive && scheduleId && personId ? context.records(PersonSchema).find(personId) : undefined;
      return person?.showInPortal && isActive(person);
    });

function findBookable(context: Context, id = ""): ResourceJson {
  const resource = id ? context.records(ResourceSchema).find(id) : undefined;
  const isShown =
    resource &&
    !resource.inactive &&
    resource.scheduleId &&
    resource.personId &&
    (context.records(PersonSchema).find(resource.personId)?.showInPortal ||
      shownAgreements(context).some(({ partnership }) =>
        professionalsOf(context, partnership.id!).some(({ personId }) => personId === resource.personId),
      ));
  if (!isShown) throw notFound("Este profissional não atende por agendamento no portal.");
  return resource;
}

const MOST_AHEAD = 366;

/** What an appointment takes beside its professional, such as a room. */
export const takenBeside = ({ resources = [] }: EventJson): EventJson["resources"] =>
  resources.filter(({ resourceType }) => resourceType !== "RESOURCE_TYPE_PROFESSIONAL");

/** The free times of a professional. For an appointment that is to be moved, they have room for all that it takes. */
export function slotsOf(
  context: Context,
  resourceId: string | undefined,
  day = "",
  moved: EventJson = {},
): ListSlotsResponseJson {
  const resource = findBookable(context, resourceId);
  if (!/^\d{4}-\d{2}-\d{2}$/.test(day) || Number.isNaN(Date.parse(day))) throw invalid("Escolha o dia.", "day");
  if (day > addDays(today(), MOST_AHEAD))
    return { slots: [], closedReason: "A agenda deste dia ainda não está aberta." };
  const { slots, closedReason } = freeTimes(context, {
    resourceIds: [resource.id!, ...takenBeside(moved)!.map((other) => other.resourceId!)],
    day,
    duration: moved.id ? (Date.parse(moved.endTime!) - Date.parse(moved.startTime!)) / 60_000 : 0,
    onlyComing: true,
    except: moved.id,
  });
  return {
    slots,
    // Why somebody is away, such as ill, is typed for colleagues.
    closedReason: closedReason
      ? "Sem atendimento neste dia."
      : slots.length
        ? ""
        : "Não há mais horários livres neste dia.",
    timezone: zoneOf(context, resource.scheduleId),
  };
}

/** Most open appointments of a customer, so that nobody fills the agenda. */
const MOST_OPEN = 10;

/** Refuses a further appointment to whoever holds many already that nothing was paid for. */
export function demandFewOpen(context: Context, customerId: string): void {
  const open = context.records(EventSchema).count({
    match: { customerId, status: "EVENT_STATUS_PENDING" },
    conditions: [{ fieldName: "startTime", operator: "GTE", value: new Date().toISOString() }],
  });
  if (open >= MOST_OPEN)
    throw invalid(
      `Você já tem ${MOST_OPEN} horários marcados à espera de confirmação. Fale com a empresa para marcar outros.`,
    );
}
