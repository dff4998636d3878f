/** A year of campaigns of the sample company, the creatives behind them, and a list whose readers do as their addresses say. */
import { CampaignSchema, type CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema, type CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema, type ContactJson, type SegmentJson } from "#schema/marketing/segment/segment_pb.js";
import { variablesIn } from "../../../src/modules/messages/shared/variables.ts";
import { Context } from "../../core/context.ts";
import { members } from "../../core/notifications.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { accept, followUp } from "../messages/shared/sending.ts";
import { audienceOf } from "./audience.ts";
import { composer } from "./content.ts";

export const after = ["integrations", "person", "sentMessages", "soldDocuments"];
export const demoOnly = true;

const DAY = 86_400_000;
const SHOP = "https://serraazul.example";

/**
 * Only ${…} is filled in here. Double braces mean nothing to a template literal, so {{nome}} and
 * the like stay in the HTML as placeholders for each reader. Without a link the whole paragraph
 * with the button is left out.
 */
const mail = (
  title: string,
  text: string,
  link = "",
  button = "Ver na loja",
) => `<table role="presentation" width="100%" style="max-width:600px;margin:0 auto;font-family:Arial,sans-serif;color:#1f2937">
<tr><td style="padding:24px;background:#0f766e;color:#ffffff;text-align:center"><h1 style="margin:0;font-size:22px">${title}</h1></td></tr>
<tr><td style="padding:24px;font-size:15px;line-height:1.6"><p>Olá, {{nome}}!</p><p>${text}</p>${link ? `<p style="text-align:center"><a href="${SHOP}${link}" style="display:inline-block;padding:12px 24px;border-radius:6px;background:#0f766e;color:#ffffff;text-decoration:none">${button}</a></p>` : ""}<p>Um abraço,<br>{{remetente}}</p></td></tr>
<tr><td style="padding:16px;background:#f3f4f6;font-size:12px;color:#6b7280;text-align:center">{{empresa}} · <a href="#" data-link="unsubscribe" style="color:#6b7280">Não quero mais receber</a></td></tr></table>`;

/**
 * The order counts: the sample below takes the creatives apart by position and not by name. One
 * put in between would shift those after it to the wrong campaigns.
 */
const creatives: CreativeJson[] = [
  {
    name: "Cestas de Natal",
    templateType: "email",
    tags: ["natal"],
    htmlContent: mail(
      "Cestas de Natal",
      "As cestas com queijo canastra, café e doce de leite já podem ser encomendadas.",
      "/natal",
      "Montar minha cesta",
    ),
  },
  {
    name: "Novidades da semana",
    templateType: "email",
    tags: ["novidades"],
    htmlContent: mail(
      "Chegou nesta semana",
      "Queijo meia cura da Canastra, café de torra clara e mel de flor de laranjeira.",
      "/novidades",
    ),
  },
  {
    name: "Saudades de você",
    templateType: "email",
    tags: ["retorno"],
    htmlContent: mail(
      "Faz tempo!",
      "Sentimos sua falta em {{cidade}}. O café é por nossa conta na próxima visita.",
      "/volte",
    ),
  },
  {
    name: "Dia das Mães",
    templateType: "email",
    tags: ["datas"],
    htmlContent: mail("Dia das Mães", "Presentes embrulhados e com cartão escrito à mão.", "/maes"),
  },
  {
    name: "Boas-vindas ao clube",
    templateType: "email",
    tags: ["clube"],
    htmlContent: mail("Bem-vindo ao clube", "Sua primeira cesta sai no dia 5. Conte do que você gosta.", "/clube"),
  },
  {
    name: "Aviso de entrega",
    templateType: "whatsapp",
    tags: ["avisos"],
    textContent: `Oi, {{nome}}! Na sexta entregamos na sua região sem frete. Peça em ${SHOP}/entrega`,
  },
  {
    name: "Oferta relâmpago",
    templateType: "whatsapp",
    tags: ["oferta"],
    textContent: `{{nome}}, só hoje: queijo meia cura com 15% de desconto. ${SHOP}/hoje`,
  },
  {
    name: "Horário especial",
    templateType: "sms",
    tags: ["avisos"],
    textContent: "{{empresa}}: no feriado abrimos das 8h às 13h.",
  },
];

/**
 * Eight contacts for each case: a refused address, a silent reader, openers and clickers, one who has left, one without an
 * address, and a duplicate.
 */
const reading: ContactJson[] = [
  ["Bia Recusa", "bia@recusa.example"],
  ["Caio Quieto", "caio@quieto.example"],
  ["Davi Abre", "davi@abre.example"],
  ["Elis Abre", "elis@abre.example"],
  ["Fábio Clica", "fabio@clica.example"],
  ["Fábio de novo", "FABIO@clica.example"],
  ["Gil Sem E-mail", ""],
  ["Hugo Saiu", "hugo@abre.example"],
].map(([name, email], index) => ({
  id: `leitor-${index + 1}`,
  name,
  email,
  status: name === "Hugo Saiu" ? "unsubscribed" : "active",
}));

/**
 * Builds what planned, sent and failed campaigns have in common; the status comes from the caller.
 * Each call takes the next campaign number, so it belongs to exactly one create.
 */
const pipe = (
  context: Context,
  { name, channel, creative, subject, segment, at }: Plan,
  user: { id?: string; name?: string },
): CampaignJson => ({
  name,
  channel,
  subject,
  trackOpens: true,
  creativeId: creative.id,
  creativeName: creative.name,
  segmentId: segment.id,
  segmentName: segment.name,
  integrationId: { email: "conta-email", sms: "conta-sms", whatsapp: "conta-whatsapp-balcao" }[channel],
  integrationName: { email: "contato@serraazul.example", sms: "SMS da loja", whatsapp: "WhatsApp do balcão" }[channel],
  number: context.records(CampaignSchema).nextNumber("number"),
  createdAt: new Date(Math.min(at, Date.now()) - 2 * DAY).toISOString(),
  sentBy: user.id,
  sentByName: user.name,
});

/**
 * `at` is in milliseconds. For a sent campaign it is the moment of sending; for the others it only
 * settles the date of creation, which lies two days before it, or two days before now if `at` is
 * still to come. A plan for nine days ago is thus created eleven days ago.
 */
interface Plan {
  name: string;
  channel: "email" | "sms" | "whatsapp";
  creative: CreativeJson;
  segment: SegmentJson;
  subject?: string;
  at: number;
}

/**
 * Leaves behind a campaign that looks as if it had run in the past. The record is created first,
 * because the messages are composed from the saved campaign; then it gets its result, and last the
 * messages are handed over with the old date.
 */
function send(context: Context, plan: Plan, user: { id?: string; name?: string }): void {
  const records = context.records(CampaignSchema);
  const campaign = records.create(pipe(context, plan, user));
  // The totals below and the messages come from this one list, so the figures of the campaign
  // agree with the messages handed over. Contacts that the audience leaves out appear in neither.
  const { recipients } = audienceOf(context, plan.segment, plan.channel);
  const [sentAt, total] = [new Date(plan.at).toISOString(), recipients.length];
  // The end is set 90 seconds after the start, however many recipients there are.
  const end = new Date(plan.at + 90_000).toISOString();
  records.update(campaign.id!, {
    ...campaign,
    status: "CAMPAIGN_STATUS_COMPLETED",
    dispatchMode: "manual",
    sentAt,
    completedAt: end,
    dispatchStartedAt: sentAt,
    dispatchFinishedAt: end,
    totalRecipients: total,
    totalSent: total,
    dispatchProgressTotal: total,
    dispatchProgressProcessed: total,
    dispatchProgressSent: total,
    sendHistory: [
      { at: sentAt, stage: "sending", userName: user.name },
      { at: end, stage: "completed", userName: user.name, sent: total },
    ],
  });
  // Each message gets the moment of sending as its date of creation. Otherwise a mailing from
  // months ago would have messages from today.
  accept(
    context,
    recipients.map(composer(context, campaign, plan.creative)).map((message) => ({ ...message, createdAt: sentAt })),
    plan.at,
  );
}

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  // One who may send campaigns, or the scheduled one could not leave.
  const { store, orgId } = context;
  // Tries the members one by one with a context of their own and takes the first who holds the
  // right. If nobody does, the empty object leaves the sender's id and name undefined.
  const user =
    members(context).find((one) => new Context(store, { user: one, orgId }).canKey("marketing.campanha.cria")) ?? {};
  const segments = context.records(SegmentSchema);
  // A creative has either HTML or plain text, so the missing one counts as empty and the variables
  // are looked for in both together. The result keeps the order of the list above.
  const made = creatives.map((creative) =>
    context.records(CreativeSchema).create({
      ...creative,
      source: "library",
      variables: variablesIn(`${creative.htmlContent ?? ""}${creative.textContent ?? ""}`),
    }),
  );
  // These readers are used only by the draft "Teste com leitores" and the failed text message.
  // What their addresses promise is seen once somebody sends the draft.
  const readers = segments.create({
    kind: "list",
    name: "Leitores de teste",
    description: "Cada um faz o que o endereço diz: abre, clica, recusa ou fica quieto",
    contacts: reading,
  });
  // Stores a condition and no contacts, so who belongs to it follows from the sales at the time of
  // asking.
  const lost = segments.create({
    kind: "segment",
    name: "Clientes que sumiram",
    description: "Compraram antes, e não nos últimos 60 dias",
    criteria: [
      {
        module: "pedido",
        field: "semComprarHa",
        operator: "GT",
        value: "60",
        label: "Sem comprar há mais de … dias",
        fieldType: "INT",
      },
    ],
  });
  // The three segments are not made here and must exist under exactly these names. The exclamation
  // mark only quiets the type check: a missing one would be undefined and break at segment.id in
  // pipe.
  const named = (name: string) => segments.first({ match: { name } })!;
  const [all, bars, club] = [named("Todos os clientes"), named("Bares e restaurantes"), named("Clube do queijo")];
  const now = Date.now();
  // Gives a day counted back from now at a full hour, in the time zone of the process. Negative
  // days lead forward: ago(-6, 9) is nine o'clock in six days.
  const ago = (days: number, hour = 10) => new Date(now - days * DAY).setHours(hour, 0, 0, 0);
  // The cast tells the type check that there are exactly eight, in the order of `creatives`. It
  // checks nothing at run time, so a change to that list has to be repeated here.
  const [christmas, news, missed, mothers, welcome, delivery, flash, hours] = made as [
    CreativeJson,
    CreativeJson,
    CreativeJson,
    CreativeJson,
    CreativeJson,
    CreativeJson,
    CreativeJson,
    CreativeJson,
  ];

  // From the oldest to the newest, 226 days ago down to 2, so that the campaign numbers, which are
  // handed out in this order, rise with the dates.
  const plans: Plan[] = [
    {
      name: "Dia das Mães",
      channel: "email",
      creative: mothers,
      segment: bars,
      subject: "Presentes para o Dia das Mães",
      at: ago(226),
    },
    {
      name: "Boas-vindas ao clube",
      channel: "email",
      creative: welcome,
      segment: club,
      subject: "Sua primeira cesta, {{nome}}",
      at: ago(75),
    },
    { name: "Oferta de sexta", channel: "whatsapp", creative: flash, segment: club, at: ago(40, 9) },
    {
      name: "Novidades de novembro",
      channel: "email",
      creative: news,
      segment: bars,
      subject: "Chegou queijo meia cura",
      at: ago(31),
    },
    { name: "Horário do feriado", channel: "sms", creative: hours, segment: club, at: ago(20) },
    {
      name: "Cestas de Natal",
      channel: "email",
      creative: christmas,
      segment: bars,
      subject: "As cestas de Natal chegaram, {{nome}}",
      at: ago(9),
    },
    {
      name: "Última chamada das cestas",
      channel: "email",
      creative: christmas,
      segment: club,
      subject: "Últimos dias para encomendar",
      at: ago(2),
    },
  ];
  for (const plan of plans) send(context, plan, user);

  const records = context.records(CampaignSchema);
  // Creates the record only: no audience is worked out and no message is made. The changes are
  // spread last, so they add the status and whatever else belongs to it.
  const draft = (plan: Plan, changes: CampaignJson) => records.create({ ...pipe(context, plan, user), ...changes });
  draft(
    {
      name: "Saudades de você",
      channel: "email",
      creative: missed,
      segment: lost,
      subject: "O café é por nossa conta",
      at: now,
    },
    { status: "CAMPAIGN_STATUS_DRAFT" },
  );
  draft(
    {
      name: "Teste com leitores",
      channel: "email",
      creative: christmas,
      segment: readers,
      subject: "Cestas de Natal",
      at: now,
    },
    { status: "CAMPAIGN_STATUS_DRAFT" },
  );
  draft(
    { name: "Entrega na sexta", channel: "whatsapp", creative: delivery, segment: bars, at: now },
    { status: "CAMPAIGN_STATUS_DRAFT" },
  );
  // The day of sending lies ahead, while the plan below has `at` set to now. The campaign was
  // therefore created two days ago and leaves in six days.
  const at = new Date(ago(-6, 9)).toISOString();
  draft(
    {
      name: "Feliz ano novo",
      channel: "email",
      creative: news,
      segment: all,
      subject: "Feliz ano novo, {{nome}}!",
      at: now,
    },
    { status: "CAMPAIGN_STATUS_SCHEDULED", scheduledAt: at, dispatchMode: "scheduled" },
  );
  // The error fits the data: the test readers have e-mail addresses at most and no phone, so a
  // text message reaches none of them. With `at` three days ago it was created five days ago.
  draft(
    { name: "Aviso sem conta", channel: "sms", creative: hours, segment: readers, at: ago(3) },
    { status: "CAMPAIGN_STATUS_FAILED", errorMessage: "Nenhum contato desta lista tem telefone." },
  );
  // Runs once for all the mailings above and repeats until followUp reports that nothing is left,
  // so the sample does not end with its messages half worked through.
  while (followUp(context));
};
export default sample;
