/**
 * Automations: what the support center does by itself when a customer writes or looks around on the site. Their words,
 * what each event allows, and when conditions hold; for both sides.
 */
import type {
  AutomationActionJson,
  AutomationActionTypeJson,
  AutomationConditionFieldJson,
  AutomationConditionJson,
  AutomationEventJson,
  AutomationJson,
  AutomationOperatorJson,
  AutomationReplyBranchJson,
} from "#schema/supportcenter/automation/automation_pb.js";
import { WEEKDAYS } from "../../../core/format/calendar.ts";
import { fold } from "../../../core/format/text.ts";
import { isEmailAddress } from "../../messages/shared/addresses.ts";
import { CHANNEL_KINDS } from "./channelKinds.ts";
import { isSameWord, wordsIn } from "./replyWords.ts";
import { priorities, statuses } from "./states.ts";

/**
 * Cuts the prefix off an enum name at the type level: "AUTOMATION_EVENT_CASE_CREATED" becomes
 * "CASE_CREATED", and a name without the prefix becomes never. The three types below leave out
 * UNSPECIFIED, so the tables keyed by them need no entry for it.
 */
type Short<Name extends string, Prefix extends string> = Name extends `${Prefix}${infer Rest}` ? Rest : never;
type EventName = Exclude<Short<AutomationEventJson, "AUTOMATION_EVENT_">, "UNSPECIFIED">;
export type FieldName = Exclude<Short<AutomationConditionFieldJson, "AUTOMATION_CONDITION_FIELD_">, "UNSPECIFIED">;
export type ActionName = Exclude<Short<AutomationActionTypeJson, "AUTOMATION_ACTION_TYPE_">, "UNSPECIFIED">;

/**
 * A condition with nothing left out. Values are strings whatever the field, such as "30" for
 * seconds or "true" for yes, because they are compared as text or turned into numbers only in
 * esperaDaCondicao.
 */
export interface Condicao {
  field: AutomationConditionFieldJson;
  operator: AutomationOperatorJson;
  values: string[];
}

/**
 * The meaning of params goes by position and depends on the type. A message has its text first, an
 * assignment has the id and then perhaps the name, and CREATE_TASK may carry MESSAGE_FAILED in
 * third place.
 */
export interface Acao {
  type: AutomationActionTypeJson;
  params: string[];
}

/** What follows a reply that says one of the phrases. */
interface RespostaEsperada {
  label: string;
  /**
   * Phrases by which the customer picks this branch. A rule that waits for a reply needs at least
   * one that is not blank, or falhaDaRegra refuses it.
   */
  words: string[];
  actions: Acao[];
}

/**
 * These five are taken out of the generated type and put back with entries whose fields are all
 * present, so that code working on a rule needs no defaults of its own.
 */
type Lists = "conditions" | "actions" | "replyBranches" | "elseActions" | "silentActions";
export interface RegraAutomacao extends Omit<
  Required<AutomationJson>,
  "id" | Lists | "createdAt" | "updatedAt" | "lastRunAt" | "lastOutcome"
> {
  /**
   * Null in a rule made by novaRegraAutomacao, which has no id to give.
   */
  id: string | null;
  conditions: Condicao[];
  actions: Acao[];
  replyBranches: RespostaEsperada[];
  elseActions: Acao[];
  silentActions: Acao[];
  lastRunAt?: string;
  lastOutcome?: string;
}

/** Names by id, as far as the screen has loaded them. */
export interface Nomes {
  /**
   * A missing map and a missing entry are both allowed here. The summaries then fall back to the
   * id or to a general word.
   */
  departments?: Record<string, string>;
  operators?: Record<string, string>;
  channels?: Record<string, string>;
  widgets?: Record<string, string>;
  /** By user id. */
  senders?: Record<string, string>;
}

interface Opcao {
  value: string;
  text: string;
}

/**
 * The prefixes must match the generated enum names exactly: the template types of the helpers
 * below are checked against those names.
 */
const EVENT = "AUTOMATION_EVENT_";
const FIELD = "AUTOMATION_CONDITION_FIELD_";
const ACTION = "AUTOMATION_ACTION_TYPE_";
const eventName = (name: EventName): AutomationEventJson => `${EVENT}${name}`;
export const fieldOf = (name: FieldName): AutomationConditionFieldJson => `${FIELD}${name}`;
export const actionOf = (name: ActionName): AutomationActionTypeJson => `${ACTION}${name}`;
/**
 * The cast checks nothing. An empty or unknown string comes through as it is, so look the result
 * up with "?." wherever the field or type may come from stored data.
 */
export const shortField = (field = ""): FieldName => field.replace(FIELD, "") as FieldName;
export const shortAction = (type = ""): ActionName => type.replace(ACTION, "") as ActionName;

/**
 * Goes in the third param of a CREATE_TASK action; resumoAcao then adds that the task is for when
 * the message fails.
 */
export const MESSAGE_FAILED = "ON_FAILURE";
export const CONVITE = "Olá! Posso ajudar você a encontrar alguma coisa?";
const SEM_RESPOSTA =
  "Obrigado por esperar! Todos os nossos atendentes estão ocupados, e um deles responde em instantes.";

// --- Options

const yesNo: Opcao[] = [
  { value: "true", text: "sim" },
  { value: "false", text: "não" },
];
/**
 * Turns the numbers of a table into strings, since conditions and params hold strings: a priority
 * of 4 is offered, stored and compared as "4".
 */
const fromTable = (table: readonly { value: number; text: string }[]): Opcao[] =>
  table.map(({ value, text }) => ({ value: String(value), text }));
export const opcoesCanal: Opcao[] = CHANNEL_KINDS.map(({ value, label }) => ({ value: String(value), text: label }));
export const opcoesPrioridade = fromTable(priorities);
const opcoesStatus = fromTable(statuses);
/**
 * The value is the position of the name in WEEKDAYS, so the order of that list decides what a
 * stored day means.
 */
const opcoesDiaSemana: Opcao[] = WEEKDAYS.map((name, day) => ({ value: String(day), text: name.toLowerCase() }));
const opcoesSimNao = yesNo;
const opcoesHorario: Opcao[] = [
  { value: "true", text: "dentro do expediente" },
  { value: "false", text: "fora do expediente" },
];

/**
 * Decides three things at once: which operators a field offers, what falhaDaRegra takes for a
 * complete value, and how esperaDaCondicao compares. A new kind has to be handled in all three.
 */
type Kind = "choice" | "id" | "seconds" | "text" | "words";
interface FieldTraits {
  text: string;
  kind: Kind;
  options?: Opcao[];
}

/**
 * Being a Record over FieldName, this stops compiling when the schema gains a field without an
 * entry here. Fields with options are of kind "choice"; for those an empty list of values counts
 * as "true".
 */
export const camposCondicao: Record<FieldName, FieldTraits> = {
  CHANNEL: { text: "Canal", kind: "choice", options: opcoesCanal },
  PRIORITY: { text: "Prioridade", kind: "choice", options: opcoesPrioridade },
  STATUS: { text: "Situação", kind: "choice", options: opcoesStatus },
  DAY_OF_WEEK: { text: "Dia da semana", kind: "choice", options: opcoesDiaSemana },
  OPERATORS_ONLINE: { text: "Há alguém disponível para atender", kind: "choice", options: opcoesSimNao },
  OPEN_DEAL: { text: "Cliente com oportunidade aberta", kind: "choice", options: opcoesSimNao },
  BUSINESS_HOURS: { text: "Horário", kind: "choice", options: opcoesHorario },
  DEPARTMENT_ID: { text: "Departamento", kind: "id" },
  OPERATOR_ID: { text: "Operador", kind: "id" },
  AI_INTENT: { text: "O cliente fala de", kind: "words" },
  VISITOR_PAGE_URL: { text: "Endereço da página", kind: "text" },
  VISITOR_PAGE_TITLE: { text: "Título da página", kind: "text" },
  VISITOR_SECONDS_ON_PAGE: { text: "Segundos na página", kind: "seconds" },
  SECONDS_WAITING: { text: "Segundos sem resposta", kind: "seconds" },
};

const operatorTexts: Record<AutomationOperatorJson, string> = {
  EQ: "é",
  NEQ: "não é",
  GT: "mais de",
  GTE: "a partir de",
  LT: "menos de",
  LTE: "até",
  CONTAINS: "contém",
};
/**
 * What the screen may offer for each kind. For "words" the operator makes no difference later on:
 * esperaDaCondicao tests such a field by its phrases before it looks at any operator.
 */
const operatorsOf: Record<Kind, AutomationOperatorJson[]> = {
  choice: ["EQ", "NEQ"],
  id: ["EQ", "NEQ"],
  seconds: ["GT", "GTE", "LT", "LTE"],
  text: ["CONTAINS", "EQ", "NEQ"],
  words: ["CONTAINS"],
};
/**
 * A field that has no entry in camposCondicao is treated as text and gets CONTAINS, EQ and NEQ.
 */
export const operadoresDoCampo = (field: string): { value: AutomationOperatorJson; text: string }[] =>
  operatorsOf[camposCondicao[shortField(field)]?.kind ?? "text"].map((value) => ({
    value,
    text: operatorTexts[value],
  }));

/**
 * The "as const" keeps each name a literal, which actionOf needs for its parameter. falhaDaRegra
 * also searches this list, so an action type without a row here is refused in every rule.
 */
export const tiposAcao: { value: AutomationActionTypeJson; text: string; icon: string }[] = (
  [
    ["SEND_MESSAGE", "Enviar mensagem", "ri-chat-1-line"],
    ["OPEN_CHAT", "Convidar para o chat", "ri-chat-smile-2-line"],
    ["AI_MESSAGE", "Mensagem escrita pela IA", "ri-sparkling-line"],
    ["ASSIGN_DEPARTMENT", "Passar para um departamento", "ri-organization-chart"],
    ["ASSIGN_OPERATOR", "Passar para um operador", "ri-user-received-line"],
    ["SET_PRIORITY", "Mudar a prioridade", "ri-flag-line"],
    ["ADD_TAG", "Colocar etiquetas", "ri-price-tag-3-line"],
    ["REMOVE_TAG", "Tirar etiquetas", "ri-price-tag-line"],
    ["RESOLVE", "Resolver o atendimento", "ri-check-double-line"],
    ["NOTIFY_EMAIL", "Avisar por e-mail", "ri-mail-send-line"],
    ["WEBHOOK", "Chamar um webhook", "ri-links-line"],
    ["CREATE_TASK", "Criar uma tarefa", "ri-task-line"],
  ] as const
).map(([name, text, icon]) => ({ value: actionOf(name), text, icon }));

/**
 * One array shared by the two case events, so a change made to it through one event would show in
 * the other. The visitor fields are absent, as they belong to browsing.
 */
const onCases: FieldName[] = [
  "CHANNEL",
  "AI_INTENT",
  "BUSINESS_HOURS",
  "OPERATORS_ONLINE",
  "SECONDS_WAITING",
  "DAY_OF_WEEK",
  "DEPARTMENT_ID",
  "OPERATOR_ID",
  "STATUS",
  "PRIORITY",
  "OPEN_DEAL",
];
/**
 * Lacks OPEN_CHAT, which only the browsing event allows. Shared by both case events, like onCases.
 */
const toCases: ActionName[] = [
  "SEND_MESSAGE",
  "AI_MESSAGE",
  "ASSIGN_DEPARTMENT",
  "ASSIGN_OPERATOR",
  "SET_PRIORITY",
  "ADD_TAG",
  "REMOVE_TAG",
  "RESOLVE",
  "CREATE_TASK",
  "NOTIFY_EMAIL",
  "WEBHOOK",
];

/**
 * What an event permits. mudaEvento uses these traits to trim a rule that moves to another event,
 * and falhaDaRegra uses the two lists to refuse what does not belong.
 */
export interface Evento {
  value: AutomationEventJson;
  text: string;
  conditions: FieldName[];
  actions: ActionName[];
  /**
   * Without it mudaEvento sets the delay to 0 and switches the send window off.
   */
  takesDelay: boolean;
  /**
   * When false, a rule that moves to this event with no delay is given one of 3600 seconds.
   */
  mayActAtOnce: boolean;
  takesRetries: boolean;
  /**
   * Set for somebody who is only looking around. mudaEvento then clears what concerns a case:
   * departments, channels, replies and sender.
   */
  isVisit: boolean;
}

/**
 * The first entry is also the fallback of eventoDaRegra, so its place matters.
 */
export const eventos: Evento[] = [
  {
    value: eventName("CASE_CREATED"),
    text: "Quando um cliente abre um atendimento",
    conditions: onCases,
    actions: toCases,
    takesDelay: true,
    mayActAtOnce: true,
    takesRetries: true,
    isVisit: false,
  },
  {
    value: eventName("MESSAGE_CREATED"),
    text: "Quando um cliente escreve",
    conditions: onCases,
    actions: toCases,
    takesDelay: true,
    mayActAtOnce: true,
    takesRetries: true,
    isVisit: false,
  },
  {
    value: eventName("VISITOR_BROWSING"),
    text: "Quando alguém navega no site",
    conditions: [
      "VISITOR_SECONDS_ON_PAGE",
      "VISITOR_PAGE_URL",
      "VISITOR_PAGE_TITLE",
      "OPERATORS_ONLINE",
      "BUSINESS_HOURS",
      "DAY_OF_WEEK",
    ],
    actions: ["OPEN_CHAT", "NOTIFY_EMAIL", "WEBHOOK"],
    takesDelay: false,
    mayActAtOnce: true,
    takesRetries: false,
    isVisit: true,
  },
];
/**
 * A missing or unknown event is read as the first entry, CASE_CREATED. Callers therefore get an
 * Evento in every case and need no check.
 */
export const eventoDaRegra = ({ event }: { event?: string }): Evento =>
  eventos.find(({ value }) => value === event) ?? eventos[0]!;

/** Waiting for the business hours makes sense for what waits anyway; an answer to "good evening" comes at once or never. */
export const podeUsarJanela = (rule: { event?: string; delaySeconds?: number }): boolean =>
  eventoDaRegra(rule).takesDelay && (rule.delaySeconds ?? 0) > 0;

// --- Rules

export const novaRegraAutomacao = (): RegraAutomacao => ({
  id: null,
  name: "",
  description: "",
  active: true,
  position: 0,
  event: eventName("CASE_CREATED"),
  conditions: [],
  matchAny: false,
  runOnce: false,
  actions: [],
  widgetConfigId: "",
  channels: [],
  channelIds: [],
  departmentIds: [],
  delaySeconds: 0,
  retryDelaysSeconds: [],
  sendWindow: false,
  agentId: "",
  aiTakesOver: false,
  sender: "COMPANY",
  senderOperatorId: "",
  waitReplySeconds: 0,
  replyBranches: [],
  elseActions: [],
  silentActions: [],
});

/**
 * Copies the params too, so that editing the copy leaves the source alone. An action without a
 * type becomes SEND_MESSAGE with no text, which actionFault then reports as unwritten.
 */
const copyActions = (actions: readonly AutomationActionJson[] = []): Acao[] =>
  actions.map(({ type = actionOf("SEND_MESSAGE"), params = [] }) => ({ type, params: [...params] }));
/**
 * Fills in what stored JSON leaves out: a condition with only values ["1"] becomes CHANNEL EQ "1".
 */
const copyConditions = (conditions: readonly AutomationConditionJson[] = []): Condicao[] =>
  conditions.map(({ field = fieldOf("CHANNEL"), operator = "EQ", values = [] }) => ({
    field,
    operator,
    values: [...values],
  }));
/**
 * Goes one level deeper than the other two, since each branch owns a list of actions as well as
 * its words.
 */
const copyBranches = (branches: readonly AutomationReplyBranchJson[] = []): RespostaEsperada[] =>
  branches.map(({ label = "", words = [], actions }) => ({ label, words: [...words], actions: copyActions(actions) }));

/** A record of its own; what a stored one leaves out gets its default. */
export function copiaRegra(rule: Partial<RegraAutomacao> | AutomationJson): RegraAutomacao {
  // Keys that are present but undefined are dropped first; in the spread below they would
  // overwrite the defaults of novaRegraAutomacao.
  const given = Object.fromEntries(Object.entries(rule).filter(([, value]) => value !== undefined)) as AutomationJson;
  // The order counts: defaults, then the given values, then fresh copies of the lists so that
  // nothing is shared with the source. A missing "active" means false here although a new rule
  // starts with true, because protobuf JSON normally leaves out a false boolean.
  return {
    ...novaRegraAutomacao(),
    ...(given as Partial<RegraAutomacao>),
    active: given.active ?? false,
    channels: [...(given.channels ?? [])],
    channelIds: [...(given.channelIds ?? [])],
    departmentIds: [...(given.departmentIds ?? [])],
    retryDelaysSeconds: [...(given.retryDelaysSeconds ?? [])],
    conditions: copyConditions(given.conditions),
    actions: copyActions(given.actions),
    replyBranches: copyBranches(given.replyBranches),
    elseActions: copyActions(given.elseActions),
    silentActions: copyActions(given.silentActions),
  };
}

/**
 * Takes the values as separate arguments; several of them mean "any of these", as with the words
 * of the "boleto" model.
 */
const condition = (field: FieldName, operator: AutomationOperatorJson, ...values: string[]): Condicao => ({
  field: fieldOf(field),
  operator,
  values,
});
/**
 * Called without params it gives an action that is still to be filled in, such as NOTIFY_EMAIL
 * with no address.
 */
const action = (type: ActionName, ...params: string[]): Acao => ({ type: actionOf(type), params });

/**
 * Starts a rule from one of two kinds, bound to a widget if one is given. modelosDeRegra calls
 * this while the module loads, so the constants and arrow functions used here must stand above
 * that list.
 */
export function regraInicial(kind: string, widgetConfigId = ""): RegraAutomacao {
  const rule = { ...novaRegraAutomacao(), widgetConfigId };
  if (kind === "convite") {
    return {
      ...rule,
      name: "Convite ativo para o diálogo",
      event: eventName("VISITOR_BROWSING"),
      conditions: [condition("VISITOR_SECONDS_ON_PAGE", "GTE", "30"), condition("OPERATORS_ONLINE", "EQ", "true")],
      actions: [action("OPEN_CHAT", CONVITE)],
    };
  }
  // With GT and 60 the rule holds from the 61st second of waiting, and only while an operator is
  // online.
  if (kind === "sem-resposta") {
    return {
      ...rule,
      name: "Mensagem automática se ninguém responder",
      event: eventName("MESSAGE_CREATED"),
      conditions: [condition("OPERATORS_ONLINE", "EQ", "true"), condition("SECONDS_WAITING", "GT", "60")],
      actions: [action("SEND_MESSAGE", SEM_RESPOSTA)],
    };
  }
  // An unknown kind is no error: it gives a blank rule that keeps the widget.
  return rule;
}

/**
 * The rule is complete, with defaults filled in; name and usesAi are derived from it by model, so
 * they cannot drift apart from it.
 */
interface ModeloDeRegra {
  id: string;
  name: string;
  category: string;
  description: string;
  icon: string;
  rule: RegraAutomacao;
  usesAi: boolean;
}

/**
 * Builds a template from the few fields that differ from a new rule.
 */
const model = (
  id: string,
  category: string,
  icon: string,
  description: string,
  rule: Partial<RegraAutomacao>,
): ModeloDeRegra => {
  // "active" has to be passed in, because copiaRegra reads a missing one as false. It stands
  // before the spread, so a template may still set it otherwise.
  const whole = copiaRegra({ active: true, ...rule });
  return { id, name: whole.name, category, description, icon, rule: whole, usesAi: regraUsaIa(whole) };
};
/**
 * Seconds in a day: 24 × 3600.
 */
const DAY = 86_400;

/**
 * Built once when the module loads and shared by all readers; take a rule through regraDoModelo,
 * which copies it. Some templates leave a choice open, such as the department in "boleto" or the
 * address in "espera-longa", and falhaDaRegra names the gap until it is filled.
 */
export const modelosDeRegra: readonly ModeloDeRegra[] = [
  model(
    "convite",
    "Site",
    "ri-chat-smile-2-line",
    "Chama para conversar quem já está há meio minuto na mesma página.",
    regraInicial("convite"),
  ),
  model("preco", "Site", "ri-money-dollar-circle-line", "Ajuda quem compara preços antes que ele saia do site.", {
    name: "Ajuda na página de preços",
    event: eventName("VISITOR_BROWSING"),
    conditions: [
      condition("VISITOR_PAGE_URL", "CONTAINS", "precos"),
      condition("VISITOR_SECONDS_ON_PAGE", "GTE", "20"),
    ],
    actions: [action("OPEN_CHAT", "Ficou com alguma dúvida sobre os preços? Pergunte por aqui.")],
  }),
  model(
    "sem-resposta",
    "Espera",
    "ri-timer-line",
    "Avisa o cliente que ainda espera depois de um minuto.",
    regraInicial("sem-resposta"),
  ),
  model("fora-do-expediente", "Espera", "ri-moon-line", "Diz à noite e no fim de semana quando alguém vai responder.", {
    name: "Resposta fora do expediente",
    conditions: [condition("BUSINESS_HOURS", "EQ", "false")],
    runOnce: true,
    actions: [
      action("SEND_MESSAGE", "Recebemos a sua mensagem! Estamos fora do expediente e respondemos assim que voltarmos."),
      action("ADD_TAG", "fora do expediente"),
    ],
  }),
  model(
    "espera-longa",
    "Espera",
    "ri-alarm-warning-line",
    "Dá prioridade a quem espera há dez minutos e avisa a gerência.",
    {
      name: "Espera longa vira urgente",
      event: eventName("MESSAGE_CREATED"),
      conditions: [condition("SECONDS_WAITING", "GTE", "600")],
      runOnce: true,
      actions: [action("SET_PRIORITY", "4"), action("NOTIFY_EMAIL")],
    },
  ),
  model(
    "boleto",
    "Organização",
    "ri-file-list-3-line",
    "Quem fala de boleto, nota ou pagamento vai direto para o financeiro.",
    {
      name: "Boletos para o financeiro",
      event: eventName("MESSAGE_CREATED"),
      conditions: [condition("AI_INTENT", "CONTAINS", "boleto", "nota fiscal", "pagamento")],
      runOnce: true,
      actions: [action("ASSIGN_DEPARTMENT"), action("ADD_TAG", "financeiro")],
    },
  ),
  model(
    "cancelamento",
    "Organização",
    "ri-error-warning-line",
    "Marca quem quer cancelar, para que um responsável fale com ele logo.",
    {
      name: "Pedido de cancelamento",
      event: eventName("MESSAGE_CREATED"),
      conditions: [condition("AI_INTENT", "CONTAINS", "cancelar", "reclamação")],
      runOnce: true,
      actions: [
        action("SET_PRIORITY", "3"),
        action("ADD_TAG", "cancelamento"),
        action("CREATE_TASK", "Ligar para o cliente que quer cancelar", "0d"),
      ],
    },
  ),
  model("oportunidade", "Vendas", "ri-hand-coin-line", "Cliente com oportunidade aberta não espera na fila.", {
    name: "Cliente com oportunidade aberta",
    conditions: [condition("OPEN_DEAL", "EQ", "true")],
    actions: [action("SET_PRIORITY", "3"), action("ADD_TAG", "oportunidade")],
  }),
  model(
    "retomada",
    "Vendas",
    "ri-history-line",
    "Pergunta no dia seguinte se ficou alguma dúvida, e resolve o que já está claro.",
    {
      name: "Retomada no dia seguinte",
      delaySeconds: DAY,
      sendWindow: true,
      runOnce: true,
      conditions: [condition("STATUS", "EQ", "2")],
      sender: "RESPONSIBLE",
      actions: [action("SEND_MESSAGE", "Olá! Ficou alguma dúvida sobre o que conversamos?")],
      waitReplySeconds: DAY,
      replyBranches: [
        {
          label: "Tudo certo",
          words: [
            "tudo certo",
            "nenhuma dúvida",
            "não obrigado",
            "não obrigada",
            "não muito obrigado",
            "não muito obrigada",
          ],
          actions: [action("RESOLVE")],
        },
      ],
    },
  ),
  model(
    "ia-primeira",
    "Vendas",
    "ri-sparkling-line",
    "O assistente responde primeiro e passa para a equipe o que não sabe.",
    {
      name: "A IA atende primeiro",
      conditions: [condition("OPERATORS_ONLINE", "EQ", "false")],
      runOnce: true,
      actions: [action("AI_MESSAGE", "Cumprimente o cliente e responda à pergunta dele.")],
      aiTakesOver: true,
    },
  ),
];

/**
 * Hands out a copy, so that editing the new rule does not change the template for the next one.
 */
export const regraDoModelo = (id: string): RegraAutomacao => {
  const found = modelosDeRegra.find((entry) => entry.id === id);
  // An id that matches no template gives a blank rule instead of an error.
  return found ? copiaRegra(found.rule) : novaRegraAutomacao();
};

/** What the rule keeps when something else sets it off. */
export function mudaEvento(rule: RegraAutomacao, event: AutomationEventJson, next = eventoDaRegra({ event })): void {
  // Comes first because podeUsarJanela, further down, reads the event from the rule itself and
  // must see the new one.
  rule.event = event;
  // Drops conditions the new event does not know. From CASE_CREATED to VISITOR_BROWSING,
  // BUSINESS_HOURS stays and CHANNEL goes.
  rule.conditions = rule.conditions.filter(({ field }) => next.conditions.includes(shortField(field)));
  rule.actions = rule.actions.filter(({ type }) => next.actions.includes(shortAction(type)));
  // An event without delay forces 0. One that cannot act at once gets an hour if there was no
  // delay; an existing delay is kept.
  if (!next.takesDelay) rule.delaySeconds = 0;
  else if (!rule.delaySeconds && !next.mayActAtOnce) rule.delaySeconds = 3600;
  if (!next.takesRetries) rule.retryDelaysSeconds = [];
  // Must follow the change of delay above, since the window is only allowed with a delay over 0. A
  // one-day rule with a window that becomes a visit rule ends with delay 0 and no window.
  if (!next.takesDelay || !podeUsarJanela(rule)) rule.sendWindow = false;
  if (!next.isVisit) return;
  // Changes the rule in place, with new empty lists on each call. The widget, name and position
  // are left as they were.
  Object.assign(rule, {
    departmentIds: [],
    agentId: "",
    channels: [],
    channelIds: [],
    replyBranches: [],
    elseActions: [],
    silentActions: [],
    aiTakesOver: false,
    matchAny: false,
    runOnce: false,
    waitReplySeconds: 0,
    sender: "COMPANY",
    senderOperatorId: "",
  });
}

// --- What a rule still lacks

const MOST = 20;
/**
 * Asks for https and a dot in the host, in upper or lower case. Only the beginning of the text is
 * tested; whatever follows the host is not looked at.
 */
const isWebAddress = (text: string) =>
  /^https:\/\/[^\s/]+\.[^\s/]+/i.test(text) || /^https:\/\/[^\s/]+\.localhost/i.test(text);

/**
 * Returns what is still to be done as the end of a sentence, which falhaDaRegra puts after the
 * label of the action, or an empty string if nothing is lacking.
 */
function actionFault({ type, params = [] }: AutomationActionJson): string {
  const [first = ""] = params;
  // Blank entries are ignored rather than reported, so an empty extra line among the addresses or
  // tags does no harm, while a list of nothing but blanks counts as empty.
  const filled = params.filter((text) => text.trim());
  switch (shortAction(type)) {
    case "SEND_MESSAGE":
      return first.trim() ? "" : "escreva a mensagem";
    case "ASSIGN_DEPARTMENT":
      return first ? "" : "escolha o departamento";
    case "ASSIGN_OPERATOR":
      return first ? "" : "escolha o operador";
    case "SET_PRIORITY":
      // Compares strings exactly, so a missing priority fails as well as one that is not in the
      // table.
      return opcoesPrioridade.some(({ value }) => value === first) ? "" : "escolha a prioridade";
    case "ADD_TAG":
    case "REMOVE_TAG":
      return filled.length ? "" : "escolha as etiquetas";
    case "NOTIFY_EMAIL": {
      // Looks for a malformed address before asking whether there is one at all, so that the
      // message can quote the one to correct.
      const wrong = filled.find((address) => !isEmailAddress(address));
      if (wrong) return `"${wrong}" não é um e-mail completo`;
      return filled.length ? "" : "informe quem recebe o aviso";
    }
    case "WEBHOOK":
      return isWebAddress(first) ? "" : "informe um endereço que comece com https://";
    case "CREATE_TASK":
      return first.trim() ? "" : "escreva o que fazer";
    // OPEN_CHAT, AI_MESSAGE and RESOLVE end up here: they are accepted without any params.
    default:
      return "";
  }
}

/** Why the rule cannot act, with the field that is wrong; nothing if it can. */
export function falhaDaRegra(rule: AutomationJson): { text: string; field: string } | undefined {
  const {
    name = "",
    conditions = [],
    actions = [],
    replyBranches = [],
    elseActions = [],
    silentActions = [],
    retryDelaysSeconds = [],
    waitReplySeconds = 0,
  } = rule;
  // Checks run in a fixed order and the first fault is returned, so the user sees one at a time.
  // An unknown event is judged by the rules of CASE_CREATED.
  const event = eventoDaRegra(rule);
  if (!name.trim()) return { text: "Dê um nome à automação.", field: "name" };
  // Each list is measured by itself: 20 conditions and 20 actions pass together, 21 conditions do
  // not.
  if (
    [conditions, actions, elseActions, silentActions, replyBranches, retryDelaysSeconds].some(
      ({ length }) => length > MOST,
    )
  )
    return { text: `Uma automação tem até ${MOST} condições, ações, respostas e repetições.`, field: "actions" };
  // Works on the plain JSON form, so a field may be missing or unknown. Then there are no traits,
  // and the message speaks of "Esta condição".
  for (const { field, values = [] } of conditions) {
    const traits = camposCondicao[shortField(field)];
    if (!traits || !event.conditions.includes(shortField(field)))
      return { text: `"${traits?.text ?? "Esta condição"}" não existe para "${event.text}".`, field: "conditions" };
    // Seconds need a first value that is a number from 0 up; the trim is there because Number("")
    // is 0 and a blank would pass. Fields with options may stay empty, as that is read as "true".
    // All others need one value that is not blank.
    if (
      traits.kind === "seconds"
        ? !(Number(values[0]) >= 0 && values[0]?.trim())
        : !traits.options && !values.some((value) => value.trim())
    )
      return { text: `Complete a condição "${traits.text}".`, field: "conditions" };
  }
  // A rule without actions is fine if the assistant takes over the conversation, as that is
  // something done too.
  if (!actions.length && !rule.aiTakesOver)
    return { text: "Diga o que a automação faz: inclua uma ação.", field: "actions" };
  // Pairs each list with the name of the field to report, so one loop checks them all. The actions
  // of every reply branch are reported under "replyBranches".
  const lists: [string, AutomationActionJson[]][] = [
    ["actions", actions],
    ["elseActions", elseActions],
    ["silentActions", silentActions],
    ...replyBranches.map(({ actions: own = [] }): [string, AutomationActionJson[]] => ["replyBranches", own]),
  ];
  for (const [field, list] of lists) {
    for (const entry of list) {
      const kind = tiposAcao.find(({ value }) => value === entry.type);
      // Tests both that the type is known and that the event allows it. After this line kind is
      // certain to exist, which the message below relies on.
      if (!kind || !event.actions.includes(shortAction(entry.type)))
        return { text: `"${kind?.text ?? "Esta ação"}" não existe para "${event.text}".`, field };
      const fault = actionFault(entry);
      if (fault) return { text: `${kind.text}: ${fault}.`, field };
    }
  }
  // Applies only while the rule waits for a reply. RESOLVE stays allowed in a reply branch and in
  // silentActions.
  if (waitReplySeconds && elseActions.some(({ type }) => type === actionOf("RESOLVE")))
    return { text: "Outra resposta pode ser uma pergunta: ela fica aberta para uma pessoa.", field: "elseActions" };
  // The limit itself passes: 60 is accepted, 59 and 0 are refused.
  if (retryDelaysSeconds.some((seconds) => seconds < 60))
    return { text: "Entre uma repetição e outra passa pelo menos um minuto.", field: "retryDelaysSeconds" };
  // One usable phrase is enough for a branch, and branches are only checked when the rule waits
  // for a reply.
  if (waitReplySeconds && replyBranches.some(({ words = [] }) => !words.some((word) => word.trim())))
    return { text: "Diga com que palavras o cliente escolhe cada resposta.", field: "replyBranches" };
  return undefined;
}

// --- In words

export const unidades = [
  { value: 1, text: "segundos", one: "segundo" },
  { value: 60, text: "minutos", one: "minuto" },
  { value: 3600, text: "horas", one: "hora" },
  { value: DAY, text: "dias", one: "dia" },
];
/** The largest unit in which the time is a whole number. */
export const unidadeDe = (seconds: number): number =>
  seconds ? unidades.findLast(({ value }) => seconds % value === 0)!.value : 60;
/**
 * 3600 gives "1 hora" and 5400 gives "90 minutos", because an hour does not divide it. Zero is
 * handled apart: unidadeDe answers minutes for it, but here it reads "0 segundos".
 */
export function textoDuracao(seconds: number): string {
  const unit = unidades.find(({ value }) => value === (seconds ? unidadeDe(seconds) : 1))!;
  const count = seconds / unit.value;
  return `${count} ${count === 1 ? unit.one : unit.text}`;
}

/** What somebody types as an amount in a unit; nothing typed is nothing said. */
export const segundosDe = (amount: number | null | undefined, unit: number): number | undefined =>
  typeof amount === "number" && unit ? Math.max(0, Math.round(amount)) * unit : undefined;

export function textoHa(time: string | undefined, now = Date.now()): string {
  // -1 stands for no time given and leads to an empty text below, while 0 leads to "agora". A time
  // in the future, as from a clock that runs ahead, is held at 0.
  const minutes = time ? Math.max(0, Math.floor((now - Date.parse(time)) / 60_000)) : -1;
  if (minutes < 1) return minutes ? "" : "agora";
  // Rounds down to whole hours, or from 1440 minutes on to whole days, so that textoDuracao finds
  // the large unit. 135 minutes become 120, thus 7200 seconds and "há 2 horas"; unrounded it would
  // say "há 135 minutos".
  return `há ${textoDuracao((minutes < 60 ? minutes : minutes < 1440 ? Math.floor(minutes / 60) * 60 : Math.floor(minutes / 1440) * 1440) * 60)}`;
}

/**
 * A value that is not among the options is shown as it is, so an outdated choice stays visible in
 * the summary.
 */
const textIn = (options: readonly Opcao[], value: string) =>
  options.find((option) => option.value === value)?.text ?? value;
const CUT = 40;
/**
 * Exactly 40 characters stay whole; from 41 on the first 40 are kept and an ellipsis is added.
 */
const cut = (text: string) => (text.length > CUT ? `${text.slice(0, CUT)}…` : text);

/**
 * Describes unfinished actions too, as a rule may be summed up while somebody is still writing it;
 * hence the fallbacks to the label or to "?".
 */
export function resumoAcao({ type, params = [] }: AutomationActionJson): string {
  const [first = "", second = "", third = ""] = params;
  const label = tiposAcao.find(({ value }) => value === type)?.text ?? "";
  switch (shortAction(type)) {
    case "SEND_MESSAGE":
    case "OPEN_CHAT":
      return first ? `mensagem "${cut(first)}"` : label;
    case "AI_MESSAGE":
      return first ? `IA escreve: ${cut(first)}` : "IA escreve a mensagem";
    case "ASSIGN_DEPARTMENT":
      // Prefers the name in second place to the id in first place, so the summary can be read
      // without loading the departments.
      return `departamento ${second || first || "?"}`;
    case "ASSIGN_OPERATOR":
      return `operador ${second || first || "?"}`;
    case "SET_PRIORITY":
      return `prioridade ${textIn(opcoesPrioridade, first)}`;
    case "ADD_TAG":
      return `etiqueta ${params.join(", ")}`;
    case "REMOVE_TAG":
      return `tira etiqueta ${params.join(", ")}`;
    case "RESOLVE":
      return "resolver";
    case "WEBHOOK":
      return "webhook";
    case "NOTIFY_EMAIL":
      return `e-mail para ${params.join(", ")}`;
    case "CREATE_TASK":
      return `tarefa "${cut(first)}"${third === MESSAGE_FAILED ? " se a mensagem falhar" : ""}`;
    default:
      return label;
  }
}

export function resumoValoresCondicao({ field, values = [] }: AutomationConditionJson, names: Nomes = {}): string {
  const name = shortField(field);
  // A name that has not been loaded leaves the id standing in its place.
  if (name === "DEPARTMENT_ID") return values.map((id) => names.departments?.[id] ?? id).join(", ");
  if (name === "OPERATOR_ID") return values.map((id) => names.operators?.[id] ?? id).join(", ");
  const options = camposCondicao[name]?.options;
  // An empty choice is shown as "true", in line with esperaDaCondicao, which also counts it so.
  // For a yes-or-no field it reads "sim".
  if (options) return (values.length ? values : ["true"]).map((value) => textIn(options, value)).join(", ");
  return values.join(", ");
}

export function resumoCondicao(given: AutomationConditionJson, names: Nomes = {}): string {
  const traits = camposCondicao[shortField(given.field)];
  const values = resumoValoresCondicao(given, names);
  // A missing operator means EQ, as in copyConditions and esperaDaCondicao; keep the three alike,
  // or the summary would tell something other than what is tested.
  const { operator = "EQ" } = given;
  // "Canal: WhatsApp" and "O cliente fala de: boleto" read better than with an operator in between.
  const between = operator === "EQ" || traits?.kind === "words" ? ": " : ` ${operatorTexts[operator]} `;
  return `${traits?.text ?? ""}${between}${values}`;
}

/**
 * With a delay of 86400 the text ends in ", depois de 1 dia"; without one the event stands alone.
 */
export const resumoEvento = (rule: { event?: string; delaySeconds?: number }): string =>
  `${eventoDaRegra(rule).text}${rule.delaySeconds ? `, depois de ${textoDuracao(rule.delaySeconds)}` : ""}`;

export function resumoRegra(rule: RegraAutomacao, names: Nomes = {}): string {
  const {
    conditions,
    matchAny,
    actions,
    retryDelaysSeconds,
    aiTakesOver,
    sender,
    senderOperatorId,
    waitReplySeconds,
    replyBranches,
    elseActions,
    silentActions,
  } = rule;
  // The parts are joined with nothing in between, so each brings its own separator. The
  // "sem-resposta" template begins "Quando um cliente escreve · Há alguém disponível para atender:
  // sim · Segundos sem resposta mais de 60 → mensagem".
  const parts = [resumoEvento(rule)];
  if (conditions.length)
    parts.push(" · ", conditions.map((entry) => resumoCondicao(entry, names)).join(matchAny ? " ou " : " · "));
  // resumoAcao is passed straight to map, as textoDuracao is below. A second parameter added to
  // either would receive the index.
  parts.push(" → ", actions.map(resumoAcao).join(" · ") || "nenhuma ação");
  if (retryDelaysSeconds.length)
    parts.push(` · repete ${retryDelaysSeconds.length}x (${retryDelaysSeconds.map(textoDuracao).join(", ")})`);
  if (aiTakesOver) parts.push(" · a IA continua a conversa");
  if (sender === "RESPONSIBLE") parts.push(" · em nome do responsável");
  if (sender === "OPERATOR") parts.push(` · em nome de ${names.senders?.[senderOperatorId] ?? "operador"}`);
  // Reply branches and the two other lists are mentioned only if the rule waits; with 0 seconds
  // they stay out of the summary even when filled.
  if (waitReplySeconds > 0) {
    parts.push(` · aguarda ${textoDuracao(waitReplySeconds)}`);
    // Branches without a label are left out here, though they remain part of the rule.
    const labels = replyBranches.map(({ label }) => label).filter(Boolean);
    if (labels.length) parts.push(` → ${labels.join(" / ")}`);
    if (elseActions.length) parts.push(" / senão");
    if (silentActions.length) parts.push(" / sem resposta");
  }
  return parts.join("");
}

/**
 * Keeps three cases apart: no id means every widget, a loaded map without the id means it was not
 * found, and no map at all means the names are not there yet.
 */
export function nomeDoWidget(widgets: Record<string, string> | undefined, id = ""): string {
  if (!id) return "Todos os widgets";
  return widgets ? (widgets[id] ?? "Widget não encontrado") : "Nome não carregado";
}

/**
 * Names only the narrowest scope that is set: single connections before kinds of channel, those
 * before departments, and the widget last. A rule with both channelIds and departmentIds is
 * described by the connections alone.
 */
export function resumoAlcance(
  { channelIds, channels, departmentIds, widgetConfigId }: RegraAutomacao,
  names: Nomes = {},
): string {
  if (channelIds.length) return channelIds.map((id) => names.channels?.[id] ?? "conexão").join(", ");
  if (channels.length) return channels.map((value) => textIn(opcoesCanal, String(value))).join(", ");
  if (departmentIds.length) return departmentIds.map((id) => names.departments?.[id] ?? "departamento").join(", ");
  return widgetConfigId ? `Widget ${nomeDoWidget(names.widgets, widgetConfigId)}` : "Todos os canais";
}

/**
 * Reply branches count by themselves, whatever actions they hold. This has to remain a function
 * declaration: model calls it while the templates above are built, when a const down here would
 * not exist yet.
 */
export function regraUsaIa(rule: RegraAutomacao): boolean {
  const { conditions, actions, elseActions, silentActions, replyBranches, aiTakesOver } = rule;
  const all = [...actions, ...elseActions, ...silentActions, ...replyBranches.flatMap((branch) => branch.actions)];
  return (
    aiTakesOver ||
    replyBranches.length > 0 ||
    conditions.some(({ field }) => field === fieldOf("AI_INTENT")) ||
    all.some(({ type }) => type === actionOf("AI_MESSAGE"))
  );
}

type Listed = Pick<AutomationJson, "position" | "conditions" | "name">;
/**
 * Picks out rules tied to a certain page; comparaRegras puts them before the general ones.
 */
const aboutPages = ({ conditions = [] }: Listed) =>
  conditions.some(({ field }) => field === fieldOf("VISITOR_PAGE_URL") || field === fieldOf("VISITOR_PAGE_TITLE"));

export function comparaRegras(a: Listed, b: Listed): number {
  const [first, second] = [a.position ?? 0, b.position ?? 0];
  // Position 0 or none means unplaced and goes to the end, so positions 2, 0, 1 are sorted 1, 2,
  // 0. As the two differ here, at most one of them is 0.
  if (first !== second) return !first ? 1 : !second ? -1 : first - second;
  // With equal positions, page rules come first. Only if that is equal too does the 0 let the
  // comparison of names decide, by Portuguese alphabet.
  return Number(aboutPages(b)) - Number(aboutPages(a)) || (a.name ?? "").localeCompare(b.name ?? "", "pt-BR");
}

const outcomes: Record<string, { text: string; tone: "success" | "warning" | "danger" }> = {
  success: { text: "concluída", tone: "success" },
  partial: { text: "parcial", tone: "warning" },
  failed: { text: "falhou", tone: "danger" },
};
/**
 * An outcome that is not in the table is shown by its own word in a neutral tone.
 */
export const rotuloExecucao = (outcome = ""): { text: string; tone: "success" | "warning" | "danger" | "default" } =>
  outcomes[outcome] ?? { text: outcome, tone: "default" };

// --- When conditions hold

/** What is so at the moment; seconds that are missing do not run: nobody waits, or he has had his answer. */
export interface Fatos {
  /**
   * Facts by short field name, written like the condition values: "true" or "2". Times and the
   * customer's text have fields of their own and are not looked up here.
   */
  values: Partial<Record<FieldName, string>>;
  /** What the customer wrote. */
  text?: string;
  secondsWaiting?: number;
  secondsOnPage?: number;
}

/** Whether the text speaks of it: each word of the phrase stands there, also with another ending. */
export function falaDe(text: string, phrase: string): boolean {
  const said = wordsIn(text);
  const wanted = wordsIn(phrase);
  // The length is tested because every() is true for an empty list, and a blank phrase would then
  // fit any text. Order and distance do not matter: "nota fiscal" is also found where the two
  // words stand apart.
  return wanted.length > 0 && wanted.every((word) => said.some((one) => isSameWord(one, word)));
}

/**
 * Infinity lets esperaDaRegra combine waits with plain min and max, without a special case for
 * conditions that cannot come true.
 */
const NEVER = Infinity;

/** In how many seconds the condition holds: 0 now, Infinity never. */
export function esperaDaCondicao(
  { field, operator = "EQ", values = [] }: AutomationConditionJson,
  { values: facts, text = "", secondsWaiting, secondsOnPage }: Fatos,
): number {
  const name = shortField(field);
  const traits = camposCondicao[name];
  // A choice without values means "true". For other kinds an empty list stays empty: no phrase or
  // value fits, and a seconds field has no number.
  const given = values.length ? values : traits?.kind === "choice" ? ["true"] : [];
  if (traits?.kind === "seconds") {
    const passed = name === "SECONDS_WAITING" ? secondsWaiting : secondsOnPage;
    const wanted = Number(given[0]);
    // A clock that is not running can never reach its mark, not even for LT. A missing or
    // unreadable number ends here too, as Number(undefined) is NaN.
    if (passed === undefined || !Number.isFinite(wanted)) return NEVER;
    // An upper limit holds now or not at all, because the time passed only grows.
    if (operator === "LT") return passed < wanted ? 0 : NEVER;
    if (operator === "LTE") return passed <= wanted ? 0 : NEVER;
    // Counts in whole seconds, so "more than 60" starts at 61. With 20 seconds passed GT gives 41
    // and GTE gives 40. Any other operator is treated like GTE.
    const from = operator === "GT" ? wanted + 1 : wanted;
    // Rounds up so that a fraction of a second does not make it come too early, and stops at 0
    // when the mark has already been passed.
    return Math.max(0, Math.ceil(from - passed));
  }
  if (traits?.kind === "words") return given.some((phrase) => falaDe(text, phrase)) ? 0 : NEVER;
  // A missing fact is compared as an empty text: EQ with a real value then fails, while NEQ holds.
  const fact = fold(facts[name] ?? "");
  // One fitting value is enough. An empty value is skipped for CONTAINS, since every text includes
  // the empty one.
  const fits = given.some((value) =>
    operator === "CONTAINS" ? Boolean(value) && fact.includes(fold(value)) : fact === fold(value),
  );
  // NEQ turns the result around, so it holds only if none of the values fits. With values "1" and
  // "2" and the fact "3", nothing fits and the answer is 0; with the fact "2" it is Infinity.
  return fits === (operator !== "NEQ") ? 0 : NEVER;
}

/** In how many seconds a rule with all its conditions holds: 0 now, Infinity never. */
export function esperaDaRegra(
  { conditions = [], matchAny }: Pick<AutomationJson, "conditions" | "matchAny">,
  facts: Fatos,
): number {
  // A rule without conditions holds at once. Without this line Math.max of nothing would give
  // -Infinity, and Math.min would give Infinity.
  if (!conditions.length) return 0;
  const waits = conditions.map((entry) => esperaDaCondicao(entry, facts));
  // Waits of 0 and 41 give 41 if all must hold and 0 if one is enough. A single Infinity blocks
  // the first kind but not the second. The figure is worked out from the facts as given, so
  // changed facts call for a new one.
  return matchAny ? Math.min(...waits) : Math.max(...waits);
}
