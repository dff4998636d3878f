import { ActivitySchema, type ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { isWorkday } from "../../../../src/core/brazil/holidays.ts";
import { today } from "../../../../src/core/money/days.ts";
import { addDays, type Day, toBusinessDay } from "../../../../src/core/money/dueDates.ts";
import { dealName } from "../../../../src/modules/crm/shared/outcomes.ts";
import type { Context } from "../../../core/context.ts";
import { staffIdsOf } from "../../people/shared/sellers.ts";
import { findDeal } from "./deals.ts";

export const activities = (context: Context) => context.records(ActivitySchema);

/** The end of the working day so many days ahead; of the next one if that is over or nobody works then. */
export function dueIn(days: number): Date {
  const endOf = (day: Day) => new Date(`${day}T18:00`);
  const day = toBusinessDay(addDays(today(), days), isWorkday);
  return endOf(day).getTime() > Date.now() ? endOf(day) : endOf(toBusinessDay(addDays(day, 1), isWorkday));
}

/** Fills in an activity's customer and seller from its deal; without a seller, its author is responsible. */
export function completed(context: Context, activity: ActivityJson): ActivityJson {
  const data = findDeal(context, activity.dealId)?.dealData;
  const people = context.records(PersonSchema);
  const { user } = context.caller;
  const responsibleId = activity.responsibleId || data?.responsibleId || (user && staffIdsOf(context, user)[0]) || "";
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
