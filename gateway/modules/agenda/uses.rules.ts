/** People with coming appointments cannot be deleted; these are moved or cancelled first. */
import { EventSchema, type EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { livesOn } from "../../core/uses.ts";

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
livesOn({
  of: PersonSchema,
  by: ResourceSchema,
  at: "personId",
  words: ["o recurso da agenda", "recursos da agenda"],
  remedy: "Exclua o recurso",
});
