import { isDeepStrictEqual } from "node:util";
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import { ActivityService, type ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import type { OrderByJson } from "#schema/metadata/metadata_pb.js";
import { ActivitySchema } from "#schema/crm_activity/crm_activity_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import type { Context } from "../../core/context.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { staffIdsOf } from "../people/shared/sellers.ts";
import { activities, completed, createActivity, labelled } from "./shared/activities.ts";
import { DEAL, followDeals } from "./shared/deals.ts";
import { pipelines } from "./shared/pipelines.ts";
import { noteActivity } from "./timeline.rules.ts";

leavesBehind((context, userId) => {
  const ids = staffIdsOf(context, context.users.get(userId));
  const open = ids.length ? activities(context).list({ match: { responsibleId: ids } }) : [];
  const count = open.filter(({ completedAt }) => !completedAt).length;
  return count ? `${countText(count, "atividade do CRM", "atividades do CRM")} por fazer` : "";
});

leavesBehind((context, userId) => {
  const ids = staffIdsOf(context, context.users.get(userId));
  const match = { type: DEAL, status: "STATUS_OPEN", "dealData.responsibleId": ids } as const;
  const count = ids.length ? context.records(MessageSchema).count({ match }) : 0;
  return count ? countText(count, "oportunidade em aberto", "oportunidades em aberto") : "";
});

/** Passes open activities on to the deal's new seller, also those that were nobody's, and updates their customer. */
followDeals((context, { id = "", dealData = {} }, _change, before) => {
  const { responsibleId = "", responsibleName = "", personId = "" } = dealData;
  const was = before?.dealData ?? dealData;
  // If the deal has no seller any more, the former one keeps the activities, or nobody would see them.
  const isOthers = Boolean(responsibleId) && (was.responsibleId ?? "") !== responsibleId;
  const isAbout = Boolean(was.personId) && was.personId !== personId;
  if (!isOthers && !isAbout) return;
  for (const activity of activities(context).list({ match: { dealId: id } })) {
    if (activity.completedAt) continue;
    const next = {
      ...activity,
      ...(isOthers &&
        (activity.responsibleId ?? "") === (was.responsibleId ?? "") && { responsibleId, responsibleName }),
      ...(isAbout && activity.personId === was.personId && { personId }),
    };
    if (!isDeepStrictEqual(next, activity)) activities(context).update(activity.id!, next);
  }
});

/** Notes which activities have gone with their deal, to bring just those back with it. */
const GONE_WITH = "crm_activity.GoneWith";

function takeAway(context: Context, key: string, gone: readonly ActivityJson[]): void {
  for (const { id } of gone) activities(context).hide(id!);
  if (gone.length) context.store.put(GONE_WITH, context.orgId, { id: key, data: { ids: gone.map(({ id }) => id!) } });
}

function bringBack(context: Context, key: string): void {
  const { store, orgId } = context;
  for (const activity of (store.get(GONE_WITH, orgId, key)?.data.ids ?? []) as string[])
    if (store.get(ActivitySchema.typeName, orgId, activity)) activities(context).restore(activity);
  store.remove(GONE_WITH, orgId, key);
}

const pending = (context: Context, dealId: string): ActivityJson[] =>
  activities(context)
    .list({ match: { dealId } })
    .filter(({ completedAt }) => !completedAt);

/** Whether an automation has made it, and nobody has made it his own since. */
function isAutomatic(context: Context, activity: ActivityJson): boolean {
  if (activity.fields?.userId) return false;
  const made = activities(context).versions(activity.id!).at(-1)?.data;
  return (["title", "content", "dueAt", "type"] as const).every(
    (name) => (made?.[name] ?? "") === (activity[name] ?? ""),
  );
}

const MINUTE = 60_000;

/** What may still have to be done: what the last stage asks for is for the sale, and a rule that closes a deal may leave a task. */
function isForAfterwards(context: Context, { dealData = {} }: MessageJson, { fields }: ActivityJson): boolean {
  const { outcome, pipelineId = "", stageId, stageEnteredAt = "" } = dealData;
  const madeAt = fields?.createdAt ?? "";
  const isLast = pipelines(context).find(pipelineId)?.stages?.at(-1)?.id === stageId;
  const isOfSale = outcome === "DEAL_OUTCOME_CONCLUDED" && isLast && madeAt >= stageEnteredAt;
  return isOfSale || (!context.caller.user && Date.now() - Date.parse(madeAt) < MINUTE);
}

followDeals((context, deal, change) => {
  const { id = "" } = deal;
  if (change === "deleted") takeAway(context, id, pending(context, id));
  if (change === "reopened") bringBack(context, `${id}|closed`);
  if (change !== "closed") return;
  const idle = pending(context, id).filter((one) => isAutomatic(context, one) && !isForAfterwards(context, deal, one));
  takeAway(context, `${id}|closed`, idle);
});

beforeRestoring(MessageSchema, (context, { id = "", type }) => {
  if (type === DEAL) bringBack(context, id);
});

/** Open activities first, sorted by their time. */
const usualOrder: OrderByJson[] = [{ fieldName: "completedAt" }, { fieldName: "dueAt" }];

rule(ActivityService.method.list, ({ dueAtGte, dueAtLte, filter = {}, ...request }, context, generic) => {
  const bounds = [
    ...(dueAtGte ? [{ fieldName: "dueAt", operator: "GTE" as const, value: dueAtGte }] : []),
    ...(dueAtLte ? [{ fieldName: "dueAt", operator: "LTE" as const, value: dueAtLte }] : []),
  ];
  const orderBy = filter.orderBy?.length ? filter.orderBy : usualOrder;
  const { activityList = [] } = generic({
    ...request,
    filter: { ...filter, orderBy, conditions: [...(filter.conditions ?? []), ...bounds] },
  });
  return { activityList: labelled(context, activityList) };
});

rule(ActivityService.method.get, ({ id = "" }, context) => ({
  activity: labelled(context, [activities(context).get(id)])[0],
}));

rule(ActivityService.method.create, ({ activity = {} }, context) =>
  context.transaction(() => {
    const stored = createActivity(context, activity);
    noteActivity(context, stored);
    return { activity: labelled(context, [stored])[0] };
  }),
);

rule(ActivityService.method.update, ({ id, activity = {}, updateMask }, context) => {
  const key = id || activity.id || "";
  const records = activities(context);
  return context.transaction(() => {
    const before = records.get(key);
    const stored = records.update(key, completed(context, changed(ActivitySchema, before, activity, updateMask)));
    noteActivity(context, stored, before);
    return { activity: labelled(context, [stored])[0] };
  });
});
