/** The visitor's side of the site chat. He is identified by a secret in his browser, and sees only his own conversations. */
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { SiteChatService, type SiteCallJson, type SiteChatMessageJson } from "#schema/supportcenter/visitor/site_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { WidgetConfigSchema, type WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { isPhoneNumber } from "../../../../src/modules/messages/shared/addresses.ts";
import { isEmail } from "../../../../src/core/format/text.ts";
import { demandPace } from "../../../core/access/attempts.ts";
import { openLink } from "../../../core/access/links.ts";
import { type Context } from "../../../core/context.ts";
import { closedBecause } from "../../../core/access/companyState.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { rule } from "../../../core/rules.ts";
import { followVisit } from "../automations/visits.ts";
import {
  accept,
  callsOf,
  confirmCall,
  endCall,
  iceServers,
  receiveCall,
  statusAtEnd,
  tellVisitor,
  type Call,
} from "../calls/calls.ts";
import { readSignal } from "../calls/calls.rules.ts";
import { changeMessage, channelOf, conversationsOf, isOpen, messageId, messagesOf, now } from "../cases.ts";
import { isWithinHours } from "../config.ts";
import { copyToCases, visitorsOf } from "../contacts.ts";
import { followChanges, followMessages, tellOperator, tellTeam } from "../events.ts";
import { putInto } from "../inbound.ts";
import {
  ASKED_ON_SITE,
  contactOf,
  customerMessage,
  isForCustomer,
  ON_ALL_PAGES,
  VISITOR,
} from "../shared/customerView.ts";
import { channelOfWidget, type WidgetPlace } from "../shared/widgets.ts";
import { makeVisitorSecret, ownerOfSecret, visitorBySecret } from "../visitorSecrets.ts";
import { countUploads } from "./uploads.ts";
import { deviceOf, noteVisit } from "./visits.ts";

/**
 * The rules below are registered for these methods when the module loads.
 */
const { method } = SiteChatService;

/**
 * What a widget key leads to. The rules work with this `context`, and use the caller's own only
 * for his IP address and browser.
 */
interface Place {
  context: Context;
  widget: WidgetConfigJson;
  /**
   * Missing while no active channel belongs to the widget, which means the chat is off for new
   * visitors.
   */
  channel?: SupportChannelJson;
  /** The customer who is signed in on the page with the chat. */
  customer?: PersonJson;
}

/**
 * Takes nothing but the store from the caller's context: the company is the one that comes with
 * the key.
 */
function placeOf({ store }: Context, key = ""): Place {
  const { context, data } = openLink<WidgetPlace>(store, "site-chat", key);
  const widget = context.records(WidgetConfigSchema).find(data.id);
  // Keys without a customer do not expire, so one can still be installed on a site after its
  // widget was deleted.
  if (!widget) throw notFound("Este chat não existe mais.");
  // While the company is blocked, nobody there could answer.
  if (closedBecause(context.orgs.get(context.orgId))) throw notFound("Este chat está desligado.");
  // A missing channel is no error yet, since a visitor with an open conversation may still go on.
  // The callers settle that with `channelFor`.
  return {
    context,
    widget,
    channel: channelOfWidget(context, data.id),
    customer: data.personId ? context.records(PersonSchema).find(data.personId) : undefined,
  };
}

/**
 * Gives undefined if the secret leads to nobody. `track` then creates a contact, while `known`
 * refuses.
 */
function visitorIn(context: Context, secret = ""): VisitorJson | undefined {
  const id = visitorBySecret(context.store, context.orgId, secret);
  return id ? visitorsOf(context).find(id) : undefined;
}

/** The site's channel; an inactive one still serves visitors with an open conversation. */
const channelFor = ({ context, widget, channel }: Place, visitor: VisitorJson): SupportChannelJson | undefined =>
  channel ??
  casesOn(context, visitor)
    .filter(isOpen)
    .map(({ channelId }) => channelOf(context, channelId))
    .find((one) => one?.widgetConfigId === widget.id);

/**
 * The entry for all methods that need an existing contact. `visitor` is the contact as he is now,
 * `writerId` the one to whom the secret was given. If A was merged into B, A's browser gets
 * visitor B and writer A, and the reading rules depend on that difference.
 */
function known(
  outer: Context,
  { widgetKey, secret = "" }: { widgetKey?: string; secret?: string },
): Place & { visitor: VisitorJson; writerId?: string } {
  const place = placeOf(outer, widgetKey);
  const visitor = visitorIn(place.context, secret);
  if (!visitor) throw notFound("A sua conversa não foi encontrada. Recarregue a página.");
  // The channel has to come after the spread, to replace the one found by the key alone: an
  // inactive channel is thereby found again through an open conversation.
  return {
    ...place,
    channel: channelFor(place, visitor),
    visitor,
    writerId: ownerOfSecret(place.context.store, place.context.orgId, secret),
  };
}

/** Who uses a browser: the contact, and the one as whom he came before somebody merged him with another one. */
interface Reader {
  visitor: VisitorJson;
  writerId?: string;
}

/** His own record, as he has given it. */
const ownRecord = (context: Context, { visitor, writerId = "" }: Reader): VisitorJson =>
  visitorsOf(context).find(writerId) ?? visitor;

/** What the visitor may see of his own record. */
function ownView(context: Context, reader: Reader): VisitorJson {
  // The id is that of the current contact, but name, e-mail and phone come from the writer's own
  // record. A browser whose contact was merged into a customer does not get to see that customer's
  // data.
  const { name, email, phone } = ownRecord(context, reader);
  return { id: reader.visitor.id, name, email, phone };
}

// Answers before there is any contact, so a missing or unknown secret is fine here and nothing is
// stored.
rule(method.open, ({ widgetKey, secret }, outer) => {
  const place = placeOf(outer, widgetKey);
  const { context, widget } = place;
  const visitor = visitorIn(context, secret);
  // Without an active channel, only a visitor with an open conversation on this widget's channel
  // gets in.
  if (!place.channel && !(visitor && channelFor(place, visitor))) throw notFound("Este chat está desligado.");
  const { orgId } = context;
  return { widget, companyName: companyName(context.orgs.find(orgId)), isOpen: isWithinHours(context), orgId };
});

// Called with the page a visitor looks at. The first call creates the contact and his secret,
// which the browser must send with all later calls.
rule(method.track, (request, outer) => {
  const { context, widget, customer } = placeOf(outer, request.widgetKey);
  return context.transaction(() => {
    const found = visitorIn(context, request.secret);
    // Only new contacts count towards the limit of their IP address; reports from known ones pass
    // freely.
    if (!found) demandPace(`visitors ${outer.caller.ip}`, 120);
    // The signed-in customer is linked only when the contact is created. A contact found by his
    // secret is not tied to a customer here.
    const visitor =
      found ??
      visitorsOf(context).create({
        channel: "CHANNEL_WEB",
        ip: outer.caller.ip,
        ...deviceOf(outer.caller.browser),
        ...(customer && { name: customer.name, personId: customer.id, personName: customer.name }),
      });
    // A known browser gets its own secret back, so it can store the answer in either case.
    const secret = found ? request.secret : makeVisitorSecret(context, visitor.id!);
    const noted = noteVisit(context, visitor, request, widget.id!, !found);
    tellTeam(context, "visitor_updated", { visitor: noted });
    const pageOf = ({ sessionPages = [] }: VisitorJson) => sessionPages.at(-1)?.startedAt;
    // Compares the last page's start before and after the visit was noted. Further reports about
    // the same page leave it as it is, and so do not set off the automations again.
    if (pageOf(noted) !== pageOf(visitor)) followVisit(context, noted);
    const writerId = ownerOfSecret(context.store, context.orgId, secret!);
    return { visitor: ownView(context, { visitor: noted, writerId }), isNew: !found, secret };
  });
});

// Stores what the visitor types about himself. Each field may be left empty, and an empty one
// never erases a stored value.
rule(method.identify, ({ name = "", email = "", phone = "", ...request }, outer) => {
  const { context, visitor, writerId } = known(outer, request);
  if (email && !isEmail(email.trim())) throw invalid("Confira o seu e-mail.", "email");
  if (phone && !isPhoneNumber(phone)) throw invalid("Confira o seu telefone.", "phone");
  return context.transaction(() => {
    // Of known contacts only fill in what is missing: somebody on a site must not change their data.
    const isKnown = Boolean(visitor.personId || visitor.channelIdentities?.length);
    // A verified e-mail is blanked out here, so the filter below drops it and the stored one
    // stays.
    const typed = { name: name.trim(), email: visitor.emailVerified ? "" : email.trim().toLowerCase(), phone };
    // For a known contact with a phone but no e-mail, a typed phone is dropped and a typed e-mail
    // is kept. For an unknown contact, both replace what was there.
    const given = Object.fromEntries(
      Object.entries(typed).filter(([member, text]) => text && !(isKnown && visitor[member as keyof typeof typed])),
    );
    const visitors = visitorsOf(context);
    const own = ownRecord(context, { visitor, writerId });
    // Judged by the writer's own record, not by the contact into which he was merged: that one may
    // have an e-mail while his own still lacks it.
    const missing = Object.entries(typed).filter(([member, text]) => text && !own[member as keyof typeof typed]);
    // Merged by now: what he has given stays with his own record too, and the page does not ask for it again.
    if (own.id !== visitor.id) visitors.update(own.id!, { ...own, ...Object.fromEntries(missing) }, { version: false });
    // For a contact who was not merged, this is the only update, and `given` already holds all
    // that may change.
    const stored = visitors.update(visitor.id!, { ...visitor, ...given }, { version: false });
    copyToCases(context, stored);
    tellTeam(context, "visitor_updated", { visitor: stored });
    // Reads the own record again, so the answer includes what was just written to it.
    return { visitor: ownView(context, { visitor: stored, writerId }) };
  });
});

/**
 * Calls by phone are left out; they do not belong to the site's chat.
 */
const isCall = ({ channelMetadata }: CaseInteractionJson) =>
  Boolean(channelMetadata?.call_status) && channelMetadata?.call_kind !== "phone";

/**
 * Whether the site's chat shows the message: it was written there, and by or to whoever uses this browser. Anybody can give
 * a customer's name, and be merged with him: what that customer has said and heard elsewhere is not his to read.
 */
function isShown(context: Context, { visitor, writerId }: Reader, message: CaseInteractionJson): boolean {
  // Call messages pass whatever their channel, and even if they are internal or system lines.
  // Other messages must be for customers and from the web channel.
  if (!isCall(message) && !(isForCustomer(message) && message.channel === "CHANNEL_WEB")) return false;
  // A message without a contact in its metadata counts as the writer's, and is then judged by the
  // contact of its case alone.
  const { [VISITOR]: id = writerId, [ON_ALL_PAGES]: isForAll } = message.channelMetadata ?? {};
  // Both conditions are needed. If A was merged into B, a message marked B has the right current
  // contact, but A's browser does not show it unless it is marked for all pages.
  return contactOf(context, message) === visitor.id && (id === writerId || isForAll === "true");
}

/**
 * Narrows the customer's view further for the site.
 */
function shown(context: Context, message: CaseInteractionJson): SiteChatMessageJson {
  const {
    id,
    caseId,
    content,
    own,
    isBot,
    authorName,
    createdAt,
    deleted,
    attachments,
    channelMetadata = {},
  } = { ...customerMessage(context, message), isBot: message.isBot };
  // Sizes become strings again, after `customerMessage` had made numbers of them. Of the metadata
  // only the call's entries go out, without the id of the operator.
  return {
    id,
    caseId,
    content,
    own,
    isBot,
    authorName,
    createdAt,
    deleted,
    files: attachments.map(({ size, ...file }) => ({ ...file, size: String(size) })),
    call: Object.fromEntries(
      Object.entries(channelMetadata).filter(([key]) => key.startsWith("call_") && key !== "call_operator_id"),
    ),
  };
}

/** He looks for the answer where he has asked, and reads only that it has gone to his address: anybody can give one. */
const sentAway = ({ id, caseId, isBot, authorName, createdAt }: CaseInteractionJson): SiteChatMessageJson => ({
  ...{ id, caseId, isBot, authorName, createdAt, own: false, files: [] },
  content: "Respondemos no contato que você informou.",
});

/** The visitor's conversations on this site, the newest first. */
const casesOn = (context: Context, visitor: VisitorJson): CaseJson[] =>
  conversationsOf(context, { visitorId: visitor.id, channelOrigin: "CHANNEL_WEB" }, 5);

/**
 * The limit for all conversations of one answer together, not for each. Notices made by `sentAway`
 * are not counted.
 */
const MOST_SHOWN = 100;

/**
 * The call as the browser sees it, without the operator's id. No call gives undefined.
 */
const siteCall = (context: Context, call: Call | undefined): SiteCallJson | undefined =>
  call && {
    callId: call.id,
    caseId: call.caseId,
    kind: call.kind,
    startedBy: call.startedBy,
    status: call.isAccepted ? "ACCEPTED" : "RINGING",
    operatorName: context.users.find(call.operatorId)?.name ?? "",
  };

/**
 * Found by the current contact, so all browsers of merged contacts share the same call.
 */
const callOf = (context: Context, { id }: VisitorJson) =>
  callsOf(context).find(({ visitorId, kind }) => visitorId === id && kind !== "phone");

// Loads the whole chat in one answer: messages, who is serving, and a call that is going on.
rule(method.read, ({ seen, ...request }, outer) => {
  const { context, visitor, writerId, widget } = known(outer, request);
  const cases = casesOn(context, visitor);
  const open = cases.find(isOpen);
  const messages: CaseInteractionJson[] = [];
  const away: SiteChatMessageJson[] = [];
  for (const { id: caseId } of cases) {
    // Newest first, so that the limit cuts off the oldest messages.
    for (const message of messagesOf(context).iterate({
      match: { caseId },
      orderBy: [{ fieldName: "id", direction: "DESC" }],
    })) {
      // Leaves only the inner loop. If the newest conversation gives 70 messages and the next one
      // 30, the older ones stop here at their first message.
      if (messages.length >= MOST_SHOWN) break;
      if (isShown(context, { visitor, writerId }, message)) messages.push(message);
      else if (writerId && message.channelMetadata?.[ASKED_ON_SITE] === writerId) away.push(sentAway(message));
    }
  }
  if (seen) {
    // Only what was actually picked for this browser can become read, never the visitor's own
    // messages or ones with another delivery status.
    const unread = messages.filter(
      ({ channelMetadata, authorType }) =>
        authorType !== "CASE_AUTHOR_TYPE_VISITOR" &&
        ["SENT", "DELIVERED"].includes(channelMetadata?.delivery_status ?? ""),
    );
    for (const message of unread)
      changeMessage(context, message, {
        channelMetadata: { ...message.channelMetadata, delivery_status: "READ", delivery_at: now() },
      });
  }
  // The lists were filled newest first and by conversation. Ids made by `messageId` begin with the
  // time in fixed width, so sorting them as text puts the oldest first.
  return {
    messages: [...messages.map((message) => shown(context, message)), ...away].sort((a, b) =>
      a.id!.localeCompare(b.id!),
    ),
    caseId: open?.id,
    operatorName: open?.operatorName,
    mayCall: Boolean(widget.allowVideoCalls && open?.operatorId),
    call: siteCall(context, callOf(context, visitor)),
  };
});

// The checks come first and store nothing; the message is put into a conversation only at the end.
rule(method.send, ({ content = "", attachments = [], ...request }, outer) => {
  const { context, visitor, writerId, widget, channel } = known(outer, request);
  if (!channel) throw invalid("Este chat está desligado.", "content");
  if (attachments.length && !widget.allowFiles) throw invalid("Este chat não recebe arquivos.", "attachments");
  if (!content.trim() && !attachments.length) throw invalid("Escreva a mensagem.", "content");
  // Counted by contact, and before the check for blocked ones, who therefore meet the same limit.
  demandPace(`messages ${visitor.id}`, 40);
  // Accept messages of a blocked visitor silently, and drop them.
  if (visitor.blocked)
    return { message: { id: messageId(), content: content.trim(), own: true, createdAt: now(), files: [] } };
  // The uploads are counted in the same transaction in which the message is stored, so neither
  // remains without the other.
  return context.transaction(() => {
    countUploads(context, visitor.id!, attachments);
    const { interaction, case: item } = putInto(context, { visitor, writerId, channel, content, files: attachments });
    // `putInto` may give no message; the answer then has none either.
    return { message: interaction && shown(context, interaction), caseId: item?.id };
  });
});

// Passes on that the visitor is typing, without storing it. If he is blocked or has no open
// conversation, nobody is told, and he gets the same empty answer.
rule(method.type, ({ typing, ...request }, outer) => {
  const { context, visitor } = known(outer, request);
  const open = casesOn(context, visitor).find(isOpen);
  if (open && !visitor.blocked)
    tellTeam(context, "typing", {
      case_id: open.id,
      visitor_id: visitor.id,
      state: typing ? "typing" : "paused",
      channel: "CHANNEL_WEB",
      content: "",
    });
  return {};
});

// One method for the whole course of a call: `start` makes a new one, the other actions need the
// id of the current one.
rule(method.call, ({ callId = "", action = "", kind, signal = "", reason, ...request }, outer) => {
  const { context, visitor, widget } = known(outer, request);
  if (action === "start") {
    const item = casesOn(context, visitor).find(isOpen);
    // A call needs an operator who has taken the open conversation; the same message is given
    // whichever condition fails.
    if (!widget.allowVideoCalls || !item?.operatorId || visitor.blocked)
      throw invalid(
        "Escreva a sua mensagem: a chamada fica disponível quando alguém estiver atendendo você.",
        "action",
      );
    const going = callOf(context, visitor);
    if (going?.isAccepted) throw invalid("Você já está em uma chamada.", "action");
    return context.transaction(() => {
      // A call that is still ringing is given up first, no matter who started it, so that the
      // contact has one call at a time.
      if (going) endCall(context, going, "CANCELLED");
      return {
        call: siteCall(
          context,
          receiveCall(context, item, { visitorId: visitor.id, kind: kind === "audio" ? "audio" : "video" }),
        ),
        iceServers,
      };
    });
  }
  const call = callOf(context, visitor);
  // The call may have ended while the page still acted on it. A late `end` or `signal` has nothing
  // left to do and passes quietly; `accept` and `reject` are told that the call is over.
  if (!call || call.id !== callId) {
    if (action === "end" || action === "signal") return {};
    throw notFound("Esta chamada já terminou.");
  }
  if (action === "accept") {
    // Only a call from the operator that nobody has accepted can be taken, so a second page of the
    // same visitor is refused.
    if (call.isAccepted || call.startedBy !== "operator")
      throw invalid("Você já atendeu esta chamada em outra página.", "callId");
    return context.transaction(() => {
      const accepted = accept(context, call);
      confirmCall(context, accepted, "visitor");
      tellOperator(context, call.operatorId, "call_accepted", { call_id: call.id, case_id: call.caseId });
      // Goes to all pages of the contact, so that those on which the call still rings learn that
      // it was taken.
      tellVisitor(context, visitor.id!, "call_taken", { call_id: call.id });
      return { call: siteCall(context, accepted), iceServers };
    });
  }
  // Rejecting a call that was already accepted ends it, instead of marking it as declined.
  if (action === "reject") endCall(context, call, call.isAccepted ? "ENDED" : "DECLINED");
  else if (action === "end") endCall(context, call, statusAtEnd(call, reason));
  else if (action === "signal") {
    // Each signal confirms the visitor's side of the call. One of type `alive` has done its work
    // with that and is not passed on to the operator.
    confirmCall(context, call, "visitor");
    if (readSignal(signal).type !== "alive")
      tellOperator(context, call.operatorId, "call_signal", { call_id: call.id, signal });
  } else throw invalid("A chamada não sabe o que fazer.", "action");
  return {};
});

/** Tells the visitor's pages to load new messages, and after lines such as "Camila assumiu" who serves him now. */
const tellNews = (context: Context, message: CaseInteractionJson) => {
  // Sends only the id, to the contact into whom the writer may have been merged. The pages then
  // fetch the content with `read`, where `isShown` decides what each browser gets.
  if (message.channel === "CHANNEL_WEB" || message.isSystem)
    tellVisitor(context, contactOf(context, message), "news", { id: message.id });
};
// New messages, of both sides.
followMessages((context, { message }) => tellNews(context, message));
// Edits and deletions. Without the condition, `read` with `seen` would change the status, that
// change would bring news, and the pages would load everything again.
followChanges((context, message, before) => {
  // Skip changes of the delivery status, such as that the visitor has read a message.
  if (message.channelMetadata?.delivery_status === before.channelMetadata?.delivery_status) tellNews(context, message);
});
