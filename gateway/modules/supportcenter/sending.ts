/** Answers to customers: on which ways they can go out now, and how they do. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type {
  CaseInteractionJson,
  CaseJson,
  CaseReplyChannelJson,
  SendCaseMessageRequestJson,
} from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema, type SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { previewText } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { isWindowOpen } from "../messages/shared/lastWord.ts";
import { addMessage, channelOf, getMessage, isActive, ownAuthor, storeFiles, type Author } from "./cases.ts";
import { kindOf, visitorsOf } from "./contacts.ts";
import { configOf } from "./config.ts";
import { deliver } from "./customers.ts";

/** Meta lets free text through for a day after the customer's last message. */
export const hasWindow = (context: Context, { type, integrationId = "" }: SupportChannelJson): boolean =>
  type === "CHANNEL_INSTAGRAM" || type === "CHANNEL_FACEBOOK" || isOfficial(context, integrationId);

export const isOfficial = (context: Context, integrationId = ""): boolean =>
  context.records(IntegrationSchema).find(integrationId)?.channel === "CHANNEL_WHATSAPP_OFFICIAL";

/** Whoever writes to a channel writes to its account; the chat of a site has none. */
export const accountOf = ({ id = "", integrationId }: SupportChannelJson): string => integrationId || id;

function replyChannel(context: Context, channel: SupportChannelJson, recipient: string): CaseReplyChannelJson {
  const isLocked = hasWindow(context, channel) && !isWindowOpen(context, accountOf(channel), recipient);
  return {
    channel: kindOf(channel.type),
    recipient,
    sentMessageLocked: isLocked,
    channelId: channel.id,
    channelName: channel.name,
  };
}

/** The ways on which the contact can be answered, the case's own first. */
export function replyChannels(context: Context, item: CaseJson): CaseReplyChannelJson[] {
  const visitor = visitorsOf(context).find(item.visitorId ?? "");
  const identities = visitor?.channelIdentities ?? [];
  const addresses = new Map<ChannelJson, string>([
    ...(visitor?.phone ? [["CHANNEL_WHATSAPP", visitor.phone] as const] : []),
    ...(visitor?.email ? [["CHANNEL_EMAIL", visitor.email] as const] : []),
    ...identities.map(({ channel, externalId }) => [kindOf(channel), externalId!] as const),
  ]);
  const channels = context.records(SupportChannelSchema).list();
  const found = channels.flatMap((channel) => {
    const recipient =
      addresses.get(kindOf(channel.type)) ??
      (channel.type === "CHANNEL_WEB" && channel.id === item.channelId ? item.visitorId! : "");
    return recipient && isActive(channel) && channel.type !== "CHANNEL_PHONE"
      ? [replyChannel(context, channel, recipient)]
      : [];
  });
  // Written on a page of ours, such as the customers' portal: the answer stands there.
  if (!item.channelId && item.channelOrigin === "CHANNEL_WEB")
    found.push({
      channel: "CHANNEL_WEB",
      recipient: item.visitorId,
      sentMessageLocked: false,
      channelId: "",
      channelName: "Portal do cliente",
    });
  const place = ({ channelId, channel }: CaseReplyChannelJson) =>
    channelId === item.channelId ? 0 : channel === item.channelOrigin ? 1 : 2;
  return found.sort((a, b) => place(a) - place(b));
}

function chooseChannel(context: Context, item: CaseJson, channelId = "", channel?: ChannelJson): CaseReplyChannelJson {
  const ways = replyChannels(context, item);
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

export type Answer = Omit<SendCaseMessageRequestJson, "caseId"> & {
  /** Written by the system or an assistant, under this name. */
  bot?: string;
  /** In whose name it goes out, where nobody is signed in. */
  author?: Author;
  facts?: Record<string, string>;
};

/** Sends the answer and keeps it in the case. */
export function answerCustomer(
  context: Context,
  item: CaseJson,
  answer: Answer,
): { item: CaseJson; message: CaseInteractionJson } {
  const {
    channelId,
    channel,
    attachments = [],
    replyToInteractionId,
    signWithName,
    asAssistant,
    templateName = "",
    bot,
    author,
    facts,
  } = answer;
  const content = answer.content?.trim() ?? "";
  if (!content && !attachments.length) throw invalid("Escreva a mensagem ou anexe um arquivo.", "content");
  const way = chooseChannel(context, item, channelId, channel);
  if (way.sentMessageLocked && !templateName) {
    throw invalid(
      "A última mensagem do cliente neste canal tem mais de 24 horas: só um modelo aprovado chega até ele.",
      "content",
    );
  }
  return context.transaction(() => {
    const quoted = replyToInteractionId ? getMessage(context, item.id!, replyToInteractionId) : undefined;
    if (quoted?.isInternal)
      throw invalid("Notas internas não podem ser citadas para o cliente.", "replyToInteractionId");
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
        ...facts,
      },
    });
    if (way.channel !== "CHANNEL_WEB") deliver(context, added.message, way.recipient!);
    return added;
  });
}
