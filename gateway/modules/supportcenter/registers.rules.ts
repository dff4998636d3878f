/*
 * Checks and completes requests about channels, automatic replies, departments, operators and
 * general settings. Most writes are checked first and then handed to the generic handler, while
 * answers are filled with names from other registers. Which operator belongs to which department
 * is stored on both sides: saving one record brings the other side into line in the same
 * transaction, and reading accepts either. Departments and operators with open cases cannot be
 * deleted, nor can departments and automatic replies that a channel relies on. Presence reports go
 * to the shared screens first, and only then may a case ring.
 */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { AutomationSchema } from "#schema/supportcenter/automation/automation_pb.js";
import { AutoReplySchema, AutoReplyService } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import {
  SupportChannelSchema,
  SupportChannelService,
  type SupportChannelJson,
} from "#schema/supportcenter/channel/channel_pb.js";
import { SupportConfigSchema, SupportConfigService } from "#schema/supportcenter/config/config_pb.js";
import {
  DepartmentSchema,
  DepartmentService,
  type DepartmentJson,
} from "#schema/supportcenter/department/department_pb.js";
import {
  OperatorPreferencesSchema,
  OperatorSchema,
  OperatorService,
  type OperatorJson,
} from "#schema/supportcenter/operator/operator_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { checkChanges } from "../../core/limits.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring, restoresOneDefault } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { livesOn } from "../../core/uses.ts";
import { ringNext } from "./calls/calls.ts";
import { casesOf, isActive, OPEN } from "./cases.ts";
import { checkHours, configOf, saveConfig, withOthersHours } from "./config.ts";
import { tellTeam } from "./events.ts";
import { phrasesOf } from "./phrases.ts";
import { availableCount, connectedUsers, report, viewing } from "./presence.ts";
import { activeOperators, colleague, preferencesOf, savePreferences } from "./routing.ts";
import { followRecords, newId } from "../../core/records.ts";

/**
 * Type names, because the listener below compares the changed record's type by name.
 */
const setUp = new Set<string>(
  [SupportChannelSchema, DepartmentSchema, OperatorSchema, QuickReplySchema].map(({ typeName }) => typeName),
);
/** Consoles stay open for days: they read the registers again when somebody changes them. */
followRecords((store, { typeName }, { org }) => {
  // A change of a record tells only the organization, so this context has no user.
  if (setUp.has(typeName)) tellTeam(new Context(store, { orgId: org }), "settings_changed", {});
});

// --- Channels

function named(context: Context, channel: SupportChannelJson): SupportChannelJson {
  // Looked up with find, so a channel whose integration or department is gone is still shown, with
  // an empty name. The names are worked out at reading and replace those stored in the channel.
  const integration = context.records(IntegrationSchema).find(channel.integrationId ?? "");
  const department = context.records(DepartmentSchema).find(channel.departmentId ?? "");
  return {
    ...channel,
    integrationName: integration?.name ?? "",
    departmentName: department?.name ?? "",
    official: integration?.channel === "CHANNEL_WHATSAPP_OFFICIAL",
  };
}

/** Refuses a connection that another active channel uses. All can use the system's own mailbox, which only sends. */
function demandOwnConnection(context: Context, channel: SupportChannelJson, id = channel.id): void {
  // The system's mailbox counts as no connection here, which leaves the list of others empty and
  // lets many channels share it.
  const integrationId = channel.integrationId === SYSTEM_SENDER.id ? "" : channel.integrationId;
  const others = integrationId ? context.records(SupportChannelSchema).list({ match: { integrationId } }) : [];
  // Inactive channels may share a connection. The conflict shows when the second one is saved as
  // active. Its own record is left out by id, or else each update would collide with itself.
  const twin = isActive(channel) && others.find((other) => other.id !== id && isActive(other));
  if (twin) throw invalid(`A conexão já é do canal "${twin.name}".`, "supportChannel.integrationId");
}
// While a channel was deleted, another one may have taken its connection.
beforeRestoring(SupportChannelSchema, demandOwnConnection);

/**
 * Shared by create and update. On creation the id is empty and so equals no stored channel, which
 * means that every active channel with the same connection counts as another.
 */
function checked(context: Context, channel: SupportChannelJson = {}, id = ""): SupportChannelJson {
  const { type, autoReply } = channel;
  if (!type || type === "CHANNEL_UNSPECIFIED") throw invalid("Escolha o tipo do canal.", "supportChannel.type");
  demandOwnConnection(context, channel, id);
  // A chosen reply that is switched off is not looked up, so it may be missing.
  if (autoReply?.enabled && !context.records(AutoReplySchema).find(autoReply.autoReplyId ?? ""))
    throw invalid("Escolha a resposta automática do canal.", "supportChannel.autoReply");
  return channel;
}

const channels = SupportChannelService.method;
rule(channels.list, ({ filter = {}, ids, type, onlyActive }, context) => {
  // Ids from the filter and from the request are joined. The match stands after the spread and so
  // replaces one that came with the filter.
  const found = context.records(SupportChannelSchema).list({
    ...filter,
    ids: [...(filter.ids ?? []), ...(ids ?? [])],
    match: type && type !== "CHANNEL_UNSPECIFIED" ? { type } : {},
  });
  return {
    supportChannelList: found
      .filter((channel) => !onlyActive || isActive(channel))
      .map((channel) => named(context, channel)),
  };
});
rule(channels.get, ({ id = "" }, context) => ({
  supportChannel: named(context, context.records(SupportChannelSchema).get(id)),
}));
rule(channels.create, ({ supportChannel }, context) => {
  const channel = checked(context, supportChannel);
  // Only e-mail channels receive at an address of their own, made unique by the end of a new id.
  // It is set after the spread below, so an address sent by the client has no effect.
  const inboundAddress =
    channel.type === "CHANNEL_EMAIL" ? `atendimento-${newId().slice(-8)}@entrada.orbiva.example` : "";
  return {
    supportChannel: named(context, context.records(SupportChannelSchema).create({ ...channel, inboundAddress })),
  };
});
rule(channels.update, (request, context, generic) => {
  // Called for its refusals, before the generic handler stores anything.
  checked(context, request.supportChannel, request.id);
  return { supportChannel: named(context, generic(request).supportChannel!) };
});
// Cases of a deleted channel stay, and continue on the customer's other channels.

rule(AutoReplyService.method.delete, (request, context, generic) => {
  // Only channels that have the reply switched on hold it back. One that merely remembers it does
  // not.
  const channel = context
    .records(SupportChannelSchema)
    .list()
    .find(({ autoReply }) => autoReply?.enabled && autoReply.autoReplyId === request.id);
  if (channel)
    throw invalid(`O canal "${channel.name}" manda esta resposta. Escolha outra nele antes de excluir.`, "id");
  return generic(request);
});

// Whether the operator belongs to the department. Either record can say so.

const belongs = (department: DepartmentJson, operator: OperatorJson): boolean =>
  Boolean(department.operatorIds?.includes(operator.id!) || operator.departmentIds?.includes(department.id!));

/**
 * The stored list is replaced by everyone who belongs by either record: if the department names a,
 * and b names the department, the answer has both. Ids of operators who no longer exist drop out.
 * Callers with many departments pass all operators, to read them once.
 */
const withOperators = (context: Context, department: DepartmentJson, all?: OperatorJson[]): DepartmentJson => ({
  ...department,
  operatorIds: (all ?? context.records(OperatorSchema).list())
    .filter((operator) => belongs(department, operator))
    .map(({ id }) => id!),
});

/**
 * Does not look for duplicates: both callers use it only when the membership really changes.
 */
const toggled = (ids: readonly string[] = [], id: string, isIn: boolean): string[] =>
  isIn ? [...ids, id] : ids.filter((one) => one !== id);

/**
 * The department just saved decides, and operators who disagree are corrected. Without this, an
 * operator removed from the department would still name it in his own record, and belongs would
 * bring him back at the next reading.
 */
function tellOperators(context: Context, { id = "", operatorIds = [] }: DepartmentJson): void {
  const operators = context.records(OperatorSchema);
  for (const operator of operators.list()) {
    const isIn = operatorIds.includes(operator.id!);
    if (isIn !== Boolean(operator.departmentIds?.includes(id)))
      operators.update(operator.id!, { ...operator, departmentIds: toggled(operator.departmentIds, id, isIn) });
  }
}

/**
 * The same in the other direction: here the operator just saved decides, and only departments that
 * disagree are written.
 */
function tellDepartments(context: Context, { id = "", departmentIds = [] }: OperatorJson): void {
  const departments = context.records(DepartmentSchema);
  for (const department of departments.list()) {
    const isIn = departmentIds.includes(department.id!);
    if (isIn !== Boolean(department.operatorIds?.includes(id)))
      departments.update(department.id!, { ...department, operatorIds: toggled(department.operatorIds, id, isIn) });
  }
}

// --- Departments. One is the default for customers who chose none.

restoresOneDefault(DepartmentSchema, "isDefault");
// A department that an active automation transfers cases to cannot be deleted.
livesOn({
  of: DepartmentSchema,
  by: AutomationSchema,
  at: "actions[*].params",
  words: ["a automação", "automações"],
  only: [{ fieldName: "active", value: "true" }],
});

/**
 * Runs after storing, so that a new department already has its id and is not unmarked itself.
 */
function keepOneDefault(context: Context, department: DepartmentJson): void {
  if (!department.isDefault) return;
  const departments = context.records(DepartmentSchema);
  for (const other of departments.list({ match: { isDefault: true } }))
    if (other.id !== department.id) departments.update(other.id!, { ...other, isDefault: false });
}

// Both methods need the same follow-up, in one transaction: a failure while correcting the others
// also undoes the department itself. The cast lets one handler serve both request types.
for (const method of [DepartmentService.method.create, DepartmentService.method.update] as const) {
  rule(method as typeof DepartmentService.method.create, (request, context, generic) =>
    context.transaction(() => {
      const answer = generic(request);
      keepOneDefault(context, answer.department!);
      tellOperators(context, answer.department!);
      return answer;
    }),
  );
}
rule(DepartmentService.method.list, (request, context, generic) => {
  const operators = context.records(OperatorSchema).list();
  const { departmentList = [] } = generic(request);
  return { departmentList: departmentList.map((department) => withOperators(context, department, operators)) };
});
rule(DepartmentService.method.get, (request, context, generic) => ({
  department: withOperators(context, generic(request).department!),
}));
rule(DepartmentService.method.delete, (request, context, generic) => {
  const departments = context.records(DepartmentSchema);
  // The default can go only when it is the last department, since then there is no other to mark.
  if (departments.get(request.id!).isDefault && departments.count() > 1)
    throw invalid("Este é o departamento de quem não escolhe nenhum. Marque antes outro como padrão.", "id");
  const match = { departmentId: request.id };
  const channel = context
    .records(SupportChannelSchema)
    .first({ conditions: [{ fieldName: "departmentId", value: request.id }] });
  if (channel) throw invalid(`O canal "${channel.name}" entrega as conversas a este departamento.`, "id");
  // Cases merged into another do not count, as the case that took them in stands for them.
  if (casesOf(context).exists({ match: { ...match, status: OPEN, mergedIntoCaseId: "" } }))
    throw invalid("Há atendimentos abertos neste departamento.", "id");
  return generic(request);
});

// --- Operators. They are users, and have their names.

const shown = (
  context: Context,
  operator: OperatorJson,
  departments = context.records(DepartmentSchema).list(),
): OperatorJson => {
  // The user's present name and e-mail win. The copies in the operator's record serve when the
  // user is no longer found.
  const user = context.users.find(operator.userId ?? "");
  return {
    ...operator,
    departmentIds: departments.filter((department) => belongs(department, operator)).map(({ id }) => id!),
    name: user?.name ?? operator.name,
    email: user?.email ?? operator.email,
    avatarLink: user?.avatarLink ?? "",
  };
};

const operators = OperatorService.method;
rule(operators.list, ({ onlyActive, ...request }, context, generic) => {
  const { operatorList = [] } = generic(request);
  const departments = context.records(DepartmentSchema).list();
  // The answer's active flag comes from routing's list and replaces the stored one, so that the
  // screen and the distribution of cases agree.
  const answering = new Set(activeOperators(context).map(({ id }) => id));
  // Counted in one query for all operators. Those without open cases are missing from the result
  // and get 0 below.
  const openCases = casesOf(context).countValues(
    { fieldName: "operatorId" },
    { match: { status: OPEN, mergedIntoCaseId: "" } },
  );
  return {
    operatorList: operatorList
      .filter(({ id }) => !onlyActive || answering.has(id))
      .map((operator) => ({ ...shown(context, operator, departments), active: answering.has(operator.id) })),
    onlineUserIds: connectedUsers(context),
    openCases: Object.fromEntries(operatorList.map(({ userId = "" }) => [userId, openCases.get(userId) ?? 0])),
  };
});
rule(operators.get, (request, context, generic) => ({ operator: shown(context, generic(request).operator!) }));
rule(operators.create, (request, context, generic) => {
  // The user's name is stored as a copy unless the request brings one. An empty name counts as
  // none.
  const { name } = colleague(context, request.operator?.userId);
  return context.transaction(() => {
    const operator = generic({ operator: { ...request.operator, name: request.operator?.name || name } }).operator!;
    tellDepartments(context, operator);
    return { operator: shown(context, operator) };
  });
});
rule(operators.update, (request, context, generic) =>
  context.transaction(() => {
    const operator = generic(request).operator!;
    tellDepartments(context, operator);
    return { operator: shown(context, operator) };
  }),
);
// Cases hold the user's id, not that of the operator record, so the record is read first to get
// it.
rule(operators.delete, (request, context, generic) => {
  const { userId } = context.records(OperatorSchema).get(request.id!);
  const open = casesOf(context).count({ match: { operatorId: userId, status: OPEN, mergedIntoCaseId: "" } });
  if (open)
    throw invalid(
      `Este operador tem ${open === 1 ? "um atendimento aberto" : `${open} atendimentos abertos`}. Transfira antes de excluir.`,
      "id",
    );
  return generic(request);
});

// The user comes from the context and never from the request, so everybody reads and changes only
// his own preferences.
rule(operators.myPreferences, (_, context) => ({ preferences: preferencesOf(context, context.user.id!) }));
rule(operators.updateMyPreferences, ({ preferences = {}, updateMask }, context) => {
  const { id = "" } = context.user;
  const before = preferencesOf(context, id);
  const stored = changed(OperatorPreferencesSchema, before, preferences, updateMask);
  checkChanges(OperatorPreferencesSchema, stored as JsonObject, before as JsonObject);
  savePreferences(context, id, stored);
  return { preferences: stored };
});
rule(operators.myPhrases, (_, context) => phrasesOf(context));
rule(operators.updatePresence, ({ available = false, leaving, viewingCaseId = "", screenId = "" }, context) => {
  // Without a screen, report removes this console. It comes before ringNext, so that the new
  // availability is already known when a case looks for an operator.
  report(context, screenId, leaving ? undefined : { isAvailable: available, caseId: viewingCaseId });
  if (!leaving) ringNext(context, [context.user.id!]);
  return { availableOperatorCount: availableCount(context), viewing: viewing(context) };
});

// --- General settings

/** Refuses an unknown time zone, with which no message could be received. */
function checkZone(timeZone?: string): void {
  try {
    // The constructor throws a RangeError for an unknown zone. Undefined stands for the system's
    // zone and passes.
    new Intl.DateTimeFormat("pt-BR", { timeZone });
  } catch {
    throw invalid("Este fuso horário não existe.", "timeZone");
  }
}

rule(SupportConfigService.method.get, (_, context) => ({ config: configOf(context) }));
rule(SupportConfigService.method.update, ({ config = {}, updateMask, seen }, context) => {
  const before = configOf(context);
  const stored = changed(SupportConfigSchema, before, withOthersHours(config, before, seen), updateMask);
  checkChanges(SupportConfigSchema, stored as JsonObject, before as JsonObject);
  // An empty zone would be refused by Intl, so it is passed as undefined. All checks come before
  // saveConfig: a refused update leaves the settings as they were.
  checkZone(stored.businessHours?.timeZone || undefined);
  checkHours(stored);
  saveConfig(context, stored);
  return { config: stored };
});
