/** Assigns cases: a case rings for one operator after the other until one accepts it. */
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { DepartmentSchema, type DepartmentJson } from "#schema/supportcenter/department/department_pb.js";
import {
  OperatorSchema,
  type OperatorJson,
  type OperatorPreferencesJson,
} from "#schema/supportcenter/operator/operator_pb.js";
import { shortName } from "../../../src/modules/supportcenter/shared/preview.ts";
import { isThanks } from "../../../src/modules/supportcenter/shared/replyWords.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { defineEvent, members, notify, notifyKeeper } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { clearAlarm, defineAlarm, setAlarm } from "./alarms.ts";
import {
  addLine,
  casesOf,
  changeCase,
  channelOf,
  getCase,
  isActive,
  isOpen,
  isQuiet,
  now,
  numberText,
  OPEN,
} from "./cases.ts";
import { isWithinHours } from "./config.ts";
import { visitorsOf } from "./contacts.ts";
import { assistantExpectedUntil, tellOperator } from "./events.ts";
import { consoles, isAvailable } from "./presence.ts";
import { numberedAnswer } from "./numberedAnswers.ts";
import { hasHeardRule, sayByItself, wordsExpectedUntil, wroteByItself } from "./ownWords.ts";
import { answerCustomer, lastWay } from "./sending.ts";
import { tellSlack } from "./slack.ts";

const RING = 30_000;
const TRIAGE = 5 * 60_000;

const ringing = defineEvent({
  key: "atendimento.chamada",
  name: "Atendimento chamando",
  description: "Um cliente espera, e é a sua vez de atender",
  group: "atendimento",
  permission: "atendimento.conversa.consulta",
});

const PREFERENCES = "supportcenter.operator.OperatorPreferences";
export const preferencesOf = ({ store, orgId }: Context, userId: string): OperatorPreferencesJson =>
  (store.get(PREFERENCES, orgId, userId)?.data.preferences ?? {}) as OperatorPreferencesJson;
export const savePreferences = (
  { store, orgId }: Context,
  userId: string,
  preferences: OperatorPreferencesJson,
): void => store.put(PREFERENCES, orgId, { id: userId, data: { preferences: preferences as JsonObject } });

const departmentsOf = (context: Context): DepartmentJson[] => context.records(DepartmentSchema).list();
const defaultOf = (departments: DepartmentJson[]): DepartmentJson | undefined =>
  departments.find(({ isDefault }) => isDefault) ?? departments[0];
/** Active operators who are still active users. */
export function activeOperators(context: Context): OperatorJson[] {
  const here = new Set(members(context).map(({ id }) => id));
  return context
    .records(OperatorSchema)
    .list()
    .filter((operator) => isActive(operator) && here.has(operator.userId));
}

/** An active user of the company. */
export function colleague(context: Context, id = ""): { id: string; name: string } {
  const user = members(context).find((member) => member.id === id);
  if (!user) throw invalid("Esta pessoa não trabalha mais nesta empresa.", "operatorId");
  return { id, name: user.name ?? "" };
}

/** How many cases the operator has, with those that ring for him. */
const loadOf = (context: Context, userId: string): number => {
  const open = { status: OPEN, mergedIntoCaseId: "" };
  return (
    casesOf(context).count({ match: { ...open, operatorId: userId } }) +
    casesOf(context).count({ match: { ...open, ringOperatorId: userId } })
  );
};

/** The operators who can take the case: those of its channel, else of its department, else all. */
function concerned(context: Context, item: CaseJson): OperatorJson[] {
  const operators = activeOperators(context);
  const departmentId = item.pendingDepartmentId || item.departmentId || "";
  const channel = channelOf(context, item.channelId);
  const ofChannel = departmentId === (channel?.departmentId ?? "") ? (channel?.operatorIds ?? []) : [];
  const chosen = operators.filter(({ id }) => ofChannel.includes(id!));
  if (chosen.length) return chosen;
  const department = context.records(DepartmentSchema).find(departmentId);
  const own = operators.filter(
    ({ id, departmentIds = [] }) => department?.operatorIds?.includes(id!) || departmentIds.includes(departmentId),
  );
  return department && own.length ? own : operators;
}

/** Available operators who have not been tried yet, the least busy first. */
function candidates(context: Context, item: CaseJson, tried: string[]): OperatorJson[] {
  const passed = new Set([...tried, ...(item.declinedOperatorIds ?? []), item.operatorId]);
  return concerned(context, item)
    .filter(({ userId = "" }) => userId && !passed.has(userId) && isAvailable(context, userId))
    .map((operator) => ({ operator, load: loadOf(context, operator.userId!) }))
    .filter(({ operator: { maxConcurrentChats = 0 }, load }) => !maxConcurrentChats || load < maxConcurrentChats)
    .sort((a, b) => a.load - b.load)
    .map(({ operator }) => operator);
}

const noRing: CaseJson = { ringOperatorId: "", ringExpiresAt: undefined };
export const noTransfer: CaseJson = {
  pendingOperatorId: "",
  pendingDepartmentId: "",
  transferredById: "",
  transferredByName: "",
  transferReason: "",
};

/** Stops the ring at the consoles. */
export function silence(context: Context, item: CaseJson): void {
  clearAlarm(context, "ring", item.id!);
  if (item.ringOperatorId) tellOperator(context, item.ringOperatorId, "ring_ended", { case_id: item.id });
}

function ring(context: Context, item: CaseJson, userId: string, tried: string[]): void {
  const expires = new Date(Date.now() + RING).toISOString();
  const changed = changeCase(context, item.id!, {
    ringOperatorId: userId,
    lastRingOperatorId: userId,
    ringExpiresAt: expires,
  });
  setAlarm(context, "ring", item.id!, Date.parse(expires), { id: item.id!, userId, tried });
  tellOperator(context, userId, "case_ring", ringEvent(changed, expires));
  // Notify the operator only if he has no console open.
  if (consoles.isOpen(context.orgId, userId)) return;
  const name = item.visitorName || item.title || "Novo atendimento";
  notify(
    context,
    {
      event: ringing,
      title: "Atendimento chamando você",
      body: item.lastMessagePreview ? `${name}: ${item.lastMessagePreview}` : name,
      actionUrl: `/atendimentos/${item.number}`,
      scope: "supportcenter",
      data: { caseId: item.id! },
      tag: `supportcenter-${item.id}`,
      expiresAt: Date.parse(expires),
    },
    [userId],
  );
}

const ringEvent = (item: CaseJson, expires?: string) => ({
  case_id: item.id,
  ring_expires_at: expires,
  title: item.title ?? "",
  visitor_name: item.visitorName ?? "",
  preview: item.lastMessagePreview ?? "",
  rescue: item.rescuing ?? false,
  operator_name: item.operatorName ?? "",
  transferred_by: item.transferredByName ?? "",
});

/** Assigns the case to the operator. */
export function take(
  context: Context,
  item: CaseJson,
  { id, name }: { id: string; name: string },
  line = `${shortName(name)} assumiu o atendimento`,
): CaseJson {
  silence(context, item);
  clearAlarm(context, "triage", item.id!);
  // If he gives it back unanswered, it is a wait of its own.
  context.store.remove(UNTAKEN, context.orgId, item.id!);
  const department = item.pendingDepartmentId
    ? context.records(DepartmentSchema).find(item.pendingDepartmentId)
    : undefined;
  const changed = changeCase(context, item.id!, {
    ...noRing,
    ...noTransfer,
    ...(department && { departmentId: department.id, departmentName: department.name }),
    operatorId: id,
    operatorName: name,
    status: "CASE_STATUS_IN_SERVICE",
    triageMode: false,
    botActive: false,
    rescuing: false,
    declinedOperatorIds: [],
    joinedOperators: (item.joinedOperators ?? []).filter((operator) => operator.id !== id),
  });
  return line ? addLine(context, changed, line) : changed;
}

type Taker = (context: Context, item: CaseJson, isNobodyThere: boolean) => boolean;
let givenToAssistant: Taker = () => false;
/** Registers how assistants take a case, before it rings or when no operator is available. */
export const letAssistants = (taker: Taker): void => void (givenToAssistant = taker);

/** Rings for the next available operator. If there is none, the customer gets the channel's automatic reply and waits. */
export function offer(context: Context, id: string, tried: string[] = []): void {
  const item = getCase(context, id);
  const isTransfer = Boolean(item.pendingDepartmentId);
  if (!isOpen(item) || item.triageMode || item.botActive || (item.operatorId && !isTransfer)) return;
  const [next] = isWithinHours(context) || isTransfer ? candidates(context, item, tried) : [];
  if (!next) {
    if (!isTransfer && givenToAssistant(context, item, true)) return;
    changeCase(context, item.id!, noRing);
    if (item.pendingDepartmentId) giveBack(context, item, "Ninguém do departamento aceitou a transferência");
    else {
      leaveUntaken(context, item.id!, tried);
      if (isWithinHours(context)) callAbsent(context, [getCase(context, id)]);
      tellSlack(context, getCase(context, id));
      replyForNobody(context, getCase(context, id));
    }
    return;
  }
  give(context, item, next, tried);
}

function give(context: Context, item: CaseJson, { userId = "", name = "" }: OperatorJson, tried: string[]): void {
  if (preferencesOf(context, userId).autoAccept) take(context, item, { id: userId, name });
  else ring(context, item, userId, tried);
}

/** Cases that nobody has accepted, with the operators for whom each has rung, and the wait of which absent ones were told. */
const UNTAKEN = "supportcenter.Untaken";
export const leaveUntaken = ({ store, orgId }: Context, id: string, tried: string[]): void =>
  store.put(UNTAKEN, orgId, { id, data: { ...store.get(UNTAKEN, orgId, id)?.data, tried, at: Date.now() } });

/** After this time whoever may see conversations hears of a customer to whom none of the called operators has come. */
const FORGOTTEN = 24 * 60 * 60_000;

/**
 * Tells operators who are at no console of customers who wait for them, once for each wait: nobody else hears a ring. They may
 * all be on holiday, so a day later everybody hears of it, once.
 */
function callAbsent(context: Context, items: readonly CaseJson[]): void {
  const { store, orgId } = context;
  const news = items.flatMap((item) => {
    const entry = store.get(UNTAKEN, orgId, item.id!);
    if (!entry || !item.waitingSince) return [];
    const { toldOf, toldAt, forgotten } = entry.data;
    const isKnown = toldOf === item.waitingSince;
    const isForgotten = isKnown && forgotten !== toldOf && Date.now() - Number(toldAt ?? entry.data.at) >= FORGOTTEN;
    if (isKnown && !isForgotten) return [];
    const userIds = concerned(context, item).map(({ userId = "" }) => userId);
    const isHeard = userIds.some((id) => isAvailable(context, id) && !(entry.data.tried as string[]).includes(id));
    if (isHeard) return [];
    const waitingSince = item.waitingSince as string;
    const told = isForgotten ? { forgotten: waitingSince } : { toldOf: waitingSince, toldAt: Date.now() };
    store.put(UNTAKEN, orgId, { id: item.id!, data: { ...entry.data, ...told } });
    return [{ item, userIds: isForgotten ? [] : userIds.filter((id) => !consoles.isOpen(orgId, id)) }];
  });
  tellWaits(context, news);
}

function tellOf(items: readonly CaseJson[]): { title: string; body?: string } {
  const [{ visitorName, title, lastMessagePreview }] = items;
  return items.length === 1
    ? { title: `${visitorName || title || "Um cliente"} espera atendimento`, body: lastMessagePreview }
    : {
        title: `${items.length} clientes esperam atendimento`,
        body: items.map((item) => item.visitorName || "Cliente").join(", "),
      };
}

/** Those of the waits that are news, and whoever else nobody attends to yet, as far as the operator can take them. */
function allFor(context: Context, userId: string, news: readonly CaseJson[]): CaseJson[] {
  const untaken = casesOf(context).list({ match: { status: "CASE_STATUS_WAITING", mergedIntoCaseId: "" }, limit: 500 });
  const known = new Set(news.map(({ id }) => id));
  const isHis = (item: CaseJson) => concerned(context, item).some((operator) => operator.userId === userId);
  return [...news, ...untaken.filter((item) => item.waitingSince && !known.has(item.id) && isHis(item))];
}

/** Tells of customers who wait, in one notice where the same operators can take them. */
function tellWaits(context: Context, waits: readonly { item: CaseJson; userIds: string[] }[]): void {
  for (const group of Map.groupBy(waits, ({ userIds }) => userIds.join()).values()) {
    const items = group.map(({ item }) => item);
    const [item] = items;
    const isOne = items.length === 1;
    notifyKeeper(
      context,
      {
        event: ringing,
        ...tellOf(items),
        actionUrl: isOne ? `/atendimentos/${item.number}` : "/atendimentos",
        scope: "supportcenter",
        ...(isOne && { data: { caseId: item.id! }, tag: `supportcenter-${item.id}` }),
        together: {
          count: items.length,
          tellOf: (userId) => tellOf(allFor(context, userId, items)),
          actionUrl: "/atendimentos",
        },
      },
      group[0].userIds,
    );
  }
}

/** For so long, in business hours, only the operator of a case hears of its customer. */
const LATE = 60 * 60_000;
const LATE_TOLD = "supportcenter.LateTold";
export const noteLateTold = ({ store, orgId }: Context, { id = "", waitingSince = "" }: CaseJson): void =>
  store.put(LATE_TOLD, orgId, { id, data: { of: waitingSince as string } });

/** Whether the console was only left open, such as over a holiday: its operator has neither read this since nor written to anybody. */
function isDeserted(
  context: Context,
  { operatorId, unreadCount, lastMessagePreview = "", waitingSince = "" }: CaseJson,
): boolean {
  if (!unreadCount || isThanks(lastMessagePreview)) return false;
  const since = { fieldName: "lastAnswerAt", fieldType: "DATE_TIME", operator: "GT", value: waitingSince } as const;
  return !casesOf(context).exists({ match: { operatorId }, conditions: [since] });
}

/** Tells colleagues of customers whose operator has not come to his console, or not read them there: once for each wait. */
export function tellOfAbsent(context: Context, now = Date.now()): void {
  const { store, orgId } = context;
  if (!isWithinHours(context) || !isWithinHours(context, new Date(now - LATE))) return;
  const late = casesOf(context).list({
    match: { status: "CASE_STATUS_IN_SERVICE", mergedIntoCaseId: "" },
    conditions: [
      { fieldName: "waitingSince", fieldType: "DATE_TIME", operator: "LT", value: new Date(now - LATE).toISOString() },
    ],
    limit: 500,
  });
  const waits = late.flatMap((item) => {
    const { id = "", operatorId = "", participantIds = [], waitingSince } = item;
    const isConnected = [operatorId, ...participantIds].some((userId) => consoles.isOpen(orgId, userId));
    const isThere = isConnected && !isDeserted(context, item);
    if (isThere || isQuiet(item) || store.get(LATE_TOLD, orgId, id)?.data.of === waitingSince) return [];
    noteLateTold(context, item);
    return [
      { item, userIds: concerned(context, item).flatMap(({ userId = "" }) => (userId === operatorId ? [] : userId)) },
    ];
  });
  tellWaits(context, waits);
}

/** After this time a case may ring again for operators who did not accept it. */
const RING_AGAIN = 30 * 60_000;

/** Rings the waiting cases, longest wait first, when an operator is available again, such as in the morning. */
export function offerUntaken(context: Context): void {
  const { store, orgId } = context;
  const found = store.list(UNTAKEN, orgId);
  if (!found.length || !isWithinHours(context)) return;
  const waiting = found.flatMap(({ id, data }) => {
    const item = casesOf(context).find(id);
    if (item && isOpen(item) && !item.operatorId && !item.mergedIntoCaseId && item.waitingSince)
      return { item, tried: Date.now() - Number(data.at) < RING_AGAIN ? (data.tried as string[]) : [] };
    store.remove(UNTAKEN, orgId, id);
    return [];
  });
  const hears = new Set(waiting.map(({ item }) => item.ringOperatorId));
  const unheard: CaseJson[] = [];
  for (const { item, tried } of waiting.sort((a, b) => a.item.waitingSince!.localeCompare(b.item.waitingSince!))) {
    if (item.ringOperatorId || item.triageMode || item.botActive) continue;
    const next = candidates(context, item, tried).find(({ userId }) => !hears.has(userId));
    if (!next) {
      unheard.push(item);
      continue;
    }
    hears.add(next.userId);
    give(context, item, next, tried);
  }
  callAbsent(context, unheard);
}

/** A transfer was not accepted: the case stays with its operator. */
function giveBack(context: Context, item: CaseJson, line: string): void {
  const { operatorId, transferredById } = item;
  const back = addLine(context, changeCase(context, item.id!, { ...noRing, ...noTransfer }), line);
  if (!operatorId) return offer(context, back.id!);
  const who = transferredById || operatorId;
  tellOperator(context, who, "transfer_returned", { case_id: item.id, text: line });
}

export function offerTo(context: Context, item: CaseJson, operator: { id: string; name: string }): void {
  if (preferencesOf(context, operator.id).autoAccept && isAvailable(context, operator.id))
    take(context, item, operator);
  else ring(context, item, operator.id, []);
}

defineAlarm("ring", (context, data) => {
  const { id, userId, tried } = data as { id: string; userId: string; tried: string[] };
  const item = casesOf(context).find(id);
  if (item?.ringOperatorId === userId) passOn(context, item, userId, tried);
});

/** The operator did not accept: the case rings for the next one, or goes back to who transferred it. */
export function passOn(
  context: Context,
  item: CaseJson,
  userId: string,
  tried: string[] = [],
  hasDeclined = false,
): CaseJson {
  silence(context, item);
  const declined = hasDeclined ? [...new Set([...(item.declinedOperatorIds ?? []), userId])] : item.declinedOperatorIds;
  const quiet = changeCase(context, item.id!, { ...noRing, declinedOperatorIds: declined });
  if (item.pendingOperatorId) {
    const name = shortName(context.users.find(userId)?.name);
    giveBack(context, quiet, `${name} não aceitou a transferência`);
  } else offer(context, item.id!, [...tried, userId]);
  return getCase(context, item.id!);
}

function replyForNobody(context: Context, item: CaseJson): void {
  const { enabled, autoReplyId = "" } = channelOf(context, item.channelId)?.autoReply ?? {};
  const text =
    enabled && !item.autoRepliedAt && item.waitingSince
      ? context.records(AutoReplySchema).find(autoReplyId)?.message
      : "";
  if (!text || wroteByItself(context, item)) return;
  const until = wordsExpectedUntil(context, item.id!);
  if (until) return setAlarm(context, "own-reply", item.id!, until, { id: item.id! });
  if (hasHeardRule(context, item.id!)) return;
  if (tryToSay(context, item, text)) changeCase(context, item.id!, { autoRepliedAt: now() });
}

defineAlarm("own-reply", (context, { id }) => {
  const item = casesOf(context).find(String(id));
  // Skip the automatic reply if an operator or an assistant has the case by now.
  if (
    item &&
    isOpen(item) &&
    ![item.mergedIntoCaseId, item.operatorId, item.ringOperatorId, item.botActive].some(Boolean)
  )
    replyForNobody(context, item);
});

/** Sends an automatic message; errors of the channel are only logged. With `isAsked` an operator has caused it, so that it ignores the rate limit. */
export function tryToSay(context: Context, item: CaseJson, content: string, isAsked = false): boolean {
  const answer = { content, ...lastWay(context, item), bot: "Resposta automática", facts: { automatic: "true" } };
  try {
    if (isAsked) answerCustomer(context, item, answer);
    else sayByItself(context, item, answer);
    return true;
  } catch (error) {
    if (error instanceof Refusal) console.warn(`An automatic answer did not go out: ${error.message}`);
    else console.error(error);
    return false;
  }
}

/** The departments that a customer was offered, in the order of their numbers. */
const OFFERED = "supportcenter.Offered";

const question = (departments: DepartmentJson[]) =>
  `Olá! Com qual área você quer falar? Responda com o número.\n${departments.map(({ name }, index) => `${index + 1}. ${name}`).join("\n")}`;

/** Finds the department of a new case (the channel's, the customer's choice, or the default), and lets it ring. */
export function begin(context: Context, item: CaseJson): void {
  if (givenToAssistant(context, item, false)) return;
  const until = assistantExpectedUntil(context, item.id!);
  if (until) return setAlarm(context, "begin", item.id!, until, { id: item.id! });
  const channel = channelOf(context, item.channelId);
  const departments = departmentsOf(context);
  const isSettled = item.departmentId || channel?.operatorIds?.length || departments.length === 0;
  if (isSettled) return offer(context, item.id!);
  const skips = visitorsOf(context).find(item.visitorId ?? "")?.skipTriageAndCsat;
  if (skips || departments.length === 1 || wroteByItself(context, item))
    return place(context, item, defaultOf(departments));
  const asked = changeCase(context, item.id!, { triageMode: true, triageAskedAt: now() });
  setAlarm(context, "triage", item.id!, Date.now() + TRIAGE, { id: item.id! });
  context.store.put(OFFERED, context.orgId, { id: item.id!, data: { ids: departments.map(({ id }) => id!) } });
  tryToSay(context, asked, question(departments));
}

/** Starts the case now if the automation did not give it to an assistant. */
defineAlarm("begin", (context, { id }) => {
  const item = casesOf(context).find(String(id));
  if (
    item &&
    isOpen(item) &&
    ![item.mergedIntoCaseId, item.operatorId, item.ringOperatorId, item.botAgentId].some(Boolean)
  )
    begin(context, item);
});

/** Rings again for a case whose merge was undone, if its customer waits. */
export function resume(context: Context, id: string): void {
  const item = casesOf(context).get(id);
  if (!isOpen(item) || item.operatorId || !item.waitingSince) return;
  if (item.triageMode) setAlarm(context, "triage", id, Date.now() + TRIAGE, { id });
  else offer(context, id);
}

function place(context: Context, item: CaseJson, department?: DepartmentJson): void {
  clearAlarm(context, "triage", item.id!);
  changeCase(context, item.id!, { triageMode: false, departmentId: department?.id, departmentName: department?.name });
  offer(context, item.id!);
}

/**
 * Without an answer the case goes to the default department, but only in business hours: at night the customer would get the absence message
 * right after the question.
 */
defineAlarm("triage", (context, { id, hasWritten }) => {
  const item = casesOf(context).find(String(id));
  if (!item?.triageMode || item.mergedIntoCaseId) return;
  if (hasWritten || isWithinHours(context)) place(context, item, defaultOf(departmentsOf(context)));
  else setAlarm(context, "triage", item.id!, Date.now() + TRIAGE, { id: item.id! });
});

/** Reads the customer's answer to the question for a department, by number or name. */
export function answerTriage(context: Context, item: CaseJson, text: string): void {
  const departments = departmentsOf(context);
  const { number = 0, comment = "", isAll } = numberedAnswer(text) ?? {};
  const isCalled = ({ name = "" }: DepartmentJson, word: string) => Boolean(word) && fold(name) === fold(word.trim());
  // Accept "2" and "2. Financeiro", but not "2 bolos para sábado".
  const { ids = departments.map(({ id }) => id) } = context.store.get(OFFERED, context.orgId, item.id!)?.data ?? {};
  const numbered = departments.find(({ id }) => id === (ids as string[])[number - 1]);
  const chosen =
    numbered && isAll ? numbered : departments.find((one) => isCalled(one, comment) || isCalled(one, text));
  if (!chosen) {
    if (!isWithinHours(context))
      setAlarm(context, "triage", item.id!, Date.now() + TRIAGE, { id: item.id!, hasWritten: true });
    return;
  }
  place(context, addLine(context, item, `O cliente escolheu ${chosen.name}`), chosen);
}

/** An operator joins the case without taking it. */
export function join(
  context: Context,
  item: CaseJson,
  { id, name }: { id: string; name: string },
  line = `${shortName(name)} entrou na conversa`,
): CaseJson {
  if (item.participantIds?.includes(id)) return item;
  return addLine(
    context,
    changeCase(context, item.id!, {
      joinedOperators: [...(item.joinedOperators ?? []), { id, name }],
      rescuing: false,
    }),
    line,
  );
}

/** Whoever answers a customer has the case if nobody had it, or if it was being passed to him; else he takes part in it. */
export function stepIn(context: Context, item: CaseJson, user: { id: string; name: string }): CaseJson {
  const isPassedOn = [item.pendingOperatorId, item.ringOperatorId].includes(user.id);
  return !item.operatorId || isPassedOn ? take(context, item, user) : join(context, item, user);
}

/** Puts cases whose customer waits back into the queue, if their operator has left the company, or was switched off and is at no console. */
export function takeFromLeavers(context: Context): void {
  const off = new Set(
    context
      .records(OperatorSchema)
      .list()
      .filter((operator) => !isActive(operator) && !consoles.isOpen(context.orgId, operator.userId!))
      .map(({ userId }) => userId),
  );
  const staff = new Set(members(context).map(({ id }) => id));
  const here = new Set([...staff].filter((id) => !off.has(id!)));
  const open = { status: OPEN, mergedIntoCaseId: "" };
  const responsible = [...casesOf(context).countValues({ fieldName: "operatorId" }, { match: open }).keys()];
  for (const operatorId of responsible.filter((id) => id && !here.has(id)))
    for (const item of casesOf(context).list({ match: { ...open, operatorId } })) {
      if (!item.waitingSince || isQuiet(item)) continue;
      silence(context, item);
      const free = changeCase(context, item.id!, {
        ...noRing,
        ...noTransfer,
        operatorId: "",
        operatorName: "",
        status: "CASE_STATUS_WAITING",
        rescuing: false,
      });
      addLine(
        context,
        free,
        `${shortName(item.operatorName)} ${staff.has(operatorId) ? "não recebe mais conversas" : "não trabalha mais aqui"}: o atendimento voltou para a fila`,
      );
      offer(context, item.id!);
    }
}

/** Calls other operators to join a case whose customer gets no answer. */
export function rescue(context: Context, item: CaseJson): void {
  const changed = changeCase(context, item.id!, { rescuing: true });
  const own = new Set(item.participantIds);
  for (const { userId = "" } of activeOperators(context)) {
    if (userId && !own.has(userId) && isAvailable(context, userId))
      tellOperator(context, userId, "case_ring", ringEvent(changed));
  }
}

export const describe = (item: CaseJson): string => `O atendimento ${numberText(item)}`.trim();
