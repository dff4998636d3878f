/** Sends answers to customers, and finds the channels on which they can be reached now. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type {
  CaseInteractionJson,
  CaseJson,
  CaseReplyChannelJson,
  SendCaseMessageRequestJson,
} from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema, type SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { VisitorMergeAuditSchema } from "#schema/supportcenter/visitor/merge_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import { isMobileNumber } from "../../../src/modules/messages/shared/addresses.ts";
import { previewText } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { addressKey, isWindowOpen } from "../messages/shared/lastWord.ts";
import { isWorking } from "../messages/shared/sending.ts";
import { addressNow } from "../people/shared/contacts.ts";
import {
  addMessage,
  channelOf,
  getMessage,
  isActive,
  lastWordIn,
  ownAuthor,
  partsOf,
  storeFiles,
  usableChannel,
  type Author,
} from "./cases.ts";
import { demandUnblocked, kindOf, ownerOf, visitorsOf } from "./contacts.ts";
import { configOf } from "./config.ts";
import { deliver } from "./customers.ts";
import { visits } from "./presence.ts";
import { ADDRESS, ASKED_ON_SITE, contactOf, ON_ALL_PAGES, VISITOR } from "./shared/customerView.ts";
import { checkTemplate, isOfficial } from "./templates.ts";

/** Whether free text is allowed: Meta accepts it for 24 hours after the customer's last message. */
export const hasWindow = (context: Context, { type, integrationId = "" }: SupportChannelJson): boolean =>
  type === "CHANNEL_INSTAGRAM" || type === "CHANNEL_FACEBOOK" || isOfficial(context, integrationId);

/** The account that receives the channel's messages; the chat of a site has none, so the channel's id is used. */
export const accountOf = ({ id = "", integrationId }: SupportChannelJson): string => integrationId || id;

/** Whether the customer can only be reached with an approved template now. */
export const isLocked = (context: Context, channel: SupportChannelJson, recipient: string): boolean =>
  hasWindow(context, channel) && !isWindowOpen(context, accountOf(channel), recipient);

/** A channel and an address on which a contact of the case can be reached. */
interface Way extends CaseReplyChannelJson {
  visitorId: string;
}

const wayOn = (context: Context, channel: SupportChannelJson, visitorId: string, recipient: string): Way => ({
  channel: kindOf(channel.type),
  recipient,
  sentMessageLocked: isLocked(context, channel, recipient),
  channelId: channel.id,
  channelName: channel.name,
  visitorId,
});

const memberOf: Partial<Record<ChannelJson, "email" | "phone">> = {
  CHANNEL_WHATSAPP: "phone",
  CHANNEL_EMAIL: "email",
};

/**
 * The visitor's addresses on one kind of channel, last used first, then the telephone or e-mail of his record: he may have a new
 * one. In place of a number that he gave up, which may be somebody else's by now, stands the one that the register has.
 */
export function addressesOf(
  context: Context,
  { channelIdentities = [], personId, ...visitor }: VisitorJson,
  kind: ChannelJson,
): string[] {
  const member = memberOf[kind];
  const present = (address = "", seenAt = "") => {
    const now = member ? addressNow(context, personId, member, address, seenAt) : address;
    return now && (member !== "phone" || isMobileNumber(now)) ? now : address;
  };
  const seen = channelIdentities
    .filter(({ channel, externalId }) => kindOf(channel) === kind && externalId)
    .sort((a, b) => String(b.lastSeenAt ?? "").localeCompare(String(a.lastSeenAt ?? "")))
    .map(({ externalId, lastSeenAt }) => present(externalId, String(lastSeenAt ?? "")));
  const typed = member ? present(visitor[member]) : "";
  return [...new Set([...seen, typed].filter(Boolean).map(addressKey))];
}

/** Tells a contact's own addresses from those of others who were merged with him: anybody can give a customer's name. */
function ownAddresses(context: Context, id: string): (way: Pick<Way, "channel" | "recipient">) => boolean {
  const own = visitorsOf(context).find(id);
  const others = visitorsOf(context).list({ match: { mergedIntoId: id } });
  const audits = context.records(VisitorMergeAuditSchema);
  const merge = others.length
    ? audits.first({ match: { targetVisitorId: id }, orderBy: [{ fieldName: "createdAt" }] })
    : undefined;
  return ({ channel, recipient = "" }) => {
    const has = (visitor: VisitorJson | undefined) =>
      Boolean(visitor) && addressesOf(context, visitor!, channel!).includes(recipient);
    return channel !== "CHANNEL_WEB" && has(own) && (has(merge?.targetBefore) || !others.some(has));
  };
}

/** How a contact can be reached. On a site his id is the address, and only if he has written there. */
function waysTo(context: Context, visitorId: string, cases: CaseJson[], channels: SupportChannelJson[]): Way[] {
  const visitor = visitorsOf(context).find(visitorId);
  const ways = channels.flatMap((channel) => {
    const addresses = visitor ? addressesOf(context, visitor, kindOf(channel.type)) : [];
    if (!addresses.length && channel.type === "CHANNEL_WEB" && cases.some(({ channelId }) => channelId === channel.id))
      addresses.push(visitorId);
    return addresses.map((recipient) => wayOn(context, channel, visitorId, recipient));
  });
  // Customers who wrote in the portal read the answer there.
  if (cases.some(({ channelId, channelOrigin }) => !channelId && channelOrigin === "CHANNEL_WEB"))
    ways.push({
      channel: "CHANNEL_WEB",
      recipient: visitorId,
      sentMessageLocked: false,
      channelId: "",
      channelName: "Portal do cliente",
      visitorId,
    });
  return ways;
}

/** The channel and address from which the customer wrote last, for automatic messages. */
export function lastWay(context: Context, item: CaseJson): { channelId?: string; recipient?: string } {
  const last = lastWordIn(context, item);
  if (!last) return { channelId: item.channelId };
  const writer = contactOf(context, last);
  const way = waysOf(context, item).find((one) => isOn(one, last, writer));
  return { channelId: last.channelId, recipient: way?.recipient };
}

/** Whether the message came from this channel and address. */
const isOn = (way: Way, { channelId = "", channelMetadata }: CaseInteractionJson, writer: string) =>
  way.channelId === channelId &&
  way.visitorId === writer &&
  (!channelMetadata?.[ADDRESS] || addressKey(way.recipient!) === channelMetadata[ADDRESS]);

/** Nobody tells who has the portal open: for so long after his words the customer is thought to wait there. */
const PORTAL_TIME = 2 * 60_000;

/** Whether a contact still has the page open in which he wrote. */
const isOnPage = (context: Context, { channelId, createdAt = "" }: CaseInteractionJson, visitorId: string): boolean =>
  channelId ? visits.isGoingOn(context, visitorId) : Date.parse(createdAt) > Date.now() - PORTAL_TIME;

/** All ways to reach the contacts of the case: first that of the last message, unless its writer has left the page. */
function waysOf(context: Context, item: CaseJson): Way[] {
  const last = lastWordIn(context, item);
  const writer = last ? contactOf(context, last) : "";
  const contacts = new Map<string, CaseJson[]>();
  for (const part of partsOf(context, item)) {
    const id = part.visitorId ?? "";
    contacts.set(id, [...(contacts.get(id) ?? []), part]);
  }
  if (last && !contacts.has(writer)) contacts.set(writer, [{ channelId: last.channelId, channelOrigin: last.channel }]);
  // Include inactive channels on which the case was held: open conversations continue there.
  const used = [last?.channelId, ...partsOf(context, item).map(({ channelId }) => channelId)];
  const isWritten = ({ type }: SupportChannelJson) => type !== "CHANNEL_PHONE";
  // An address may stand in the records of two contacts: then it is that of whoever wrote.
  const each = [...contacts].sort(([a], [b]) => Number(b === writer) - Number(a === writer));
  const reach = (channels: SupportChannelJson[]) =>
    each.flatMap(([id, cases]) => waysTo(context, id, cases, channels.filter(isWritten)));
  const found = reach(
    context
      .records(SupportChannelSchema)
      .list()
      .filter((channel) => isActive(channel) || used.includes(channel.id)),
  );
  // Use a deleted channel only if there is no other way.
  if (!found.some(({ sentMessageLocked }) => !sentMessageLocked))
    found.push(...reach([...new Set(used)].flatMap((id) => usableChannel(context, id) ?? [])));
  // Who has left the page may never read an answer there: it goes to the address that he has given.
  const isGone = last?.channel === "CHANNEL_WEB" && !isOnPage(context, last, writer);
  const isOwn = isGone ? ownAddresses(context, last.channelMetadata?.[VISITOR] || writer) : () => false;
  const place = (way: Way) => {
    if (way.visitorId === writer && !way.sentMessageLocked && isOwn(way)) return 0;
    if (last && isOn(way, last, writer)) return isGone ? 1 : 0;
    if (way.channelId === item.channelId) return 1;
    if (way.sentMessageLocked) return 4;
    return way.channel === item.channelOrigin ? 2 : 3;
  };
  const ways = new Map(found.reverse().map((way) => [`${way.channelId} ${way.recipient}`, way]));
  return [...ways.values()].reverse().sort((a, b) => place(a) - place(b));
}

export const replyChannels = (context: Context, item: CaseJson): CaseReplyChannelJson[] =>
  waysOf(context, item).map((way) => ({ ...way, visitorName: visitorsOf(context).find(way.visitorId)?.name }));

/** Where an answer goes, and to whom. */
export function chooseWay(context: Context, item: CaseJson, { channelId, channel, recipient }: Answer): Way {
  const ways = waysOf(context, item).filter(
    (way) => !recipient || addressKey(way.recipient!) === addressKey(recipient),
  );
  const isGiven = channel && channel !== "CHANNEL_UNSPECIFIED";
  const way = channelId
    ? ways.find((one) => one.channelId === channelId)
    : isGiven
      ? ways.find((one) => one.channel === kindOf(channel))
      : ways[0];
  if (way) return way;
  const name = channelOf(context, channelId || item.channelId)?.name;
  throw invalid(
    name
      ? `Não há como responder a este contato por "${name}": o canal está desligado, ou o contato não tem endereço nele.`
      : "Não há um canal ativo para responder a este contato.",
    "channel",
  );
}

/** Refuses a channel whose connection was deleted or is disconnected: the message would not be sent. */
export function demandConnection(context: Context, { name, integrationId }: SupportChannelJson = {}): void {
  if (!integrationId || integrationId === SYSTEM_SENDER.id) return;
  const account = context.records(IntegrationSchema).find(integrationId);
  if (!account)
    throw invalid(`A conexão do canal "${name}" foi excluída. Escolha outra nas configurações do canal.`, "channel");
  if (!isWorking(account))
    throw invalid(`A conexão "${account.name}" está desconectada. Reconecte-a em Integrações.`, "channel");
}

/** The receiving contact as he was before merges, since a merge may be undone, and may have been wrong. */
function receiverOn(
  context: Context,
  item: CaseJson,
  { channel, channelId, recipient = "", visitorId }: Way,
): Record<string, string> {
  const last = lastWordIn(context, item);
  if (channel !== "CHANNEL_WEB") {
    const asker = last?.channel === "CHANNEL_WEB" && last.channelId ? last.channelMetadata?.[VISITOR] : "";
    const isOwn = asker && ownAddresses(context, asker)({ channel, recipient });
    return {
      [VISITOR]: ownerOf(context, channel!, recipient) || visitorId,
      ...(isOwn && { [ASKED_ON_SITE]: asker }),
    };
  }
  const writer = last && contactOf(context, last) === visitorId ? last.channelMetadata?.[VISITOR] : "";
  const isAnswer = last?.channel === "CHANNEL_WEB" && Boolean(writer);
  const isJoined = channelId && !isAnswer && visitorsOf(context).exists({ match: { mergedIntoId: visitorId } });
  return { [VISITOR]: writer || visitorId, ...(isJoined && { [ON_ALL_PAGES]: "true" }) };
}

export type Answer = Omit<SendCaseMessageRequestJson, "caseId"> & {
  /** The name of the assistant or system that writes. */
  bot?: string;
  /** The author if no user is signed in. */
  author?: Author;
  facts?: Record<string, string>;
};

/** Sends an answer to the customer, and stores it in the case. */
export function answerCustomer(
  context: Context,
  item: CaseJson,
  answer: Answer,
): { item: CaseJson; message: CaseInteractionJson } {
  const {
    attachments = [],
    replyToInteractionId,
    signWithName,
    asAssistant,
    templateName = "",
    templateLanguage,
    bot,
    author,
    facts,
  } = answer;
  const content = answer.content?.trim() ?? "";
  if (!content && !attachments.length) throw invalid("Escreva a mensagem ou anexe um arquivo.", "content");
  const way = chooseWay(context, item, answer);
  demandUnblocked(visitorsOf(context).find(way.visitorId) ?? {});
  demandConnection(context, usableChannel(context, way.channelId));
  if (way.sentMessageLocked && !templateName) {
    throw invalid(
      "A última mensagem do cliente neste canal tem mais de 24 horas: só um modelo aprovado chega até ele.",
      "content",
    );
  }
  if (templateName) checkTemplate(context, channelOf(context, way.channelId) ?? {}, templateName, templateLanguage);
  return context.transaction(() => {
    const quoted = replyToInteractionId ? getMessage(context, item.id!, replyToInteractionId) : undefined;
    if (quoted?.isInternal)
      throw invalid("Notas internas não podem ser citadas para o cliente.", "replyToInteractionId");
    if (quoted && contactOf(context, quoted) !== way.visitorId)
      throw invalid(
        "A mensagem citada é de outra pessoa desta conversa. Responda a ela, ou tire a citação.",
        "replyToInteractionId",
      );
    const isBot = Boolean(bot) || asAssistant === true;
    const isSigned = !isBot && (signWithName ?? configOf(context).signWithName ?? false);
    const added = addMessage(context, item, {
      content,
      ...(author ??
        (bot
          ? { authorType: "CASE_AUTHOR_TYPE_BOT", authorName: bot }
          : { ...ownAuthor(context), ...(asAssistant && { authorType: "CASE_AUTHOR_TYPE_BOT" }) })),
      isBot,
      channel: way.channel,
      channelId: way.channelId,
      channelName: way.channelName,
      attachments: storeFiles(context, item.id!, attachments),
      ...(quoted && {
        replyToInteractionId: quoted.id,
        replyPreview: {
          interactionId: quoted.id,
          authorName: quoted.authorName,
          content: previewText(quoted),
          channel: quoted.channel,
        },
      }),
      channelMetadata: {
        delivery_status: way.channel === "CHANNEL_WEB" ? "SENT" : "PENDING",
        ...(isSigned && { signed: "true" }),
        ...(templateName && { template: templateName }),
        ...receiverOn(context, item, way),
        ...(way.channel !== "CHANNEL_WEB" && { [ADDRESS]: addressKey(way.recipient!) }),
        ...facts,
      },
    });
    if (way.channel !== "CHANNEL_WEB") deliver(context, added.message, way.recipient!);
    return added;
  });
}
