/** Posts for social networks: their status, publishing, and figures. */
import { DomainSchema } from "#schema/domain/domain_pb.js";
import {
  SocialPostSchema,
  type PostStatusJson,
  type PublicationJson,
  type SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import {
  faultFor,
  getCharacterLimit,
  isApproved,
  isLive,
  isPending,
  networkOf,
  publishedContentFor,
} from "../../../src/modules/marketing/shared/networks.ts";
import { buildUtmLink } from "../../../src/modules/marketing/shared/utm.ts";
import { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { publicAddress } from "../../core/pages.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { withLinks } from "../messages/shared/links.ts";
import { workingConnection } from "../integrations/shared/connections.ts";
import { networkPost, networks, noFigures, type Figures } from "./networks.ts";

/**
 * Takes social posts from approval to the networks and turns what comes back into the post's
 * status, totals and score. A post holds its publications; withPublication merges a change into
 * one of them, and keepPost saves the post with status and totals worked out anew. publish marks
 * an entry as PUBLISHING in a transaction, then finish asks the network and stores the result. The
 * job that runs every minute starts due entries and calls finish again for those left in
 * PUBLISHING, as settleOpen does for a single post. withFigures returns fresh figures and a score
 * without saving them.
 */
const DAY = 86_400_000;
export const postsOf = (context: Context) => context.records(SocialPostSchema);

/**
 * The order of the checks decides. Cancelled and unpublished entries don't count, so a post with
 * nothing else is a draft. PUBLISHED with FAILED gives PARTIALLY_PUBLISHED, and SCHEDULED with
 * FAILED gives SCHEDULED, so the post itself is FAILED only once nothing is out or still to go.
 */
const statusOf = (publications: readonly PublicationJson[]): PostStatusJson => {
  const names = publications
    .map(({ status = "" }) => status.replace("PUBLICATION_STATUS_", ""))
    .filter((name) => name !== "CANCELLED" && name !== "UNPUBLISHED");
  const has = (...wanted: string[]) => names.some((name) => wanted.includes(name));
  if (!names.length) return "POST_STATUS_DRAFT";
  if (names.every((name) => name === "PUBLISHED")) return "POST_STATUS_PUBLISHED";
  if (has("PUBLISHED")) return "POST_STATUS_PARTIALLY_PUBLISHED";
  if (has("SCHEDULED", "PUBLISHING")) return "POST_STATUS_SCHEDULED";
  return has("FAILED", "REMOVED") ? "POST_STATUS_FAILED" : "POST_STATUS_DRAFT";
};

// --- Figures

const sum = (publications: readonly PublicationJson[], ...names: (keyof PublicationJson)[]): number =>
  publications.reduce(
    (total, publication) => total + names.reduce((part, name) => part + Number(publication[name] ?? 0), 0),
    0,
  );
/**
 * Adds up in whole cents and converts back at the end, so that decimal rounding errors don't build
 * up across publications.
 */
const money = (publications: readonly PublicationJson[], name: "paidSpend" | "paidRevenue"): number =>
  fromCents(publications.reduce((total, publication) => total + toCents(publication[name]), 0));
const rate = (part: number, whole: number): number => (whole ? part / whole : 0);

/**
 * Revenue of 260 on a spend of 80 gives (260 - 80) / 80 = 2.25. Without spend, rate returns 0
 * instead of dividing by zero, even if there is revenue.
 */
export const roi = (revenue: number, spend: number): number => rate(revenue - spend, spend);

/**
 * Works out the rates from the summed figures, not as an average of each network's rate. With 10
 * interactions for a reach of 100 and 18 for 900, the rate is 28 / 1000 = 0.028, while averaging
 * 0.1 and 0.02 would give 0.06.
 */
function totals(publications: readonly PublicationJson[]): SocialPostJson {
  const [interactions, reach, impressions, clicks] = [
    sum(publications, "likes", "commentsCount", "shares", "saves"),
    sum(publications, "reach"),
    sum(publications, "impressions"),
    sum(publications, "clicks"),
  ];
  const [spend, revenue] = [money(publications, "paidSpend"), money(publications, "paidRevenue")];
  return {
    totalInteractions: interactions,
    totalReach: reach,
    totalImpressions: impressions,
    totalClicks: clicks,
    totalViews: sum(publications, "views"),
    totalFollows: sum(publications, "follows"),
    totalSaves: sum(publications, "saves"),
    engagementRate: rate(interactions, reach),
    clickThroughRate: rate(clicks, impressions),
    totalPaidSpend: spend,
    totalPaidRevenue: revenue,
    paidRoi: roi(revenue, spend),
    totalPaidImpressions: sum(publications, "paidImpressions"),
    totalPaidClicks: sum(publications, "paidClicks"),
    totalPaidConversions: sum(publications, "paidConversions"),
  };
}

const goals: Record<string, { name: string; of: (post: SocialPostJson) => number; advice: string }> = {
  engajamento: {
    name: "engajamento",
    of: ({ engagementRate }) => Number(engagementRate ?? 0),
    advice: "Termine a legenda com uma pergunta: comentários contam mais do que curtidas.",
  },
  trafego: {
    name: "cliques",
    of: ({ clickThroughRate }) => Number(clickThroughRate ?? 0),
    advice: "Diga na primeira linha o que a pessoa encontra ao abrir o link.",
  },
  conversao: {
    name: "conversões",
    of: ({ totalPaidConversions = 0, totalPaidClicks = 0 }) => rate(totalPaidConversions, totalPaidClicks),
    advice: "Leve o link direto ao produto, sem passar pela página inicial.",
  },
};

const percent = (share: number) => `${(share * 100).toLocaleString("pt-BR", { maximumFractionDigits: 1 })} %`;

/** Scores a post by its goal, compared with the company's average of the last 90 days, which is 50. */
export function scored(post: SocialPostJson, others: readonly SocialPostJson[]): SocialPostJson {
  const goal = goals[post.intelligenceGoal || "engajamento"] ?? goals.engajamento!;
  const own = goal.of(post);
  // Posts without reach are left out, since their zeros would pull the average down.
  const known = others.filter(({ totalReach }) => totalReach).map(goal.of);
  const average = known.length ? known.reduce((total, value) => total + value, 0) / known.length : 0;
  if (!post.totalReach)
    return {
      ...post,
      intelligenceScore: 0,
      performanceLevel: "",
      scoreSummary: "",
      scoreReasons: [],
      recommendations: [],
    };
  // Own 0.06 against an average of 0.04 gives 1.5 * 50 = 75, which the next line calls Excelente;
  // twice the average or more stays at 100. With no average to divide by, a post with any result
  // gets 50 and one without gets 0.
  const score = average ? Math.min(100, Math.round((own / average) * 50)) : own ? 50 : 0;
  const level = score >= 75 ? "Excelente" : score >= 55 ? "Bom" : score >= 40 ? "Na média" : "Abaixo da média";
  const hasMedia = Boolean(post.medias?.length);
  return {
    ...post,
    intelligenceScore: score,
    performanceLevel: level,
    scoreSummary: `A taxa de ${goal.name} é de ${percent(own)}; a média dos últimos 90 dias é de ${percent(average)}.`,
    scoreReasons: [
      `${post.totalInteractions ?? 0} interações para um alcance de ${post.totalReach ?? 0}.`,
      own >= average ? "Acima da média dos seus posts." : "Abaixo da média dos seus posts.",
      ...(Number(post.totalPaidSpend) ? [`Impulsionado com retorno de ${percent(Number(post.paidRoi ?? 0))}.`] : []),
    ],
    recommendations: [
      ...(own < average ? [goal.advice] : ["Repita o formato: este assunto interessa ao seu público."]),
      ...(hasMedia ? [] : ["Posts com imagem costumam alcançar mais gente."]),
    ],
  };
}

export const recentPosts = (context: Context): SocialPostJson[] =>
  postsOf(context).list({
    conditions: [
      {
        fieldName: "createdAt",
        operator: "GTE",
        fieldType: "DATE_TIME",
        value: new Date(Date.now() - 90 * DAY).toISOString(),
      },
    ],
  });

/** Derives the post's status and totals from its publications. */
export function settledPost(post: SocialPostJson): SocialPostJson {
  const publications = post.publications ?? [];
  // Entries without a date drop out. ISO dates of the same form sort as text in order of time, so
  // the first is the next one due; with none left, nextScheduledAt becomes undefined and an old
  // value doesn't linger.
  const dates = publications
    .filter((publication) => publication.status === "PUBLICATION_STATUS_SCHEDULED")
    .flatMap(({ scheduledAt }) => scheduledAt ?? []);
  return { ...post, ...totals(publications), status: statusOf(publications), nextScheduledAt: dates.toSorted()[0] };
}

export const keepPost = (context: Context, post: SocialPostJson): SocialPostJson =>
  postsOf(context).update(post.id!, settledPost(post), { version: false });

/**
 * Returns a changed copy and saves nothing. The new updatedAt is what settleOpen measures its
 * waiting time from. An id that isn't in the post changes nothing and raises no error;
 * publicationOf is the one that throws.
 */
export const withPublication = (post: SocialPostJson, id: string, changes: PublicationJson): SocialPostJson => ({
  ...post,
  publications: post.publications?.map((publication) =>
    publication.id === id ? { ...publication, ...changes, updatedAt: new Date().toISOString() } : publication,
  ),
});

export function publicationOf(post: SocialPostJson, id: string): PublicationJson {
  const publication = post.publications?.find((one) => one.id === id);
  if (!publication) throw notFound("Esta rede não faz mais parte do post.");
  return publication;
}

// --- Going out

function demandReady(context: Context, post: SocialPostJson, publication: PublicationJson): void {
  // Throws at the first obstacle: approval, content, account, then connection. publish runs it
  // before marking the entry, and askNetwork again when it builds the request.
  if (!isApproved(post)) throw invalid("O post ainda não foi aprovado.");
  const fault = faultFor(post, publication);
  if (fault) throw invalid(fault);
  const network = networkOf(publication.network);
  if (!publication.integrationId) throw invalid(`Escolha a conta do ${network?.text ?? "rede"} que publica.`);
  if (!workingConnection(context, network?.service ?? "", publication.integrationId))
    throw invalid(`A conta "${publication.accountName}" do ${network?.text ?? "rede"} está desconectada.`);
}

/** Adds UTM parameters to links to the company's own pages, unless the text becomes too long. */
function outgoingText(context: Context, post: SocialPostJson, publication: PublicationJson): string {
  const text = publishedContentFor(post, publication);
  const own = new Set(
    context
      .records(DomainSchema)
      .list()
      .map(({ hostname = "" }) => hostname.toLowerCase()),
  );
  const { origin } = new URL(publicAddress("/"));
  const marked = withLinks(text, false, (address) => {
    const url = URL.canParse(address) ? new URL(address) : undefined;
    // The gateway's public address must match in scheme and port too, while a company domain
    // matches by hostname alone. What doesn't parse as a full URL stays as it was.
    const isOwn = url && (url.origin === origin || own.has(url.hostname));
    return isOwn ? buildUtmLink(address, post.title, publication.network) : address;
  });
  // The parameters lengthen the text, so it is measured again with them. It is all or nothing: if
  // the marked text passes the limit, every link goes out as written.
  return marked.length > getCharacterLimit(publication.network) ? text : marked;
}

const askNetwork = (context: Context, post: SocialPostJson, publication: PublicationJson) =>
  networks.askOnce(context, publication.id!, () => {
    // Check again, since the post may have been changed before this retry.
    demandReady(context, post, publication);
    return {
      network: publication.network!,
      account: publication.accountName ?? "",
      text: outgoingText(context, post, publication),
      media: (post.medias ?? []).flatMap(({ url }) => url || []),
    };
  });

const unsent = defineEvent({
  key: "social.post.falhou",
  name: "Post não publicado",
  description: "Um post programado não saiu em uma das redes",
  group: "marketing",
  permission: "social.post.consulta",
});

/** Stores why publishing failed, and notifies the author if it ran in the background. */
function keepFailure(context: Context, postId: string, publicationId: string, errorMessage: string): SocialPostJson {
  return context.transaction(() => {
    // publishNow is switched off as well: wants looks at it before the date, so an entry scheduled
    // again later would otherwise go out at once.
    const changes = { status: "PUBLICATION_STATUS_FAILED", publishNow: false, errorMessage } as const;
    const post = keepPost(context, withPublication(postsOf(context).get(postId), publicationId, changes));
    const name = post.title || post.content?.slice(0, 60) || `nº ${post.number}`;
    const network = networkOf(publicationOf(post, publicationId).network)?.text ?? "rede";
    // With a user in the context, the failure shows in the returned post; without one nobody is
    // waiting for it, so a notification is sent.
    if (!context.caller.user)
      notifyKeeper(
        context,
        {
          event: unsent,
          title: `O post "${name}" não saiu no ${network}`,
          body: errorMessage,
          actionUrl: `/posts?id=${postId}`,
        },
        postsOf(context).versions(postId)[0]?.userId,
      );
    return post;
  });
}

/** Publishes with an idempotency key; if the answer is lost, it is asked for again until it is known. */
async function finish(
  context: Context,
  postId: string,
  publicationId: string,
  isFirst = false,
): Promise<SocialPostJson> {
  const post = postsOf(context).get(postId);
  const publication = publicationOf(post, publicationId);
  let told: Awaited<ReturnType<typeof askNetwork>>;
  try {
    told = await askNetwork(context, post, publication);
  } catch (error) {
    // Other errors pass through without a status change, so the entry stays PUBLISHING and the job
    // that runs every minute asks again.
    if (!(error instanceof NoAnswer || error instanceof Refusal)) throw error;
    // The result is unknown, and is asked for later; only if the network was down at the first call, nothing was published.
    if (error instanceof NoAnswer && !(isFirst && error.reason === "down")) return postsOf(context).get(postId);
    return keepFailure(context, postId, publicationId, error.message);
  }
  if (told.refused) return keepFailure(context, postId, publicationId, told.refused.text);
  // The network's answer is spread last, so any field it carries wins over the values set here,
  // publishedAt included.
  const changes: PublicationJson = {
    status: "PUBLICATION_STATUS_PUBLISHED",
    publishedAt: new Date().toISOString(),
    errorMessage: "",
    ...told.answer,
  };
  // Builds on the post as it is now, not on the copy read before the wait, so that changes saved
  // in the meantime aren't lost.
  return context.transaction(() =>
    keepPost(context, withPublication(postsOf(context).get(postId), publicationId, changes)),
  );
}

export async function publish(context: Context, postId: string, publicationId: string): Promise<SocialPostJson> {
  // Check and status change share one transaction, so of two calls for the same entry one gets
  // true and sends, while the other finds PUBLISHING and returns the stored post. The network is
  // asked afterwards, which keeps the wait out of the transaction.
  const isNew = context.transaction(() => {
    const post = postsOf(context).get(postId);
    const publication = publicationOf(post, publicationId);
    if (publication.status === "PUBLICATION_STATUS_PUBLISHING") return false;
    if (!isPending(publication))
      throw invalid(
        isLive(publication)
          ? "Este post já está publicado nesta rede."
          : "Esta publicação foi desfeita. Tire a rede do post e escolha-a de novo.",
      );
    demandReady(context, post, publication);
    keepPost(
      context,
      withPublication(post, publicationId, { status: "PUBLICATION_STATUS_PUBLISHING", errorMessage: "" }),
    );
    return true;
  });
  // This first call is the one that passes true. If the network is down here, nothing has gone
  // out, so finish can store a failure; on later calls an earlier request may have arrived.
  return isNew ? finish(context, postId, publicationId, true) : postsOf(context).get(postId);
}

/**
 * An entry with publishNow waits for approval without failing. One with a date is due even when
 * unapproved, so that publishDue can record that the date passed. The dates are compared as ISO
 * texts in UTC, where 09:00:00.000Z comes before 09:00:30.000Z on the same day.
 */
const wants = (post: SocialPostJson, now: string) =>
  (post.publications ?? []).filter(
    ({ status, publishNow, scheduledAt }) =>
      status === "PUBLICATION_STATUS_SCHEDULED" && (publishNow ? isApproved(post) : scheduledAt && scheduledAt <= now),
  );

/** Publishes due entries of a post, if they are approved. */
export async function publishDue(context: Context, postId: string): Promise<void> {
  const now = new Date().toISOString();
  for (const { id = "" } of wants(postsOf(context).get(postId), now)) {
    try {
      await publish(context, postId, id);
    } catch (error) {
      // Only a Refusal is stored as this entry's failure, after which the loop goes on to the next
      // network; any other error ends the run for this post.
      if (!(error instanceof Refusal)) throw error;
      const post = postsOf(context).get(postId);
      const errorMessage = isApproved(post) ? error.message : "A data passou sem que o post fosse aprovado.";
      keepFailure(context, postId, id, errorMessage);
    }
  }
}

export async function publishAllDue(store: Store): Promise<void> {
  const now = new Date().toISOString();
  await forEachCompany(store, async (context) => {
    // These two statuses cover entries in PUBLISHING as well, since statusOf reports SCHEDULED for
    // them, or PARTIALLY_PUBLISHED beside a published one. Drafts and failed posts are passed
    // over.
    const open = postsOf(context).list({
      match: { status: ["POST_STATUS_SCHEDULED", "POST_STATUS_PARTIALLY_PUBLISHED"] },
    });
    for (const post of open) {
      try {
        // Earlier requests without an answer come first; then the post's due entries are started.
        for (const { id, status } of post.publications ?? [])
          if (status === "PUBLICATION_STATUS_PUBLISHING") await finish(context, post.id!, id!);
        if (wants(post, now).length) await publishDue(context, post.id!);
      } catch (error) {
        console.error(error);
      }
    }
  });
}
everyMinute(publishAllDue);

/** Asks for lost answers of publications when the post is opened. */
export async function settleOpen(context: Context, post: SocialPostJson): Promise<SocialPostJson> {
  let now = post;
  for (const { id, status, updatedAt = "" } of post.publications ?? []) {
    // The 20 seconds leave a request that has just started to the call that is waiting for it. A
    // missing updatedAt parses to NaN, which fails the comparison, so such an entry is skipped.
    if (status === "PUBLICATION_STATUS_PUBLISHING" && Date.parse(updatedAt) < Date.now() - 20_000)
      now = await finish(context, post.id!, id!);
  }
  return now;
}

/** Loads the figures from the networks, and marks posts deleted there. */
export function withFigures(context: Context, post: SocialPostJson): SocialPostJson {
  const publications = (post.publications ?? []).map((publication): PublicationJson => {
    if (!isLive(publication) || !publication.externalPostId) return publication;
    const found = networkPost(context.store, publication.externalPostId);
    if (!found)
      return { ...publication, status: "PUBLICATION_STATUS_REMOVED", errorMessage: "O post não está mais na rede." };
    // Copies just the names that noFigures lists, so the network's own id and text don't end up in
    // the publication.
    const figures = Object.fromEntries(Object.keys(noFigures()).map((name) => [name, found[name as keyof Figures]]));
    const { paid } = found;
    const boosted = paid && { ...paid, boostSource: "Meta Ads", paidRoi: roi(paid.paidRevenue, paid.paidSpend) };
    return { ...publication, ...figures, ...boosted };
  });
  // Totals must be settled first, because scored reads reach and rates from the post. The post is
  // left out of the average, or it would partly be measured against itself.
  return scored(
    settledPost({ ...post, publications }),
    recentPosts(context).filter(({ id }) => id !== post.id),
  );
}
