/** The case list of the console: queues, totals and sorting. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { CaseJson, ListCaseRequestJson, ListCaseResponseJson } from "#schema/supportcenter/case/case_pb.js";
import { contactKeys, kindOf } from "./contacts.ts";
import type { Context } from "../../core/context.ts";
import { casesOf, getCase, OPEN } from "./cases.ts";
import { preferencesOf } from "./routing.ts";

const is = (fieldName: string, value: string): FilterConditionJson => ({ fieldName, value });
const yes = (fieldName: string): FilterConditionJson => ({ fieldName, fieldType: "BOOLEAN", value: "true" });
const no = (fieldName: string): FilterConditionJson => ({ fieldName, fieldType: "BOOLEAN", value: "false" });
const nobody: FilterConditionJson = { fieldName: "operatorId", operator: "NULL" };
const inUse: FilterConditionJson = { fieldName: "status", operator: "IN", value: OPEN.join(",") };

/** Leaves out merged cases. */
export const listed: FilterConditionJson = { fieldName: "mergedIntoCaseId", operator: "NULL" };

/**
 * Conditions by tab. The inbox leaves out cases that the assistant or the triage is handling, even
 * though they have no operator yet.
 */
const queues: Record<string, (userId: string) => FilterConditionJson[]> = {
  inbox: () => [inUse, nobody, no("botActive"), no("triageMode")],
  // Include cases that the operator has joined, not only those that are his.
  mine: (userId) => [inUse, is("participantIds", userId)],
  ai: () => [inUse, yes("botActive")],
  triage: () => [inUse, yes("triageMode")],
};

function conditionsOf(context: Context, request: ListCaseRequestJson): FilterConditionJson[] {
  const { queue = "", operatorId = "", status, departmentId, channel, unassigned, visitorId, personId } = request;
  // An enum's unspecified value counts as no filter, just like a missing one.
  const isGiven = (value?: string) => value && !value.endsWith("_UNSPECIFIED");
  // A queue name without an entry above adds no condition. For "mine", operatorId chooses whose
  // queue is shown, by participation; elsewhere it narrows the list to cases assigned to that
  // operator.
  return [
    listed,
    ...(queues[queue]?.(operatorId || context.user.id!) ?? []),
    ...(operatorId && queue !== "mine" ? [is("operatorId", operatorId)] : []),
    ...(isGiven(status) ? [is("status", status!)] : []),
    ...(isGiven(channel) ? [is("channelOrigin", kindOf(channel))] : []),
    ...(departmentId ? [is("departmentId", departmentId)] : []),
    ...(visitorId ? [is("visitorId", visitorId)] : []),
    ...(personId ? [is("personId", personId)] : []),
    ...(unassigned ? [nobody] : []),
  ];
}

/** Puts the case with the searched number before all other results. */
function numbered(
  context: Context,
  { main = "", page = 1, skip = 0 }: FilterJson,
  conditions: FilterConditionJson[],
): CaseJson | undefined {
  // Accepts a bare number only: "#00123" gives "123", the unpadded form in which newCase stores
  // it, while "123 abc" stays an ordinary text search.
  const number = /^\s*#?0*(\d{1,15})\s*$/.exec(main)?.[1];
  // On later pages the case would appear again at the top.
  if (!number || page > 1 || skip) return undefined;
  const [item] = casesOf(context).list({ match: { number }, limit: 1 });
  const target = item && getCase(context, item.id!);
  // The lookup by number ignores the filters, so they are checked here: a case outside the chosen
  // queue or department is not put on top.
  return target && casesOf(context).first({ ids: [target.id!], conditions });
}

/** Sorts by waiting time, then the cases that wait for the customer. */
function byWaiting(context: Context, filter: FilterJson, conditions: FilterConditionJson[]): CaseJson[] {
  const { limit = 50 } = filter;
  // The bounds in "waits" decide which part is read, and a part with no room left costs no query.
  const part = (waits: FilterConditionJson, fieldName: string, most: number) =>
    most > 0
      ? casesOf(context).list({
          ...filter,
          orderBy: [{ fieldName, direction: "ASC" }],
          limit: most,
          conditions: [...conditions, { fieldName: "waitingSince", ...waits }],
        })
      : [];
  // A condition on the time lets the index skip the many cases without one.
  const waiting = part({ operator: "GTE", value: "1970-01-01" }, "waitingSince", limit);
  // Fills up what the first part left free: with a limit of 50 and 30 waiting cases, up to 20
  // others follow, those idle longest first.
  return [...waiting, ...part({ operator: "NULL" }, "lastActivityAt", limit - waiting.length)];
}

/** The cases that the operator has pinned, which stand at the top of his queue. */
function pinned(
  context: Context,
  { queue, filter: { main, page, skip } = {} }: ListCaseRequestJson,
  query: FilterJson,
): CaseJson[] {
  // Pins appear only in a plain view of a queue. A search text, a page, a skip or requested ids
  // turn them off, the last because the pinned ids take the place of the query's ids.
  const ids =
    queue && !main && !page && !skip && !query.ids?.length
      ? (preferencesOf(context, context.user.id!).pinnedCaseIds ?? [])
      : [];
  // The query's conditions still apply, so a pinned case that has left the queue is not shown. The
  // length is checked because listCases passes an empty id list for an unrestricted query.
  return ids.length ? casesOf(context).list({ ...query, ids }) : [];
}

const latest: NonNullable<FilterJson["orderBy"]> = [{ fieldName: "lastActivityAt", direction: "DESC" }];

export function listCases(context: Context, request: ListCaseRequestJson): ListCaseResponseJson {
  const { filter = {}, ids = [] } = request;
  const conditions = [...(filter.conditions ?? []), ...conditionsOf(context, request)];
  const query = { ...filter, ids: [...(filter.ids ?? []), ...ids], conditions };
  const orderBy = filter.orderBy?.length ? filter.orderBy : latest;
  const first = numbered(context, filter, conditions);
  // Sorting by waiting time joins two queries, to which a single offset cannot be applied; with a
  // page or skip, the plain sort is used.
  const rows =
    orderBy[0].fieldName === "waitingSince" && !filter.page && !filter.skip
      ? byWaiting(context, query, conditions)
      : casesOf(context).list({ ...query, orderBy });
  const top = first ? [first] : pinned(context, request, { ...query, orderBy });
  // Pinned or searched cases may also be among the ordinary rows, and must be shown once.
  const known = new Set(top.map(({ id }) => id));
  const page = [...top, ...rows.filter(({ id }) => !known.has(id))];
  // The rows on top count towards the limit: 2 pinned cases and 50 others are cut to 50.
  const caseList = filter.limit ? page.slice(0, filter.limit) : page;
  const inAll = casesOf(context).count(query);
  return {
    caseList,
    ...totals(context, caseList),
    totalCount: first && !rows.some(({ id }) => id === first.id) ? inAll + 1 : inAll,
  };
}

/** Counts the cases of all tabs in one pass over the open ones, and finds customers with several conversations. */
function totals(context: Context, rows: CaseJson[]): ListCaseResponseJson {
  const userId = context.user.id!;
  const count = { inboxCount: 0, mineCount: 0, mineUnreadCount: 0, aiCount: 0, triageCount: 0 };
  const byContact = new Map<string, Set<string>>();
  // Ignores the request's filters, so the numbers on the tabs stay the same while the operator
  // searches or changes queue.
  for (const item of casesOf(context).iterate({ match: { status: OPEN, mergedIntoCaseId: "" } })) {
    // The order matters: a case with an active assistant and no operator counts for the assistant,
    // not for the inbox, in line with the inbox conditions above.
    if (item.botActive) count.aiCount++;
    else if (item.triageMode) count.triageCount++;
    else if (!item.operatorId) count.inboxCount++;
    // Stands apart from the chain above, since a case that the user has joined may count in
    // another tab too.
    if (item.participantIds?.includes(userId)) {
      count.mineCount++;
      if (item.unreadCount) count.mineUnreadCount++;
    }
    // Indexes the open cases by contact key, so that the rows below need no query of their own.
    for (const key of contactKeys(item)) byContact.set(key, (byContact.get(key) ?? new Set()).add(item.id!));
  }
  const others = (item: CaseJson) => {
    // The set counts a case once even if it shares several keys. If A shares two keys with B and
    // one with C, the set holds A, B and C; without A itself, 2 remain, or 1 if B is already
    // linked.
    const same = new Set(contactKeys(item).flatMap((key) => [...(byContact.get(key) ?? [])]));
    for (const known of [
      item.id!,
      ...(item.dismissedSuggestionIds ?? []),
      ...(item.linkedCases ?? []).map(({ id }) => id!),
    ])
      same.delete(known);
    return same.size;
  };
  // Rows without other conversations are left out, so a missing id means zero.
  const sameContactCounts = Object.fromEntries(
    rows.map((item) => [item.id!, others(item)] as const).filter(([, number]) => number > 0),
  );
  return { ...count, sameContactCounts };
}
