/** The register of messages with their status and notes, and sending by each channel. */
import {
  MessageSchema,
  MessageService,
  type AttachmentJson,
  type InteractionJson,
  type MessageJson,
  type SendResponseJson,
} from "#schema/apps/message/message_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal, unavailable } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { MOST_OF_PAGE, tellTakenAlong } from "../../core/takenAlong.ts";
import { followUp, send, whatsAppOf, withdraw } from "./shared/sending.ts";
import { tellToldToPay } from "../orders/shared/toldToPay.ts";
import { demandOwnName, noteWritten } from "./shared/writtenToMany.ts";

/** A page of items, with the token for the next one. */
function page<Item>(items: Item[], size = 0, token = ""): { items: Item[]; nextPageToken: string } {
  // The token is simply the index of the first item, as a decimal text. Of five items with size 2,
  // the first page ends with token "2", the second with "4", and the third holds the last item and
  // an empty token.
  const start = Number.parseInt(token || "0");
  // Written as a negation so that NaN, from a token that is no number, is refused along with
  // negative ones; `start < 0` would let NaN pass.
  if (!(start >= 0)) throw invalid("A página pedida não existe.", "pageToken");
  // Without a size, everything from the start position on is one page.
  const end = size > 0 ? start + size : items.length;
  return { items: items.slice(start, end), nextPageToken: end < items.length ? String(end) : "" };
}

/** Deals are stored as messages, but have permissions of their own: here they can only be read. */
const DEAL = "MESSAGE_TYPE_DEAL";
/**
 * Shared by the guard, the list and the catalog, so that all three mean the same by "not a deal".
 */
const notDeals = { fieldName: "type", value: DEAL, not: true };
const SEE_DEALS = "crm.deal.consulta";

// Which messages a permission reaches: that for deals reaches deals alone. Any other reaches
// ordinary messages, and deals as well only when the right is to read and the user may also see
// deals. Rights to change therefore stop at ordinary messages here.
guardRecords(MessageSchema, (context, right, { permission }) => {
  if (permission === "crm.deal") return [{ fieldName: "type", value: DEAL }];
  return right === "consulta" && context.can(SEE_DEALS) ? [] : [notDeals];
});

/**
 * The way to a message for each method that changes or sends one. It refuses deals even to users
 * who may see them, and tells them where to go instead.
 */
function ownMessage(context: Context, id: string): MessageJson {
  const message = context.records(MessageSchema).get(id);
  if (message.type === DEAL) throw invalid("Esta é uma oportunidade. Altere-a em CRM, Oportunidades.");
  return message;
}

/**
 * The way to a message for methods that only read. A deal the user may not see is answered as not
 * found, which does not reveal that it exists.
 */
function readable(context: Context, id: string): MessageJson {
  const message = context.records(MessageSchema).get(id);
  if (message.type === DEAL && !context.can(SEE_DEALS)) throw notFound();
  return message;
}

/**
 * The base condition of the catalog. It follows up first, because a filter by status would
 * otherwise run on statuses that time has overtaken.
 */
export function listedMessages(context: Context): FilterJson {
  followUp(context);
  return { conditions: [notDeals] };
}

rule(MessageService.method.list, (request, context, generic) => {
  followUp(context);
  const { type, ids = [], filter } = request;
  // Whoever asks for neither ids nor a type gets no deals, even with the right to see them. They
  // come only when asked for by type or id, and then only with that right.
  const isOpen = ids.length === 0 && (!type || type === "MESSAGE_TYPE_UNSPECIFIED");
  // Added to the caller's own conditions, not put in their place, so a filter cannot bring deals
  // back.
  const conditions = [...(filter?.conditions ?? []), ...(isOpen || !context.can(SEE_DEALS) ? [notDeals] : [])];
  const answer = generic({ ...request, filter: { ...filter, conditions } });
  // Fields the caller wants left out are removed from the finished answer, message by message.
  const left = new Set(filter?.excludeFields ?? []);
  const messageList = (answer.messageList ?? []).map((message): MessageJson =>
    left.size ? Object.fromEntries(Object.entries(message).filter(([name]) => !left.has(name))) : message,
  );
  // They name customers with their addresses, as the register does.
  if (type !== DEAL && messageList.length > MOST_OF_PAGE) {
    // Counted after the excluded fields are gone, so a caller who left out `participantIds` is not
    // noted as having taken addresses along. The set counts a customer with many messages once.
    const addresses = new Set(messageList.flatMap(({ participantIds = [] }) => participantIds));
    tellTakenAlong(
      context,
      "people",
      [...addresses].map((id) => ({ id })),
    );
  }
  return { ...answer, messageList };
});

// Follows up before reading, so that the status shown is the one of this moment.
rule(MessageService.method.get, ({ id = "" }, context) => {
  followUp(context);
  return { message: readable(context, id) };
});

/** Members that prove what was sent to whom, and therefore cannot change. */
const proof: (keyof MessageJson)[] = [
  "type",
  "title",
  "content",
  "participantIds",
  "participantNames",
  "channel",
  "integrationId",
  "integrationName",
  "status",
  "creatorId",
  "creatorName",
  "createdAt",
  "documentId",
];

// The checks on what changed need the answer of `generic`, so they come after it; the transaction
// holds the change and its checks together.
rule(MessageService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const before = ownMessage(context, request.id || request.message?.id || "");
    // `ownMessage` looked at the stored type; this looks at the new one, so an ordinary message
    // cannot be turned into a deal either.
    if (request.message?.type === DEAL) throw madeElsewhere();
    const { interactions, changeHistory } = before;
    // Notes and history are put back as they were stored, whatever the caller sends. Notes change
    // only through the interaction methods below.
    const answer = generic({ ...request, message: { ...request.message, interactions, changeHistory } });
    // Compares by content, since lists and objects are new instances after the update. A missing
    // member equals an empty text, but not an empty list: "[]" differs from the JSON of "".
    const isChanged = (name: keyof MessageJson) =>
      JSON.stringify(answer.message?.[name] ?? "") !== JSON.stringify(before[name] ?? "");
    // Only a new type or new custom fields call for this check again; editing a note or a label
    // does not.
    if (isChanged("type") || isChanged("customFields")) demandOwnName(context, answer.message!);
    // An `externalMessageId` means that the channel has taken the message. Until then the members
    // in `proof` may still be corrected.
    if (before.externalMessageId && proof.some(isChanged))
      throw invalid("Esta mensagem já foi entregue ao canal de envio: só as anotações e as etiquetas ainda mudam.");
    return answer;
  }),
);

rule(MessageService.method.delete, (request, context, generic) =>
  context.transaction(() => {
    const { id = "" } = ownMessage(context, request.id ?? "");
    // Must come before the deletion: a message still waiting for its turn would otherwise have
    // nothing left to stop it by.
    withdraw(context, id, `Excluída por ${context.user.name} antes de sair.`);
    return generic(request);
  }),
);

const madeElsewhere = () => invalid("Oportunidades são criadas em CRM, Oportunidades.", "message.type");

// Stores a message without sending it. `gone` is declared further down, which works because this
// body runs only when a request arrives.
rule(MessageService.method.create, ({ message = {} }, context, generic) => {
  if (message.type === DEAL) throw madeElsewhere();
  demandOwnName(context, message);
  const { id: creatorId, name: creatorName } = context.user;
  // Notes are added one by one, and only sending tells what became of a message.
  const status = gone.includes(message.status) ? undefined : message.status;
  // Spread last, so the user of the context is the creator even when the caller names somebody
  // else.
  const own = { creatorId, creatorName, status, interactions: [], changeHistory: [] };
  return generic({ message: { ...message, ...own } });
});

// --- Interactions

rule(MessageService.method.addInteraction, ({ messageId = "", interaction = {} }, context) => {
  const content = interaction.content?.trim();
  // Blanks alone count as no text, but a file without text is enough.
  if (!content && !interaction.attachments?.length)
    throw invalid("Escreva o texto da interação.", "interaction.content");
  const records = context.records(MessageSchema);
  const message = ownMessage(context, messageId);
  const now = new Date().toISOString();
  const { id: authorId, name: authorName } = context.user;
  // The caller's members come first and are then overwritten, so id, author and times cannot be
  // chosen from outside. Both times are the same instant, which marks a note nobody has edited.
  const added: InteractionJson = {
    ...interaction,
    content,
    id: newId(),
    authorId,
    authorName,
    createdAt: now,
    updatedAt: now,
  };
  // The notes live inside the message, so adding one writes the whole message with a longer list;
  // the newest stands last.
  records.update(messageId, { ...message, interactions: [...(message.interactions ?? []), added] });
  return { interaction: added };
});

rule(MessageService.method.deleteInteraction, ({ messageId = "", interactionId }, context) => {
  const records = context.records(MessageSchema);
  const message = ownMessage(context, messageId);
  const interaction = message.interactions?.find(({ id }) => id === interactionId);
  if (!interaction) throw notFound();
  // `other` is compared with the very object found above, so exactly one note goes.
  records.update(messageId, {
    ...message,
    interactions: message.interactions?.filter((other) => other !== interaction),
  });
  return { interaction };
});

// Uses `readable`, not `ownMessage`: whoever may see deals can read their notes here, though not
// add or delete any.
rule(MessageService.method.listInteractions, ({ messageId = "", pageSize, pageToken }, context) => {
  const { items, nextPageToken } = page(readable(context, messageId).interactions ?? [], pageSize, pageToken);
  return { interactions: items, nextPageToken };
});

// --- Sending

const signed = (context: Context, message: MessageJson): MessageJson => ({
  ...message,
  creatorId: context.user.id,
  creatorName: context.user.name,
});

/** A long text message is paid as several. */
const piecesOf = (content: string): number => Math.max(1, Math.ceil(content.length / 153));

/** Characters of all texts of one call; more would keep everybody else waiting. */
const MOST_TEXT = 1_500_000;

/**
 * Every method that sends ends here. All messages are checked before the first one leaves, so one
 * bad message stops the whole call instead of leaving half of it sent.
 */
function dispatch(context: Context, messages: MessageJson[], attachments: AttachmentJson[] = []): SendResponseJson {
  // Refused outright, since the message would otherwise go out without its files and nobody would
  // notice.
  if (attachments.length > 0) throw unavailable("O envio de anexos");
  if (messages.length === 0) throw invalid("A mensagem não tem destinatário.");
  if (messages.some(({ type }) => type === DEAL)) throw madeElsewhere();
  // A title alone is enough, and so is a text alone; blanks count as nothing.
  if (messages.some(({ content, title }) => !content?.trim() && !title?.trim()))
    throw invalid("Escreva o texto da mensagem.", "content");
  // Counts the texts of all messages together, so a text of 3,000 characters to 501 recipients
  // makes 1,503,000 and is refused.
  if (messages.reduce((sum, { content = "" }) => sum + content.length, 0) > MOST_TEXT)
    throw invalid("Os textos são longos demais para um só envio. Envie em partes.", "content");
  messages.forEach((message) => demandOwnName(context, message));
  // Signing also covers stored messages: the creator becomes the user who sends, not the one who
  // wrote the draft.
  const sent = send(
    context,
    messages.map((message) => signed(context, message)),
  );
  // The account and status of the whole answer are those of the first message; the others may
  // differ and are found in `messages`. The check for an empty list above makes sure there is a
  // first one.
  const [{ integrationId, integrationName, status }] = sent;
  for (const { title = "", content = "", participantIds = [] } of sent)
    tellToldToPay(context, `${title}\n${content}`, participantIds);
  // All recipients are noted, but only text messages add to the number of pieces. One of 400
  // characters makes three pieces, so two recipients make six.
  const texts = sent.filter(({ channel }) => channel === "CHANNEL_SMS");
  noteWritten(
    context,
    sent.flatMap(({ participantIds = [] }) => participantIds),
    texts.reduce((sum, { content = "", participantIds = [] }) => sum + participantIds.length * piecesOf(content), 0),
  );
  const externalMessageIds = sent.map(({ externalMessageId }) => externalMessageId!);
  return {
    messages: sent,
    externalMessageIds,
    integrationId,
    integrationName,
    status,
    sentAt: new Date().toISOString(),
  };
}

/** States of messages that were sent; only failed ones can be sent again. */
const gone: MessageJson["status"][] = ["STATUS_PENDING", "STATUS_SENT", "STATUS_DELIVERED", "STATUS_READ"];

rule(MessageService.method.send, ({ messageIds = [], messages = [] }, context) => {
  followUp(context);
  // An id given twice would be loaded, and sent, twice; the set prevents that.
  const stored = [...new Set(messageIds)].map((id) => ownMessage(context, id));
  // One message that is already on its way refuses the whole call. Failed ones and drafts without
  // a status pass.
  if (stored.some(({ status }) => gone.includes(status)))
    throw new Refusal(409, "ALREADY_SENT", "Esta mensagem já foi enviada.");
  // Messages written in the request lose any id, notes and history they bring, so a copy of a
  // stored message goes out as a new one.
  const given = messages.map(({ id: _id, interactions: _notes, changeHistory: _changes, ...message }) => message);
  return dispatch(context, [...stored, ...given]);
});

/** Phone numbers without duplicates, in whatever form they were typed. */
const numbersOf = (to: readonly string[]) => [...new Map(to.map((text) => [phoneDigits(text) || text, text])).values()];

// Makes one message for each number. Two spellings of the same number share a key in the map,
// which keeps the place of the first and the spelling of the last.
rule(MessageService.method.sendSms, ({ to = [], content, integrationId, type }, context) =>
  dispatch(
    context,
    numbersOf(to).map((number) => ({ channel: "CHANNEL_SMS", participantIds: [number], content, integrationId, type })),
  ),
);

rule(MessageService.method.sendWhatsApp, ({ to = [], content, integrationId, attachments }, context) => {
  // The channel depends on the account chosen, so it is settled once, before the messages for each
  // number are made.
  const message = { channel: whatsAppOf(context, integrationId), content, integrationId };
  return dispatch(
    context,
    numbersOf(to).map((number) => ({ ...message, participantIds: [number] })),
    attachments,
  );
});

rule(MessageService.method.sendTelegram, ({ chatId = "", content, integrationId, attachments }, context) =>
  dispatch(context, [{ channel: "CHANNEL_TELEGRAM", participantIds: [chatId], content, integrationId }], attachments),
);

rule(MessageService.method.sendInstagram, ({ recipientId = "", content, integrationId, attachments }, context) =>
  dispatch(
    context,
    [{ channel: "CHANNEL_INSTAGRAM", participantIds: [recipientId], content, integrationId }],
    attachments,
  ),
);

rule(MessageService.method.sendFacebook, ({ recipientId = "", content, integrationId, attachments }, context) =>
  dispatch(
    context,
    [{ channel: "CHANNEL_FACEBOOK", participantIds: [recipientId], content, integrationId }],
    attachments,
  ),
);

// A public post has no recipient. It still passes `dispatch`, which counts messages and not
// participants.
rule(MessageService.method.sendX, ({ content, attachments }, context) =>
  dispatch(context, [{ channel: "CHANNEL_X", participantIds: [], content }], attachments),
);
