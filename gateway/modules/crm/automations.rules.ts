/**
 * Automations of funnels. A deal that enters a stage leaves a task in the transaction that moves it, so that each rule acts
 * exactly once, even if the gateway stops in between. Rules with waiting days are checked each hour.
 */
import {
  PipelineAutomationSchema,
  PipelineAutomationService,
  RunSchema,
  type ActionResultJson,
  type PipelineAutomationJson,
  type RuleJson,
  type RunJson,
} from "#schema/crm_automation/crm_automation_pb.js";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { missingIn } from "../../../src/modules/crm/shared/completeRules.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { dealName, isOpenDeal } from "../../../src/modules/crm/shared/outcomes.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { usersOf } from "../people/shared/sellers.ts";
import { actions, demandUnsold, parametersOf, testEmail } from "./automationActions.ts";
import { nextSend } from "./automationTimes.ts";
import { DEAL, findDeal, followDeals, messages } from "./shared/deals.ts";
import { pipelines } from "./shared/pipelines.ts";

const { method } = PipelineAutomationService;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

const ENTERED = "entered_stage";
const STUCK = "stuck_in_stage_days";
const statuses = ["draft", "active", "paused"];

const automations = (context: Context) => context.records(PipelineAutomationSchema);
const isActive = ({ status }: PipelineAutomationJson) => status === "active";
const isOn = ({ enabled, actions: todo = [] }: RuleJson) => enabled !== false && todo.length > 0;

// --- The register

function prepared(
  context: Context,
  automation: PipelineAutomationJson,
  before?: PipelineAutomationJson,
): PipelineAutomationJson {
  const pipeline = pipelines(context).find(automation.pipelineId ?? "");
  if (!pipeline) throw invalid("Escolha o funil da automação.", "pipelineId");
  const status = automation.status || "draft";
  if (!statuses.includes(status)) throw invalid(`Não existe a situação "${status}".`, "status");
  const now = new Date().toISOString();
  const rules = (automation.rules ?? []).map((entry): RuleJson => {
    const old = before?.rules?.find(({ id }) => id && id === entry.id);
    const { type = "", days = 0 } = entry.trigger ?? {};
    if (type && type !== ENTERED && type !== STUCK) throw invalid(`Não existe o gatilho "${type}".`, "rules");
    if (type === STUCK && !(Number(days) >= 1))
      throw invalid("Informe depois de quantos dias parada na etapa a regra age.", "rules");
    for (const action of entry.actions ?? [])
      if (!Object.hasOwn(actions, action.type ?? "")) throw invalid(`Não existe a ação "${action.type}".`, "rules");
    // A changed trigger starts anew, and ignores deals that have waited longer already.
    const isSame =
      old &&
      isActive(before!) &&
      isOn(old) &&
      old.trigger?.days === days &&
      old.trigger?.type === type &&
      old.stageId === entry.stageId &&
      Boolean(old.runOnEveryEntry) === Boolean(entry.runOnEveryEntry);
    return { ...entry, id: entry.id || newId(), activeSince: isSame ? old.activeSince : now };
  });
  if (status === "active") {
    if (!rules.some(isOn))
      throw invalid("Inclua ao menos uma regra com uma ação antes de ativar a automação.", "rules");
    const missing = rules
      .filter(isOn)
      .flatMap(({ actions: todo = [] }) =>
        todo.map((action) => missingIn(action.type!, parametersOf(action), pipeline)),
      )
      .find(Boolean);
    if (missing) throw invalid(`${missing} antes de ativar a automação, ou desligue a regra.`, "rules");
  }
  return { ...automation, name: automation.name?.trim(), pipelineName: pipeline.name, status, rules };
}

rule(method.create, ({ pipelineAutomation = {} }, context) => ({
  // A rule acts once for a deal, which its id tells: those of a copy are rules of their own.
  pipelineAutomation: automations(context).create(
    prepared(context, {
      ...pipelineAutomation,
      rules: pipelineAutomation.rules?.map((entry) => ({ ...entry, id: "" })),
    }),
  ),
}));
rule(method.update, ({ id, pipelineAutomation = {}, updateMask }, context) => {
  const key = id || pipelineAutomation.id || "";
  const before = automations(context).get(key);
  return context.transaction(() => {
    const stored = automations(context).update(
      key,
      prepared(context, changed(PipelineAutomationSchema, before, pipelineAutomation, updateMask), before),
    );
    if (isActive(stored)) tryAgain(context, stored);
    return { pipelineAutomation: stored };
  });
});

// One that is restored later would write to everybody who has waited in the meantime.
rule(method.delete, (request, context, generic) =>
  context.transaction(() => {
    const automation = automations(context).get(request.id ?? "");
    if (isActive(automation))
      automations(context).update(automation.id!, { ...automation, status: "paused" }, { version: false });
    return generic(request);
  }),
);

const USUAL_RUNS = 100;
rule(method.listRuns, ({ automationId, pageSize }, context) => ({
  runs: context.records(RunSchema).list({
    match: automationId ? { automationId } : {},
    orderBy: [{ fieldName: "triggeredAt", direction: "DESC" }],
    limit: Math.min(pageSize || USUAL_RUNS, 500),
  }),
}));

/** Sends a test e-mail with the data of a deal in that stage; the user must be allowed to see deals. */
rule(method.sendTestEmail, ({ destination = "", configuration, pipelineId = "", stageId = "" }, context) => {
  context.demand("crm.deal.consulta");
  const match = { "dealData.pipelineId": pipelineId, status: "STATUS_OPEN", type: DEAL } as const;
  const found = pipelineId
    ? ((stageId ? messages(context).first({ match: { ...match, "dealData.stageId": stageId } }) : undefined) ??
      messages(context).first({ match }))
    : undefined;
  testEmail(context, destination.trim(), found, parametersOf({ configuration }));
  return { destination: destination.trim(), dealTitle: found ? dealName(found.title) : "" };
});

// --- Tasks

/** A pending task of a rule for a deal. */
interface Task {
  automationId: string;
  ruleId: string;
  dealId: string;
  stageId: string;
  triggerType: string;
  /** Rules that led to this task and cannot act again, which prevents endless loops. */
  chain: string[];
  mark?: string;
  /** Whether the rule acts anew each time the deal comes to the stage, so that an e-mail of an earlier time is not due anymore. */
  isForEachStay?: boolean;
  dueAt: string;
  /** Id of the run to which e-mails belong that wait for their hour. */
  runId?: string;
  /** Stage of the deal after the rules had acted: e-mails are sent only while it is still there. */
  stands?: string;
  /** Indexes of the remaining actions; missing: all. */
  left?: number[];
  /** Since when its e-mails are held back, as somebody has paused the automation. */
  heldSince?: string;
}
const TASK = "crm.AutomationTask";
/** Marks which rule has acted for which deal. */
const MARK = "crm.AutomationMark";
interface Mark {
  at: string;
  /** The rule as it was when all of its actions failed. */
  failed?: string;
  /** Indexes of e-mails that were not sent because the deal had moved on; they are sent when it comes back. */
  left?: number[];
}
const contentOf = ({ actions: todo }: RuleJson) => JSON.stringify(todo);

/** Rules that are acting now, to be noted in the tasks of deals that they move. */
let chain: string[] = [];

const standsAt = ({ status, dealData }: MessageJson, { triggerType, isForEachStay }: Task): string =>
  [
    status,
    dealData?.pipelineId,
    dealData?.stageId,
    (triggerType === STUCK || Boolean(isForEachStay)) && dealData?.stageEnteredAt,
  ].join("|");

/** The mark by which a rule acts once for a deal, and the one for each of the deal's stays in a stage. */
const marksOf = (entry: RuleJson, deal: MessageJson): [string, string] => {
  const once = `${entry.id}|${deal.id}`;
  return [once, `${once}|${deal.dealData?.stageEnteredAt}`];
};

/** Whether a lost deal was taken up again, on a later day, within the rule's number of days: its customer has not been silent since. */
function isTakenUp(
  context: Context,
  { id = "" }: MessageJson,
  { type, days = 0 }: NonNullable<RuleJson["trigger"]>,
): boolean {
  if (type !== STUCK) return false;
  const versions = messages(context).versions(id);
  const last = versions.findIndex(({ data }) => !isOpenDeal(data as MessageJson));
  const reopened = versions[last - 1];
  const closedAt = last > 0 && (versions[last]!.data as MessageJson).resolvedAt;
  const isLater = Boolean(reopened && closedAt && dayOf(closedAt) < dayOf(reopened.at));
  return isLater && Date.now() - Date.parse(reopened!.at) < Number(days) * DAY;
}

/** Leaves a task for a rule; call it in the transaction that moves the deal, or finds it waiting. */
function leaveTask(context: Context, automation: PipelineAutomationJson, entry: RuleJson, deal: MessageJson): void {
  const { store, orgId } = context;
  const [once, stay] = marksOf(entry, deal);
  const mark = entry.runOnEveryEntry ? stay : once;
  const known = store.get(MARK, orgId, mark)?.data as unknown as Mark | undefined;
  // Try a failed rule again once rule or deal have changed.
  const isOver =
    known &&
    !known.left &&
    (!known.failed || (known.failed === contentOf(entry) && known.at >= (deal.updatedAt ?? "")));
  if (chain.includes(entry.id!) || isOver || isTakenUp(context, deal, entry.trigger ?? {})) return;
  const task: Task = {
    automationId: automation.id!,
    ruleId: entry.id!,
    dealId: deal.id!,
    stageId: deal.dealData?.stageId ?? "",
    triggerType: entry.trigger?.type || ENTERED,
    chain,
    mark,
    isForEachStay: entry.runOnEveryEntry,
    dueAt: new Date().toISOString(),
    ...(known?.left && { left: known.left }),
  };
  // The rule may be told later to act only once.
  for (const id of new Set([once, mark])) store.put(MARK, orgId, { id, data: { at: task.dueAt } });
  store.put(TASK, orgId, { id: newId(), data: task as unknown as JsonObject });
}

function noteFailure({ store, orgId }: Context, { mark }: Task, entry: RuleJson, { status }: RunJson): void {
  if (!mark || status !== "failed") return;
  const failed: Mark = { at: new Date().toISOString(), failed: contentOf(entry) };
  store.put(MARK, orgId, { id: mark, data: failed as unknown as JsonObject });
}

const idle = defineEvent({
  key: "crm.automacao.falha",
  name: "Automação do funil não agiu",
  description: "Um e-mail ou outro passo de uma automação não saiu para uma oportunidade sua",
  group: "crm",
  permission: "crm.deal.consulta",
});

/** Tells the deal's seller what an automation has not done for him: he believes that his customer has heard from him. */
function tellFailures(context: Context, { id, title, dealData }: MessageJson, { actionResults = [] }: RunJson): void {
  const errors = new Set(actionResults.flatMap(({ status, error }) => (status === "failed" && error ? error : [])));
  if (!errors.size) return;
  const notice = { title: `${dealName(title)}: a automação não agiu`, body: [...errors].join(" ") };
  const sellers = usersOf(context, dealData?.responsibleId);
  notifyKeeper(context, { event: idle, ...notice, actionUrl: `/oportunidades?id=${id}` }, sellers);
}

const MOST_TRIED = 500;
/** Runs a corrected rule for deals for which it had failed, if they are still in the stage. */
function tryAgain(context: Context, automation: PipelineAutomationJson): void {
  const failed = context.records(RunSchema).list({
    match: { automationId: automation.id, status: "failed", triggerType: ENTERED },
    orderBy: [{ fieldName: "triggeredAt", direction: "DESC" }],
    limit: MOST_TRIED,
  });
  for (const { ruleId, dealId = "", stageId } of failed) {
    const entry = automation.rules?.find(({ id }) => id === ruleId);
    const deal = entry && isOn(entry) ? findDeal(context, dealId) : undefined;
    if (deal && isOpenDeal(deal) && deal.dealData?.stageId === stageId) leaveTask(context, automation, entry!, deal);
  }
  const { store, orgId } = context;
  if (failed.length) context.afterwards(() => runTasks(new Context(store, { orgId })));
}

const concernsStage = (entry: RuleJson, deal: MessageJson) =>
  !entry.stageId || entry.stageId === deal.dealData?.stageId;

/** A rule for any stage acts when a deal comes into the funnel, and not for one that was on its way before the rule began. */
const isUnderWay = (entry: RuleJson, { createdAt = "", dealData }: MessageJson, before: MessageJson | undefined) =>
  !entry.stageId &&
  !entry.runOnEveryEntry &&
  before?.dealData?.pipelineId === dealData?.pipelineId &&
  createdAt < (entry.activeSince ?? "");

followDeals((context, deal, change, before) => {
  const hasEntered =
    change === "created" ||
    change === "reopened" ||
    (change === "moved" && before?.dealData?.stageId !== deal.dealData?.stageId);
  if (!hasEntered || !isOpenDeal(deal)) return;
  const found = automations(context).list({
    match: { pipelineId: deal.dealData?.pipelineId ?? "-", status: "active" },
  });
  let isDue = false;
  for (const automation of found) {
    for (const entry of automation.rules ?? []) {
      if (!isOn(entry) || (entry.trigger?.type || ENTERED) !== ENTERED || !concernsStage(entry, deal)) continue;
      if (change === "moved" && isUnderWay(entry, deal, before)) continue;
      leaveTask(context, automation, entry, deal);
      isDue = true;
    }
  }
  const { store, orgId } = context;
  if (isDue) context.afterwards(() => runTasks(new Context(store, { orgId })));
});

/** Finds deals that have stayed in a stage for a rule's number of days, counted from the rule's start. */
export function findWaiting(context: Context, now = Date.now()): void {
  for (const automation of automations(context).list({ match: { status: "active" } })) {
    for (const entry of automation.rules ?? []) {
      if (!isOn(entry) || entry.trigger?.type !== STUCK) continue;
      const wait = Number(entry.trigger.days ?? 0) * DAY;
      const stamp = (time: number) => new Date(time).toISOString();
      const waiting = messages(context).list({
        match: {
          "dealData.pipelineId": automation.pipelineId!,
          status: "STATUS_OPEN",
          type: DEAL,
          ...(entry.stageId && { "dealData.stageId": entry.stageId }),
        },
        conditions: [
          { fieldName: "dealData.stageEnteredAt", operator: "LTE", value: stamp(now - wait) },
          {
            fieldName: "dealData.stageEnteredAt",
            operator: "GT",
            value: stamp(Date.parse(entry.activeSince ?? "") - wait),
          },
        ],
      });
      context.transaction(() => {
        for (const deal of waiting) leaveTask(context, automation, entry, deal);
      });
    }
  }
}

function statusOf(results: readonly ActionResultJson[]): string {
  const failed = results.filter(({ status }) => status === "failed").length;
  return !failed ? "success" : failed === results.length ? "failed" : "partial";
}

/** Runs the actions in sequence; a refusal rolls back only its own action. */
function act(
  context: Context,
  deal: MessageJson,
  { type = "", ...action }: NonNullable<RuleJson["actions"]>[number],
  triggerType: string,
): ActionResultJson {
  try {
    if (type === MAIL && triggerType === STUCK) demandUnsold(context, deal);
    const detail = context.transaction(() => actions[type](context, deal, parametersOf(action)));
    return { actionType: type, status: "success", detail };
  } catch (failure) {
    if (!(failure instanceof Refusal)) console.error(`Automação, ${type}:`, failure);
    return {
      actionType: type,
      status: "failed",
      error: failure instanceof Refusal ? failure.message : "A ação falhou.",
    };
  }
}

const WAITING = "waiting";
const MAIL = "send_email";

/** Runs all due tasks, each in one transaction with the record of its run. */
export function runTasks(context: Context, now = Date.now()): void {
  const { store, orgId } = context;
  // Actions may add further tasks; this ends, since each rule acts once in a chain.
  for (let isMore = true; isMore;) {
    const due = store.list(TASK, orgId).filter(({ data }) => Date.parse((data as unknown as Task).dueAt) <= now);
    isMore = due.length > 0;
    for (const { id, data } of due) context.transaction(() => runTask(context, id, data as unknown as Task, now));
  }
  // Other rules of the stage may close or move the deal themselves; e-mails are sent all the same.
  for (const { id, data } of store.list(TASK, orgId)) {
    const task = data as unknown as Task;
    const deal = task.runId && task.stands === undefined ? findDeal(context, task.dealId) : undefined;
    if (deal) store.put(TASK, orgId, { id, data: { ...data, stands: standsAt(deal, task) } });
  }
}

/** Keeps e-mails for the case that the deal enters the stage again. */
function leaveMails({ store, orgId }: Context, { mark }: Task, { actionResults = [] }: RunJson): void {
  const left = actionResults.flatMap(({ status }, place) => (status === WAITING ? place : []));
  if (mark) store.put(MARK, orgId, { id: mark, data: { at: new Date().toISOString(), left } });
}

function runTask(context: Context, id: string, task: Task, now: number): void {
  const { store, orgId } = context;
  store.remove(TASK, orgId, id);
  const automation = automations(context).find(task.automationId);
  const entry = automation?.rules?.find((one) => one.id === task.ruleId);
  const deal = findDeal(context, task.dealId);
  const runs = context.records(RunSchema);
  const begun = task.runId ? runs.find(task.runId) : undefined;
  const giveUp = (error: string) =>
    begun &&
    void runs.update(
      begun.id!,
      finished(begun, (result) => failedWith(result, error)),
      { version: false },
    );
  if (!deal) return giveUp("A oportunidade foi excluída antes do envio.");
  // Whoever pauses an automation to correct it goes on soon: until then its customers wait, and are not forgotten.
  const { heldSince = new Date(now).toISOString() } = task;
  if (begun && automation?.status === "paused" && entry && isOn(entry) && now - Date.parse(heldSince) < DAY) {
    const dueAt = new Date(nextSend(now + MINUTE, entry.trigger?.sendAtTime, automation.sendWindow)).toISOString();
    return store.put(TASK, orgId, { id, data: { ...task, heldSince, dueAt } as unknown as JsonObject });
  }
  if (!automation || !entry || !isActive(automation) || !isOn(entry))
    return giveUp("A regra foi desligada antes do envio.");
  // Do not send an e-mail that has waited over night if the deal has moved on.
  if (begun && task.stands !== undefined && standsAt(deal, task) !== task.stands) {
    leaveMails(context, task, begun);
    return giveUp(isOpenDeal(deal) ? "A oportunidade saiu da etapa antes do envio." : "A oportunidade já foi fechada.");
  }
  const sendAt = nextSend(now, entry.trigger?.sendAtTime, automation.sendWindow);
  const outer = chain;
  chain = [...task.chain, entry.id!];
  try {
    const fresh = () => findDeal(context, task.dealId) ?? deal;
    if (begun) {
      // The rule may have got other steps over night: send only what was waiting, with its words of now.
      const waited = begun.actionResults!.filter(({ actionType }) => actionType === MAIL);
      const mails = entry.actions!.filter(({ type }) => type === MAIL);
      const resumed = (result: ActionResultJson) =>
        mails.length === waited.length
          ? act(context, fresh(), mails[waited.indexOf(result)]!, task.triggerType)
          : failedWith(result, "A regra mudou antes do envio.");
      const ended = runs.update(begun.id!, finished(begun, resumed), { version: false });
      tellFailures(context, deal, ended);
      return noteFailure(context, task, entry, ended);
    }
    const results = entry.actions!.map((action, place): ActionResultJson => {
      if (task.left && !task.left.includes(place))
        return { actionType: action.type, status: "success", detail: "Feita antes" };
      if (action.type !== MAIL || sendAt <= now) return act(context, fresh(), action, task.triggerType);
      const hour = new Date(sendAt).toLocaleString("pt-BR", { dateStyle: "short", timeStyle: "short" });
      return { actionType: action.type, status: WAITING, detail: `Sai em ${hour}` };
    });
    const run: RunJson = {
      automationId: automation.id,
      ruleId: entry.id,
      dealId: deal.id,
      pipelineId: automation.pipelineId,
      stageId: task.stageId,
      triggerType: task.triggerType,
      status: statusOf(results),
      error: results.find(({ error }) => error)?.error,
      triggeredAt: new Date(now).toISOString(),
      actionResults: results,
    };
    const { id: runId } = runs.create(run);
    noteFailure(context, task, entry, run);
    tellFailures(context, deal, run);
    if (results.some(({ status }) => status === WAITING)) {
      store.put(TASK, orgId, {
        id: newId(),
        data: { ...task, left: undefined, runId, dueAt: new Date(sendAt).toISOString() } as unknown as JsonObject,
      });
    }
  } finally {
    chain = outer;
  }
}

const failedWith = ({ actionType }: ActionResultJson, error: string): ActionResultJson => ({
  actionType,
  status: "failed",
  error,
});

function finished(run: RunJson, finish: (result: ActionResultJson) => ActionResultJson): RunJson {
  const actionResults = run.actionResults!.map((result) => (result.status === WAITING ? finish(result) : result));
  return {
    ...run,
    actionResults,
    status: statusOf(actionResults),
    error: actionResults.find(({ error }) => error)?.error ?? "",
  };
}

const looked = new WeakMap<Store, number>();
everyMinute((store) => {
  const isHour = Date.now() - (looked.get(store) ?? 0) >= HOUR;
  if (isHour) looked.set(store, Date.now());
  return forEachCompany(store, (context) => {
    if (isHour) findWaiting(context);
    runTasks(context);
  });
});
