/** The timeline of a person: notes, which only their authors change, and entries about deals and activities. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { TimelineEventSchema, TimelineService, type TimelineEventJson } from "#schema/crm_timeline/crm_timeline_pb.js";
import { isNoteType } from "../../../src/modules/crm/shared/noteTypes.ts";
import { dealName, outcomeOf } from "../../../src/modules/crm/shared/outcomes.ts";
import type { ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { followDeals } from "./shared/deals.ts";

const { method } = TimelineService;
const events = (context: Context) => context.records(TimelineEventSchema);
const DEAL = "crm.deal";
const ACTIVITY = "crm.activity";

/** Entries about deals and activities need the permission for these; notes only that for the person. */
const closedOrigins = (context: Context) => [DEAL, ACTIVITY].filter((origin) => !context.canKey(`${origin}.consulta`));
/**
 * Turns each closed origin into an exclusion: a user who lacks only `crm.deal.consulta` gets the
 * one condition that origin is not `crm.deal`, and a user with both rights gets an empty list.
 */
const readable = (context: Context) =>
  closedOrigins(context).map((value) => ({ fieldName: "origin", value, not: true }));
guardRecords(TimelineEventSchema, readable);

// The entry is loaded first, since its origin is known only then. A closed one is answered as not
// found, which does not reveal that it exists. Notes without an origin compare as an empty string
// and pass.
rule(method.get, (request, context, generic) => {
  const answer = generic(request);
  if (closedOrigins(context).includes(answer.timelineEvent?.origin ?? "")) throw notFound();
  return answer;
});
// The exclusions are added to the conditions of the request, so a caller's own filter cannot
// replace them. Newest first applies only if the request names no order.
rule(method.list, ({ filter = {}, ...request }, context, generic) =>
  generic({
    ...request,
    filter: {
      ...filter,
      conditions: [...(filter.conditions ?? []), ...readable(context)],
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "occurredAt", direction: "DESC" }],
    },
  }),
);

/**
 * A title or a detail is enough, but blanks alone do not count. A missing type becomes NOTE; the
 * type check keeps callers from writing entries that look like those of the system.
 */
function checked(event: TimelineEventJson): TimelineEventJson {
  if (!event.title?.trim() && !event.detail?.trim()) throw invalid("Escreva a anotação.", "title");
  const eventType = event.eventType || "NOTE";
  if (!isNoteType(eventType)) throw invalid("Escolha o tipo da anotação.", "eventType");
  return { ...event, eventType };
}

rule(method.create, ({ timelineEvent = {} }, context) => {
  const { id: userId, name: userName } = context.user;
  const event = checked(timelineEvent);
  // The person found is not used: the lookup stands before the create so that one that fails stops
  // the note.
  if (event.personId) context.records(PersonSchema).get(event.personId);
  return {
    timelineEvent: events(context).create({
      ...event,
      userId,
      userName,
      occurredAt: event.occurredAt ?? new Date().toISOString(),
    }),
  };
});

/**
 * The type is tested before the author because system entries carry the id of the user who moved
 * the deal. With the author test alone, he could rewrite what was recorded about his own changes.
 */
function own(context: Context, id: string): TimelineEventJson {
  const event = events(context).get(id);
  if (!isNoteType(event.eventType)) throw forbidden("O que o sistema registrou não muda.");
  if (event.userId !== context.user.id) throw forbidden("Só quem escreveu esta anotação pode alterá-la.");
  return event;
}

// The merged note is checked, not just the sent fields, so an update cannot leave both title and
// detail blank. Author id and name are written last, from the stored note, and override whatever
// the request holds.
rule(method.update, ({ id, timelineEvent = {}, updateMask }, context) => {
  const key = id || timelineEvent.id || "";
  const stored = own(context, key);
  const { userId, userName, occurredAt } = stored;
  return {
    timelineEvent: events(context).update(key, {
      ...checked(changed(TimelineEventSchema, stored, timelineEvent, updateMask)),
      userId,
      userName,
      occurredAt: timelineEvent.occurredAt ?? occurredAt,
    }),
  };
});

rule(method.delete, (request, context, generic) => {
  // Called for its refusals only; the note it returns is not needed.
  own(context, request.id ?? "");
  return generic(request);
});

/** Adds changes of deals to their customer's timeline. */
followDeals((context, deal, change) => {
  const { personId, stageName, outcome, lossReasonName } = deal.dealData ?? {};
  // Other changes, such as a deletion, leave no entry, and neither does a deal without a person,
  // as it has no timeline to go to.
  const isTold = change === "created" || change === "closed" || change === "moved" || change === "reopened";
  if (!personId || !isTold) return;
  const isWon = outcomeOf(outcome) === "DEAL_OUTCOME_CONCLUDED";
  // All four texts are built and `change` picks one. A deal closed as lost with the reason "Preço"
  // reads "Oportunidade perdida: Preço"; without a reason the colon is dropped too.
  const texts = {
    created: "Oportunidade criada",
    moved: `Oportunidade em ${stageName}`,
    reopened: "Oportunidade reaberta",
    closed: isWon ? "Oportunidade ganha" : `Oportunidade perdida${lossReasonName ? `: ${lossReasonName}` : ""}`,
  };
  // Reads `context.caller.user`, which may be absent, so that a change made without a user is
  // signed "Sistema".
  const { id: userId = "", name: userName = "Sistema" } = context.caller.user ?? {};
  events(context).create({
    personId,
    referenceId: deal.id,
    origin: DEAL,
    eventType: change.toUpperCase(),
    title: texts[change],
    detail: dealName(deal.title),
    userId,
    userName,
    occurredAt: new Date().toISOString(),
  });
});

/** Adds completed activities to the customer's timeline, and removes them if they are reopened. */
export function noteActivity(context: Context, activity: ActivityJson, before?: ActivityJson): void {
  const { id = "", personId, completedAt, title } = activity;
  // Only the presence of a completion time is compared. Moving the time of a completed activity
  // therefore adds no second entry, and saving an open one again removes nothing.
  if (Boolean(completedAt) === Boolean(before?.completedAt)) return;
  if (!completedAt) {
    // Matches the origin besides the id, so that only entries made for activities are removed.
    for (const event of events(context).list({ match: { referenceId: id, origin: ACTIVITY } }))
      events(context).remove(event.id!);
  } else if (personId) {
    const { id: userId = "", name: userName = "Sistema" } = context.caller.user ?? {};
    events(context).create({
      personId,
      referenceId: id,
      origin: ACTIVITY,
      eventType: "COMPLETED",
      title: "Atividade concluída",
      detail: title,
      userId,
      userName,
      occurredAt: completedAt,
    });
  }
}
