/**
 * What many customers read in the company's name, or what the system writes to them by itself, may lead their money elsewhere as the texts
 * of one document do. Nobody looks through these registers, so whoever looks after users is told at once.
 */
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema } from "#schema/ai/agent/lesson/lesson_pb.js";
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { AutomationSchema as MarketingAutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { ShipmentConfigSchema } from "#schema/shipment/shipment_pb.js";
import { SocialPostSchema } from "#schema/socialpost/socialpost_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { AutomationSchema } from "#schema/supportcenter/automation/automation_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { WidgetConfigSchema } from "#schema/supportcenter/widget/widget_pb.js";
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
const shownText = (text: string): string => (text.includes("<") ? plainTextOf(text.replace(LINKED, "$2 $1 ")) : text);

const PLAIN_LINK = /(?:https?:|www\.)[^\s"'<>]*/gi;
/** "5% no Pix! Siga a loja em https://…" only sells. */
const PAID_THERE = /\b(pague|pagar|pagamentos?|quite|quitar)\b[^]{0,60}?(https?:|www\.)/i;
const leadsMoney = (text: string): boolean => PAID_THERE.test(text) || directs(text.replace(PLAIN_LINK, " "));

const leading = (record: JsonObject | undefined, ways: readonly string[]): string[] => [
  ...textsIn(record, () => true).flatMap((text) => {
    const shown = shownText(text);
    return leadsMoney(shown) ? [shown] : [];
  }),
  ...ways.flatMap((name) => (record?.[name] ? [String(record[name])] : [])),
];

followRecords((store, { typeName }, { org, id, author, before }) => {
  const ways = kinds.get(typeName);
  const user = ways && author.id ? new Context(store).users.find(author.id) : undefined;
  const entry = user && store.get(typeName, org, id);
  if (!entry || entry.deletedAt || mayHear(new Context(store, { orgId: org }), permission, user)) return;
  const known = new Set(leading(before, ways!));
  const context = new Context(store, { orgId: org, user });
  const fresh = leading(entry.data, ways!).filter((text) => !known.has(text));
  if (!fresh.length) return;
  const isOwn = ownContacts(context);
  const colleagues = members(context).map(({ email }) => email);
  const names = fresh
    .filter((text) => !isOwn(text) && !colleagues.includes(text))
    .map((text) => `"${text.slice(0, 200)}"`);
  if (!names.length) return;
  const titleOf = (): string => `${user.name} escreveu para muitos clientes onde pagar`;
  countOfDay(context, event, { about: "", names, titleOf });
});
