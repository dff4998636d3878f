/*
 * Translates activities between the server's form and that of the screens, where the type is a
 * number and a completed flag stands beside the time. mapRecord does it on the way in and
 * prepareRecord on the way out. Ticking off and postponing send a single field and map the answer
 * in the same way.
 */
import { ActivityService as calls } from "#schema/crm_activity/crm_activity_calls.js";
import { type AnyRecord, type ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type Activity, ActivityType, activityTypeName, activityTypeNumber } from "./activityTypes";

export { ActivityType, activityTypes } from "./activityTypes";
export type { Activity };

/** Tasks, calls, messages and meetings of the team. */
export class ActivityService extends BaseCrudService<Activity> {
  constructor() {
    super({ calls, entityKey: "activity", filterModule: "crm.activity" });
    this.setRecord();
  }

  override getModel(): Activity {
    return { type: ActivityType.TASK, title: "", content: "", dealId: "", personId: "" };
  }

  override mapRecord(activity: AnyRecord): Activity {
    // completed is derived from completedAt and never stored by itself, so a change must be made
    // to the time.
    return { ...activity, type: activityTypeNumber(activity.type), completed: Boolean(activity.completedAt) };
  }

  /**
   * The flag and the two labels exist for screens only and are taken off before sending.
   */
  override prepareRecord({ completed: _1, dealLabel: _2, personLabel: _3, ...activity }: Activity): AnyRecord {
    return { ...activity, title: activity.title?.trim(), type: activityTypeName(activity.type) };
  }

  /** By deal, person and due time besides the usual filter. */
  override buildListRequest({ dealId, personId, dueAtGte, dueAtLte, ...params }: ListParams): AnyRecord {
    const own = { dealId, personId, dueAtGte, dueAtLte };
    // Empty filters are left out altogether instead of being sent as empty texts.
    return {
      ...super.buildListRequest(params),
      ...Object.fromEntries(Object.entries(own).filter(([, value]) => value)),
    };
  }

  /** Ticks it off, or takes the tick back; what else is being typed into it stays out. */
  async setCompleted(activity: Activity, isCompleted: boolean): Promise<Activity> {
    // Without a time the mask still names completed_at, and that is what tells the server to clear
    // it.
    const completedAt = isCompleted ? new Date().toISOString() : undefined;
    const answer = await this.call(calls.update, {
      id: activity.id,
      activity: { completedAt },
      updateMask: { paths: ["completed_at"] },
    });
    return this.mapRecord(answer.activity!);
  }

  async postpone(activity: Activity, dueAt: string): Promise<Activity> {
    const answer = await this.call(calls.update, {
      id: activity.id,
      activity: { dueAt },
      updateMask: { paths: ["due_at"] },
    });
    return this.mapRecord(answer.activity!);
  }
}
