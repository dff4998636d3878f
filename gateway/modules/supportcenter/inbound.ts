/** Receives messages of customers, and finds or creates their cases. */
import { PersonSchema } from "#schema/person/person_pb.js";
import type { SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import type {
  CaseAttachmentUploadJson,
  CaseInteractionJson,
  CaseJson,
  ReceiveCaseMessageResponseJson,
} from "#schema/supportcenter/case/case_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { isEmailAddress, isPhoneNumber } from "../../../src/modules/messages/shared/addresses.ts";
import { previewText } from "../../../src/modules/supportcenter/shared/preview.ts";
import { isThanks, wordsIn } from "../../../src/modules/supportcenter/shared/replyWords.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { setSubscription } from "../privacy/shared/subscriptions.ts";
import { addressKey, noteWord } from "../messages/shared/lastWord.ts";
import { addressNow } from "../people/shared/contacts.ts";
import {
  addLine,
  addMessage,
  casesOf,
  changeCase,
  channelOf,
  conversationsOf,
  findCase,
  isActive,
  isOpen,
  isQuiet,
  messagesOf,
  now,
  storeFiles,
  usableChannel,
} from "./cases.ts";
import { copiesOf, findVisitor, isClaimed, kindOf, ownerOf, visitorFor } from "./contacts.ts";
import { followMessages } from "./events.ts";
import { numberedAnswer } from "./numberedAnswers.ts";
import { consoles } from "./presence.ts";
import { BY_ITSELF } from "./ownWords.ts";
import { answerTriage, begin } from "./routing.ts";
import { accountOf } from "./sending.ts";
import { ADDRESS, VISITOR } from "./shared/customerView.ts";
import { isOfficial } from "./templates.ts";

const DAY = 24 * 3_600_000;

export interface Inbound {
  /** The support channel on which the message came. */
  channelId: string;
  /** The sender: telephone, e-mail, or user name on the channel. */
  address: string;
  name?: string;
  avatarUrl?: string;
  content?: string;
  files?: CaseAttachmentUploadJson[];
  replyToInteractionId?: string;
  /** The message's id on the channel, as idempotency key: channels may deliver a message twice. */
  externalId?: string;
  facts?: Record<string, string>;
  at?: string;
}

/** Continues the customer's open case whose channel was deleted on the channel on which he writes now. */
function withoutChannel(context: Context, visitorId: string, channel?: SupportChannelJson): CaseJson | undefined {
  if (!channel || channel.type === "CHANNEL_WEB") return undefined;
  const item = conversationsOf(context, { visitorId, channelOrigin: kindOf(channel.type) }).find(
    (one) => isOpen(one) && !channelOf(context, one.channelId),
  );
  const { id = "", integrationId } = channel;
  return (
    item && changeCase(context, item.id!, { channelId: id, integrationId, channels: [...(item.channels ?? []), id] })
  );
}

/** The last message exchanged with an address on a channel. */
const LAST_TALK = "supportcenter.LastTalk";

followMessages(({ store, orgId }, { message: { id = "", channelId, channelMetadata } }) => {
  const address = channelMetadata?.[ADDRESS];
  if (channelId && address) store.put(LAST_TALK, orgId, { id: `${channelId} ${address}`, data: { messageId: id } });
});

/** The conversation in which somebody was last spoken with at this address: he answers to what he reads there. */
function lastTalkWith(context: Context, channelId: string, address: string): CaseJson | undefined {
  const known = context.store.get(LAST_TALK, context.orgId, `${channelId} ${address}`);
  const message = known && messagesOf(context).find(String(known.data.messageId));
  return message && findCase(context, message.caseId);
}

/**
 * The case for a new message: that in which he was last spoken with at this address, even if it began on another channel, or if he has a second
 * number. A case that ended within the last day is reopened, whoever ended it, unless it was spam.
 */
function caseFor(
  context: Context,
  visitorId: string,
  channel?: SupportChannelJson,
  address = "",
): CaseJson | undefined {
  const channelId = channel?.id ?? "";
  const last = address ? lastTalkWith(context, channelId, addressKey(address)) : undefined;
  const known = [...(last ? [last] : []), ...conversationsOf(context, { visitorId, channelId })];
  return (
    known.find(isOpen) ??
    known.find(
      ({ spam, resolvedAt, closedAt }) => !spam && Date.now() - Date.parse(String(resolvedAt ?? closedAt)) < DAY,
    ) ??
    withoutChannel(context, visitorId, channel)
  );
}

export const PROTOCOL = (number: number) => `${today().replaceAll("-", "")}${String(number).padStart(6, "0")}`;

export function newCase(
  context: Context,
  visitor: VisitorJson,
  channel: SupportChannelJson | undefined,
  more: CaseJson = {},
): CaseJson {
  const number = casesOf(context).nextNumber("number");
  const department = channel?.departmentId ? context.records(DepartmentSchema).find(channel.departmentId) : undefined;
  return casesOf(context).create({
    ...copiesOf(visitor),
    status: "CASE_STATUS_WAITING",
    number: String(number),
    protocol: PROTOCOL(number),
    channelOrigin: kindOf(channel?.type ?? "CHANNEL_WEB"),
    channelId: channel?.id,
    channels: channel?.id ? [channel.id] : [],
    integrationId: channel?.integrationId,
    widgetConfigId: channel?.widgetConfigId,
    departmentId: department?.id,
    departmentName: department?.name,
    lastActivityAt: now(),
    createdAt: now(),
    ...more,
  });
}

/** Reads the rating that the customer was asked for. If he also writes something else, it is stored as a message too. */
function takeRating(
  context: Context,
  item: CaseJson,
  { content, channel, externalId }: Pick<Letter, "content" | "channel" | "externalId">,
): CaseJson | undefined {
  const answer = item.csatAskedAt && item.status === "CASE_STATUS_RESOLVED" ? numberedAnswer(content) : undefined;
  if (!answer || answer.number < 1 || answer.number > 5 || !(answer.isAll || answer.isApart)) return undefined;
  const { number: csatRating, comment: csatComment } = answer;
  const rated = addLine(
    context,
    changeCase(context, item.id!, { csatRating, csatComment, csatAskedAt: undefined }),
    `O cliente avaliou o atendimento com nota ${csatRating}${csatComment ? `: ${csatComment}` : ""}`,
    {},
    // The channel may deliver it twice: the second "5" must not reopen the case.
    answer.isAll ? { channelId: channel?.id, externalId } : {},
  );
  return answer.isAll ? rated : undefined;
}

function reopen(context: Context, item: CaseJson): CaseJson {
  const status = item.operatorId ? "CASE_STATUS_IN_SERVICE" : "CASE_STATUS_WAITING";
  const open = changeCase(context, item.id!, {
    status,
    resolvedAt: undefined,
    closedAt: undefined,
    csatAskedAt: undefined,
    reopenCount: (item.reopenCount ?? 0) + 1,
    // Let an assistant answer again after the case was reopened.
    ...(!item.operatorId && { botAgentId: "" }),
  });
  return addLine(context, open, "O cliente escreveu de novo e reabriu o atendimento");
}

/** Replies with which people unsubscribe from a mailing: a single word, or what its link says, such as "Não quero mais receber mensagens". */
const LEAVES =
  /^\s*(sair|parar|descadastrar|cancelar inscri[cç][aã]o|n[aã]o quero mais receber(\s+(?!(o|a|os|as|meus?|minhas?)\s)[\p{L}-]+){0,2})\s*[.!]*\s*$/iu;

/**
 * Unsubscribes somebody who writes such a word, whatever way the last mailing took: also by the other address that stands
 * beside this one in the register. His message still reaches the team.
 */
function leaveMailings(context: Context, address: string, { personId = "" }: VisitorJson): void {
  const isHis = (other = "") => other !== "" && addressKey(other) === addressKey(address);
  const contacts = context.records(PersonSchema).find(personId)?.contacts ?? [];
  // A user name, such as on Instagram, stands in no record: it is the customer's whose conversation this is.
  const hasName = !isEmailAddress(address) && !isPhoneNumber(address) && contacts.length === 1;
  const own = contacts.filter(({ email, phone }) => hasName || isHis(email) || isHis(phone));
  const addresses = [address, ...own.flatMap(({ email, phone }) => [email, phone])].flatMap((one) => one || []);
  for (const email of new Map(addresses.map((one) => [addressKey(one), one])).values())
    if (isEmailAddress(email) || isPhoneNumber(email))
      setSubscription({ company: context, email }, false, "Pediu para sair");
}

/** Whether the channel takes messages of this visitor. An inactive one starts no conversations, but continues open ones. */
const takesWords = (context: Context, channel: SupportChannelJson, visitor?: VisitorJson): boolean =>
  isActive(channel) ||
  Boolean(
    visitor &&
    conversationsOf(context, { visitorId: visitor.id, channelId: channel.id }).some(
      (item) => isOpen(item) || item.csatAskedAt,
    ),
  );

/** Receives a message. Those of blocked contacts are dropped silently. */
export function receive(context: Context, inbound: Inbound): ReceiveCaseMessageResponseJson {
  const {
    channelId,
    address,
    name,
    avatarUrl,
    content = "",
    files = [],
    externalId,
    replyToInteractionId,
    facts = {},
    at,
  } = inbound;
  const channel = usableChannel(context, channelId);
  if (!channel || !takesWords(context, channel, findVisitor(context, channel.type!, address)))
    throw invalid("Este canal não recebe mensagens.", "channelId");
  if (!address) throw invalid("A mensagem não diz de quem é.", "address");
  if (!content.trim() && !files.length) throw invalid("A mensagem está vazia.", "content");
  return context.transaction(() => {
    const known = externalId && messagesOf(context).first({ match: { externalId, channelId } });
    if (known) return { case: casesOf(context).find(known.caseId!), interaction: known };
    const visitor = visitorFor(context, { channel: channel.type!, address, name, avatarUrl });
    if (visitor.blocked) return {};
    noteWord(context, accountOf(channel), address);
    if (LEAVES.test(content)) leaveMailings(context, address, visitor);
    const writerId = ownerOf(context, channel.type!, address);
    const own = { ...facts, [ADDRESS]: addressKey(address) };
    return putInto(context, {
      visitor,
      writerId,
      channel,
      content,
      files,
      facts: own,
      at,
      externalId,
      replyToInteractionId,
    });
  });
}

/**
 * Receives an answer that an employee has written on the company's own phone. He does not take the case, which rings on for the team. Messages
 * outside of open cases are ignored.
 */
export function receiveFromDevice(
  context: Context,
  { channelId, address, content = "", files = [], externalId, at }: Inbound,
): CaseInteractionJson | undefined {
  const channel = usableChannel(context, channelId);
  if (
    !channel ||
    !takesWords(context, channel, findVisitor(context, channel.type!, address)) ||
    channel.type !== "CHANNEL_WHATSAPP" ||
    isOfficial(context, channel.integrationId)
  )
    throw invalid("Este canal não é de um celular da empresa.", "channelId");
  if (!content.trim() && !files.length) throw invalid("A mensagem está vazia.", "content");
  return context.transaction(() => {
    const known = externalId && messagesOf(context).first({ match: { externalId, channelId } });
    if (known) return known;
    const visitor = findVisitor(context, channel.type!, address);
    const item = visitor && caseFor(context, visitor.id!, channel, address);
    if (!item) return undefined;
    const writer = members(context).find(({ id }) => id === channel.deviceReplyUserId);
    const { message } = addMessage(context, item, {
      content: content.trim(),
      authorType: "CASE_AUTHOR_TYPE_OPERATOR",
      authorId: writer?.id,
      authorName: writer?.name ?? "Celular da empresa",
      authorAvatar: writer?.avatarLink,
      channel: "CHANNEL_WHATSAPP",
      channelId,
      channelName: channel.name,
      attachments: storeFiles(context, item.id!, files),
      channelMetadata: {
        delivery_status: "DELIVERED",
        [VISITOR]: ownerOf(context, channel.type!, address),
        [ADDRESS]: addressKey(address),
      },
      externalId,
      createdAt: at,
    });
    // Stop the assistant, since a person has answered.
    if (item.botActive) changeCase(context, item.id!, { botActive: false });
    return message;
  });
}

const written = defineEvent({
  key: "atendimento.mensagem",
  name: "Mensagem de um cliente seu",
  description: "Um cliente que você atende escreveu, e o seu atendimento não está aberto",
  group: "atendimento",
});

/** The operator who was last notified of a waiting message, by case. */
const TOLD = "supportcenter.Told";

/** Notifies the case's operator of the first unread message if he has no console open. */
export function tellAbsent(
  context: Context,
  { id = "", number, operatorId = "", unreadCount, visitorName, lastMessagePreview }: CaseJson,
): void {
  const { store, orgId } = context;
  if (!operatorId || consoles.isOpen(orgId, operatorId)) return;
  // Notify only once for the unread messages, and again if the case has another operator.
  if (unreadCount !== 1 && store.get(TOLD, orgId, id)?.data.operatorId === operatorId) return;
  store.put(TOLD, orgId, { id, data: { operatorId } });
  const notice = {
    event: written,
    title: visitorName || "Mensagem nova",
    body: lastMessagePreview,
    actionUrl: `/atendimentos/${number}`,
    scope: "supportcenter",
    data: { caseId: id },
    tag: `supportcenter-${id}`,
  };
  notify(context, notice, [operatorId]);
}

interface Letter extends Pick<Inbound, "content" | "files" | "facts" | "at" | "externalId" | "replyToInteractionId"> {
  visitor: VisitorJson;
  /** The contact who writes, before he was merged into another one. */
  writerId?: string;
  channel?: SupportChannelJson;
  /** The case in which the customer has written, if he chose one. */
  item?: CaseJson;
}

/** Why a stranger's first message looks like phishing (a link or a program), or "". */
function suspicion(visitor: VisitorJson, content = "", files: readonly CaseAttachmentUploadJson[] = []): string {
  if (visitor.personId) return "";
  const isProgram = ({ name = "" }: CaseAttachmentUploadJson) =>
    /\.(exe|scr|bat|cmd|msi|js|vbs|ps1|apk|jar|lnk|iso)$/i.test(name);
  if (files.some(isProgram))
    return "Contato novo que manda um programa na primeira mensagem. Não abra o arquivo sem conferir quem é.";
  return /https?:\/\/|\bwww\./i.test(content)
    ? "Contato novo que manda um link na primeira mensagem. Confira antes de abrir."
    : "";
}

/** Says in the conversation that it was the staff who took this address for the contact's, when the first message comes from there. */
function withClaim(
  context: Context,
  item: CaseJson,
  visitor: VisitorJson,
  channel: SupportChannelJson | undefined,
  address = "",
): CaseJson {
  if (!address || !channel || !isClaimed(context, visitor, channel.type!, address)) return item;
  const hasWritten = messagesOf(context)
    .list({ match: { caseId: item.id } })
    .some(
      ({ channelMetadata, authorType }) =>
        authorType === "CASE_AUTHOR_TYPE_VISITOR" && channelMetadata?.[ADDRESS] === address,
    );
  if (hasWritten) return item;
  const name = visitor.personName || visitor.name || "este contato";
  const isFormer =
    addressNow(context, visitor.personId, isEmailAddress(address) ? "email" : "phone", address) !== address;
  const why = isFormer
    ? `que não está mais no cadastro de ${name}: pode ser outra pessoa`
    : `que ainda não foi confirmado: foi a equipe que o ligou a ${name}`;
  return addLine(context, item, `Quem escreve usa ${address}, ${why}`);
}

/** Whether "Ok" or "👍" answers an operator's question, such as whether a repair may be done: the case may have ended for want of an answer. */
function agrees(context: Context, { id }: CaseJson, content = ""): boolean {
  const last = messagesOf(context).first({
    match: { caseId: id, authorType: ["CASE_AUTHOR_TYPE_OPERATOR", "CASE_AUTHOR_TYPE_VISITOR"] },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
  });
  const isAsked = last?.authorType === "CASE_AUTHOR_TYPE_OPERATOR" && Boolean(last.content?.includes("?"));
  return isAsked && wordsIn(content)[0] !== "nao";
}

export function putInto(context: Context, letter: Letter): ReceiveCaseMessageResponseJson {
  const { visitor, channel, content, files = [], facts = {}, at, externalId, replyToInteractionId } = letter;
  const { item: chosen, writerId = visitor.id! } = letter;
  const found = chosen ?? caseFor(context, visitor.id!, channel, facts[ADDRESS]);
  const isByItself = facts[BY_ITSELF] === "true";
  const rated = found && !files.length && !isByItself ? takeRating(context, found, letter) : undefined;
  if (rated) return { case: rated };
  const isNew = !found;
  const isOver = found?.status === "CASE_STATUS_RESOLVED" || found?.status === "CASE_STATUS_CLOSED";
  // Neither an out-of-office reply nor a "thank you" reopens a finished case: its goodbye would go out again after each.
  const isBack =
    isOver && !isByItself && (files.length > 0 || !isThanks(content ?? "") || agrees(context, found, content));
  const suspectReason =
    isNew && !casesOf(context).exists({ match: { visitorId: visitor.id } }) ? suspicion(visitor, content, files) : "";
  const opened = isNew
    ? newCase(context, visitor, channel, suspectReason ? { suspect: true, suspectReason } : {})
    : isBack
      ? reopen(context, found)
      : found;
  const item = withClaim(context, opened, visitor, channel, facts[ADDRESS]);
  const quoted = replyToInteractionId ? messagesOf(context).find(replyToInteractionId) : undefined;
  const message: CaseInteractionJson = {
    content: content?.trim(),
    authorType: "CASE_AUTHOR_TYPE_VISITOR",
    authorId: visitor.id,
    authorName: visitor.name || visitor.externalId,
    authorAvatar: visitor.avatarUrl,
    channel: kindOf(channel?.type ?? "CHANNEL_WEB"),
    channelId: channel?.id,
    channelName: channel?.name,
    attachments: storeFiles(context, item.id!, files),
    // Remember who wrote the message, in case his case was merged with that of another contact.
    channelMetadata: { ...facts, [VISITOR]: writerId },
    externalId,
    createdAt: at,
    ...(quoted?.caseId === item.id && {
      replyToInteractionId: quoted!.id,
      replyPreview: {
        interactionId: quoted!.id,
        authorName: quoted!.authorName,
        content: previewText(quoted!),
        channel: quoted!.channel,
      },
    }),
  };
  const added = addMessage(context, item, message, isNew);
  if (isOver && !isBack)
    return {
      case: changeCase(context, item.id!, { unreadCount: 0, waitingSince: undefined }),
      interaction: added.message,
    };
  tellAbsent(context, added.item);
  if (isNew) begin(context, added.item);
  else if (item.triageMode) answerTriage(context, added.item, content ?? "");
  else if (!item.operatorId && (isBack || isQuiet(item))) begin(context, added.item);
  return { case: casesOf(context).get(item.id!), interaction: added.message, isNewCase: isNew };
}
