/** Sample chats on two sites, months of visits, a telephone line, and calls with every result. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { SiteVisitSchema } from "#schema/supportcenter/visitor/site_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { WidgetConfigSchema, type WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import type { Context } from "../../../core/context.ts";
import { makeDice, type Dice } from "../../../core/samples/dice.ts";
import type { Sample } from "../../../core/samples/samples.ts";
import { complete } from "../../integrations/shared/connections.ts";
import { facts } from "../calls/calls.ts";
import { casesOf, messageId, messagesOf, OPEN } from "../cases.ts";
import { copiesOf, visitorsOf } from "../contacts.ts";
import { newCase } from "../inbound.ts";
import { sampleSite } from "../shared/sampleSite.ts";
import { arrivalOf, deviceOf } from "./visits.ts";

/**
 * The code below looks up operador-1, canal-site and open cases with a telephone number without
 * creating them, so it has to run after the samples that do.
 */
export const after = ["supportcenter"];

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const SITE = "https://emporioserraazul.example";

/**
 * The ids are written out again in makeVisitor and where the channels are set up, so a change here
 * has to be made there too.
 */
const widgets: [id: string, widget: WidgetConfigJson][] = [
  [
    "chat-loja",
    {
      name: "Chat do site",
      isDefault: true,
      allowVideoCalls: true,
      color: "#0f766e",
      title: "Empório Serra Azul",
      greeting: "Olá! Procurando um queijo especial? Pergunte aqui.",
      outsideHoursText: "Agora estamos fora do horário. Deixe a sua mensagem: respondemos a partir das 8h.",
      askName: "WIDGET_QUESTION_OPTIONAL",
      allowFiles: true,
      invitation: { enabled: true, afterSeconds: 30, text: "Posso ajudar a escolher?" },
    },
  ],
  [
    "chat-atacado",
    {
      name: "Chat do atacado",
      color: "#7c2d12",
      position: "WIDGET_POSITION_LEFT",
      title: "Atacado Serra Azul",
      greeting: "Compra para a sua loja? Conte o que precisa.",
      askName: "WIDGET_QUESTION_REQUIRED",
      askEmail: "WIDGET_QUESTION_REQUIRED",
      allowFiles: true,
      invitation: { enabled: false, afterSeconds: 60 },
    },
  ],
];

/**
 * The position matters: makeVisitor derives address, widget, arrival and special cases from the
 * index. A blank is a visitor who has not given a name. The first two with a name, Ana and Carlos,
 * become the talks of makeTalks.
 */
const names = [
  "Ana Beatriz Moura",
  "",
  "",
  "Carlos Eduardo Pires",
  "",
  "Débora Sampaio",
  "",
  "Elias Fontes",
  "",
  "",
  "Fernanda Quintão",
  "",
  "Gustavo Lins",
  "",
  "",
  "Helena Dutra",
  "",
  "Igor Vasques",
  "",
  "Júlia Marçal",
];
/**
 * Taken in turn by index % 5. The widget also depends on index % 5, so the visitors of
 * chat-atacado share the last entry, a link from another site.
 */
const arrivals: [query: string, referrer: string][] = [
  ["", "https://busca.example/?q=queijo+canastra"],
  ["", ""],
  ["?utm_source=revista&utm_medium=cpc&utm_campaign=cestas-de-natal", ""],
  ["?utm_source=boletim&utm_medium=email&utm_campaign=natal", ""],
  ["", "https://guiadaserra.example/lojas"],
];
const agents = [
  "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/141.0 Safari/537.36",
  "Mozilla/5.0 (Linux; Android 15; Pixel 8) AppleWebKit/537.36 Chrome/141.0 Mobile Safari/537.36",
  "Mozilla/5.0 (iPhone; CPU iPhone OS 18_1 like Mac OS X) AppleWebKit/605.1.15 Version/18.1 Mobile Safari/604.1",
];
const cities = [
  ["Belo Horizonte", "MG"],
  ["Contagem", "MG"],
  ["São Paulo", "SP"],
  ["Juiz de Fora", "MG"],
  ["Vitória", "ES"],
];

/**
 * Makes one visitor whose times, pages and landing address fit together, so that his session reads
 * like a real one.
 */
function makeVisitor(context: Context, dice: Dice, index: number): VisitorJson {
  const name = names[index];
  const [query, referrer] = arrivals[index % arrivals.length];
  const [city, region] = dice.pick(cities);
  // The first eight were active within the last few hours, the others between 1 and 60 days ago,
  // so lists show both recent and old visitors.
  const last = Date.now() - (index < 8 ? dice.between(2, 200) * MINUTE : dice.between(1, 60) * DAY);
  const pages = sampleSite.slice(0, dice.between(1, 5));
  // Allows three minutes for each page. With 4 pages the session begins 12 minutes before the last
  // activity, the pages start at 0, 3, 6 and 9 minutes, and the last one is open for three.
  const began = last - pages.length * 3 * MINUTE;
  // The query with its campaign goes on the landing address because arrivalOf reads the source
  // from there.
  const landing = `${SITE}${pages[0].path}${query}`;
  const at = (time: number) => new Date(time).toISOString();
  // Given to named visitors at every third index: 0, 3, 12 and 15. NFD splits letters from their
  // accents and the replace drops the accents, so a first name like Júlia would become julia.
  const mail =
    name && index % 3 === 0
      ? `${name.split(" ")[0].toLowerCase().normalize("NFD").replace(/\p{M}/gu, "")}@correio.example`
      : "";
  // Index 13 is blocked and index 7 skips triage and rating, so that both cases occur in the
  // lists. Indexes 1, 7, 13 and 19 have been shown the invitation, 30 seconds into the session.
  return visitorsOf(context).create({
    name,
    email: mail,
    channel: "CHANNEL_WEB",
    widgetConfigId: index % 5 === 4 ? "chat-atacado" : "chat-loja",
    ...deviceOf(dice.pick(agents)),
    ...arrivalOf(landing, referrer),
    referrer,
    landingPage: landing,
    city,
    region,
    country: "Brasil",
    language: "pt-BR",
    timezone: "America/Sao_Paulo",
    visitCount: dice.between(1, 9),
    pageViews: pages.length + dice.between(0, 20),
    blocked: index === 13,
    skipTriageAndCsat: index === 7,
    currentPage: `${SITE}${pages.at(-1)!.path}`,
    currentPageTitle: pages.at(-1)!.title,
    sessionPages: pages.map(({ path, title }, place) => ({
      url: `${SITE}${path}`,
      title,
      startedAt: at(began + place * 3 * MINUTE),
    })),
    sessionStartedAt: at(began),
    lastActivity: at(last),
    lastInteractionAt: at(last),
    ...(index % 6 === 1 && { inviteShownAt: at(began + 30_000) }),
  });
}

/**
 * Fills 61 days, from 60 days ago up to today, with visits of the given visitors and one peak of
 * people online for each day.
 */
function makeVisits(context: Context, dice: Dice, visitors: VisitorJson[]): void {
  const visits = context.records(SiteVisitSchema);
  // The days run from the oldest on, so isNew falls on the first visit drawn for a visitor and is
  // false for his later ones.
  const known = new Set<string>();
  for (let day = 60; day >= 0; day--) {
    const count = dice.between(6, 24);
    for (let visit = 0; visit < count; visit++) {
      const time = new Date(Date.now() - day * DAY);
      // For today the hour is capped at the present one: at 10 o'clock a throw of 15 becomes 10.
      // Earlier days keep their throw, as 22 is below the cap of 23.
      time.setHours(Math.min(dice.between(8, 22), day ? 23 : new Date().getHours()), dice.between(0, 59));
      // The cap leaves the minutes open, so a visit of today can still lie ahead of now. Such a
      // visit is left out, and today may have fewer than count.
      if (+time > Date.now()) continue;
      const { id, widgetConfigId } = dice.pick(visitors);
      visits.create({ visitorId: id, widgetConfigId, startedAt: time.toISOString(), isNew: !known.has(id!) });
      known.add(id!);
    }
    const peak = new Date(Date.now() - day * DAY);
    // Today's peak is put at midnight, since a thrown hour might not have come yet. Minutes and
    // seconds are cleared, so id and at name a full hour.
    peak.setHours(day ? dice.between(10, 20) : 0, 0, 0, 0);
    context.store.put("supportcenter.OnlinePeak", context.orgId, {
      id: peak.toISOString(),
      data: { count: dice.between(2, 9), at: peak.toISOString() },
    });
  }
}

/**
 * One entry for each call: its kind, who started it, and the facts that go with its result. The
 * numbers are strings because channelMetadata holds strings.
 */
const outcomes: [kind: "video" | "audio" | "phone", startedBy: "operator" | "visitor", more: Record<string, string>][] =
  [
    ["video", "operator", { call_status: "ENDED", call_duration_seconds: "412" }],
    ["audio", "visitor", { call_status: "MISSED" }],
    ["video", "operator", { call_status: "DECLINED" }],
    ["audio", "operator", { call_status: "CANCELLED" }],
    ["phone", "operator", { call_status: "BUSY" }],
    ["phone", "visitor", { call_status: "ENDED", call_duration_seconds: "95" }],
    ["phone", "operator", { call_status: "LOGGED", call_app: "CELL_PHONE" }],
    ["phone", "operator", { call_status: "LOGGED", call_app: "WHATSAPP" }],
  ];

/**
 * Writes each outcome as a message of a case. Calls by telephone are spread over existing cases,
 * the others go to the talk on the site.
 */
function makeCalls(context: Context, onSite: CaseJson | undefined): void {
  // The filter runs after the limit, so fewer than 60 cases may remain, or none.
  const phones = casesOf(context)
    .list({ match: { status: OPEN, mergedIntoCaseId: "" }, orderBy: [{ fieldName: "createdAt" }], limit: 60 })
    .filter(({ operatorId, visitorPhone }) => operatorId && visitorPhone);
  outcomes.forEach(([kind, startedBy, more], index) => {
    // Audio and video calls exist only on the site.
    const item = kind === "phone" ? phones[index % (phones.length || 1)] : onSite;
    // Skips a call that has no case to stand in, so missing base samples do not stop the rest.
    if (!item?.createdAt) return;
    // A second more for each entry keeps calls in the same case at different times and in the
    // order of the table. The message id is made from that time too.
    const time = Date.parse(item.createdAt) + (index + 1) * 1000;
    const number: Record<string, string> = kind === "phone" ? { call_number: item.visitorPhone! } : {};
    // The message is internal and comes from the system, so it is a record for the operators and
    // not something that was said.
    messagesOf(context).create(
      {
        caseId: item.id,
        createdAt: new Date(time).toISOString(),
        authorType: "CASE_AUTHOR_TYPE_SYSTEM",
        authorName: "Sistema",
        isSystem: true,
        isInternal: true,
        channel: item.channelOrigin,
        channelMetadata: facts({ kind, startedBy, operatorId: item.operatorId ?? "" }, { ...more, ...number }),
      },
      messageId(time),
    );
  });
}

/** Two visitors who are writing on the site now; the first one has an answer. */
function makeTalks(context: Context, visitors: VisitorJson[]): CaseJson | undefined {
  let answered: CaseJson | undefined;
  const operator = context.records(OperatorSchema).find("operador-1");
  const channel = context.records(SupportChannelSchema).find("canal-site");
  const questions = ["Vocês entregam em Contagem ainda hoje?", "A caixa de degustação serve quantas pessoas?"];
  visitors
    .filter(({ name }) => name)
    .slice(0, 2)
    .forEach((visitor, index) => {
      // The first wrote 4 minutes ago and the second 8. Case, message and waiting time all use
      // this one moment.
      const at = new Date(Date.now() - (index + 1) * 4 * MINUTE).toISOString();
      const item = newCase(context, visitor, channel, { ...copiesOf(visitor), createdAt: at });
      const message = messagesOf(context).create(
        {
          caseId: item.id,
          content: questions[index],
          createdAt: at,
          authorType: "CASE_AUTHOR_TYPE_VISITOR",
          authorId: visitor.id,
          authorName: visitor.name,
          channel: "CHANNEL_WEB",
          channelId: channel?.id,
          channelName: channel?.name,
        },
        messageId(Date.parse(at)),
      );
      // The case carries a copy of its last message, which has to match the message just written.
      const last = {
        lastMessagePreview: message.content,
        lastMessageChannel: message.channel,
        lastMessageInteractionId: message.id,
        lastActivityAt: at,
        lastVisitorMessageAt: at,
      };
      // Applies to the first visitor, and only if the operator exists. Otherwise the value is
      // false or undefined, and spreading that adds nothing, so the case keeps what newCase gave
      // it.
      const mine = !index &&
        operator && {
          operatorId: operator.userId,
          operatorName: operator.name,
          participantIds: [operator.userId!],
          status: "CASE_STATUS_IN_SERVICE" as const,
        };
      // The order of the spreads matters: the new case comes first, and the operator and status in
      // mine must come last to win.
      const stored = casesOf(context).update(
        item.id!,
        { ...item, ...last, waitingSince: at, unreadCount: 1, interactionCount: 1, ...mine },
        { version: false },
      );
      // Keeps the first case stored, which is the one with an operator if there is one. The audio
      // and video calls are put there.
      answered ??= stored;
    });
  return answered;
}

const sample: Sample = (context, size) => {
  // Any size other than full gets nothing from here.
  if (size !== "full") return;
  const dice = makeDice(`${context.orgId} site`);
  for (const [id, widget] of widgets) context.records(WidgetConfigSchema).create(widget, id);
  const channels = context.records(SupportChannelSchema);
  const site = channels.find("canal-site");
  // The existing channel of the site is tied to the shop's chat. If it is missing, the samples go
  // on without it.
  if (site) channels.update(site.id!, { ...site, widgetConfigId: "chat-loja" }, { version: false });
  channels.create(
    {
      name: "Chat do atacado",
      type: "CHANNEL_WEB",
      widgetConfigId: "chat-atacado",
      departmentId: "vendas",
      active: true,
    },
    "canal-atacado",
  );
  const now = new Date().toISOString();
  // The telephone channel below points to this line by its id, linha-telefone.
  context.records(IntegrationSchema).create(
    complete({
      name: "(31) 3555-0100",
      service: "voip",
      channel: "CHANNEL_PHONE",
      status: "INTEGRATION_STATUS_CONNECTED",
      activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
      basicFields: { createdAt: now, updatedAt: now },
    }),
    "linha-telefone",
  );
  channels.create(
    { name: "Telefone da loja", type: "CHANNEL_PHONE", integrationId: "linha-telefone", active: true },
    "canal-telefone",
  );
  const visitors = names.map((_, index) => makeVisitor(context, dice, index));
  makeVisits(context, dice, visitors);
  // The argument is worked out first, so the two talks are stored before makeCalls looks for
  // cases.
  makeCalls(context, makeTalks(context, visitors));
};
export default sample;
