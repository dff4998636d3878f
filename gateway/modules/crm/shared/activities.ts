import { ActivitySchema, type ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dealName } from "../../../../src/modules/crm/shared/outcomes.ts";
import type { Context } from "../../../core/context.ts";
import { findDeal } from "./deals.ts";

export const activities = (context: Context) => context.records(ActivitySchema);

/** The deal's customer and seller, where the activity names none; whoever writes it has it to do. */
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

/** Something to do about a deal or a person; for other areas, too. */
export const createActivity = (context: Context, activity: ActivityJson): ActivityJson =>
  activities(context).create(completed(context, activity));

/** With the names of deal and person as they are now. */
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
