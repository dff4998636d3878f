/**
 * When automations run. Only messages of customers trigger them, not those of rules, automatic replies, assistants or other systems: two systems
 * would answer each other for ever.
 */
import type { AutomationConditionFieldJson, AutomationJson } from "#schema/supportcenter/automation/automation_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import {
  comparaRegras,
  esperaDaRegra,
  fieldOf,
  podeUsarJanela,
  shortAction,
  shortField,
  type Fatos,
  type FieldName,
} from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import { kindOfChannel } from "../../../../src/modules/supportcenter/shared/channelKinds.ts";
import { respostaDiz } from "../../../../src/modules/supportcenter/shared/replyWords.ts";
import { priorityNumber, statusNumber } from "../../../../src/modules/supportcenter/shared/states.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { openDealsOf } from "../../crm/shared/deals.ts";
import { clearAlarm, defineAlarm, hasAlarm, setAlarm } from "../alarms.ts";
import { casesOf, changeCase, isOpen, now } from "../cases.ts";
import { isWithinHours, supportClock } from "../config.ts";
import { expectAssistant, followMessages } from "../events.ts";
import { expectWords, isByItself } from "../ownWords.ts";
import { availableCount } from "../presence.ts";
import { answersWords, hasAsked, isMessage, isReminder, saysAbsence, wasSilent } from "./doing.ts";
import { automations, begin, runsOf } from "./running.ts";

/** Conditions that are evaluated when the message arrives: time, available operators and text. Those on the case are evaluated when the rule runs. */
const ofTheMoment: FieldName[] = ["CHANNEL", "DAY_OF_WEEK", "OPERATORS_ONLINE", "BUSINESS_HOURS", "AI_INTENT"];
type Moment = Pick<Fatos, "values" | "text">;

const presence = (context: Context) => ({
  OPERATORS_ONLINE: String(availableCount(context) > 0),
  BUSINESS_HOURS: String(isWithinHours(context)),
});

export const momentOf = (context: Context, text = "", channel?: string): Moment => ({
  text,
  values: {
    CHANNEL: String(kindOfChannel(channel)?.value ?? ""),
    DAY_OF_WEEK: String(supportClock(context).weekday),
    ...presence(context),
  },
});

export function factsOf(
  context: Context,
  item: CaseJson,
  { values, text }: Moment,
  fields: readonly (AutomationConditionFieldJson | undefined)[],
): Fatos {
  const asks = (name: FieldName) => fields.includes(fieldOf(name));
  const operator =
    asks("OPERATOR_ID") && item.operatorId
      ? context.records(OperatorSchema).first({ match: { userId: item.operatorId } })
      : undefined;
  return {
    text,
    values: {
      ...values,
      PRIORITY: String(priorityNumber(item.priority)),
      STATUS: String(statusNumber(item.status)),
      DEPARTMENT_ID: item.departmentId ?? "",
      OPERATOR_ID: operator?.id ?? "",
      ...(asks("OPEN_DEAL") && { OPEN_DEAL: String(openDealsOf(context, item.personId ?? "").length > 0) }),
    },
    secondsWaiting: item.waitingSince ? (Date.now() - Date.parse(item.waitingSince)) / 1000 : undefined,
  };
}

/**
 * Whether the rule applies to the case's channel and site. Its department is checked when the rule runs, since the customer may still be asked
 * for it.
 */
export const isWithin = (
  { channelIds = [], channels = [], widgetConfigId }: AutomationJson,
  item: CaseJson,
  moment: Moment,
  channelId = item.channelId ?? "",
): boolean =>
  (!channelIds.length || channelIds.includes(channelId)) &&
  (!channels.length || channels.map(String).includes(moment.values.CHANNEL!)) &&
  (!widgetConfigId || widgetConfigId === item.widgetConfigId);

interface Plan extends Moment {
  ruleId: string;
  caseId: string;
  repetition: number;
}

const ACT = "automation";
const REPLY = "automation-reply";
const BRANCH = "automation-branch";
const keyOf = ({ ruleId, caseId }: Pick<Plan, "ruleId" | "caseId">) => `${ruleId} ${caseId}`;
const plan = (
  context: Context,
  name: string,
  given: Partial<Plan> & Pick<Plan, "ruleId" | "caseId"> & Partial<Branch>,
  seconds: number,
) => setAlarm(context, name, keyOf(given), Date.now() + seconds * 1000, given as unknown as JsonObject);

/** In seconds: a rule that says the same to everybody runs after those that answer the text. */
const AFTER_ANSWERS = 0.4;
const AI_PATIENCE = 20_000;

/** Schedules a rule for a case. A run that is scheduled already stays as it is. */
function consider(
  context: Context,
  rule: AutomationJson,
  item: CaseJson,
  moment: Moment,
  place: number,
  channelId?: string,
): void {
  const { id: ruleId = "", conditions = [], actions = [], aiTakesOver, matchAny, runOnce, delaySeconds = 0 } = rule;
  const where = { ruleId, caseId: item.id! };
  if (
    !isWithin(rule, item, moment, channelId) ||
    (runOnce && item.executedAutomationIds?.includes(ruleId)) ||
    hasAlarm(context, ACT, keyOf(where))
  )
    return;
  const early = conditions.filter(({ field }) => ofTheMoment.includes(shortField(field)));
  const holds = esperaDaRegra({ conditions: early, matchAny }, moment) === 0;
  if (matchAny ? early.length === conditions.length && !holds : !holds) return;
  // Run rules that answer the customer's text before those that say the same to everybody.
  const wait = delaySeconds || (answersWords(rule) ? 0 : AFTER_ANSWERS);
  plan(context, ACT, { ...where, ...moment, repetition: 0 }, wait + place / 1000);
  if (isReminder(rule)) return;
  if (aiTakesOver && !item.operatorId) expectAssistant(context, item.id!, 4 * AFTER_ANSWERS * 1000);
  const isByAi = aiTakesOver || actions.some(({ type }) => shortAction(type) === "AI_MESSAGE");
  if (isByAi) expectWords(context, item.id!, AI_PATIENCE);
  else if (actions.some(isMessage) && !saysAbsence(rule)) expectWords(context, item.id!, 2 * AFTER_ANSWERS * 1000);
}

defineAlarm(ACT, (context, data) => {
  let given = data as unknown as Plan;
  const rule = automations(context).find(given.ruleId);
  const item = casesOf(context).find(given.caseId);
  if (!item) return;
  // If a repetition is not sent, stop waiting for the reply as well.
  const leave = () => (given.repetition ? stopWaiting(context, given.caseId, [given.ruleId]) : undefined);
  if (!rule?.active || item.mergedIntoCaseId) return leave();
  const { conditions = [], departmentIds = [] } = rule;
  if (rule.sendWindow && podeUsarJanela(rule) && !isWithinHours(context)) return plan(context, ACT, given, 5 * 60);
  // Send one message at a time: first the question for a department, then the absence message.
  if (item.triageMode && (departmentIds.length || saysAbsence(rule))) return plan(context, ACT, given, 15);
  if (departmentIds.length && !departmentIds.includes(item.departmentId ?? "")) return leave();
  // Look again who is available: an operator may have come meanwhile.
  if (saysAbsence(rule)) given = { ...given, values: { ...given.values, ...presence(context) } };
  const fields = conditions.map(({ field }) => field);
  const wait = esperaDaRegra(rule, factsOf(context, item, given, fields));
  if (wait) return Number.isFinite(wait) ? plan(context, ACT, given, wait) : leave();
  // Write to customers of a finished conversation only if the rule has a condition on its status.
  if (!isOpen(item) && !fields.includes(fieldOf("STATUS"))) return leave();
  const run = runsOf(context).get(begin(context, rule, { item, repetition: given.repetition }));
  goOnLater(context, wasSilent(run) ? { ...rule, waitReplySeconds: 0 } : rule, given);
});

/** Schedules the next repetition, or the end of waiting for a reply. */
function goOnLater(
  context: Context,
  { retryDelaysSeconds = [], waitReplySeconds = 0 }: AutomationJson,
  given: Plan,
): void {
  const next = retryDelaysSeconds[given.repetition];
  if (next) plan(context, ACT, { ...given, repetition: given.repetition + 1 }, next);
  else if (waitReplySeconds) plan(context, REPLY, given, waitReplySeconds);
  else return;
  const { automationFollowUps = [] } = casesOf(context).get(given.caseId);
  if (!automationFollowUps.some(({ ruleId }) => ruleId === given.ruleId))
    changeCase(context, given.caseId, {
      automationFollowUps: [...automationFollowUps, { ruleId: given.ruleId, since: now() }],
    });
}

/** Cancels the repetitions and the waiting for a reply, because somebody wrote or the time is over. */
function stopWaiting(context: Context, caseId: string, ruleIds: readonly string[]): void {
  for (const ruleId of ruleIds) for (const name of [ACT, REPLY]) clearAlarm(context, name, keyOf({ ruleId, caseId }));
  const { automationFollowUps = [] } = casesOf(context).get(caseId);
  changeCase(context, caseId, {
    automationFollowUps: automationFollowUps.filter(({ ruleId }) => !ruleIds.includes(ruleId!)),
  });
}

const isAsked = (context: Context, automationId: string, caseId: string): boolean => {
  const run = runsOf(context).first({
    match: { automationId, caseId, branch: "" },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
  });
  return !run || hasAsked(run);
};

defineAlarm(REPLY, (context, data) => {
  const { ruleId, caseId } = data as unknown as Plan;
  if (!casesOf(context).find(caseId)) return;
  stopWaiting(context, caseId, [ruleId]);
  if (isAsked(context, ruleId, caseId)) follow(context, { ruleId, caseId, branch: "silent" });
});

/** The branch that follows a question: the number of the expected reply, "else" for another reply, "silent" for none. */
interface Branch {
  ruleId: string;
  caseId: string;
  branch: string;
  /** The customer wrote more than the expected reply: the conversation stays open, so that a person reads it. */
  saysMore?: boolean;
}

defineAlarm(BRANCH, (context, data) => follow(context, data as unknown as Branch));

function follow(context: Context, { ruleId, caseId, branch, saysMore }: Branch): void {
  const rule = automations(context).find(ruleId);
  const item = casesOf(context).find(caseId);
  if (!rule?.active || !item || item.mergedIntoCaseId || !isOpen(item)) return;
  const given =
    branch === "silent"
      ? rule.silentActions
      : branch === "else"
        ? rule.elseActions
        : rule.replyBranches?.[Number(branch)]?.actions;
  const actions = given?.filter(({ type }) => !saysMore || shortAction(type) !== "RESOLVE");
  // Whatever he wrote beside the expected reply is still open.
  const isReply = branch !== "silent" && branch !== "else" && !saysMore;
  if (actions?.length) begin(context, rule, { item, actions, branch: isReply ? "reply" : "else" });
}

/** Passes the customer's reply to the rules that wait for one, and returns them: the reply must not trigger them again. */
function takeReply(
  context: Context,
  { id = "", automationFollowUps = [] }: CaseJson,
  { content: text = "", attachments }: CaseInteractionJson,
): Set<string> {
  const ruleIds = automationFollowUps.map(({ ruleId = "" }) => ruleId);
  if (!ruleIds.length) return new Set();
  stopWaiting(context, id, ruleIds);
  const awaited = new Set<string>();
  for (const ruleId of ruleIds) {
    const { waitReplySeconds, replyBranches = [] } = automations(context).find(ruleId) ?? {};
    if (!waitReplySeconds || !isAsked(context, ruleId, id)) continue;
    awaited.add(ruleId);
    const answers = replyBranches.map(({ words = [] }) => respostaDiz(text, words));
    const whole = answers.findIndex((answer) => answer?.isAll);
    const chosen = whole < 0 ? answers.findIndex(Boolean) : whole;
    const branch = chosen < 0 ? "else" : String(chosen);
    plan(context, BRANCH, { ruleId, caseId: id, branch, saysMore: whole < 0 || Boolean(attachments?.length) }, 0);
  }
  return awaited;
}

function fromCustomer(context: Context, item: CaseJson, message: CaseInteractionJson, isNew: boolean): void {
  const awaited = takeReply(context, item, message);
  const events = isNew
    ? (["AUTOMATION_EVENT_CASE_CREATED", "AUTOMATION_EVENT_MESSAGE_CREATED"] as const)
    : (["AUTOMATION_EVENT_MESSAGE_CREATED"] as const);
  const rules = automations(context).list({ match: { active: true, event: [...events] } });
  if (!rules.length) return;
  const moment = momentOf(context, message.content, message.channel);
  // Run the rules in their listed order: the customer gets the message of the first one that has something to say.
  for (const [place, rule] of rules.sort(comparaRegras).entries())
    if (!awaited.has(rule.id!)) consider(context, rule, item, moment, place, message.channelId);
}

followMessages((context, { item, message, isNew }) => {
  if (message.isSystem || message.isInternal) return;
  if (message.authorType === "CASE_AUTHOR_TYPE_VISITOR") {
    if (!isByItself(message)) fromCustomer(context, item, message, isNew);
    return;
  }
  const isOwnWord = message.isBot || message.channelMetadata?.automatic === "true";
  const waiting = (item.automationFollowUps ?? []).map(({ ruleId = "" }) => ruleId);
  // An operator has written: cancel the waiting automations.
  if (!isOwnWord && waiting.length) stopWaiting(context, item.id!, waiting);
});
