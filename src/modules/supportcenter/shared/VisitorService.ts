/*
 * Lists, changes and merges the visitors of the company and starts conversations with them. Most
 * methods are a single call whose answer is unwrapped, with defaults for absent fields; crudList
 * also leaves its counts on the service for the screen to read beside the list. Changes to a
 * visitor go through updateVisitor, which names the changed fields in a mask. Merging has a server
 * service of its own, where a merge is undone by its audit id.
 */
import { VisitorMergeService as merges } from "#schema/supportcenter/visitor/merge_calls.js";
import type { MergeVisitorRequestJson } from "#schema/supportcenter/visitor/merge_pb.js";
import { VisitorService as calls } from "#schema/supportcenter/visitor/visitor_calls.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { dayEdge } from "@/core/format/dates";
import { fieldNameOf } from "@/core/format/text";
import { BaseService, type ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";

interface VisitorListParams extends ListParams {
  status?: number;
  trafficSource?: number;
  widgetConfigId?: string;
  onlyBlocked?: boolean;
}

/** Whoever writes to the company or looks at its site. */
export class VisitorService extends BaseService<VisitorJson> {
  override calls = calls;
  override entityKey = "visitor";
  override filterModule = "supportcenter.visitor";
  /**
   * Undefined until a list answer brings a count, so unknown can be told from zero; totalCount
   * falls back to 0.
   */
  onlineCount?: number;
  totalCount = 0;

  override async crudList({
    main,
    ids,
    limit,
    status,
    trafficSource,
    widgetConfigId,
    onlyBlocked,
  }: VisitorListParams = {}): Promise<VisitorJson[]> {
    // Drops undefined, 0, "" and false, so such a value means no filter. From status 0,
    // trafficSource 2 and onlyBlocked false, just { trafficSource: 2 } is left. These go beside
    // filter in the request, not inside it.
    const given = Object.fromEntries(
      Object.entries({ status, trafficSource, widgetConfigId, onlyBlocked }).filter(([, value]) => value),
    );
    const {
      visitorList = [],
      onlineCount,
      totalCount = 0,
    } = await this.call(calls.list, { filter: { main, ids, limit }, ...given });
    // Set after the answer, so a failed call leaves the counts of the previous list.
    this.onlineCount = onlineCount;
    this.totalCount = totalCount;
    return visitorList;
  }

  override async crudGet(id: string): Promise<VisitorJson | undefined> {
    return (await this.call(calls.get, { id })).visitor;
  }

  async presence() {
    return ((await this.call(calls.presence, {}, { skipDedup: true })).visitors ?? []).map(
      ({ visitorId = "", connections = [] }) => ({ visitorId, connections }),
    );
  }

  /** Changes the given fields and no others. */
  async updateVisitor({ id, ...changes }: VisitorJson): Promise<VisitorJson | undefined> {
    // The mask comes from the keys present, not from their values, which is how false or "" can be
    // stored. Leave out a key that is not to change, even one holding undefined. The id is split
    // off so that it selects the visitor without being listed as a change. setBlocked(id, false)
    // thus sends { blocked: false } with one path.
    return (
      await this.call(calls.update, {
        id,
        visitor: changes,
        updateMask: { paths: Object.keys(changes).map(fieldNameOf) },
      })
    ).visitor;
  }

  setBlocked(id: string, blocked: boolean) {
    return this.updateVisitor({ id, blocked });
  }

  setSkipTriageAndCsat(id: string, skipTriageAndCsat: boolean) {
    return this.updateVisitor({ id, skipTriageAndCsat });
  }

  async startConversation(visitorId: string, message = "", once?: OnceKey) {
    const { conversationId = "", visitor } = await this.call(calls.startConversation, { visitorId, message }, { once });
    return { conversationId, visitor };
  }

  /** Visits from the first to the last of these days. */
  stats(from: string, to: string) {
    return this.call(calls.stats, { from: dayEdge(from, "from"), to: dayEdge(to, "to") });
  }

  async suggestMerges(visitorId: string, maxResults = 5) {
    return (await this.call(merges.suggest, { visitorId, maxResults })).suggestions ?? [];
  }

  async revertMerge(auditId: string) {
    // An answer without success counts as not reverted; a failed call rejects instead.
    return (await this.call(merges.revert, { auditId })).success ?? false;
  }

  async mergeVisitor(merge: MergeVisitorRequestJson, once?: OnceKey) {
    return this.call(merges.merge, merge, { once });
  }
}
