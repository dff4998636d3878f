/*
 * Keeps the Portuguese captions under which the support center's messages show their fields, one
 * table per message, with a type or a list of options where a caption alone is not enough. Under
 * `OF` a table carries the full protobuf name of its message, and `satisfies` checks it against
 * the JSON type while the table keeps its own exact keys. The options for status, priority and
 * channel are derived once, when the module loads, from the shared tables of states and channel
 * kinds, so a new state or channel appears here without an edit.
 */
import type {
  CreateCrmTaskRequestJson,
  CreateCrmContactRequestJson,
  CreateCrmDealRequestJson,
  CrmConfigJson,
  LogCrmActivityRequestJson,
} from "#schema/supportcenter/crm/crm_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import type { SugereRespostaIaRequestJson } from "#schema/supportcenter/case/assistance_pb.js";
import type { WidgetConfigJson, WidgetInvitationJson } from "#schema/supportcenter/widget/widget_pb.js";
import type { SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import type { AutomationJson } from "#schema/supportcenter/automation/automation_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import type { AutoReplyJson } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import type { CaseJson, TransferCaseRequestJson, CreateCaseRequestJson } from "#schema/supportcenter/case/case_pb.js";
import type { DepartmentJson } from "#schema/supportcenter/department/department_pb.js";
import type { QuickReplyJson } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { CHANNEL_KINDS, channelName } from "./channelKinds.ts";
import { priorities, statuses } from "./states.ts";

/**
 * An option's value is the row's `name`, not the numeric `value` that these rows also have.
 * Whoever compares a chosen option with a case must therefore compare names, or convert first as
 * `numberKey` in inbox.ts does.
 */
const options = (table: readonly { name: string; text: string }[]) =>
  table.map(({ name, text }) => ({ value: name, label: text }));
/**
 * The `!` silences the compiler: a kind for which `channelName` finds nothing would become an
 * option whose value is undefined. One array serves both channel fields of `caseFields`, so
 * changing it in place would show in both.
 */
const channels = CHANNEL_KINDS.map(({ value, label }) => ({ value: channelName(value)!, label }));

/**
 * `operatorId` and `operatorName` share the caption "Operador", so a list that showed both could
 * not tell them apart by caption. The same person's details have other captions in
 * `visitorFields`; the tables are independent.
 */
export const caseFields = {
  [OF]: "supportcenter.case.Case",
  number: { caption: "Número" },
  title: { caption: "Título" },
  visitorName: { caption: "Contato" },
  visitorEmail: { caption: "E-mail" },
  visitorPhone: { caption: "Telefone" },
  status: { caption: "Situação", options: options(statuses) },
  priority: { caption: "Prioridade", options: options(priorities) },
  operatorId: { caption: "Operador" },
  operatorName: { caption: "Operador" },
  departmentName: { caption: "Departamento" },
  channelOrigin: { caption: "Canal de origem", options: channels },
  lastMessageChannel: { caption: "Último canal", options: channels },
  csatRating: { caption: "Nota", type: "number" },
  tags: { caption: "Tags" },
  createdAt: { caption: "Início", type: "date" },
  resolvedAt: { caption: "Resolvido em", type: "date" },
  lastMessagePreview: { caption: "Última mensagem" },
} satisfies Fields<CaseJson>;

export const departmentFields = {
  [OF]: "supportcenter.department.Department",
  name: { caption: "Nome" },
  description: { caption: "Descrição" },
  email: { caption: "Email" },
  isDefault: { caption: "Padrão", type: "boolean" },
} satisfies Fields<DepartmentJson>;

export const quickReplyFields = {
  [OF]: "supportcenter.quickreply.QuickReply",
  shortcut: { caption: "Atalho" },
  message: { caption: "Frase" },
} satisfies Fields<QuickReplyJson>;

export const autoReplyFields = {
  [OF]: "supportcenter.autoreply.AutoReply",
  name: { caption: "Nome" },
  message: { caption: "Mensagem" },
} satisfies Fields<AutoReplyJson>;

export const automationFields = {
  [OF]: "supportcenter.automation.Automation",
  name: { caption: "Nome" },
  description: { caption: "Descrição" },
} satisfies Fields<AutomationJson>;

export const supportChannelFields = {
  [OF]: "supportcenter.channel.SupportChannel",
  name: { caption: "Nome do canal" },
} satisfies Fields<SupportChannelJson>;

export const widgetConfigFields = {
  [OF]: "supportcenter.widget.WidgetConfig",
  name: { caption: "Nome do chat" },
  title: { caption: "Título" },
  greeting: { caption: "Saudação" },
  outsideHoursText: { caption: "Fora do horário" },
} satisfies Fields<WidgetConfigJson>;

/**
 * The caption of `page` is also its explanation: it promises that the invitation appears only
 * where the page's address contains the text. If the matching ever changes, this wording has to
 * change too.
 */
export const widgetInvitationFields = {
  [OF]: "supportcenter.widget.WidgetInvitation",
  text: { caption: "Convite" },
  page: { caption: "Só em páginas com este texto no endereço" },
} satisfies Fields<WidgetInvitationJson>;

/**
 * The name under `OF` follows the protobuf package, `supportcenter.case`, and not the file from
 * which the type is imported, `assistance_pb`.
 */
export const suggestAnswerFields = {
  [OF]: "supportcenter.case.SugereRespostaIaRequest",
  instrucao: { caption: "Como deve ser a resposta?" },
} satisfies Fields<SugereRespostaIaRequestJson>;

export const visitorFields = {
  [OF]: "supportcenter.visitor.Visitor",
  name: { caption: "Nome" },
  phone: { caption: "Telefone" },
  email: { caption: "E-mail" },
  company: { caption: "Empresa" },
  description: { caption: "Observações" },
} satisfies Fields<VisitorJson>;

export const transferCaseFields = {
  [OF]: "supportcenter.case.TransferCaseRequest",
  reason: { caption: "Motivo" },
} satisfies Fields<TransferCaseRequestJson>;

export const createCrmTaskFields = {
  [OF]: "supportcenter.crm.CreateCrmTaskRequest",
  title: { caption: "Tarefa" },
} satisfies Fields<CreateCrmTaskRequestJson>;

/**
 * These captions belong to the request alone; rewording them leaves the visitor's and the case's
 * own captions as they are.
 */
export const createCrmContactFields = {
  [OF]: "supportcenter.crm.CreateCrmContactRequest",
  name: { caption: "Nome do contato" },
  email: { caption: "E-mail" },
  phone: { caption: "Telefone" },
} satisfies Fields<CreateCrmContactRequestJson>;

export const createCrmDealFields = {
  [OF]: "supportcenter.crm.CreateCrmDealRequest",
  title: { caption: "Título do negócio" },
} satisfies Fields<CreateCrmDealRequestJson>;

export const crmConfigFields = {
  [OF]: "supportcenter.crm.CrmConfig",
  webhookUrl: { caption: "Endereço" },
  webhookSecret: { caption: "Segredo da assinatura" },
} satisfies Fields<CrmConfigJson>;

/**
 * Unlike the status in `caseFields`, `result` brings no options, so this table gives no choices
 * for it.
 */
export const logCrmActivityFields = {
  [OF]: "supportcenter.crm.LogCrmActivityRequest",
  result: { caption: "Resultado" },
  text: { caption: "Texto" },
} satisfies Fields<LogCrmActivityRequestJson>;

export const createCaseFields = {
  [OF]: "supportcenter.case.CreateCaseRequest",
  name: { caption: "Nome" },
} satisfies Fields<CreateCaseRequestJson>;
