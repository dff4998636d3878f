/** People with coming appointments cannot be deleted; these are moved or cancelled first. */
import { type AllocatedResourceJson, EventSchema, type EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { livesOn } from "../../core/uses.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { staffIdsOf } from "../people/shared/sellers.ts";
import { whenSwitchedOff } from "../people/shared/switchedOff.ts";

/**
 * Appointments that are still to come tie a person to the agenda, and `isToCome` decides which
 * ones count for the deletion rule on customers, the summary for a leaving user and the notices
 * after a switch-off. A single event counts by its start, so one without a start time does not
 * count. A series counts as one record until its `seriesEnd` has passed, or without limit if it
 * has none, even when its first day is long over. Any `cancelledFrom` takes the whole series out.
 */
const isToCome = ({ status, startTime = "", recurrenceRule, seriesEnd, cancelledFrom }: EventJson): boolean =>
  status !== "EVENT_STATUS_CANCELLED" &&
  status !== "EVENT_STATUS_COMPLETED" &&
  !cancelledFrom &&
  (recurrenceRule ? !seriesEnd || Date.parse(seriesEnd) > Date.now() : Date.parse(startTime) > Date.now());

livesOn({
  of: PersonSchema,
  by: EventSchema,
  at: "customerId",
  words: ["o compromisso", "compromissos"],
  where: isToCome,
  remedy: "Cancele na agenda o que ainda vem",
});
// No `where` is given here, unlike for appointments: an inactive resource is not exempted by this
// rule.
livesOn({
  of: PersonSchema,
  by: ResourceSchema,
  at: "personId",
  words: ["o recurso da agenda", "recursos da agenda"],
  remedy: "Exclua o recurso",
});

/** Customers come all the same, and others still book with whoever has left. */
leavesBehind((context, userId) => {
  const ids = staffIdsOf(context, context.users.get(userId));
  const own = ids.length ? context.records(ResourceSchema).list({ match: { personId: ids } }) : [];
  const isOwn = ({ resourceId }: AllocatedResourceJson) => own.some(({ id }) => id === resourceId);
  // The search goes by schedule, which may also hold events of other resources, so the filter
  // below keeps those that have one of the user's own resources allocated.
  const events = own.length
    ? context.records(EventSchema).list({ match: { scheduleId: own.map((one) => one.scheduleId!) } })
    : [];
  const { length } = events.filter((event) => isToCome(event) && event.resources?.some(isOwn));
  const still = own.some((one) => !one.inactive) ? "a agenda, que ainda marca horários" : "";
  // A count of 0 and an empty `still` are both dropped, so the text is empty when nothing is left
  // behind, and "; " appears only between two parts.
  return [length && countText(length, "horário marcado", "horários marcados"), still].filter(Boolean).join("; ");
});

const inactive = defineEvent({
  key: "agenda.cliente_inativo",
  name: "Horários de clientes inativos",
  description: "Um cliente ficou inativo, e ainda tem horários marcados",
  group: "atendimento",
  permission: "agenda.evento.consulta",
});

const stillOffered = defineEvent({
  key: "agenda.profissional_inativo",
  name: "Profissionais inativos na agenda",
  description: "Uma pessoa ficou inativa, e a agenda ainda marca horários com ela",
  group: "atendimento",
  permission: "agenda.evento.consulta",
});

/**
 * Tells whoever has switched somebody off what goes on in the agenda: a customer keeps his times, of which he is reminded, and
 * others still book with a professional.
 */
whenSwitchedOff((context, person, author) => {
  const resources = context.records(ResourceSchema).list({ match: { personId: person.id } });
  // One active resource is enough, and several still give a single notice. This check does not end
  // the function: somebody who is both professional and customer can cause both notices.
  if (resources.some((resource) => !resource.inactive)) {
    const title = `${person.name} está inativo, e a agenda ainda marca horários com ele`;
    const body =
      "Deixe-o inativo também em Profissionais e recursos. Então você recebe a lista dos horários que precisam de outra pessoa.";
    notifyKeeper(context, { event: stillOffered, title, body, actionUrl: "/recursos" }, author?.id);
  }
  // A weekly series adds 1 to this count, however many of its days are ahead.
  const { length } = context
    .records(EventSchema)
    .list({ match: { customerId: person.id } })
    .filter(isToCome);
  if (!length) return;
  const title = `${person.name} está inativo e tem ${countText(length, "horário marcado", "horários marcados")}`;
  const body = "O horário continua ocupado, e o cliente é lembrado dele. Cancele na agenda o que não vale mais.";
  notifyKeeper(context, { event: inactive, title, body, actionUrl: "/agenda" }, author?.id);
});
