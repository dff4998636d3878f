/** Posts: changes, approval, publishing and deleting on the networks. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import {
  PublicationSchema,
  SocialPostSchema,
  SocialPostService,
  type PublicationJson,
  type SocialMediaJson,
  type SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";
import {
  normalizeTagStringArray,
  isApproved,
  isLocked,
  isLive,
  isOver,
  networkOptions,
} from "../../../src/modules/marketing/shared/networks.ts";
import { tellsWriters } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { keepReadOnly, newId } from "../../core/records.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { connectionsOf } from "../integrations/shared/connections.ts";
import { profileIdOf } from "../../../src/modules/integrations/shared/accountNames.ts";
import { isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { importDesign, listDesigns, listFolder, newDesign } from "./canva.ts";
import { reachFigures, takeDown } from "./networks.ts";
import { dropOwnFiles } from "./ownFiles.ts";
import {
  keepPost,
  postsOf,
  publicationOf,
  publish,
  publishDue,
  recentPosts,
  scored,
  settledPost,
  settleOpen,
  withFigures,
  withPublication,
} from "./posts.ts";
import { toTimestampText } from "./times.ts";

const service = SocialPostService.method;
// Publications are merged by rules of their own.
tellsWriters(SocialPostSchema, "publications");
const DAY = 86_400_000;

// --- Saving

/** The proposed time. "queue": at ten on the next day without a post; "smartq": at the hour with most interactions. */
function timeFor(context: Context, mode: string): string {
  // Days on which a scheduled post has a publication, as local calendar days, so that the hour
  // doesn't matter.
  const taken = new Set(
    postsOf(context)
      .list({ match: { status: "POST_STATUS_SCHEDULED" } })
      .flatMap(({ publications = [] }) =>
        publications.flatMap(({ scheduledAt }) => (scheduledAt ? new Date(scheduledAt).toDateString() : [])),
      ),
  );
  // A full local hour, counted in days from today: at(1, 10) is tomorrow at 10:00.
  const at = (days: number, hour: number) => new Date(new Date(Date.now() + days * DAY).setHours(hour, 0, 0, 0));
  if (mode === "queue") {
    let days = 1;
    // Starts with tomorrow and stops at the first free day. Publications queued in the same save
    // get the same day, since none of them is stored while the others are worked out.
    while (taken.has(at(days, 10).toDateString())) days++;
    return at(days, 10).toISOString();
  }
  // Interactions added up by the local hour of publishing.
  const hours = new Map<number, number>();
  for (const { publications = [] } of recentPosts(context)) {
    for (const { publishedAt, likes = 0, commentsCount = 0, shares = 0, saves = 0 } of publications) {
      if (publishedAt)
        hours.set(
          new Date(publishedAt).getHours(),
          (hours.get(new Date(publishedAt).getHours()) ?? 0) + likes + commentsCount + shares + saves,
        );
    }
  }
  // Without published posts, or if none had an interaction, 18 is used. With 30 interactions at 9
  // and 45 at 20, the hour is 20.
  const [[hour, most] = [18, 0]] = [...hours].toSorted(([, a], [, b]) => b - a);
  const best = most ? hour : 18;
  // Today if that hour is still ahead, otherwise tomorrow: asked at 21:00 for hour 20, it gives
  // tomorrow at 20:00.
  return (+at(0, best) > Date.now() ? at(0, best) : at(1, best)).toISOString();
}

/** Takes over a sent publication, but not its status and figures, which may be outdated on the page. */
function takenPublication(
  context: Context,
  given: PublicationJson,
  before: PublicationJson | undefined,
): PublicationJson {
  // The stored entry wins over whatever the page sent, so an old page can't turn a locked
  // publication back into a planned one.
  if (before && isLocked(before)) return before;
  const own = keepReadOnly(PublicationSchema, given as JsonObject, before as JsonObject | undefined) as PublicationJson;
  const { scheduleMode: mode = "", publishNow } = own;
  // publishNow beats a date, and a given date beats the mode. A time is chosen only where none was
  // sent, so saving a queued publication again with its date doesn't move it.
  const scheduledAt = publishNow
    ? undefined
    : own.scheduledAt || (mode === "queue" || mode === "smartq" ? timeFor(context, mode) : undefined);
  const now = new Date().toISOString();
  const status = before?.status ?? "PUBLICATION_STATUS_DRAFT";
  const isPlanned = Boolean(scheduledAt || publishNow);
  // A missing date and an empty one count as equal, as do a missing publishNow and false;
  // otherwise an untouched publication would look replanned.
  const isAsBefore =
    before && (before.scheduledAt ?? "") === (scheduledAt ?? "") && Boolean(before.publishNow) === Boolean(publishNow);
  // A failed publication waits for a new date.
  const next =
    isOver({ status }) || (status === "PUBLICATION_STATUS_FAILED" && isAsBefore)
      ? status
      : isPlanned
        ? "PUBLICATION_STATUS_SCHEDULED"
        : "PUBLICATION_STATUS_DRAFT";
  // The fields after the spread override what the page sent. A known publication keeps its id and
  // creation time, and an old error text goes once the status changes. For example, a failed one
  // saved with the same date stays failed with its message, while a new date makes it scheduled
  // and clears it.
  return {
    ...own,
    id: before?.id ?? newId(),
    scheduledAt,
    status: next,
    createdAt: before?.createdAt ?? now,
    updatedAt: now,
    ...(next !== status && { errorMessage: "" }),
  };
}

function takenPublications(
  context: Context,
  given: readonly PublicationJson[],
  before: readonly PublicationJson[] = [],
): PublicationJson[] {
  // Entries are matched by id and not by network, so an entry with an unknown id is treated as
  // new.
  const known = new Map(before.map((publication) => [publication.id, publication]));
  const named = new Set(given.map(({ id }) => id));
  // Compares the number of different networks with the number of entries: two for Instagram give 1
  // < 2 and are refused.
  if (new Set(given.map(({ network }) => network)).size < given.length)
    throw invalid("Cada rede pode estar uma vez no post.", "publications");
  // Keep published entries that an older page does not know.
  return [
    ...given.map((publication) => takenPublication(context, publication, known.get(publication.id))),
    ...before.filter((publication) => isLocked(publication) && !named.has(publication.id)),
  ];
}

/**
 * Positions follow the order of the list and start at 1, whatever was sent. Ids are kept, because
 * changeMedia() finds its entry by them.
 */
const takenMedia = (medias: readonly SocialMediaJson[] = []): SocialMediaJson[] =>
  medias.map((media, index) => ({ ...media, id: media.id || newId(), position: index + 1 }));

/** The public content of a post with its accounts, as text for comparing it with the approved version. */
const seen = ({ content = "", hashtags = [], medias = [], publications = [] }: SocialPostJson): string =>
  JSON.stringify([
    content,
    hashtags,
    medias.map(({ url }) => url),
    publications
      .filter((one) => !isLocked(one))
      .map(({ network, integrationId = "", customContent = "", customHashtags = [] }) => [
        network,
        integrationId,
        customContent,
        customHashtags,
      ])
      .toSorted(),
  ]);

/** Resets the approval if the public content has changed, by a user or by Canva. */
function reviewed(next: SocialPostJson, before: SocialPostJson): SocialPostJson {
  // Titles, tags and dates are not part of the comparison, so changing them leaves revision and
  // approval as they are.
  if (seen(before) === seen(next)) return next;
  const isJudged = before.approvalStatus !== "APPROVAL_STATUS_PENDING";
  // The revision goes up with each change of content, even while the post is still pending, so
  // that review can tell which version was looked at.
  return { ...next, revision: (before.revision ?? 0) + 1, ...(isJudged && pending) };
}
/**
 * The state of a post that nobody has judged. It leaves approvalNote out, so a reset doesn't clear
 * what the reviewer wrote.
 */
const pending: SocialPostJson = {
  approvalStatus: "APPROVAL_STATUS_PENDING",
  approvalBy: "",
  approvalByName: "",
  approvalAt: undefined,
};

/**
 * Brings a sent post into the form that is stored: lists normalized, publications merged with the
 * earlier ones, authors set. Both create and update pass through it, and only create comes without
 * an earlier post.
 */
function completed(context: Context, post: SocialPostJson, before: SocialPostJson | undefined): SocialPostJson {
  const { user } = context.caller;
  const next: SocialPostJson = {
    ...post,
    hashtags: normalizeTagStringArray(post.hashtags),
    tags: normalizeTagStringArray(post.tags),
    medias: takenMedia(post.medias),
    publications: takenPublications(context, post.publications ?? [], before?.publications),
    createdBy: before?.createdBy ?? user?.name,
    updatedBy: user?.name,
  };
  // A new post starts as pending, whatever approval was sent with it.
  if (!before) return { ...next, ...pending };
  const changed = reviewed(next, before);
  // Asked after reviewed(), because an edit that resets the approval can't publish anything and so
  // needs no such permission. Calls without a user are not asked.
  if (user && isApproved(changed) && isPlannedAnew(changed, before)) context.demand("social.post.publica");
  return changed;
}

/** Whether an approved post is scheduled anew, which takes the permission to publish. */
function isPlannedAnew({ publications = [] }: SocialPostJson, before: SocialPostJson): boolean {
  // Compares each publication with the one of the same id before the change.
  const known = new Map(before.publications?.map((publication) => [publication.id, publication]));
  // A publication that is new has nothing to compare with, so it counts as planned anew as soon as
  // it is scheduled. Moving a date from 10:00 to 11:00 counts too, although the status stays the
  // same.
  return publications.some(({ id, status, scheduledAt, publishNow }) => {
    const { status: earlier, scheduledAt: date, publishNow: now } = known.get(id) ?? {};
    const isSame = earlier === status && (date ?? "") === (scheduledAt ?? "") && Boolean(now) === Boolean(publishNow);
    return status === "PUBLICATION_STATUS_SCHEDULED" && !isSame;
  });
}

rule(service.create, ({ socialPost = {} }, context, generic) =>
  context.transaction(() => {
    // The generic rule gets the post without publications, since completed() works them out below.
    const created = generic({ socialPost: { ...socialPost, publications: [] } }).socialPost!;
    // Numbered in the same transaction that stores the post, so the number and the post that bears
    // it belong together.
    const number = postsOf(context).nextNumber("number");
    // Ids sent with publications are dropped, and takenPublication() gives new ones, so a copy of
    // another post doesn't share them.
    return {
      socialPost: keepPost(context, {
        ...completed(
          context,
          { ...created, publications: socialPost.publications?.map(({ id: _, ...one }) => one) },
          undefined,
        ),
        number,
      }),
    };
  }),
);

rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    // Must be read before the generic rule runs: the merge, the approval and the cleaning up of
    // files all need the post as it was.
    const before = postsOf(context).get(request.id || request.socialPost?.id || "");
    const { socialPost } = generic(request);
    // The post is left out of the recent ones that it is scored against, so it isn't measured by
    // itself.
    const stored = keepPost(
      context,
      scored(
        settledPost(completed(context, socialPost!, before)),
        recentPosts(context).filter(({ id }) => id !== before.id),
      ),
    );
    // Comes after keepPost(), because the search for other uses looks through the stored posts,
    // this one included. Before it, the old version would still show the file and keep it from
    // being removed.
    dropOwnFiles(context, before.medias, stored.medias);
    return { socialPost: stored };
  }),
);

rule(service.delete, (request, context, generic) => {
  const post = postsOf(context).get(request.id!);
  const { publications = [] } = post;
  // Once deleted here, a post could no longer be taken down from its networks, so that has to
  // happen first.
  if (publications.some(isLocked)) throw invalid("Este post está no ar. Despublique-o das redes antes de excluir.");
  // One transaction for both steps, so a deletion that fails doesn't leave the post unscheduled.
  return context.transaction(() => {
    // Unschedule a deleted post, so that a restored one is not published by itself.
    const unplanned = publications.map((one): PublicationJson =>
      one.status === "PUBLICATION_STATUS_SCHEDULED"
        ? { ...one, status: "PUBLICATION_STATUS_DRAFT", scheduledAt: undefined, publishNow: false }
        : one,
    );
    keepPost(context, { ...post, publications: unplanned });
    return generic(request);
  });
});

// Answers with what settleOpen() returns, not with the record as it was read, so a publication
// still open can show its outcome.
rule(service.get, async (request, context, generic) => ({
  socialPost: await settleOpen(context, generic(request).socialPost!),
}));

rule(service.list, (request, _context, generic) => {
  const { status, network, scheduledFrom, scheduledTo, filter, ids } = request;
  // Either bound may be missing, and both include their own moment.
  const between = [
    ...(scheduledFrom
      ? [
          {
            fieldName: "publications[*].scheduledAt",
            operator: "GTE" as const,
            fieldType: "DATE_TIME" as const,
            value: toTimestampText(scheduledFrom),
          },
        ]
      : []),
    ...(scheduledTo
      ? [
          {
            fieldName: "publications[*].scheduledAt",
            operator: "LTE" as const,
            fieldType: "DATE_TIME" as const,
            value: toTimestampText(scheduledTo),
          },
        ]
      : []),
  ];
  // The conditions of the page's own filter stay, and the simple fields are added to them. The
  // UNSPECIFIED values mean no restriction, not posts without a status or network.
  const conditions = [
    ...(filter?.conditions ?? []),
    ...(status && status !== "POST_STATUS_UNSPECIFIED" ? [{ fieldName: "status", value: status }] : []),
    ...(network && network !== "SOCIAL_NETWORK_UNSPECIFIED"
      ? [{ fieldName: "publications[*].network", value: network }]
      : []),
    ...between,
  ];
  // An empty orderBy counts as none, and then the highest number comes first.
  const orderBy = filter?.orderBy?.length ? filter.orderBy : [{ fieldName: "number", direction: "DESC" as const }];
  return generic({ ids, filter: { ...filter, conditions, orderBy } });
});

// --- Accounts, approval, networks

const networkByService = new Map(networkOptions.map(({ service: key, value }) => [key, value]));

// Lists one account for each working connection, so two connected Instagram profiles give two
// entries. isActive can be constant because isOperational() has removed the others.
rule(service.listAccounts, (_, context) => ({
  accounts: [...networkByService].flatMap(([key, network]) =>
    connectionsOf(context, key)
      .filter(isOperational)
      .map((connection: IntegrationJson) => ({
        integrationId: connection.id,
        network,
        accountId: profileIdOf(connection) || connection.clientId || "",
        accountName: connection.name,
        isActive: true,
        avatarUrl: connection.logoUrl,
      })),
  ),
}));

rule(service.review, async ({ id = "", approvalStatus, note = "", revision }, context) => {
  const isGood = approvalStatus === "APPROVAL_STATUS_APPROVED";
  // Nobody can set a post back to pending here; that is left to reviewed().
  if (!isGood && approvalStatus !== "APPROVAL_STATUS_CHANGES_REQUESTED")
    throw invalid("Aprove o post, ou peça ajustes.", "approvalStatus");
  // Approval needs no words, but a request for changes without a note would leave the writer
  // guessing.
  if (!isGood && !note.trim()) throw invalid("Escreva o que precisa mudar.", "note");
  const { id: approvalBy, name: approvalByName } = context.user;
  context.transaction(() => {
    const post = postsOf(context).get(id);
    // Checked in the transaction that stores the verdict, so no edit slips in between. Someone who
    // opened revision 0 is refused once an edit has made it 1. A call without a revision skips the
    // check.
    if (revision !== undefined && revision !== (post.revision ?? 0))
      throw invalid("O post mudou depois que você o abriu. Confira como está agora.");
    keepPost(context, {
      ...post,
      approvalStatus,
      approvalNote: note.trim(),
      approvalBy,
      approvalByName,
      approvalAt: new Date().toISOString(),
    });
  });
  // Publish now what was waiting for the approval.
  if (isGood) await publishDue(context, id);
  // Read again, since publishDue() may have changed the publications after the verdict was stored.
  return { socialPost: postsOf(context).get(id) };
});

rule(service.publish, async ({ id = "", publicationId = "" }, context) => ({
  socialPost: await publish(context, id, publicationId),
}));

rule(service.unpublish, async ({ id = "", publicationId = "" }, context) => {
  const publication = publicationOf(postsOf(context).get(id), publicationId);
  // A repeated call succeeds without asking the network again.
  if (publication.status === "PUBLICATION_STATUS_UNPUBLISHED") return { socialPost: postsOf(context).get(id) };
  if (!isLive(publication)) throw invalid("Esta publicação não está no ar.");
  // The network comes first and the record after it, so a refusal or a lost connection leaves the
  // publication marked as live, and the user can try again.
  try {
    const { refused } = await takeDown(context, publication.externalPostId!);
    if (refused) throw invalid(refused.text);
  } catch (error) {
    // No answer is reported as a passing condition with 503, unlike a refusal, which carries the
    // network's own text.
    if (error instanceof NoAnswer) throw new Refusal(503, "UNAVAILABLE", error.message);
    throw error;
  }
  // The post is read anew, since it may have been edited while the network was answering. Storing
  // the earlier copy would undo that edit.
  return {
    socialPost: context.transaction(() =>
      keepPost(
        context,
        withPublication(postsOf(context).get(id), publicationId, { status: "PUBLICATION_STATUS_UNPUBLISHED" }),
      ),
    ),
  };
});

rule(service.removePublication, ({ id = "", publicationId = "" }, context) =>
  context.transaction(() => {
    const post = postsOf(context).get(id);
    // Without its entry, a post that is still live on the network could no longer be taken down
    // from here.
    if (isLocked(publicationOf(post, publicationId)))
      throw invalid("Esta publicação já está no ar. Despublique-a antes.");
    return {
      socialPost: keepPost(context, {
        ...post,
        publications: post.publications?.filter((one) => one.id !== publicationId),
      }),
    };
  }),
);

rule(service.syncMetrics, async ({ id = "" }, context) => {
  // The result isn't used. The lookup stands first so that an id it refuses ends the request
  // before the networks are asked.
  postsOf(context).get(id);
  // Awaited outside the transaction, which then reads the post again. If the figures can't be
  // reached, nothing is stored.
  await reachFigures(context);
  return context.transaction(() => ({
    socialPost: keepPost(context, withFigures(context, postsOf(context).get(id))),
  }));
});

// --- Dashboard

rule(service.dashboard, ({ from, to }, context) => {
  // Dates are compared as text. An empty start sorts before every date and "9" after any that
  // begins with a year such as 2025, so a missing bound leaves that side open.
  const [start, end] = [toTimestampText(from) ?? "", toTimestampText(to) ?? "9"];
  const all = postsOf(context).list();
  // A post belongs to the day of its first publication, or to the day it was created if none is
  // out yet.
  const dateOf = ({ publications = [], createdAt = "" }: SocialPostJson) =>
    publications.flatMap(({ publishedAt }) => publishedAt ?? []).toSorted()[0] ?? createdAt;
  const posts = all.filter((post) => dateOf(post) >= start && dateOf(post) <= end);
  const publications = posts.flatMap((post) => post.publications ?? []);
  // Counts equal values and puts the most frequent first.
  const count = <Key>(items: readonly Key[]) =>
    [...Map.groupBy(items, (item) => item)]
      .map(([key, { length }]) => ({ key, count: length }))
      .toSorted((a, b) => b.count - a.count);
  const [reach, interactions] = [
    posts.reduce((sum, { totalReach = 0 }) => sum + totalReach, 0),
    posts.reduce((sum, { totalInteractions = 0 }) => sum + totalInteractions, 0),
  ];
  // The lists show one picture for each post, so the other media are not sent.
  const slim = ({ medias = [], ...post }: SocialPostJson): SocialPostJson => ({ ...post, medias: medias.slice(0, 1) });
  // Two scopes are mixed on purpose of display: totals, failed, the counts by group and best cover
  // the chosen period, while scheduled, waitingApproval, upcoming and failures cover all posts. So
  // failures can list a post that failed doesn't count. The engagement rate divides the sums,
  // which gives posts with a large reach more weight than a mean of their rates would.
  return {
    totalPosts: posts.length,
    published: posts.filter(
      ({ status }) => status === "POST_STATUS_PUBLISHED" || status === "POST_STATUS_PARTIALLY_PUBLISHED",
    ).length,
    scheduled: all.filter(({ nextScheduledAt }) => nextScheduledAt).length,
    failed: publications.filter(
      ({ status }) => status === "PUBLICATION_STATUS_FAILED" || status === "PUBLICATION_STATUS_REMOVED",
    ).length,
    waitingApproval: all.filter(
      ({ approvalStatus, status }) =>
        approvalStatus === "APPROVAL_STATUS_PENDING" && status === "POST_STATUS_SCHEDULED",
    ).length,
    totalReach: reach,
    totalInteractions: interactions,
    engagementRate: reach ? interactions / reach : 0,
    byNetwork: count(publications.map(({ network }) => network)).map(({ key, count }) => ({ network: key, count })),
    byStatus: count(posts.map(({ status }) => status)).map(({ key, count }) => ({ status: key, count })),
    byPublicationStatus: count(publications.map(({ status }) => status)).map(({ key, count }) => ({
      status: key,
      count,
    })),
    upcoming: all
      .filter(({ nextScheduledAt }) => nextScheduledAt)
      .toSorted((a, b) => a.nextScheduledAt!.localeCompare(b.nextScheduledAt!))
      .slice(0, 8)
      .map(slim),
    best: posts
      .filter(({ totalReach }) => totalReach)
      .toSorted((a, b) => Number(b.engagementRate) - Number(a.engagementRate))
      .slice(0, 8)
      .map(slim),
    failures: all
      .filter(({ publications: own = [] }) => own.some(({ status }) => status === "PUBLICATION_STATUS_FAILED"))
      .slice(0, 8)
      .map(slim),
  };
});

// --- Canva

rule(service.listCanvaDesigns, (request, context) => listDesigns(context, request, false));
// The last argument is what separates brand templates from designs.
rule(service.listCanvaBrandTemplates, (request, context) => listDesigns(context, request, true));
rule(service.listCanvaFolderItems, (request, context) => listFolder(context, request));

/**
 * Finds a medium by its place in the list, the first one by default. The list may have become
 * shorter since the page was loaded, which ends in notFound.
 */
function mediaAt(context: Context, id = "", index = 0): SocialMediaJson {
  const media = postsOf(context).get(id).medias?.[index];
  if (!media) throw notFound("Esta mídia não faz mais parte do post.");
  return media;
}

/**
 * Changes one medium by its id and not by its place, because the list may have been reordered
 * while Canva was answering. If the medium is gone, the other media stay as they are.
 */
const changeMedia = (context: Context, postId: string, mediaId: string | undefined, changes: SocialMediaJson) =>
  context.transaction(() => {
    // Read within the transaction, so edits made during the call to Canva are kept.
    const post = postsOf(context).get(postId);
    return keepPost(
      context,
      reviewed(
        { ...post, medias: post.medias?.map((media) => (media.id === mediaId ? { ...media, ...changes } : media)) },
        post,
      ),
    );
  });

rule(service.sendToCanva, async ({ post_id: id = "", media_index: index, title }, context) => {
  // Looked up before the design is made, so a medium that is gone doesn't leave an unused design
  // in Canva.
  const media = mediaAt(context, id, index);
  const design = await newDesign(context, title ?? "");
  // Stores the link that syncFromCanva needs later. It isn't part of the compared content, so the
  // approval stays.
  changeMedia(context, id, media.id, { canvaDesignId: design.id });
  return { edit_url: design.editUrl, design_id: design.id };
});

rule(service.syncFromCanva, async ({ post_id: id = "", media_index: index }, context) => {
  const media = mediaAt(context, id, index);
  if (!media.canvaDesignId) throw invalid("Esta mídia não veio do Canva.");
  const { file } = await importDesign(context, media.canvaDesignId);
  // A new url changes the public content, so reviewed() raises the revision and a judged post
  // becomes pending again. The origin isn't one of the foreign ones, so the file can later be
  // deleted with the post.
  changeMedia(context, id, media.id, {
    url: file.link,
    thumbnailUrl: file.link,
    fileId: file.id,
    mediaOrigin: "canva_edit",
  });
  return { url: file.link };
});

rule(service.importFromCanva, async ({ post_id: id = "", design_id: designId = "" }, context) => {
  // Stands before the import, so that a post that can't be read ends the request before a file is
  // fetched.
  postsOf(context).get(id);
  const { file, title } = await importDesign(context, designId);
  // The post itself isn't changed: the answer describes a medium that joins it only when the page
  // saves it. takenMedia() then keeps the id given here.
  return { id: newId(), file_id: file.id, url: file.link, title, design_id: designId };
});
