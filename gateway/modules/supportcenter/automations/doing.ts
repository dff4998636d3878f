/** The actions of automations, one after the other. An action that cannot be done throws; the run records that and continues. */
import type {
  AutomationActionJson,
  AutomationJson,
  AutomationRunJson,
  AutomationStepJson,
} from "#schema/supportcenter/automation/automation_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import {
  CONVITE,
  fieldOf,
  MESSAGE_FAILED,
  shortAction,
  type ActionName,
} from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import { shortName } from "../../../../src/modules/supportcenter/shared/preview.ts";
import { priorities } from "../../../../src/modules/supportcenter/shared/states.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { members } from "../../../core/notifications.ts";
import { sendMail } from "../../../core/outbox.ts";
import { createActivity, dueIn } from "../../crm/shared/activities.ts";
import { staffIdsOf } from "../../people/shared/sellers.ts";
import { tellVisitor } from "../calls/calls.ts";
import { changeCase, isActive, isOpen, now, numberText, type Author } from "../cases.ts";
import { visitorsOf } from "../contacts.ts";
import { ANSWERS, hasHeardRule, sayByItself } from "../ownWords.ts";
import { consoles } from "../presence.ts";
import { colleague, take } from "../routing.ts";
import { lastWay, type Answer } from "../sending.ts";
import { resolveCase, transferCase } from "../steps.ts";

/** What an automation acts on: a conversation, or a visitor of the site. */
export interface Subject {
  rule: AutomationJson;
  run: AutomationRunJson;
  item?: CaseJson;
  visitor?: VisitorJson;
}

const doer = ({ name }: AutomationJson) => ({ name: `A automação "${name}"` });

function caseOf({ item }: Subject): CaseJson {
  if (!item) throw invalid("Não há um atendimento aberto.");
  return item;
}

/** The author of an automation's message: a certain operator, the case's operator, or else the company. */
function voice(
  context: Context,
  { sender, senderOperatorId = "" }: AutomationJson,
  item: CaseJson,
): Pick<Answer, "author" | "bot"> {
  const id = sender === "OPERATOR" ? senderOperatorId : sender === "RESPONSIBLE" ? (item.operatorId ?? "") : "";
  const user = id ? members(context).find((member) => member.id === id) : undefined;
  const author: Author | undefined = user && {
    authorType: "CASE_AUTHOR_TYPE_OPERATOR",
    authorId: user.id,
    authorName: user.name,
    authorAvatar: user.avatarLink,
  };
  return author ? { author } : { bot: "Resposta automática" };
}

/** Sends a message on the channel on which the customer wrote last. */
export function say(context: Context, subject: Subject, content: string, as?: Pick<Answer, "bot">): void {
  const item = caseOf(subject);
  const own = voice(context, subject.rule, item);
  sayByItself(context, item, {
    content,
    ...lastWay(context, item),
    ...(own.author ? own : (as ?? own)),
    facts: {
      automation_run: subject.run.id!,
      ...((as || answersWords(subject.rule) || subject.run.branch === "reply") && { [ANSWERS]: "true" }),
    },
  });
}

const absence: (string | undefined)[] = [fieldOf("BUSINESS_HOURS"), fieldOf("OPERATORS_ONLINE")];
const anyQuestion: (string | undefined)[] = [...absence, fieldOf("CHANNEL"), fieldOf("DAY_OF_WEEK")];

/** Whether the rule only says that nobody is available. The channel's automatic reply does the same. */
export const saysAbsence = ({ conditions = [] }: AutomationJson): boolean =>
  conditions.every(({ field }) => anyQuestion.includes(field)) &&
  conditions.some(({ field, values }) => absence.includes(field) && values?.includes("false"));

const isForAbsence = ({ rule, run }: Subject): boolean => !run.branch && !run.repetition && saysAbsence(rule);

/** Whether the rule has a condition on the customer's text, so that its message is an answer to it. */
export const answersWords = ({ conditions = [] }: AutomationJson): boolean =>
  conditions.some(({ field }) => field === fieldOf("AI_INTENT"));

/** Whether the rule reminds a customer who has waited, instead of reacting to a new message. */
export const isReminder = ({ conditions = [], delaySeconds }: AutomationJson): boolean =>
  Boolean(delaySeconds) || conditions.some(({ field }) => field === fieldOf("SECONDS_WAITING"));

const SAID = "Mensagem enviada";
const UNSAID = "Mensagem não enviada:";
/** Whether a step's message was sent and not reported as undelivered. */
const isSaid = ({ text, error }: AutomationStepJson) => !error && !text?.startsWith(UNSAID);
/** Whether a message of the run was not sent, so that no reply to it can come. */
export const wasSilent = ({ steps = [] }: AutomationRunJson): boolean =>
  steps.some((step) => isMessage(step) && !isSaid(step));

/** Whether the run's question was sent. Before that (an AI may still be writing it), a message of the customer is no reply. */
export const hasAsked = ({ steps = [], actions = [] }: AutomationRunJson): boolean =>
  !actions.some(isMessage) || steps.some((step) => isMessage(step) && isSaid(step));

/** Why the run must not send its message, or "". A customer gets one automatic answer to each of his messages. */
export function whySilent(context: Context, { rule, run, item }: Subject, isByAi = false): string {
  if (!item || run.branch || run.repetition || isReminder(rule)) return "";
  // The rule may have waited, such as for the choice of a department.
  if (!item.waitingSince) return `${UNSAID} o cliente já foi atendido`;
  const isAnswer = !isByAi && answersWords(rule);
  if (item.botActive && !isAnswer) return `${UNSAID} um assistente está atendendo`;
  // The customer was asked for a department, or told that nobody is available.
  const isNoticed = [item.autoRepliedAt, isByAi ? undefined : item.triageAskedAt].some(
    (time) => time && Date.parse(time) >= Date.parse(item.lastVisitorMessageAt ?? ""),
  );
  return hasHeardRule(context, item.id!, run.id) || (isNoticed && !isAnswer)
    ? `${UNSAID} o cliente já recebeu uma resposta automática`
    : "";
}

/** Why the message that an AI was asked to write is no longer needed, or "": the conversation may have gone on meanwhile. */
export function whyTooLate(
  context: Context,
  { item: before }: Subject,
  { item, run, isOutrun }: Subject & { isOutrun: boolean },
): string {
  if (!before || !item) return "";
  const isTaken =
    item.operatorId && item.operatorId !== before.operatorId && consoles.isOpen(context.orgId, item.operatorId);
  if (isTaken || Date.parse(item.lastAnswerAt ?? "") >= Date.parse(run.startedAt!))
    return `${UNSAID} o cliente já foi atendido`;
  if (isOpen(before) && !isOpen(item)) return `${UNSAID} o atendimento já foi encerrado`;
  return isOutrun ? `${UNSAID} o cliente escreveu de novo, e a resposta é a isso` : "";
}

const tagsIn = (params: readonly string[]) => [...new Set(params.map((tag) => tag.trim()).filter(Boolean))];

type Doing = (context: Context, subject: Subject, params: string[]) => string;

/** Actions that are done at once. Webhooks and AI messages take longer: see `running.ts`. */
const doings: Partial<Record<ActionName, Doing>> = {
  SEND_MESSAGE(context, subject, [text = ""]) {
    const { item, run } = subject;
    const isAbsence = item !== undefined && isForAbsence(subject);
    // A run that has sent its first message also sends the others.
    if (!run.steps?.some((step) => step.text === SAID)) {
      if (isAbsence && item?.botActive) return `${UNSAID} um assistente está atendendo`;
      if (isAbsence && item?.autoRepliedAt) return `${UNSAID} o cliente já recebeu uma resposta automática`;
      const reason = whySilent(context, subject);
      if (reason) return reason;
    }
    say(context, subject, text);
    if (isAbsence) changeCase(context, item!.id!, { autoRepliedAt: now() });
    return SAID;
  },
  OPEN_CHAT(context, { visitor, rule }, [text = ""]) {
    if (!visitor) throw invalid("O visitante já saiu do site.");
    // The site shows one invitation in each visit, whichever rule sends it.
    if (visitor.inviteShownAt) return "Convite não mostrado: ele já recebeu um nesta visita";
    tellVisitor(context, visitor.id!, "invite", { text: text.trim() || CONVITE, automation_id: rule.id });
    visitorsOf(context).update(
      visitor.id!,
      { ...visitorsOf(context).get(visitor.id!), inviteShownAt: now() },
      { version: false },
    );
    return "Convite mostrado";
  },
  ASSIGN_DEPARTMENT(context, subject, [id = "", name = ""]) {
    const item = caseOf(subject);
    const department = context.records(DepartmentSchema).find(id);
    if (!department) throw invalid(`O departamento "${name}" não existe mais.`);
    if (item.departmentId === id && !item.triageMode) return `Já estava em ${department.name}`;
    transferCase(context, item, { department }, doer(subject.rule));
    return `Passou para ${department.name}`;
  },
  ASSIGN_OPERATOR(context, subject, [id = "", name = ""]) {
    const item = caseOf(subject);
    const operator = context.records(OperatorSchema).find(id);
    if (!operator || !isActive(operator)) throw invalid(`O operador "${operator?.name ?? name}" não atende mais.`);
    const user = colleague(context, operator.userId);
    if (item.operatorId === user.id) return `Já estava com ${shortName(user.name)}`;
    take(context, item, user, `${doer(subject.rule).name} passou o atendimento para ${shortName(user.name)}`);
    return `Passou para ${shortName(user.name)}`;
  },
  SET_PRIORITY(context, subject, [value]) {
    const priority = priorities.find((one) => String(one.value) === value);
    if (!priority) throw invalid("A prioridade não existe.");
    changeCase(context, caseOf(subject).id!, { priority: priority.name });
    return `Prioridade ${priority.text.toLowerCase()}`;
  },
  ADD_TAG(context, subject, params) {
    const { id = "", tags = [] } = caseOf(subject);
    const known = new Set(tags.map(fold));
    changeCase(context, id, { tags: [...tags, ...tagsIn(params).filter((tag) => !known.has(fold(tag)))] });
    return `Etiquetas: ${tagsIn(params).join(", ")}`;
  },
  REMOVE_TAG(context, subject, params) {
    const { id = "", tags = [] } = caseOf(subject);
    const gone = new Set(tagsIn(params).map(fold));
    changeCase(context, id, { tags: tags.filter((tag) => !gone.has(fold(tag))) });
    return `Sem as etiquetas: ${tagsIn(params).join(", ")}`;
  },
  RESOLVE(context, subject) {
    const item = caseOf(subject);
    if (!isOpen(item)) return "Já estava encerrado";
    resolveCase(context, item, doer(subject.rule));
    return "Atendimento resolvido";
  },
  NOTIFY_EMAIL(context, { rule, item, visitor }, params) {
    const addresses = [...new Set(params.map((address) => address.trim().toLowerCase()).filter(Boolean))];
    const who = item?.visitorName || visitor?.name || "Um visitante do site";
    const text = item
      ? `${who}: ${item.lastMessagePreview ?? ""}`
      : `${who} está em ${visitor?.currentPageTitle || visitor?.currentPage || "uma página do site"}.`;
    const action = item
      ? { text: "Abrir o atendimento", path: `/atendimentos/${item.number}` }
      : { text: "Ver os visitantes", path: "/atendimentos/visitantes" };
    sendMail(
      context,
      ...addresses.map((to) => ({
        to,
        subject: `${rule.name}${item ? ` (atendimento ${numberText(item)})` : ""}`,
        text,
        action,
      })),
    );
    return `E-mail para ${addresses.join(", ")}`;
  },
  CREATE_TASK(context, subject, [title = "", due = ""]) {
    const { personId, operatorId = "", number, visitorName } = caseOf(subject);
    const operator = context.users.find(operatorId);
    createActivity(context, {
      type: "ACTIVITY_TYPE_TASK",
      title: title.trim().slice(0, 200),
      personId,
      dueAt: dueIn(Math.max(0, Number.parseInt(due, 10) || 0)).toISOString(),
      responsibleId: operator && staffIdsOf(context, operator)[0],
      content: `Atendimento #${number}${visitorName ? ` com ${visitorName}` : ""}`,
    });
    return `Tarefa: ${title}`;
  },
};

export const isOutside = ({ type }: AutomationActionJson): boolean => !doings[shortAction(type)];
/** Whether the action is only done if a message is not delivered. */
export const isForFailure = ({ type, params = [] }: AutomationActionJson): boolean =>
  shortAction(type) === "CREATE_TASK" && params[2] === MESSAGE_FAILED;
export const isMessage = ({ type }: { type?: string }): boolean =>
  ["SEND_MESSAGE", "AI_MESSAGE"].includes(shortAction(type));

export const doHere = (context: Context, subject: Subject, { type, params = [] }: AutomationActionJson): string =>
  doings[shortAction(type)]!(context, subject, params);
