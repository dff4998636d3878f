import { ActivitySchema, type ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dealName } from "../../../../src/modules/crm/shared/outcomes.ts";
import type { Context } from "../../../core/context.ts";
import { findDeal } from "./deals.ts";

export const activities = (context: Context) => context.records(ActivitySchema);

/** Fills in an activity's customer and seller from its deal; without a seller, its author is responsible. */
export function completed(context: Context, activity: ActivityJson): ActivityJson {
  const data = findDeal(context, activity.dealId)?.dealData;
  const people = context.records(PersonSchema);
  const own = context.caller.user?.id ? people.first({ match: { usuarioId: context.caller.user.id } }) : undefined;
  const responsibleId = activity.responsibleId || data?.responsibleId || own?.id || "";
  return {
    ...activity,
    title: activity.title?.trim(),
    type: !activity.type || activity.type === "ACTIVITY_TYPE_UNSPECIFIED" ? "ACTIVITY_TYPE_TASK" : activity.type,
    personId: activity.personId || data?.personId || "",
    responsibleId,
    responsibleName: responsibleId ? (people.find(responsibleId)?.name ?? activity.responsibleName ?? "") : "",
  };
}

/** Creates an activity for a deal or person; for other modules too. */
export const createActivity = (context: Context, activity: ActivityJson): ActivityJson =>
  activities(context).create(completed(context, activity));

/** Adds the present names of deal and person. */
export function labelled(context: Context, list: readonly ActivityJson[]): ActivityJson[] {
  const deals = new Map<string, string>();
  const people = new Map<string, string>();
  const name = (known: Map<string, string>, id: string, read: () => string) => {
    if (id && !known.has(id)) known.set(id, read());
    return known.get(id) ?? "";
  };
  return list.map((activity) => {
    const { dealId = "", personId = "" } = activity;
    return {
      ...activity,
      dealLabel: name(deals, dealId, () => {
        const deal = findDeal(context, dealId);
        return deal ? dealName(deal.title) : "";
      }),
      personLabel: name(people, personId, () => context.records(PersonSchema).find(personId)?.name ?? ""),
    };
  });
}
