/**
 * Runs of automations. An action and its record are stored in one transaction, so that a restart neither skips nor repeats it. Calls to the
 * outside are recorded before they begin, since nobody can tell afterwards whether they arrived.
 */
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import {
  AutomationRunSchema,
  AutomationSchema,
  type AutomationActionJson,
  type AutomationJson,
  type AutomationRunJson,
  type AutomationStepJson,
} from "#schema/supportcenter/automation/automation_pb.js";
import { CaseSchema, type CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { shortAction } from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { publicWeb } from "../../../core/publicWeb.ts";
import type { Records } from "../../../core/records.ts";
import { atStart } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { changeCase, messageId, now } from "../cases.ts";
import { visitorsOf } from "../contacts.ts";
import { doHere, isForFailure, isMessage, isOutside, say, whySilent, whyTooLate, type Subject } from "./doing.ts";

export const automations = (context: Context): Records<typeof AutomationSchema> => context.records(AutomationSchema);
export const runsOf = (context: Context): Records<typeof AutomationRunSchema> => context.records(AutomationRunSchema);

/** Runs whose next action calls a webhook or an AI. */
const OUTSIDE = "supportcenter.AutomationOutside";

/** How an AI agent writes a message or takes over; set by `assistance.rules.ts`, and replaced in tests. */
export const outside: {
  post: typeof publicWeb.post;
  write?: (
    context: Context,
    item: CaseJson,
    instruction: string,
    agentId: string,
  ) => Promise<{ text: string; name: string }>;
  takeOver?: (context: Context, item: CaseJson, agentId: string) => void;
} = { post: publicWeb.post };

/**
 * What starts a run. `actions` replaces the rule's own list, as for the branches after a reply.
 * `repetition` counts from 0, and a `branch` marks a run that follows a question; runs with either
 * of them set do not hand the conversation to an AI at the end.
 */
interface Beginning {
  item?: CaseJson;
  visitor?: VisitorJson;
  actions?: AutomationActionJson[];
  repetition?: number;
  branch?: string;
}

/** Starts a run of an automation, and returns its id. */
export function begin(
  context: Context,
  rule: AutomationJson,
  { item, visitor, actions = rule.actions ?? [], repetition, branch }: Beginning,
): string {
  // The actions are stored in the run and read from there later on, so editing the rule while a
  // webhook or AI is pending does not shift the positions of the steps.
  const run: AutomationRunJson = {
    automationId: rule.id,
    automationName: rule.name,
    caseId: item?.id,
    caseNumber: item?.number,
    visitorId: item?.visitorId ?? visitor?.id,
    visitorName: item?.visitorName || visitor?.name,
    startedAt: now(),
    steps: [],
    repetition,
    actions,
    branch,
  };
  const { id = "" } = runsOf(context).create(run, messageId());
  // Noted before the actions run, so a run that fails counts too for a rule that may run only once
  // per case. The set keeps a repeated rule from being listed twice.
  if (item)
    changeCase(context, item.id!, {
      executedAutomationIds: [...new Set([...(item.executedAutomationIds ?? []), rule.id!])],
    });
  // Goes through the actions up to the first one that calls outside. The steps before it are
  // already in the stored run when the id is returned.
  goOn(context, id);
  return id;
}

/**
 * Reads rule, case and visitor anew at each call, so an action sees what earlier ones changed. A
 * deleted rule is replaced by its id and name from the run, which lets the run finish. A merged
 * case counts as no case.
 */
function subjectOf(context: Context, run: AutomationRunJson): Subject {
  const rule = automations(context).find(run.automationId!) ?? { id: run.automationId, name: run.automationName };
  const item = run.caseId ? context.records(CaseSchema).find(run.caseId) : undefined;
  return {
    rule,
    run,
    item: item?.mergedIntoCaseId ? undefined : item,
    visitor: visitorsOf(context).find(run.visitorId ?? ""),
  };
}

/**
 * Adds a step to the run it is given, not to the stored one. Callers must pass on the run returned
 * here: an older copy would drop the steps written since.
 */
const noteStep = (context: Context, run: AutomationRunJson, step: AutomationStepJson): AutomationRunJson =>
  runsOf(context).update(
    run.id!,
    { ...run, steps: [...(run.steps ?? []), { ...step, at: now() }] },
    { version: false },
  );

/**
 * A refusal carries a text that can be shown in the step. Other errors go to the log, and the step
 * gets a general sentence.
 */
const reasonOf = (error: unknown): string => {
  if (error instanceof Refusal) return error.message;
  console.error(error);
  return "Não deu certo por um defeito do sistema.";
};

/**
 * Performs one action and returns the run with one step more, whether it worked or not. The loop
 * in `goOn` relies on this to advance. The error step is written outside the failed transaction,
 * or it would be undone with it.
 */
function attempt(context: Context, run: AutomationRunJson, action: AutomationActionJson): AutomationRunJson {
  try {
    return context.transaction(() =>
      noteStep(context, run, { type: action.type, text: doHere(context, subjectOf(context, run), action) }),
    );
  } catch (error) {
    return noteStep(context, run, { type: action.type, error: reasonOf(error) });
  }
}

/**
 * The number of steps serves as index into this list. With a message, a task for failure and a
 * tag, the list holds message and tag, so after one step the tag is next.
 */
const goesAtOnce = ({ actions = [] }: AutomationRunJson) => actions.filter((action) => !isForFailure(action));

function goOn(context: Context, id: string): void {
  let run = runsOf(context).get(id);
  const actions = goesAtOnce(run);
  while ((run.steps?.length ?? 0) < actions.length) {
    const action = actions[run.steps?.length ?? 0]!;
    if (isOutside(action)) {
      const { store, orgId } = context;
      // Stored before the call, with the organization, because after a restart only the store is
      // there to build a context from.
      store.put(OUTSIDE, "", { id, data: { orgId } });
      // Leaves the loop: `settle` records the step after the call and calls `goOn` again for the
      // rest.
      return context.afterwards(() => void goOutside(store, orgId, id).catch(console.error));
    }
    run = attempt(context, run, action);
  }
  end(context, run);
}

function end(context: Context, given: AutomationRunJson): void {
  let run = given;
  // Making up and handing over come before the count, because their steps are part of the outcome.
  // One error in three steps gives "partial", two in two "failed", and a run without steps
  // "success".
  if (run.steps?.some((step) => isMessage(step) && step.error)) run = makeUpFor(context, run);
  const { rule, item } = subjectOf(context, run);
  if (rule.aiTakesOver && !run.branch && !run.repetition && item) run = handOver(context, run, item, rule);
  const { steps = [] } = run;
  const failed = steps.filter(({ error }) => error).length;
  const outcome = !failed ? "success" : failed < steps.length ? "partial" : "failed";
  runsOf(context).update(run.id!, { ...run, endedAt: now(), outcome }, { version: false });
  // Looked up again, since the rule in the subject may be a mere substitute for a deleted one,
  // which cannot be updated.
  const stored = automations(context).find(run.automationId!);
  if (stored)
    automations(context).update(stored.id!, { ...stored, lastRunAt: now(), lastOutcome: outcome }, { version: false });
}

/** Creates the tasks that the rule wants if a message is not delivered, once. */
function makeUpFor(context: Context, run: AutomationRunJson): AutomationRunJson {
  const { steps = [], actions = [] } = run;
  const waiting = actions.filter(isForFailure);
  // With two ordinary actions and one for failure, the run has two steps and the task is created.
  // The third step then exceeds the two, so a later call returns the run unchanged.
  if (!waiting.length || steps.length > goesAtOnce(run).length) return run;
  return waiting.reduce((current, action) => attempt(context, current, action), run);
}

/** Called when the channel reports later that a message of a run was not delivered. */
export function messageFailed(context: Context, runId: string): void {
  const run = runsOf(context).find(runId);
  if (!run?.endedAt) return;
  const made = makeUpFor(context, run);
  // The report names the run, not a single message, so its message steps without an error are all
  // marked. Those that failed earlier keep their own reason.
  const steps = made.steps?.map((step) =>
    isMessage(step) && !step.error ? { ...step, error: "A mensagem não chegou ao cliente." } : step,
  );
  runsOf(context).update(
    runId,
    { ...made, steps, outcome: run.outcome === "failed" ? "failed" : "partial" },
    { version: false },
  );
}

/**
 * Handing over is a setting of the rule and not one of its actions, so its step has no action type
 * of its own.
 */
const TAKES_OVER = "AUTOMATION_ACTION_TYPE_UNSPECIFIED";

function handOver(
  context: Context,
  run: AutomationRunJson,
  item: CaseJson,
  { agentId = "" }: AutomationJson,
): AutomationRunJson {
  const step = { type: TAKES_OVER } as const;
  try {
    // Thrown inside the `try`, so that a missing assistant becomes a failed step and the run still
    // gets its outcome.
    if (!outside.takeOver) throw invalid("Nenhum assistente pode continuar a conversa.");
    context.transaction(() => outside.takeOver!(context, item, agentId));
    return noteStep(context, run, { ...step, text: "A IA continua a conversa" });
  } catch (error) {
    return noteStep(context, run, { ...step, error: reasonOf(error) });
  }
}

// --- Webhooks and AI messages

/** The body of a webhook call. The run's id is sent in the header as idempotency key. */
function letter({ rule, run, item, visitor }: Subject): string {
  const {
    id,
    number,
    title,
    status,
    priority,
    tags,
    departmentName,
    operatorName,
    visitorName,
    visitorEmail,
    visitorPhone,
    lastMessagePreview,
  } = item ?? {};
  // The visitor is sent only for runs without a case. Fields without a value are left out of the
  // JSON.
  return JSON.stringify({
    event: rule.event,
    automation: { id: rule.id, name: rule.name },
    run: run.id,
    ...(item && {
      case: {
        id,
        number,
        title,
        status,
        priority,
        tags,
        departmentName,
        operatorName,
        lastMessage: lastMessagePreview,
      },
      contact: { name: visitorName, email: visitorEmail, phone: visitorPhone },
    }),
    ...(!item &&
      visitor && {
        visitor: { id: visitor.id, name: visitor.name, page: visitor.currentPage, pageTitle: visitor.currentPageTitle },
      }),
  });
}

async function call(subject: Subject, url: string): Promise<string> {
  // The key adds the position of the step to the run's id, so two webhooks of one run get
  // different keys.
  const headers = {
    "content-type": "application/json",
    "idempotency-key": `${subject.run.id}-${subject.run.steps?.length ?? 0}`,
  };
  const result = await outside.post(url, headers, Buffer.from(letter(subject))).catch((error: Error) => {
    throw invalid(`O webhook não respondeu: ${error.message}`);
  });
  // A status of 204 passes, while a 302 counts as an error just like a 500.
  if (result.status >= 300) throw invalid(`O webhook respondeu com o erro ${result.status}.`);
  return `Webhook chamado (${result.status})`;
}

/**
 * Calls the webhook or AI outside a transaction, as the answer may take long. What changes data is
 * put into `finish`, which `settle` runs together with the step.
 */
async function goOutside(store: Store, orgId: string, id: string): Promise<void> {
  const context = new Context(store, { orgId });
  const run = runsOf(context).get(id);
  const { type, params: [first = ""] = [] } = goesAtOnce(run)[run.steps?.length ?? 0]!;
  const subject = subjectOf(context, run);
  // Changes that follow from the answer, stored in one transaction with the step.
  let finish = () => "";
  try {
    if (shortAction(type) === "WEBHOOK") {
      const text = await call(subject, first);
      finish = () => text;
    } else {
      if (!subject.item) throw invalid("Não há um atendimento aberto.");
      if (!outside.write) throw invalid("Nenhum assistente pode escrever esta mensagem.");
      // Asked before the AI writes, to spare a call whose text would not be sent. It is asked
      // again in `finish`, because the conversation may change meanwhile. Either reason becomes
      // the text of the step, not an error.
      const reason = whySilent(context, subject, true);
      const agentId = subject.rule.agentId || defaultAgent(context);
      const { text, name } = reason
        ? { text: "", name: "" }
        : await outside.write(context, subject.item, first, agentId);
      finish = () => {
        const current = subjectOf(context, run);
        const silence =
          reason ||
          whySilent(context, current, true) ||
          whyTooLate(context, subject, { ...current, isOutrun: isOutrun(context, run) });
        if (silence) return silence;
        say(context, current, text, { bot: name });
        return "Mensagem da IA enviada";
      };
    }
  } catch (error) {
    // Thrown again inside `settle`, so a failed call is recorded the same way as a failed change.
    finish = () => {
      throw error;
    };
  }
  // If the store was closed during the call, the entry stays in it and is taken up at the next
  // start.
  if (store.isOpen) settle(context, id, type, finish);
}

const isPlain = ({ branch, repetition }: AutomationRunJson): boolean => !branch && !repetition;
/** Whether a newer run of the same rule answers the customer's newer message. */
const isOutrun = (context: Context, run: AutomationRunJson): boolean => {
  const { id, automationId, caseId } = run;
  const since = runsOf(context).list({
    match: { automationId, caseId },
    conditions: [{ fieldName: "id", operator: "GT", value: id! }],
  });
  // Relies on later runs having greater ids. A newer run whose message failed does not count, so
  // the older answer is still sent.
  return (
    isPlain(run) && since.some((other) => isPlain(other) && !other.steps?.some((step) => isMessage(step) && step.error))
  );
};

/**
 * Prefers an active support agent, then takes another active one. Without either, the empty id is
 * passed on to `write`.
 */
const defaultAgent = (context: Context): string =>
  context.records(AgentSchema).first({ match: { isActive: true, category: "AGENT_CATEGORY_SUPPORT" } })?.id ??
  context.records(AgentSchema).first({ match: { isActive: true } })?.id ??
  "";

/**
 * Ends an outside action and goes on with the run in one transaction. The inner transaction undoes
 * only the changes of `finish` if it fails, while the removed entry and the error step remain.
 */
function settle(context: Context, id: string, type: AutomationStepJson["type"], finish: () => string): void {
  context.transaction(() => {
    // Must come before `goOn`: if the next action calls outside as well, that stores a new entry
    // under the same id, which a later removal would delete.
    context.store.remove(OUTSIDE, "", id);
    const run = runsOf(context).get(id);
    try {
      context.transaction(() => noteStep(context, run, { type, text: finish() }));
    } catch (error) {
      noteStep(context, run, { type, error: reasonOf(error) });
    }
    goOn(context, id);
  });
}

// Takes up calls cut off by a stop. A webhook is not called again but gets an error step, and the
// run continues. An AI message is written anew, since its text is sent only in the transaction
// that also removes the entry.
atStart((store) => {
  if (store.readOnly) return;
  for (const { id, data } of store.list(OUTSIDE, "")) {
    const orgId = String(data.orgId);
    const context = new Context(store, { orgId });
    const run = runsOf(context).find(id);
    const action = run && goesAtOnce(run)[run.steps?.length ?? 0];
    // The run is gone or has no ordinary action left, so the entry has nothing to resume.
    if (!action) store.remove(OUTSIDE, "", id);
    else if (shortAction(action.type) === "WEBHOOK") {
      settle(context, id, action.type, () => {
        throw invalid("O sistema parou durante a chamada: não se sabe se o webhook a recebeu.");
      });
    } else setImmediate(() => void goOutside(store, orgId, id).catch(console.error));
  }
});
