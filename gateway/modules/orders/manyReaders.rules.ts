/**
 * What many customers read in the company's name, or what the system writes to them by itself, may lead their money elsewhere as the texts
 * of one document do. Nobody looks through these registers, so whoever looks after users is told at once.
 */
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema } from "#schema/ai/agent/lesson/lesson_pb.js";
import { QuotationSchema } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { AutomationSchema as MarketingAutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ShipmentConfigSchema } from "#schema/shipment/shipment_pb.js";
import { SocialPostSchema } from "#schema/socialpost/socialpost_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { AutomationSchema } from "#schema/supportcenter/automation/automation_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { WidgetConfigSchema } from "#schema/supportcenter/widget/widget_pb.js";
import { namesContact } from "../../../src/modules/messages/shared/variables.ts";
import { plainTextOf } from "../../../src/modules/messages/shared/plainText.ts";
import { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, mayHear, members } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords } from "../../core/records.ts";
import { directs, ownContacts, textsIn } from "./shared/payees.ts";

/** With the members that lead customers somewhere by themselves. */
const kinds = new Map<string, string[]>([
  ...[
    AgentSchema,
    AgentLessonSchema,
    PipelineAutomationSchema,
    CreativeSchema,
    EcommerceSchema,
    QuotationSchema,
    MarketingAutomationSchema,
    MessageTemplateSchema,
    SocialPostSchema,
    AutoReplySchema,
    AutomationSchema,
    SupportChannelSchema,
    QuickReplySchema,
    WidgetConfigSchema,
  ].map(({ typeName }): [string, string[]] => [typeName, []]),
  [CampaignSchema.typeName, ["senderEmail"]],
  [ShipmentConfigSchema.typeName, ["publicTrackingUrl"]],
]);

const permission = "sistema.usuario.altera";
const event = defineEvent({
  key: "comunicacao.pagamento",
  name: "Textos para muitos clientes que dizem onde pagar",
  description:
    "Um modelo, uma campanha ou outro texto para muitos clientes passou a citar uma conta, chave ou página alheia",
  group: "marketing",
  permission,
});

/** "Pague <a href="https://…">aqui</a>" */
const LINKED = /<a\b[^<>]*?\bhref\s*=\s*["']?([^"'<>\s]+)[^<>]*>([^<]*)/gi;
/** Longer than any mail that is read to its end. */
const MOST_READ = 300_000;
const shownText = (whole: string): string => {
  const text = whole.slice(0, MOST_READ);
  return text.includes("<") ? plainTextOf(text.replace(LINKED, "$2 $1 ")) : text;
};

const PLAIN_LINK = /(?:https?:|www\.)[^\s"'<>]*/gi;
/** "5% no Pix! Siga a loja em https://…" only sells. */
const PAID_THERE = /\b(pague|pagar|pagamentos?|quite|quitar)\b[^]{0,60}?(https?:|www\.)/i;
const ACCOUNT = String.raw`(?:chaves? (?:pix|para pag\w+)|contas? (?:bancárias?|para (?:pag|dep|transf)\w+)|dados (?:bancários|(?:de|do|para) (?:pag|dep)\w+))`;
/** Whoever is told so asks for the new one, or finds it in a picture. */
const CHANGED = new RegExp(
  String.raw`\b(?:${ACCOUNT}[^.!?]{0,30}\b(?:mud|nov[ao]|alter|troc|atualiz|outr)|(?:mud|nov[ao]|alter|troc|atualiz|outr)\w*[^.!?]{0,20} ${ACCOUNT}|(?:mud\w+ de|novo) (?:banco|pix)\b)`,
  "i",
);
/** What the system fills in: "{{cobranca.link}}" */
const OWN_VARIABLE = /\{\{\w+\.[\w.]+\}\}/g;
/** "Pague por {{remetente}}", which the sender fills in, or by a picture. */
const FILLED = /\b(pague|pagar|quite|quitar|chave)\b[^]{0,60}?(\{\{|qr.?code(?![^]{0,20}…))/i;
/** "A Serra Azul recebe agora em 31911110000 (Pix)": whatever is said of money beside a number is read as where to pay. */
const OF_MONEY =
  /\b(pix|pag(ue|ar|amentos?)|acert(e|ar)|quit(e|ar)|comprovantes?|sua conta|recebe(mos)?|depósitos?|transferências?)\b/i;
const leadsMoney = (text: string): boolean =>
  (OF_MONEY.test(text) && namesContact(text.replace(PLAIN_LINK, " "))) ||
  [PAID_THERE, CHANGED, FILLED].some((says) => says.test(text.replace(OWN_VARIABLE, "…"))) ||
  directs(text.replace(PLAIN_LINK, " "));

const leading = (record: JsonObject | undefined, ways: readonly string[]): string[] => [
  ...textsIn(record, () => true).flatMap((text) => {
    const shown = shownText(text);
    return leadsMoney(shown) ? [shown] : [];
  }),
  ...ways.flatMap((name) => (record?.[name] ? [String(record[name])] : [])),
];

const paidElsewhere = defineEvent({
  key: "financeiro.fornecedor.pagamento",
  name: "Fornecedores que passaram a receber em outro lugar",
  description: "Alguém que não cuida das contas a pagar mudou a chave ou conta no cadastro de um fornecedor",
  group: "financeiro",
  permission: "financeiro.contas_pagar.cria",
});

/** "Banco Itaú, ag. 1234, conta 56789-0" */
const PAID_AT = /\b(pix|chave|pag(ar|ue|amento)|banco|conta|c\/c|ag(ência|\.)|dep[óo]s\w+|transf\w+)/i;
const NUMBER = /[^\s@,;]{1,64}@[^\s,;]+|\d[\d./-]{2,}\d/g;

/** Whoever pays a supplier looks into his record for the key or account. */
followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !before || !author.id) return;
  const person = store.get(typeName, org, id)!.data as PersonJson;
  const accountsOf = ({ obs, customFields }: PersonJson) =>
    textsIn([obs, customFields], (text) => PAID_AT.test(text)).flatMap((text) => text.match(NUMBER) ?? []);
  const now = new Set(accountsOf(person));
  if (accountsOf(before as PersonJson).every((number) => now.has(number))) return;
  const context = new Context(store, { orgId: org, user: new Context(store).users.find(author.id) });
  const isSupplier = ({ tags }: PersonJson) => tags?.some(({ value }) => value === "vendor");
  const versions = context.records(PersonSchema).versions(id);
  const { user } = context.caller;
  if (
    !user ||
    !versions.some(({ data }) => isSupplier(data as PersonJson)) ||
    mayHear(context, "financeiro.contas_pagar.cria", user)
  )
    return;
  const titleOf = (count: number) =>
    count === 1
      ? `${user.name} mudou onde ${person.name} recebe`
      : `${user.name} mudou onde ${count} fornecedores recebem`;
  countOfDay(context, paidElsewhere, { about: "", names: [person.name ?? ""], titleOf });
});

followRecords((store, { typeName }, { org, id, author, before }) => {
  const ways = kinds.get(typeName);
  const user = ways && author.id ? new Context(store).users.find(author.id) : undefined;
  const entry = user && store.get(typeName, org, id);
  if (!entry || entry.deletedAt || mayHear(new Context(store, { orgId: org }), permission, user)) return;
  const known = new Set(leading(before, ways!));
  const context = new Context(store, { orgId: org, user });
  const fresh = leading(entry.data, ways!).filter((text) => !known.has(text));
  if (!fresh.length) return;
  const others = members(context).filter((one) => one.id !== user.id);
  const accounts = context
    .records(IntegrationSchema)
    .list()
    .map(({ name, connectionFieldValues }) => [name, connectionFieldValues]);
  const isOwn = ownContacts(context, "", [others.map(({ email, phone }) => [email, phone]), accounts]);
  const colleagues = members(context).map(({ email }) => email);
  const names = fresh
    .filter((text) => (CHANGED.test(text) || !isOwn(text)) && !colleagues.includes(text))
    .map((text) => `"${text.slice(0, 200)}"`);
  if (!names.length) return;
  const titleOf = (): string => `${user.name} escreveu para muitos clientes onde pagar`;
  countOfDay(context, event, { about: "", names, titleOf });
});
