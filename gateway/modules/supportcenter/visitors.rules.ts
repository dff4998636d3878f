/*
 * Answers the calls of the visitor service: it lists, edits and deletes visitors, adds addresses
 * to them and starts conversations with them. A rule that takes the id of one visitor first reads
 * the record through getVisitor, so that the later steps work on what is stored and not on what
 * the request claims. Who is online is not kept in the visitor: it comes from the guests on the
 * company's presence channel, whom the hook at the start identifies by their secret. Changes go
 * through the visitor records, and the cases and the team are told of an edit after it is stored.
 */
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { VisitorService, type VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { guestsLately, guestsOn, identifyGuests } from "../../core/realtime.ts";
import { rule } from "../../core/rules.ts";
import { atStart } from "../../core/starting.ts";
import { conversationsOf, isActive, openCaseOf } from "./cases.ts";
import {
  copyToCases,
  demandUnblocked,
  findVisitor,
  getVisitor,
  kindOf,
  knowAs,
  noteWrittenTo,
  visitorsOf,
  withOpenCase,
} from "./contacts.ts";
import { tellTeam } from "./events.ts";
import { newCase } from "./inbound.ts";
import { colleague, stepIn, take } from "./routing.ts";
import { answerCustomer, lastWay } from "./sending.ts";
import { visitorStats } from "./site/visits.ts";
import { visitorBySecret } from "./visitorSecrets.ts";

const { method } = VisitorService;

atStart((store) =>
  identifyGuests("supportcenter-visitor", ({ org = "", visitor = "" }) => visitorBySecret(store, org, visitor)),
);

/** Visitors who are online on the company's sites, with their connections. */
function connections({ orgId }: Context): Map<string, string[]> {
  // Guests come one per connection, so they are grouped by user: v1/a, v2/b and v1/c give v1 with
  // [a, c] and v2 with [b].
  const online = new Map<string, string[]>();
  for (const { user, client } of guestsOn(channelAddress("supportcenter-visitors-presence", { org: orgId })))
    online.set(user, [...(online.get(user) ?? []), client]);
  return online;
}

rule(method.presence, (_, context) => ({
  visitors: [...connections(context)].map(([visitorId, list]) => ({ visitorId, connections: list })),
}));

rule(method.list, (request, context) => {
  const { filter = {}, ids = [], status, trafficSource, widgetConfigId, onlyBlocked } = request;
  // Read whatever the status filter is, since onlineCount reports all of them and not just those
  // that match the filter.
  const online = [...guestsLately(channelAddress("supportcenter-visitors-presence", { org: context.orgId }))];
  const isOnline = status === "VISITOR_STATUS_ONLINE";
  // These replace filter.conditions in the query below, so the caller's own conditions are copied
  // in first. Visitors merged into another one are left out whatever the caller asks.
  const conditions = [
    ...(filter.conditions ?? []),
    { fieldName: "mergedIntoId", operator: "NULL" } as const,
    ...(trafficSource && trafficSource !== "TRAFFIC_SOURCE_UNSPECIFIED"
      ? [{ fieldName: "trafficSource", value: trafficSource }]
      : []),
    ...(widgetConfigId ? [{ fieldName: "widgetConfigId", value: widgetConfigId }] : []),
    ...(onlyBlocked ? [{ fieldName: "blocked", fieldType: "BOOLEAN", value: "true" } as const] : []),
  ];
  // An empty list of ids puts no restriction on the query, as when no status is chosen. Without
  // this return, asking for online visitors while nobody is online would list everyone.
  if (isOnline && !online.length) return { visitorList: [], totalCount: 0, onlineCount: 0 };
  const query = { ...filter, ids: [...(filter.ids ?? []), ...ids, ...(isOnline ? online : [])], conditions };
  const visitors = visitorsOf(context);
  const orderBy = filter.orderBy?.length ? filter.orderBy : [{ fieldName: "lastActivity", direction: "DESC" } as const];
  // A limit that is missing or 0 becomes 100, and one of 9000 becomes 5000.
  const rows = visitors.list({ ...query, orderBy, limit: Math.min(filter.limit || 100, 5000) });
  return {
    visitorList: rows.map((visitor) => withOpenCase(context, visitor)),
    totalCount: visitors.count(query),
    onlineCount: online.length,
  };
});

rule(method.get, ({ id }, context) => ({ visitor: withOpenCase(context, getVisitor(context, id)) }));

/** Members that come from the channels and cannot be edited. */
const proved: (keyof VisitorJson)[] = ["channelIdentities", "mergedIntoId", "emailVerified"];

rule(method.update, (request, context, generic) => {
  const before = getVisitor(context, request.id);
  // The mask names its paths in snake case, while proved has the JSON names: a member added to one
  // list must be added to the other.
  const mask = request.updateMask?.paths?.filter(
    (path) => !["channel_identities", "merged_into_id", "email_verified"].includes(path),
  );
  // A mask that named protected paths alone is empty by now, as with ["email_verified"], so the
  // stored visitor is returned and nothing is written.
  if (request.updateMask?.paths?.length && !mask?.length) return { visitor: withOpenCase(context, before) };
  // Laid over the sent visitor below, so that a request without a mask can't change these members
  // either.
  const kept = Object.fromEntries(proved.map((name) => [name, before[name]]));
  const { visitor } = generic({
    ...request,
    id: before.id,
    visitor: { ...request.visitor, ...kept, id: before.id },
    ...(mask && { updateMask: { paths: mask } }),
  });
  // Second write, for what follows from comparing the old record with the new one. A changed email
  // loses its verification. personRemoved becomes true when a linked person is taken away, stays
  // true in later edits without a person, and is false again once a person is linked.
  const stored = visitorsOf(context).update(
    before.id!,
    {
      ...visitor,
      emailVerified: visitor!.email === before.email && before.emailVerified,
      personRemoved: !visitor!.personId && (Boolean(before.personId) || before.personRemoved),
    },
    { version: false },
  );
  // Cases and team get the result of the second write, with the derived members already right.
  copyToCases(context, stored);
  tellTeam(context, "visitor_updated", { visitor: stored });
  return { visitor: withOpenCase(context, stored) };
});

rule(method.delete, ({ id: given, hard }, context, generic) => {
  const { id } = getVisitor(context, given);
  // Checked before the generic deletion, for soft and hard deletion alike, so that no open case
  // loses its contact.
  if (openCaseOf(context, { visitorId: id }))
    throw invalid("Este contato tem um atendimento aberto. Encerre-o antes de excluir o contato.", "id");
  return generic({ id, hard });
});

rule(method.addIdentity, ({ visitorId: given, identity = {} }, context) => {
  const visitor = getVisitor(context, given);
  const visitorId = visitor.id!;
  const { channel, externalId = "" } = identity;
  if (!channel || !externalId.trim()) throw invalid("Informe o canal e o endereço.", "identity");
  const other = findVisitor(context, channel, externalId);
  // An address that this same visitor already has passes: it is then replaced below and not
  // registered again with knowAs.
  if (other && other.id !== visitorId)
    throw invalid(`Este endereço já é de "${other.name || other.externalId}". Mescle os contatos.`, "identity");
  // Takes out the same address on the same kind of channel, so that adding it twice leaves one
  // entry. Both sides are compared by kindOf's result, which is also what gets stored.
  const known = (visitor.channelIdentities ?? []).filter(
    (one) => one.channel !== kindOf(channel) || one.externalId !== externalId,
  );
  // The spread comes first, so a request that claims verified: true is still stored as unverified.
  const added = { ...identity, channel: kindOf(channel), verified: false };
  if (!other) knowAs(context, visitorId, added);
  return { visitor: visitorsOf(context).update(visitorId, { ...visitor, channelIdentities: [...known, added] }) };
});

/** Writes to the visitor on the site if he is online, else on the channel that he used last. */
rule(method.startConversation, ({ visitorId: given, operatorId, message = "", departmentId = "" }, context) =>
  context.transaction(() => {
    const visitor = getVisitor(context, given);
    const visitorId = visitor.id!;
    demandUnblocked(visitor);
    // A function and not a value, because the open case has to be looked up after it may have been
    // created.
    const answer = (id: string) => ({ conversationId: id, visitor: withOpenCase(context, visitor) });
    const open = openCaseOf(context, { visitorId });
    const channels = context.records(SupportChannelSchema).list().filter(isActive);
    const kinds = new Set((visitor.channelIdentities ?? []).map(({ channel }) => kindOf(channel)));
    const isHere = connections(context).has(visitorId);
    const site = channels.find(
      ({ type, widgetConfigId }) => type === "CHANNEL_WEB" && widgetConfigId === visitor.widgetConfigId,
    );
    // Conversations whose channel is no longer active turn into undefined here, and find(Boolean)
    // skips them below.
    const ofLast = conversationsOf(context, { visitorId })
      .filter(({ channelOrigin }) => channelOrigin !== "CHANNEL_WEB")
      .map(({ channelId }) => channels.find(({ id }) => id === channelId));
    // The first match wins: the site if the visitor is there now, an active channel of an earlier
    // conversation, any active channel of a kind for which an address is known, and last the site
    // for a visitor who came from it but is away.
    const channel =
      (isHere ? site : undefined) ??
      ofLast.find(Boolean) ??
      channels.find(({ type }) => type !== "CHANNEL_WEB" && kinds.has(kindOf(type))) ??
      (visitor.channel === "CHANNEL_WEB" ? site : undefined);
    // An open case is enough to go on without a channel, since it is reused as it is.
    if (!open && !channel) throw invalid("Não há um canal ativo que alcance este contato.", "visitorId");
    const department = departmentId ? context.records(DepartmentSchema).get(departmentId) : undefined;
    const operator = colleague(context, operatorId || context.user.id);
    // An open case is neither taken over nor moved to the chosen department: operator and
    // department count for a new case alone.
    const item =
      open ??
      take(
        context,
        newCase(context, visitor, channel, department && { departmentId, departmentName: department.name }),
        operator,
      );
    // The open case was last answered through the site, but the visitor has left it. The message
    // then goes to the channel chosen above, which may be one that reaches him elsewhere.
    const isLeftSite = !isHere && open && lastWay(context, open).channelId === site?.id;
    // A blank message just opens or finds the case and sends nothing.
    if (message.trim()) {
      if (!open && !isHere) noteWrittenTo(context, item);
      // The writer is the current user, who may be someone other than the operator for whom the
      // case was taken. The answer must use the case that stepIn returns.
      const own = stepIn(context, item, colleague(context, context.user.id));
      answerCustomer(context, own, { content: message, ...(isLeftSite && { channelId: channel?.id }) });
    }
    return answer(item.id!);
  }),
);

rule(method.stats, ({ from = "", to = "" }, context) => visitorStats(context, from, to));
