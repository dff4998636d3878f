/**
 * What many customers read in the company's name, or what the system writes to them by itself, may lead their money elsewhere as the texts
 * of one document do, and nobody looks through these registers. So whoever looks after users finds each new sentence about money, or with
 * somebody else's number or address, in the word of the week, and is called where one surely names another key, account or page.
 */
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema } from "#schema/ai/agent/lesson/lesson_pb.js";
import { QuotationSchema } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { AutomationSchema as MarketingAutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { ReportSchema } from "#schema/report/report_pb.js";
import { ShipmentConfigSchema } from "#schema/shipment/shipment_pb.js";
import { SocialPostSchema } from "#schema/socialpost/socialpost_pb.js";
import { SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { AutomationSchema } from "#schema/supportcenter/automation/automation_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { WidgetConfigSchema } from "#schema/supportcenter/widget/widget_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { asUser } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, members } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { contactsIn, directs, ownContacts, shownText, textsIn } from "./shared/payees.ts";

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
    CarteiraSchema,
    PaymentMethodSchema,
    ReportSchema,
    SorteioSchema,
    TributacaoSchema,
  ].map(({ typeName }): [string, string[]] => [typeName, []]),
  [CampaignSchema.typeName, ["senderEmail"]],
  [ShipmentConfigSchema.typeName, ["publicTrackingUrl"]],
]);

const permission = "sistema.usuario.altera";
const leading = defineEvent({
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
  description:
    "O que cada colega escreveu para muitos clientes sobre pagamentos, ou com um contato alheio: só no resumo da semana",
  group: "marketing",
  permission,
});

const PLAIN_LINK = /(?:https?:|www\.)[^\s"'<>]*/gi;
/** "5% no Pix! Siga a loja em https://…" only sells. */
const PAID_THERE = /\b(pague|pagar|pagamentos?|quite|quitar)\b[^]{0,60}?(https?:|www\.)/i;
const leadsMoney = (text: string): boolean => PAID_THERE.test(text) || directs(text.replace(PLAIN_LINK, " "));

/** Names and keys of settings are no sentence. */
const isSentence = (text: string): boolean => /\S\s+\S+\s+\S/.test(text);

/** Without any of these, and without a way to somebody else, a sentence leads nobody's money anywhere: most campaigns only sell. */
const ABOUT_MONEY =
  /pix\b|\bp(?:ag|gto)|\bcontas?\b|\bchaves?\b|\bbanc(?:o|ári)|boleto|dep[oó]sit|transf[ei]r|cobran|fatura|d[ií]vida|d[eé]bito|\bquit[ae]|\bacert|financeir|comprovante|parcela|mensalidade|pend[eê]n|\bvenc(?:eu|id|im)|regulari|qr.?code/i;
const SENTENCES = /(?<=[.!?])\s+|\n+/;

const WAY = /\d(?:[ .()/-]{0,2}\d){7}|@|www\.|https?:/;
const MOST_QUOTED = 120;

const TOLD = "gateway.TextsForMany";
const MOST_TOLD = 2000;
/** Each new text is compared with all that were told: what is longer than a sentence is told again instead. */
const MOST_LETTERS = 1000;

followRecords((store, { typeName }, { org, id, author, before }) => {
  const ways = kinds.get(typeName);
  const context = ways && asUser(store, org, author.id);
  const entry = context && store.get(typeName, org, id);
  if (!entry || entry.deletedAt || context.can(permission)) return;
  const known = new Set(textsIn(before, Boolean));
  const fresh = textsIn(entry.data, (text) => !known.has(text));
  const texts = fresh.map(shownText).filter(isSentence);
  const led = ways.map((name) => String(entry.data[name] ?? "")).filter((way) => way && !known.has(way));
  if (!texts.length && !led.length) return;
  const colleagues = members(context).map(({ email }) => email);
  const isOwn = ownContacts(context);
  const waysIn = (text: string) => Object.values(contactsIn(text)).flat();
  const isForeign = (text: string) => waysIn(text).length > 0 && !isOwn(text) && !colleagues.includes(text);
  // The same key stands in each campaign, and the same sentence about payment: they are told once.
  const told = new Set((store.get(TOLD, org, "last")?.data.told as string[] | undefined) ?? []);
  const isTold = (text: string) => waysIn(text).length > 0 && waysIn(text).every((way) => told.has(way));
  const elsewhere = led.filter((way) => !isOwn(way) && !colleagues.includes(way) && !isTold(way));
  const news = texts
    .map((text) => {
      const sentences = text.split(SENTENCES).filter((sentence) => !told.has(sentence));
      const { foreign = [], own = [] } = Object.groupBy(sentences, (one) => (isForeign(one) ? "foreign" : "own"));
      // What is cut off are those of the company's own.
      return [...foreign, ...own.filter((sentence) => ABOUT_MONEY.test(sentence))];
    })
    .filter(({ length }) => length);
  const leads = (text: string) => leadsMoney(text) && !isOwn(text);
  const isCalling =
    elsewhere.length > 0 || news.flat().some(leads) || texts.some((text) => leads(text) && !isTold(text));
  const quote = (sentence: string) => {
    const place = Math.max(0, sentence.search(isForeign(sentence) ? WAY : ABOUT_MONEY) - MOST_QUOTED / 2);
    return sentence.slice(place, place + MOST_QUOTED);
  };
  const names = [
    ...elsewhere,
    ...news.map((sentences) =>
      sentences
        .map(quote)
        .join(" ")
        .slice(0, 2 * MOST_QUOTED),
    ),
  ];
  if (!names.length) return;
  countOfDay(context, isCalling ? leading : changed, {
    about: isCalling ? "" : "textos",
    names: names.map((name) => `"${name}"`),
    titleOf: (count) =>
      isCalling
        ? `${context.user.name} escreveu para muitos clientes onde pagar`
        : `${context.user.name} mudou ${countText(count, "texto", "textos")} para muitos clientes hoje`,
    callsFrom: isCalling ? 0 : Infinity,
    leastOfWeek: 1,
  });
  const now = [...(isCalling ? [...elsewhere, ...texts].flatMap(waysIn) : []), ...news.flat()];
  const kept = now.filter(({ length }) => length <= MOST_LETTERS);
  store.put(TOLD, org, { id: "last", data: { told: [...told, ...kept].slice(-MOST_TOLD) } });
});
