/** Posts in every state, two ad accounts with 90 days of figures, a raffle and two journeys of the sample company. */
import { AdsCampaignSchema, type AdsDayJson } from "#schema/marketing/ads/ads_pb.js";
import { AutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import {
  SocialPostSchema,
  type PublicationJson,
  type SocialMediaJson,
  type SocialNetworkJson,
  type SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { publishedContentFor } from "../../../src/modules/marketing/shared/networks.ts";
import type { Context } from "../../core/context.ts";
import { complete } from "../integrations/shared/connections.ts";
import { type Color, shapes, writePng } from "../../core/samples/picture.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { storeFile } from "../files/shared/contents.ts";
import { noFigures, putOnNetwork } from "./networks.ts";
import { scored, settledPost } from "./posts.ts";

/**
 * Fills a full-size sample company with social posts, ad campaigns, two journeys and a raffle. The
 * exported function connects the accounts, then creates posts, ads and journeys in turn, drawing
 * figures from one shared dice. Posts pass through settledPost and scored from posts.ts, so their
 * status, totals and scores follow from the publications made here. Closed orders, segments and
 * creatives are looked up, not created: without them the ads have no revenue to draw on and the
 * journeys no segment or creative to point to.
 */
export const after = ["campaigns", "integrations", "soldDocuments"];
export const demoOnly = true;

const DAY = 86_400_000;
const connected = {
  status: "INTEGRATION_STATUS_CONNECTED",
  activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
  isDefault: true,
} as const;
/**
 * The ids must be those of integrations, since a publication refers to its account by
 * integrationId. The LinkedIn and Threads ones are connected in sample under the same ids.
 */
const accounts: Record<string, [id: string, name: string, network: SocialNetworkJson]> = {
  instagram: ["perfil-instagram", "@serraazul", "SOCIAL_NETWORK_INSTAGRAM"],
  facebook: ["pagina-facebook", "Empório Serra Azul", "SOCIAL_NETWORK_FACEBOOK"],
  linkedin: ["perfil-linkedin", "Serra Azul Alimentos", "SOCIAL_NETWORK_LINKEDIN"],
  threads: ["perfil-threads", "@serraazul no Threads", "SOCIAL_NETWORK_THREADS"],
};

/**
 * Eight texts for forty posts: the index modulo eight picks one, so each is used five times.
 */
const texts: [title: string, content: string, tags: string[]][] = [
  [
    "Queijo da semana",
    "O meia cura da Canastra chegou hoje cedo, ainda com cheiro de serra. Passe para provar.",
    ["queijo", "canastra"],
  ],
  [
    "Cestas de Natal",
    "As cestas deste ano têm queijo, café, doce de leite e um cartão escrito à mão. Para quem vai a sua?",
    ["natal", "presente"],
  ],
  ["Café moído na hora", "Diga como você faz café em casa, e a gente mói do jeito certo.", ["cafe", "barista"]],
  ["Bastidores", "Seis da manhã: pão no forno e queijo na balança.", ["bastidores"]],
  [
    "Receita: pão de queijo",
    "Três ingredientes e vinte minutos. Qual é o segredo da sua avó?",
    ["receita", "paodequeijo"],
  ],
  ["Horário do feriado", "No feriado abrimos das 8h às 13h.", ["aviso"]],
  ["Doce de leite", "Mexido no tacho por quatro horas. Sim, pode pedir uma colher.", ["docedeleite", "minas"]],
  ["Clube do queijo", "Todo mês uma cesta diferente, com a história de quem fez.", ["clube", "assinatura"]],
];

const palettes: [Color, Color, Color][] = [
  [
    [15, 118, 110],
    [204, 251, 241],
    [251, 191, 36],
  ],
  [
    [180, 83, 9],
    [254, 243, 199],
    [127, 29, 29],
  ],
  [
    [30, 64, 175],
    [219, 234, 254],
    [16, 185, 129],
  ],
  [
    [159, 18, 57],
    [255, 228, 230],
    [250, 204, 21],
  ],
];

function pictures(context: Context): SocialMediaJson[] {
  return palettes.map(([back, light, accent], index) => {
    const content = writePng(
      shapes(
        back,
        light,
        [light, 0.35 + index * 0.08, 0.45, 0.22, 0.33],
        [accent, 0.4 + index * 0.08, 0.42, 0.12, 0.18],
      ),
    );
    const file = storeFile(context, {
      base64Content: content.toString("base64"),
      fileName: `post-${index + 1}.png`,
      name: `Imagem de post ${index + 1}`,
      contentType: "image/png",
      pathTable: "social_post_media",
      isPublic: true,
    });
    // One stored file serves many posts, so id and position are not set here but added for each
    // post in makePosts.
    return {
      url: file.link,
      thumbnailUrl: file.link,
      fileId: file.id,
      fileName: file.fileName,
      displayName: file.name,
      fileExtension: "png",
      fileSize: file.fileSize,
      mediaType: 1,
      type: "MEDIA_TYPE_IMAGE",
      mediaOrigin: "upload",
    };
  });
}

/**
 * Moves by whole days from now, then sets the hour in the server's time zone; the result is in
 * UTC. at(-3, 10) is three days ago at ten o'clock.
 */
const at = (days: number, hour: number) =>
  new Date(new Date(Date.now() + days * DAY).setHours(hour, 0, 0, 0)).toISOString();

/** States of the forty sample posts: most are published, some wait, some have failed. */
const stateFor = (index: number) =>
  index < 26
    ? "live"
    : index < 30
      ? "planned"
      : index < 32
        ? "waiting"
        : index < 34
          ? "failed"
          : index < 35
            ? "partial"
            : index < 36
              ? "gone"
              : index < 37
                ? "down"
                : "draft";

function makePosts(context: Context, dice: Dice): void {
  const records = context.records(SocialPostSchema);
  const media = pictures(context);
  const made: SocialPostJson[] = [];
  for (let index = 0; index < 40; index++) {
    const state = stateFor(index);
    const [title, content, hashtags] = texts[index % texts.length]!;
    // Live posts lie three days apart: index 0 gives -79 and index 25 gives -4, so even with
    // creation three days earlier they stay within the 90 days that recentPosts covers. From index
    // 32 on, the days count back from yesterday: 34 gives -3.
    const days =
      state === "planned" || state === "waiting" ? index - 27 : index < 26 ? -(26 - index) * 3 - 1 : -(index - 31);
    // From 0 up one day is added, so index 27 lands on tomorrow rather than on an hour of today
    // that may have passed; index 31 gives 4 and lands five days ahead.
    const time = at(Math.abs(days) === days ? days + 1 : days, dice.pick([9, 12, 18, 18, 19]));
    // The partial post needs two networks, one to succeed and one to fail; index 34 would
    // otherwise get Instagram alone. Multiples of 15 fit both rules below and take the first, with
    // three networks.
    const services =
      state === "partial"
        ? ["instagram", "facebook"]
        : index % 5 === 0
          ? ["instagram", "facebook", "linkedin"]
          : index % 3 === 0
            ? ["facebook", "threads"]
            : ["instagram"];
    const own: SocialPostJson = {
      title,
      content,
      hashtags,
      medias: [{ ...media[index % media.length], id: `midia-${index}`, position: 1 }],
    };
    const publications = services.map((service, place): PublicationJson => {
      const [integrationId, accountName, network] = accounts[service]!;
      const base: PublicationJson = {
        id: `publicacao-${context.orgId}-${index}-${place}`,
        network,
        integrationId,
        accountName,
        scheduledAt: state === "draft" ? undefined : time,
        createdAt: time,
        updatedAt: time,
      };
      // True for entries that reached the network, including those later removed or taken down, so
      // they keep figures. In the partial post that holds for the first network alone.
      const isLive = state === "live" || state === "gone" || state === "down" || (state === "partial" && place === 0);
      if (!isLive) {
        const hasFailed = state === "failed" || state === "partial";
        return {
          ...base,
          status: hasFailed
            ? "PUBLICATION_STATUS_FAILED"
            : state === "draft"
              ? "PUBLICATION_STATUS_DRAFT"
              : "PUBLICATION_STATUS_SCHEDULED",
          errorMessage: hasFailed ? "A rede recusou o conteúdo do post." : "",
        };
      }
      const reach = dice.between(300, 2600);
      // Most figures follow from reach so that they fit together. A reach of 1000 gives 1400
      // impressions and 1100 views, and a roll of 50 gives 1000 * 50 / 1000 = 50 likes. noFigures
      // comes first to fill in names not set here.
      const figures = {
        ...noFigures(),
        reach,
        impressions: Math.round(reach * 1.4),
        likes: Math.round((reach * dice.between(20, 70)) / 1000),
        commentsCount: dice.between(1, 20),
        shares: dice.between(0, 12),
        saves: dice.between(0, 15),
        clicks: dice.between(4, 60),
        views: Math.round(reach * 1.1),
        follows: dice.between(0, 9),
      };
      // The same id goes into the network's copy below, which is how withFigures finds the post
      // there.
      const externalPostId = `post-${context.orgId}-${index}-${place}`;
      const status =
        state === "gone"
          ? "PUBLICATION_STATUS_REMOVED"
          : state === "down"
            ? "PUBLICATION_STATUS_UNPUBLISHED"
            : "PUBLICATION_STATUS_PUBLISHED";
      if (status === "PUBLICATION_STATUS_PUBLISHED")
        putOnNetwork(context.store, {
          ...figures,
          id: externalPostId,
          orgId: context.orgId,
          network,
          account: accountName,
          text: publishedContentFor(own),
          media: own.medias!.flatMap(({ url }) => url || []),
          at: time,
        });
      // Holds for indexes 2, 11 and 20, on their first network; 29 and 38 fit the rule too but
      // have returned above, since they aren't published.
      const isBoosted = index % 9 === 2 && place === 0;
      // Fixed values that agree with each other: (260 - 80) / 80 = 2.25, as roi would give. The
      // campaign name is the one makeAds gives to its paused Meta campaign.
      const paid = isBoosted
        ? {
            paidSpend: 80,
            paidImpressions: 5200,
            paidClicks: 140,
            paidConversions: 7,
            paidRevenue: 260,
            paidRoi: 2.25,
            boostSource: "Meta Ads",
            adsCampaignName: "Impulsionar publicações",
          }
        : {};
      return {
        ...base,
        ...figures,
        ...paid,
        status,
        publishedAt: time,
        externalPostId,
        externalUrl: `/redes#${externalPostId}`,
      };
    });
    // Posts in waiting are scheduled but not approved. Of the drafts 37 to 39, the middle one was
    // sent back and carries a note; the other two are pending.
    const approvalStatus =
      state === "draft"
        ? index === 38
          ? "APPROVAL_STATUS_CHANGES_REQUESTED"
          : "APPROVAL_STATUS_PENDING"
        : state === "waiting"
          ? "APPROVAL_STATUS_PENDING"
          : "APPROVAL_STATUS_APPROVED";
    // The status comes from the publications: the removed one makes the post at index 35 FAILED,
    // and the taken-down one is ignored in statusOf, which leaves index 36 a DRAFT. For posts
    // still ahead, Math.min(days, 0) keeps creation and approval in the past.
    const post = settledPost({
      ...own,
      publications,
      language: "pt-BR",
      intelligenceGoal: "engajamento",
      approvalStatus,
      approvalByName: approvalStatus === "APPROVAL_STATUS_PENDING" ? "" : "Helena Martins",
      approvalAt: approvalStatus === "APPROVAL_STATUS_PENDING" ? undefined : at(Math.min(days, 0) - 1, 16),
      approvalNote: index === 38 ? "Troque a foto: esta já saiu em outubro." : "",
      createdBy: "Bruno Cardoso",
      createdAt: at(Math.min(days, 0) - 3, 10),
      number: index + 1,
    });
    made.push(records.create(post));
  }
  // A second pass, because the average needs the totals of all posts. Each is compared with the
  // others, not with itself; those without reach, such as drafts and planned ones, stay unscored.
  for (const post of made)
    if (post.totalReach)
      records.update(
        post.id!,
        scored(
          post,
          made.filter((other) => other !== post),
        ),
        { version: false },
      );
}

/** Makes ads whose costs are a quarter of their revenue in the last 30 days. */
function makeAds(context: Context, dice: Dice): void {
  const orders = context.records(PedidoSchema);
  // Midnight 29 days ago, so together with today the range covers 30 days, the same ones as back 0
  // to 29 below.
  const since = new Date(Date.now() - 29 * DAY).setHours(0, 0, 0, 0);
  const sold = orders.list({
    match: { situacao: "FECHADO", tipo: "ped" },
    conditions: [
      {
        fieldName: "dataHoraFechamento",
        operator: "GTE",
        fieldType: "DATE_TIME",
        value: new Date(since).toISOString(),
      },
    ],
    limit: 60,
  });
  const bySource: Record<string, number> = { facebook: 0, google: 0 };
  sold.forEach((order, index) => {
    // Out of every four orders the first goes to facebook, the second to google, and the other two
    // stay without a source. Orders without payments are skipped but still count in the index.
    if (index % 4 > 1 || !order.pagamentos?.length) return;
    const utmSource = index % 4 ? "google" : "facebook";
    orders.update(
      order.id!,
      {
        ...order,
        tracking: {
          utmSource,
          utmMedium: "cpc",
          utmCampaign: utmSource === "google" ? "cafe-especial" : "cestas-de-natal",
        },
      },
      { version: false },
    );
    bySource[utmSource]! += toCents(order.valorTotal);
  });
  // The last number is the campaign's part of its source's spend. The two Meta ones add up to 1,
  // as does Google's alone, so each source spends a quarter of its revenue in total.
  const ads = [
    [
      "Cestas de Natal",
      "ADS_PLATFORM_META",
      "ADS_STATUS_ACTIVE",
      "meta-1",
      "Serra Azul (Meta)",
      "facebook",
      "cestas-de-natal",
      0.7,
    ],
    [
      "Impulsionar publicações",
      "ADS_PLATFORM_META",
      "ADS_STATUS_PAUSED",
      "meta-1",
      "Serra Azul (Meta)",
      "facebook",
      "publicacoes",
      0.3,
    ],
    [
      "Café especial perto de mim",
      "ADS_PLATFORM_GOOGLE",
      "ADS_STATUS_ACTIVE",
      "google-1",
      "Serra Azul (Google)",
      "google",
      "cafe-especial",
      1,
    ],
  ] as const;
  for (const [name, platform, status, accountId, accountName, utmSource, utmCampaign, share] of ads) {
    // Counted in cents. A facebook revenue of 120000 gives 30000 to spend, and a share of 0.7
    // leaves 21000 for this campaign.
    let left = Math.round((bySource[utmSource]! / 4) * share);
    const days = Array.from({ length: 90 }, (_, back): AdsDayJson => {
      // The last 30 days use up left exactly: each gets a rounded thirtieth, and day 29, the
      // oldest, takes the rest. With 1000 cents, 29 days get 33, which makes 957, and day 29 gets
      // 43. Math.min keeps the remainder from going below zero. Earlier days have no tracked
      // orders behind them, so their spend is rolled, from 900 to 3600 cents.
      const each =
        back < 30
          ? back === 29
            ? left
            : Math.min(left, Math.round((bySource[utmSource]! / 4 / 30) * share))
          : dice.between(900, 3600);
      if (back < 30) left -= each;
      // A click costs 60 to 120 cents: a day of 2400 at 80 gives 30 clicks, and 30 / 20 rounds to
      // 2 conversions. A day without spend has no clicks, impressions or conversions.
      const clicks = Math.round(each / dice.between(60, 120));
      return {
        date: dayOf(new Date(Date.now() - back * DAY)),
        spend: fromCents(each),
        impressions: clicks * dice.between(30, 60),
        clicks,
        conversions: Math.round(clicks / 20),
      };
    });
    context.records(AdsCampaignSchema).create({
      name,
      platform,
      status,
      accountId,
      accountName,
      utmSource,
      utmCampaign,
      objective: "Vendas",
      dailyBudget: 50,
      startedAt: at(-90, 8),
      days,
    });
  }
}

function makeJourneys(context: Context): void {
  const segment = (name: string) => context.records(SegmentSchema).first({ match: { name } });
  const creative = (name: string) => context.records(CreativeSchema).first({ match: { name } });
  // A step's configuration is stored as JSON text. If no creative has this name, its id and name
  // are undefined, and JSON.stringify leaves them out.
  const message = (name: string, members: object) => {
    const { id: creativeId, name: creativeName } = creative(name) ?? {};
    return JSON.stringify({ creativeId, creativeName, ...members });
  };
  const mail = { integrationId: "conta-email", integrationName: "contato@serraazul.example" };
  const club = segment("Clube do queijo");
  const lost = segment("Clientes que sumiram");
  const journeys = context.records(AutomationSchema);
  const common = { status: "draft", statusLabel: "Rascunho" };
  // The two summaries are written by hand and must follow the steps: channelsSummary leaves out
  // the wait, while stepSummary counts it.
  journeys.create({
    ...common,
    name: "Boas-vindas ao clube",
    description: "E-mail no primeiro dia, WhatsApp três dias depois",
    segmentId: club?.id,
    segmentName: club?.name,
    startsAt: at(7, 10),
    channelsSummary: "Enviar Email, Enviar WhatsApp",
    stepSummary: "3 etapas",
    steps: [
      {
        id: "boas-vindas-1",
        type: "EMAIL",
        configuration: message("Boas-vindas ao clube", { ...mail, subject: "Sua primeira cesta, {{nome}}" }),
      },
      { id: "boas-vindas-2", type: "WAIT", configuration: JSON.stringify({ days: 3 }) },
      {
        id: "boas-vindas-3",
        type: "WHATSAPP",
        configuration: message("Aviso de entrega", {
          integrationId: "conta-whatsapp-balcao",
          integrationName: "WhatsApp do balcão",
        }),
      },
    ],
  });
  journeys.create({
    ...common,
    name: "Trazer de volta",
    description: "Para quem não compra há 60 dias",
    segmentId: lost?.id,
    segmentName: lost?.name,
    startsAt: at(14, 10),
    channelsSummary: "Enviar Email, Webhook",
    stepSummary: "3 etapas",
    steps: [
      {
        id: "volta-1",
        type: "EMAIL",
        configuration: message("Saudades de você", { ...mail, subject: "O café é por nossa conta" }),
      },
      { id: "volta-2", type: "WAIT", configuration: JSON.stringify({ days: 7 }) },
      { id: "volta-3", type: "WEBHOOK", configuration: JSON.stringify({ url: "https://serraazul.example/aviso" }) },
    ],
  });
}

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  // Seeded with the company's id and used by posts and ads in turn, so an extra roll in makePosts
  // also shifts the figures in makeAds.
  const dice = makeDice(`${context.orgId} presence`);
  const integrations = context.records(IntegrationSchema);
  const further = [
    ["perfil-linkedin", "Serra Azul Alimentos", "linkedin"],
    ["perfil-threads", "@serraazul no Threads", "threads"],
    ["canva-empresa", "Canva da empresa", "canva"],
  ] as const;
  const connect = (accounts: readonly (readonly [id: string, name: string, service: string])[]) => {
    for (const [id, name, service] of accounts)
      if (!integrations.find(id)) integrations.create(complete({ ...connected, name, service }), id);
  };
  connect(further);
  makePosts(context, dice);
  makeAds(context, dice);
  // Connect the ad accounts, which continue these campaigns.
  connect([
    ["meta-1", "Serra Azul (Meta)", "metaads"],
    ["google-1", "Serra Azul (Google)", "googleads"],
  ]);
  makeJourneys(context);
  // The end lies 13 days after the sample is made, so the raffle's date is still ahead in a fresh
  // one.
  context.records(SorteioSchema).create({
    nome: "Natal da Serra",
    aCada: 50,
    cupomImpressao: "O sorteio é na loja. Guarde este cupom.",
    fim: dayOf(new Date(Date.now() + 13 * DAY)),
  });
};
export default sample;
