/** The register of campaigns, their preview, and the state of each message. */
import { MessageSchema, type MessageJson, type TrackingEventTypeJson } from "#schema/apps/message/message_pb.js";
import {
  CampaignSchema,
  CampaignService,
  type CampaignJson,
  type CampaignPreviewJson,
  type CampaignSendJson,
  type CampaignStatusJson,
} from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema, type CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema, type ContactJson } from "#schema/marketing/segment/segment_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { toTimestampText } from "./times.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { pick } from "../../core/pick.ts";
import { addressKey, isWindowOpen } from "../messages/shared/lastWord.ts";
import { followUp, lastTurn, OFFICIAL_REFUSAL, sendTest, whatsAppOf } from "../messages/shared/sending.ts";
import { refusals } from "../privacy/shared/subscriptions.ts";
import { withStatusName } from "./campaign.catalog.ts";
import { addressOf, audienceOf } from "./audience.ts";
import { channelOf, demandText, envelopeFields, textRevision, valuesIn, writer } from "./content.ts";
import { keep, noted, seesOpens } from "./counters.ts";
import {
  demandAsSeen,
  demandComplete,
  demandSender,
  hasBegun,
  isSameMailing,
  isStopped,
  leavesAt,
  startDispatch,
  stopDispatch,
} from "./dispatch.ts";

const service = CampaignService.method;
const campaignsOf = (context: Context) => context.records(CampaignSchema);

// --- The register

rule(service.list, (request, context, generic) => {
  // Runs before the generic list reads, so that any record it changes is already up to date in the
  // answer.
  followUp(context);
  const { conditions = [] } = request.filter ?? {};
  // Clients may filter by status number, while the records hold names: each condition is
  // translated first, and the other parts of the filter pass through. A request without a filter
  // gets an empty list of conditions.
  return generic({ ...request, filter: { ...request.filter, conditions: conditions.map(withStatusName) } });
});

rule(service.get, (request, context, generic) => {
  followUp(context);
  return generic(request);
});

/** Adds the present names of audience and creative. */
function withNames(context: Context, campaign: CampaignJson): CampaignJson {
  // The names are looked up from the ids, so names sent by the client are overwritten. An empty id
  // gives an empty name, which clears the old name once the audience or creative is taken off.
  const { segmentId = "", creativeId = "" } = campaign;
  const segmentName = segmentId ? context.records(SegmentSchema).get(segmentId).name : "";
  const creativeName = creativeId ? context.records(CreativeSchema).get(creativeId).name : "";
  return { ...campaign, segmentName, creativeName };
}

rule(service.create, ({ campaign = {} }, context, generic) =>
  context.transaction(() => {
    // The generic rule stores the campaign first, because the update below needs its id. Status
    // and number are set afterwards, so a client cannot choose them. Both writes share one
    // transaction: no campaign remains without its number if the second one fails.
    const created = generic({ campaign: withNames(context, campaign) }).campaign!;
    return {
      campaign: campaignsOf(context).update(created.id!, {
        ...created,
        status: "CAMPAIGN_STATUS_DRAFT",
        number: campaignsOf(context).nextNumber("number"),
      }),
    };
  }),
);

/**
 * Shared by update, when a plan is moved, and by schedule.
 */
const PASSED = "A data de envio já passou. Escolha outra, ou envie agora.";
rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    // Read before generic stores the request, because all the comparisons below need the former
    // state.
    const before = campaignsOf(context).get(request.id || request.campaign?.id || "");
    const { campaign } = generic(request);
    if (hasBegun(before)) {
      // At this point generic has already written the new content. The throw makes the surrounding
      // transaction take that back.
      if (!isSameMailing(campaign!, before))
        throw invalid(
          "Esta campanha já começou a sair: só o nome e a pasta ainda mudam. Para enviar outra coisa, clone-a.",
        );
      // Builds on the former record and takes over just these three fields, so nothing else from
      // the request gets into a campaign that has begun.
      const { name, folderId, folderName } = campaign!;
      return { campaign: keep(context, { ...before, name, folderId, folderName }) };
    }
    const isPlanned = before.status === "CAMPAIGN_STATUS_SCHEDULED";
    // A plan whose mailing changes needs the sender check again, and whoever changed it becomes
    // its sender. Renaming a plan, which leaves the mailing the same, keeps the earlier sender.
    const isOther = isPlanned && !isSameMailing(campaign!, before);
    if (isOther) demandSender(context);
    const { id: sentBy, name: sentByName } = context.user;
    // Spreading false adds nothing, so sentBy and sentByName are replaced only when the mailing is
    // another one.
    const named = { ...withNames(context, campaign!), ...(isOther && { sentBy, sentByName }) };
    // The date is checked only if it was changed. Someone who renames a plan just as its time
    // passes is not refused for a date they did not touch. The comparison is by text, so the same
    // moment written differently counts as moved.
    const isMoved =
      before.status === "CAMPAIGN_STATUS_SCHEDULED" && named.scheduledAt && named.scheduledAt !== before.scheduledAt;
    if (isMoved && Date.parse(named.scheduledAt!) < Date.now()) throw invalid(PASSED, "scheduledAt");
    // Without a date the campaign is no longer scheduled.
    const isUnplanned = before.status === "CAMPAIGN_STATUS_SCHEDULED" && !named.scheduledAt;
    // Stores the result over what generic wrote, now with present names and, where needed, the new
    // sender or the draft status.
    return { campaign: keep(context, isUnplanned ? { ...named, status: "CAMPAIGN_STATUS_DRAFT" } : named) };
  }),
);

rule(service.delete, (request, context, generic) => {
  const campaign = campaignsOf(context).get(request.id!);
  const { status } = campaign;
  // A paused campaign counts as running here: it has to be stopped through cancel before it can be
  // deleted.
  if (status === "CAMPAIGN_STATUS_SENDING" || status === "CAMPAIGN_STATUS_PAUSED")
    throw invalid("Pare o envio antes de excluir a campanha.");
  return context.transaction(() => {
    // Unschedule a deleted campaign, so that a restored one is not sent by itself.
    if (status === "CAMPAIGN_STATUS_SCHEDULED")
      keep(context, noted(context, { ...campaign, status: "CAMPAIGN_STATUS_DRAFT" }, "cancelled"));
    return generic(request);
  });
});

rule(service.clone, ({ id = "" }, context) => {
  const campaign = campaignsOf(context).get(id);
  // Only the listed fields are copied. The date, sender, counters and sending times stay behind,
  // so the copy starts as an unplanned draft. The name is cut to 240 characters before the 8 of
  // the suffix are added, which gives 248 at most.
  const copy: CampaignJson = {
    ...pick(campaign, [
      "segmentId",
      "segmentName",
      "channel",
      "creativeId",
      "creativeName",
      "integrationId",
      "integrationName",
      "subject",
      "folderId",
      "folderName",
      "senderName",
      "senderEmail",
      "trackOpens",
      "settings",
    ]),
    name: `${(campaign.name ?? "").slice(0, 240)} (cópia)`,
    status: "CAMPAIGN_STATUS_DRAFT",
  };
  // Drawing the number and creating the copy belong to one transaction, so the number is used by
  // the record it was drawn for.
  return context.transaction(() => ({
    campaign: campaignsOf(context).create({ ...copy, number: campaignsOf(context).nextNumber("number") }),
  }));
});

// --- Sending

rule(service.dispatch, async ({ id = "", ...seen }, context) => ({
  campaign: await startDispatch(context, id, "manual", seen),
}));

rule(service.schedule, ({ id = "", ...seen }, context) => {
  const campaign = campaignsOf(context).get(id);
  if (hasBegun(campaign)) throw invalid("Esta campanha já foi enviada.");
  // The remaining fields of the request tell what the user had on screen. They are compared with
  // the stored campaign before anything is planned.
  demandAsSeen(context, campaign, seen);
  demandComplete(context, campaign);
  if (!campaign.scheduledAt) throw invalid("Informe quando a campanha sai.", "scheduledAt");
  if (Date.parse(campaign.scheduledAt) < Date.now()) throw invalid(PASSED, "scheduledAt");
  const { id: sentBy, name: sentByName } = context.user;
  // The stored date is the one that leavesAt returns, which may differ from the date entered. An
  // error message from earlier is cleared, and the user who schedules becomes the sender.
  const planned: CampaignJson = {
    ...campaign,
    scheduledAt: leavesAt(campaign),
    status: "CAMPAIGN_STATUS_SCHEDULED",
    dispatchMode: "scheduled",
    errorMessage: "",
    sentBy,
    sentByName,
  };
  return { campaign: keep(context, noted(context, planned, "scheduled")) };
});

rule(service.cancel, ({ id = "" }, context) => {
  const campaign = campaignsOf(context).get(id);
  // Nothing has left yet, so the campaign simply becomes a draft again. Its date stays in the
  // record, but a draft has to be scheduled anew.
  if (campaign.status === "CAMPAIGN_STATUS_SCHEDULED") {
    return { campaign: keep(context, noted(context, { ...campaign, status: "CAMPAIGN_STATUS_DRAFT" }, "cancelled")) };
  }
  if (campaign.status !== "CAMPAIGN_STATUS_SENDING" && campaign.status !== "CAMPAIGN_STATUS_PAUSED")
    throw invalid("Esta campanha não está sendo enviada.");
  // A running or paused campaign is ended by the dispatcher instead of being set back to draft, as
  // messages may already be out.
  return { campaign: stopDispatch(context, id) };
});

// --- How it looks

const MOST_SHOWN = 100;

/**
 * What preview and simulate work on. It comes either from a stored campaign or from a creative
 * alone, so both functions serve both cases.
 */
interface Draft {
  campaign: CampaignJson;
  creative: CreativeJson;
  segmentId: string;
}

const ofCampaign = (context: Context, id: string): Draft => {
  const campaign = campaignsOf(context).get(id);
  // Checked before the lookups, so a half-filled campaign gets a readable message rather than a
  // failed search for an empty id.
  if (!campaign.creativeId || !campaign.segmentId) throw invalid("Escolha o criativo e o público da campanha.");
  return {
    campaign,
    creative: context.records(CreativeSchema).get(campaign.creativeId),
    segmentId: campaign.segmentId,
  };
};

/** The content of a creative, with unsaved changes. */
function ofCreative(
  context: Context,
  {
    creativeId = "",
    segmentId = "",
    htmlContent = "",
    textContent = "",
  }: { creativeId?: string; segmentId?: string; htmlContent?: string; textContent?: string },
): Draft {
  const stored = context.records(CreativeSchema).get(creativeId);
  // Text from the request replaces the stored text for this call only; nothing is saved. An empty
  // text counts as not sent, and the stored one is used.
  const creative = { ...stored, ...(htmlContent && { htmlContent }), ...(textContent && { textContent }) };
  // A stand-alone creative has no campaign, so a minimal one is made up: it has no id, and the
  // creative's name serves as the subject.
  return {
    campaign: { channel: stored.templateType || "email", name: stored.name, subject: stored.name },
    creative,
    segmentId,
  };
}

function preview(
  context: Context,
  { campaign, creative, segmentId }: Draft,
  contactId = "",
  { limit = 20, main = "" }: FilterJson = {},
): CampaignPreviewJson {
  const channel = campaign.channel ?? "email";
  // Whoever got the same by another campaign is still shown: a preview is for looking at the text.
  const { recipients, leftOut } = audienceOf(context, context.records(SegmentSchema).get(segmentId), channel);
  // Reduces a contact to what the client displays, plus the address used for this channel. Other
  // contact fields do not leave the server.
  const shown = ({ id, name, email, phone, ...contact }: ContactJson) => ({
    id,
    name,
    email,
    phone,
    recipientValue: addressOf(channel, { email, phone, ...contact }),
  });
  // Search text and contact are folded the same way before they are compared. An empty or blank
  // search keeps all recipients.
  const wanted = fold(main.trim());
  const found = wanted
    ? recipients.filter(({ name = "", email = "", phone = "" }) => fold(`${name} ${email} ${phone}`).includes(wanted))
    : recipients;
  // The chosen contact is sought among all recipients, not only those found, so it stays selected
  // while the user searches for others. The test on id keeps a contact with an empty id from
  // matching an empty contactId. Without a match the first one found is shown.
  const selected = recipients.find(({ id }) => id && id === contactId) ?? found[0];
  // With nobody to show, the text is still rendered, using an empty contact.
  const { subject, html, text, missing } = writer(campaign, creative)(valuesIn(context, campaign)(selected ?? {}));
  // The list holds between 1 and 100 contacts: a limit of 0 becomes 20, -5 becomes 1 and 500
  // becomes 100. The totals count the whole audience, whatever was searched for.
  return {
    selectedContact: selected && shown(selected),
    contacts: found.slice(0, Math.min(Math.max(limit || 20, 1), MOST_SHOWN)).map(shown),
    missingVariables: missing,
    renderedSubject: subject,
    renderedHtml: html,
    renderedText: text,
    recipientValue: selected ? addressOf(channel, selected) : "",
    channel,
    totalRecipients: recipients.length,
    totalLeftOut: leftOut,
    textRevision: textRevision(creative),
  };
}

rule(service.preview, ({ id = "", contactId, limit }, context) =>
  preview(context, ofCampaign(context, id), contactId, { limit }),
);
rule(service.previewCreative, (request, context) =>
  preview(context, ofCreative(context, request), request.contactId, request.filter),
);

/**
 * Sends one rendered message to the given destination. The contact merely lends the values for the
 * variables and receives nothing.
 */
function simulate(context: Context, draft: Draft, destination = "", contactId = ""): { destination: string } {
  const { campaign, creative, segmentId } = draft;
  const to = destination.trim();
  if (!to) throw invalid("Informe para onde vai o teste.", "destination");
  // Stops here if the creative has no usable text for the channel, before the audience is worked
  // out.
  demandText(campaign.channel, creative);
  const { recipients } = audienceOf(
    context,
    context.records(SegmentSchema).get(segmentId),
    campaign.channel ?? "email",
  );
  // Falls back to the first recipient, then to an empty contact, so a test can also be sent for an
  // empty audience.
  const contact = recipients.find(({ id }) => id && id === contactId) ?? recipients[0] ?? {};
  const { subject, html, text } = writer(campaign, creative)(valuesIn(context, campaign)(contact));
  // An empty subject stays empty instead of becoming a bare "[Teste] ". The HTML goes out if there
  // is any, otherwise the plain text.
  sendTest(context, {
    channel: channelOf(context, campaign),
    integrationId: campaign.integrationId,
    participantIds: [to],
    title: subject && `[Teste] ${subject}`,
    content: html || text,
    customFields: envelopeFields(campaign),
  });
  return { destination: to };
}

rule(service.simulate, ({ id = "", contactId, destination }, context) =>
  simulate(context, ofCampaign(context, id), destination, contactId),
);
rule(service.simulateCreativeSend, (request, context) =>
  simulate(context, ofCreative(context, request), request.destination, request.contactId),
);

rule(service.countAudience, ({ segmentId = "", channel = "", integrationId = "", campaignId = "" }, context) => {
  const segment = context.records(SegmentSchema).get(segmentId);
  // The campaign may not be saved yet; an empty object then stands in for it.
  const campaign = campaignsOf(context).find(campaignId) ?? {};
  // The id is passed on for a stopped campaign alone; in any other state the audience is counted
  // without it.
  const stoppedId = isStopped(campaign) ? campaignId : "";
  const { recipients, leftOut, why } = audienceOf(context, segment, channel, stoppedId, campaign);
  const isOfficial = channel === "whatsapp" && whatsAppOf(context, integrationId) === "CHANNEL_WHATSAPP_OFFICIAL";
  // On the official WhatsApp channel, counts the recipients whose conversation window is closed.
  // They remain in totalRecipients: with 10 recipients and 4 closed windows the answer is 10 and
  // 4.
  const totalRefused = isOfficial
    ? recipients.filter(({ phone = "" }) => !isWindowOpen(context, integrationId, phone)).length
    : 0;
  // The official refusal takes precedence over the audience's own reason when anyone is affected.
  // The time of the last turn is given for WhatsApp only, and is left out if there is none.
  return {
    totalRecipients: recipients.length,
    totalLeftOut: leftOut,
    totalRefused,
    refusal: totalRefused ? OFFICIAL_REFUSAL : why,
    ...(channel === "whatsapp" && { lastAt: lastTurn(context, integrationId, recipients.length) || undefined }),
  };
});

// --- What became of each message

type Left = Map<string, { at: string; reason: string }>;

/**
 * Those who unsubscribed through this campaign, by address. If an address occurs twice, the later
 * entry in the list wins. toSend looks up by addressKey, so the stored email has to be in that
 * same form.
 */
const leftBy = (context: Context, campaignId: string): Left =>
  new Map(
    refusals(context)
      .filter((refusal) => refusal.campaignId === campaignId)
      .map(({ email, at, reason }) => [email, { at, reason }]),
  );

/** The last step that a message has reached. */
function statusOfSend({
  unsubscribedAt,
  bouncedAt,
  failedAt,
  firstClickedAt,
  firstOpenedAt,
  deliveredAt,
  sentAt,
}: CampaignSendJson): CampaignSendJson["status"] {
  // The order of these tests decides the status, as a message usually has several times set. One
  // that was sent, delivered and clicked is CLICKED; if its recipient then unsubscribed, it is
  // UNSUBSCRIBED. Failures come before clicks and opens.
  if (unsubscribedAt) return "CAMPAIGN_SEND_STATUS_UNSUBSCRIBED";
  if (bouncedAt) return "CAMPAIGN_SEND_STATUS_BOUNCED";
  if (failedAt) return "CAMPAIGN_SEND_STATUS_FAILED";
  if (firstClickedAt) return "CAMPAIGN_SEND_STATUS_CLICKED";
  if (firstOpenedAt) return "CAMPAIGN_SEND_STATUS_OPENED";
  if (deliveredAt) return "CAMPAIGN_SEND_STATUS_DELIVERED";
  return sentAt ? "CAMPAIGN_SEND_STATUS_SENT" : "CAMPAIGN_SEND_STATUS_PENDING";
}

function toSend(campaign: CampaignJson, left: Left, message: MessageJson): CampaignSendJson {
  const {
    id,
    trackingEvents = [],
    participantIds: [recipient = ""] = [],
    participantNames: [contactName] = [],
    integrationId,
    integrationName,
    createdAt,
  } = message;
  // Keeps the stored order of the events. The first and last times below are taken by position, so
  // they rely on events being recorded in order of time.
  const times = (type: TrackingEventTypeJson) =>
    trackingEvents.filter((event) => event.type === type).map(({ occurredAt }) => occurredAt!);
  const failure = trackingEvents.find(({ type }) => type === "TRACKING_EVENT_TYPE_FAILED");
  // Where opens are not to be seen for this campaign, read events are ignored: the count is 0 and
  // the status cannot become OPENED.
  const opened = seesOpens(campaign) ? times("TRACKING_EVENT_TYPE_READ") : [];
  const [clicked, delivered] = [times("TRACKING_EVENT_TYPE_CLICKED"), times("TRACKING_EVENT_TYPE_DELIVERED")];
  // A failure reported by the queue means that the message was not handed over, so it gets no
  // sending time.
  const neverLeft = failure?.source === "queue";
  const gone = left.get(addressKey(recipient));
  const isMail = campaign.channel === "email";
  // Without a sent event, the creation time stands in for mail, SMS and messages that failed after
  // leaving. Any other message, such as one by WhatsApp, stays PENDING until an event arrives.
  const sentAt = neverLeft
    ? undefined
    : (times("TRACKING_EVENT_TYPE_SENT")[0] ??
      (failure || isMail || campaign.channel === "sms" ? createdAt : undefined));
  // A mail that failed after leaving is a bounce; one that failed in the queue, or a failure on
  // another channel, is a plain failure. Just one of failedAt and bouncedAt is filled.
  const isBounce = failure && isMail && !neverLeft;
  const send: CampaignSendJson = {
    id,
    campaignId: campaign.id,
    contactName,
    recipient,
    channel: campaign.channel,
    integrationId,
    integrationName,
    errorMessage: failure?.detail,
    openCount: opened.length,
    clickCount: clicked.length,
    createdAt,
    sentAt,
    deliveredAt: delivered[0],
    firstOpenedAt: opened[0],
    lastOpenedAt: opened.at(-1),
    firstClickedAt: clicked[0],
    lastClickedAt: clicked.at(-1),
    failedAt: isBounce ? undefined : failure?.occurredAt,
    bouncedAt: isBounce ? failure.occurredAt : undefined,
    unsubscribedAt: gone?.at,
    unsubscribeReason: gone?.reason,
  };
  // The status is worked out from the finished times, so the two cannot contradict each other.
  return { ...send, status: statusOfSend(send) };
}

rule(service.listSends, (request, context) => {
  followUp(context);
  const { campaignId = "", channel, status, filter = {} } = request;
  const campaign = campaignsOf(context).get(campaignId);
  // A campaign has a single channel, so asking for another one can be answered without reading
  // messages.
  if (channel && channel !== campaign.channel) return { campaignSendList: [] };
  // Read once for the whole list instead of once per message.
  const left = leftBy(context, campaignId);
  const bounds = {
    sentAtGte: toTimestampText(request.sentAtGte),
    sentAtLte: toTimestampText(request.sentAtLte),
    openedAtGte: toTimestampText(request.openedAtGte),
    clickedAtGte: toTimestampText(request.clickedAtGte),
  };
  const wantsStatus = status && status !== "CAMPAIGN_SEND_STATUS_UNSPECIFIED" ? status : undefined;
  // Times are compared as text. A missing time falls outside every bound: "" sorts before any
  // lower bound, and "9" after any date of this millennium. Asking for FAILED also brings bounces,
  // as the dashboard counts them together.
  const fits = (send: CampaignSendJson) =>
    (!wantsStatus ||
      send.status === wantsStatus ||
      (wantsStatus === "CAMPAIGN_SEND_STATUS_FAILED" && send.status === "CAMPAIGN_SEND_STATUS_BOUNCED")) &&
    (!bounds.sentAtGte || (send.sentAt ?? "") >= bounds.sentAtGte) &&
    (!bounds.sentAtLte || (send.sentAt ?? "9") <= bounds.sentAtLte) &&
    (!bounds.openedAtGte || (send.firstOpenedAt ?? "") >= bounds.openedAtGte) &&
    (!bounds.clickedAtGte || (send.firstClickedAt ?? "") >= bounds.clickedAtGte);
  // Filter by the index where possible, instead of reading all messages.
  const states =
    wantsStatus === "CAMPAIGN_SEND_STATUS_FAILED" || wantsStatus === "CAMPAIGN_SEND_STATUS_BOUNCED"
      ? "STATUS_FAILED"
      : bounds.openedAtGte || bounds.clickedAtGte
        ? "STATUS_READ"
        : undefined;
  // The index narrows the messages by their own status, which is coarser than the status of a
  // send. Each message therefore still has to pass fits.
  const { limit = 50, skip = 0, main } = filter;
  const found: CampaignSendJson[] = [];
  let passed = 0;
  for (const message of context.records(MessageSchema).iterate({
    main,
    match: { documentId: campaignId, type: "MESSAGE_TYPE_CAMPAIGN", ...(states && { status: states }) },
  })) {
    const send = toSend(campaign, left, message);
    // The counter moves only for messages that fit, because the first test short-circuits. With a
    // skip of 2, the first two fitting messages are passed over and the third is the first one
    // returned.
    if (!fits(send) || passed++ < skip) continue;
    found.push(send);
    // Stops reading as soon as the page is full. A limit of 0 means 50, and a limit of 500 is cut
    // to 101.
    if (found.length >= Math.min(limit || 50, 101)) break;
  }
  return { campaignSendList: found };
});

// --- Dashboard

rule(service.dashboard, ({ from, to, channel }, context) => {
  followUp(context);
  // A missing bound leaves its side open, since "" sorts before and "9" after the timestamps
  // compared with them.
  const [start, end] = [toTimestampText(from) ?? "", toTimestampText(to) ?? "9"];
  const all = campaignsOf(context).list({ match: channel ? { channel } : {} });
  // Campaigns count by the time they were sent, both bounds included. A scheduled one is left out
  // even if it carries a sending time.
  const sent = all.filter(
    ({ sentAt, status, automationId: _ }) =>
      sentAt && status !== "CAMPAIGN_STATUS_SCHEDULED" && sentAt >= start && sentAt <= end,
  );
  // Adds up one counter over the campaigns sent in the period; a campaign without that counter
  // adds 0.
  const sum = (
    name: "totalSent" | "totalOpened" | "totalClicked" | "totalUnsubscribed" | "totalFailed" | "totalBounced",
  ) => sent.reduce((total, campaign) => total + (campaign[name] ?? 0), 0);
  // Grouped from all campaigns of the channel, not just those sent in the period. Drafts and plans
  // thus appear in byStatus, whose counts can add up to more than totalCampaigns.
  const counts = Map.groupBy(all, ({ status }) => status!);
  // Bounces are included in totalFailed: 3 failures and 2 bounces give 5. The list shows the 20
  // sent last, newest first, while the totals cover every campaign sent in the period.
  return {
    totalCampaigns: sent.length,
    totalSent: sum("totalSent"),
    totalOpened: sum("totalOpened"),
    totalClicked: sum("totalClicked"),
    totalUnsubscribed: sum("totalUnsubscribed"),
    totalFailed: sum("totalFailed") + sum("totalBounced"),
    byStatus: [...counts].map(([status, { length: count }]) => ({ status: status as CampaignStatusJson, count })),
    campaignList: sent.toSorted((a, b) => b.sentAt!.localeCompare(a.sentAt!)).slice(0, 20),
  };
});
