/**
 * What many customers read in the company's name, or what the system writes to them by itself, may lead their money elsewhere as the texts
 * of one document do, and nobody looks through these registers. So whoever looks after users finds the first words of each new text in the
 * word of the week, and is called where one surely names somebody else's key, account or page.
 */
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema } from "#schema/ai/agent/lesson/lesson_pb.js";
import { QuotationSchema } from "#schema/apps/purchasing/quotation/quotation_pb.js";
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
import { countText } from "../../../src/core/format/numbers.ts";
import { plainTextOf } from "../../../src/modules/messages/shared/plainText.ts";
import { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, mayHear, members } from "../../core/notifications.ts";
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
const elsewhere = defineEvent({
  key: "comunicacao.pagamento",
  name: "Textos para muitos clientes que dizem onde pagar",
  description:
    "Um modelo, uma campanha ou outro texto para muitos clientes passou a citar uma conta, chave ou página alheia",
  group: "marketing",
  permission,
});
const changed = defineEvent({
  key: "comunicacao.textos",
  name: "Textos novos para muitos clientes",
  description: "As primeiras palavras do que cada colega escreveu para muitos clientes: só no resumo da semana",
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
const leadsMoney = (text: string): boolean => PAID_THERE.test(text) || directs(text.replace(PLAIN_LINK, " "));

/** Names and keys of settings are no sentence. */
const isSentence = (text: string): boolean => /\S\s+\S+\s+\S/.test(text);

followRecords((store, { typeName }, { org, id, author, before }) => {
  const ways = kinds.get(typeName);
  const user = ways && author.id ? new Context(store).users.find(author.id) : undefined;
  const entry = user && store.get(typeName, org, id);
  if (!entry || entry.deletedAt || mayHear(new Context(store, { orgId: org }), permission, user)) return;
  const known = new Set(textsIn(before, Boolean));
  const fresh = textsIn(entry.data, (text) => !known.has(text));
  const texts = fresh.map(shownText).filter(isSentence);
  const led = ways!.map((name) => String(entry.data[name] ?? "")).filter((way) => way && !known.has(way));
  if (!texts.length && !led.length) return;
  const context = new Context(store, { orgId: org, user });
  const colleagues = members(context).map(({ email }) => email);
  const isOwn = ownContacts(context);
  const leading = [...texts.filter(leadsMoney), ...led].filter((text) => !isOwn(text) && !colleagues.includes(text));
  const asNames = (list: readonly string[]) => list.map((text) => `"${text.slice(0, 200)}"`);
  if (leading.length)
    countOfDay(context, elsewhere, {
      about: "",
      names: asNames(leading),
      titleOf: () => `${user.name} escreveu para muitos clientes onde pagar`,
    });
  else
    countOfDay(context, changed, {
      about: "textos",
      names: asNames(texts),
      titleOf: (count) => `${user.name} mudou ${countText(count, "texto", "textos")} para muitos clientes hoje`,
      isUsual: true,
      callsFrom: Infinity,
      leastOfWeek: 1,
    });
});
