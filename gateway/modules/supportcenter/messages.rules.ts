/*
 * Answers the team's requests about the messages of a case: reading them in pages, sending, adding
 * notes, editing, reacting, deleting, transcribing audio and linking attachments. Each handler
 * looks up the case first, and those that work on one message fetch it through that case. Refusals
 * are thrown before anything is written for the message. Edits and deletions share the same steps:
 * the connection is checked, the message is changed, quotes in its replies are renewed, and a line
 * in the case records what the customer may already have read. The transcription waits outside a
 * transaction and therefore reads its message twice.
 */
import {
  CaseService,
  type CaseInteractionJson,
  type CaseJson,
  type CaseReactionJson,
} from "#schema/supportcenter/case/case_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { canEditAt } from "../../../src/modules/supportcenter/shared/editing.ts";
import { shortName } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { transcribe } from "../ai/shared/hearing.ts";
import { removeFile, signedAddress } from "../files/shared/contents.ts";
import { tellToldToPay } from "../orders/shared/toldToPay.ts";
import { agentFor } from "./assistant.ts";
import {
  type Author,
  addLine,
  addMessage,
  changeCase,
  changeMessage,
  channelOf,
  getCase,
  getMessage,
  isOpen,
  messagesOf,
  now,
  ownAuthor,
  usableChannel,
} from "./cases.ts";
import { noteWrittenTo } from "./contacts.ts";
import { tellTeam } from "./events.ts";
import { rememberPhrase } from "./phrases.ts";
import { stepIn } from "./routing.ts";
import { answerCustomer, chooseWay, demandConnection, type Answer } from "./sending.ts";
import { contactOf } from "./shared/customerView.ts";
import { isOfficial } from "./templates.ts";

const { method } = CaseService;
const PAGE = 50;

rule(method.pageMessages, ({ caseId, limit = 0, beforeId = "", markRead }, context) => {
  const item = getCase(context, caseId);
  // A limit of 0 or less gives 50, 30 stays 30 and 500 is cut to 200.
  const most = Math.min(Math.max(limit, 0) || PAGE, 200);
  // One message more than asked for is read, just to learn whether older ones exist. For a page of
  // 50, finding 51 means hasMore; the extra one, the oldest, is cut off. The rest is reversed, so
  // the reader gets the oldest first. beforeId is the oldest id of the page already shown.
  const found = messagesOf(context).list({
    match: { caseId: item.id },
    conditions: beforeId ? [{ fieldName: "id", operator: "LT", value: beforeId }] : [],
    orderBy: [{ fieldName: "id", direction: "DESC" }],
    limit: most + 1,
  });
  // Mark the messages as read only if the reader takes part in the case.
  if (markRead && item.unreadCount && item.participantIds?.includes(context.user.id!))
    changeCase(context, item.id!, { unreadCount: 0 });
  return { interactions: found.slice(0, most).reverse(), hasMore: found.length > most };
});

/** The author of a message that an operator sends as the assistant: the customer reads the assistant's name, the id is the operator's. */
const assistantOf = (context: Context, item: CaseJson): Author => ({
  authorType: "CASE_AUTHOR_TYPE_BOT",
  authorId: context.user.id,
  authorName: item.aiSuggestion?.agentName || agentFor(context, item)?.name || "Assistente",
});

/** Whoever has written so lately gets an answer, also after a long weekend; to others it is a message of the operator's own accord. */
const ANSWER_TIME = 7 * 86_400_000;

/** Two colleagues may send the same ready words in one moment, such as a suggested reply: the customer reads them once. */
const ONE_MOMENT = 60_000;

function demandUnsaid(context: Context, item: CaseJson, answer: Answer): void {
  // Newest first, so the loop can stop at the first customer message or the first one older than a
  // minute. If the customer has written in between, the same words may be a fresh answer and are
  // allowed.
  const recent = messagesOf(context).list({
    match: { caseId: item.id },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
    limit: 20,
  });
  for (const message of recent) {
    const { authorType, authorId, authorName, createdAt = "", channelMetadata } = message;
    if (authorType === "CASE_AUTHOR_TYPE_VISITOR" || Date.parse(createdAt) < Date.now() - ONE_MOMENT) return;
    // Notes, deleted messages and failed ones did not reach the customer, so they do not count.
    // Repeating one's own message is allowed. What a colleague sent as the assistant does count,
    // because assistantOf stores the operator's id as the author.
    const isOut = !message.isInternal && !message.deleted && channelMetadata?.delivery_status !== "FAILED";
    const isSame = isOut && authorId && authorId !== context.user.id && message.content === answer.content?.trim();
    // Merged conversations have several contacts, who may all be told the same.
    if (isSame && contactOf(context, message) === chooseWay(context, item, answer).visitorId)
      throw new Refusal(409, "DONE_BY_OTHER", `${shortName(authorName)} acabou de enviar esta mesma mensagem.`);
  }
}

rule(method.sendMessage, ({ caseId, ...answer }, context) =>
  context.transaction(() => {
    let item = getCase(context, caseId);
    if (!isOpen(item)) throw invalid("Este atendimento está encerrado. Reabra-o para responder.", "caseId");
    // Only texts are compared, so an answer with attachments is let through even if its caption
    // repeats one.
    if (!answer.attachments?.length) demandUnsaid(context, item, answer);
    // Written as a negated "later than", so that a case without any customer message is included:
    // Date.parse("") is NaN, the comparison is false, and the contact counts as written to by the
    // operator's own choice.
    if (!(Date.parse(item.lastVisitorMessageAt ?? "") > Date.now() - ANSWER_TIME)) noteWrittenTo(context, item);
    const { id = "", name = "" } = context.user;
    // Sending as the assistant in a case without an operator leaves it without one. In the other
    // cases the operator steps in, and the returned case replaces `item` for the steps below.
    if (item.operatorId || !answer.asAssistant) item = stepIn(context, item, { id, name });
    const { visitorPhone = "", visitorEmail = "", visitorName = "" } = item;
    tellToldToPay(context, answer.content ?? "", [visitorPhone || visitorEmail || visitorName]);
    // 0 means that no suggestion was used and records nothing; 1 is stored as "sent" and other
    // values as "changed".
    const use = answer.aiSuggestionUse ?? 0;
    const { message } = answerCustomer(context, item, {
      ...answer,
      ...(use && { facts: { ai_suggestion: use === 1 ? "sent" : "changed" } }),
      ...(answer.asAssistant && { author: assistantOf(context, item) }),
    });
    // Only words the operator sends in his own name are remembered, neither the assistant's nor
    // those of a template.
    if (!answer.asAssistant && !answer.templateName) rememberPhrase(context, message.content);
    return { interaction: message };
  }),
);

rule(method.addNote, ({ caseId, content = "" }, context) => {
  // Only checked here: the note is stored with its spaces as typed. Unlike an answer, it may also
  // be added to a closed case.
  if (!content.trim()) throw invalid("Escreva a nota.", "content");
  const item = getCase(context, caseId);
  return { interaction: addMessage(context, item, { ...ownAuthor(context), content, isInternal: true }).message };
});

const own = (context: Context, caseId: string | undefined, interactionId: string | undefined): CaseInteractionJson =>
  getMessage(context, getCase(context, caseId).id!, interactionId);

rule(method.editMessage, ({ caseId, interactionId, content = "" }, context) => {
  const message = own(context, caseId, interactionId);
  const text = content.trim();
  // A message with attachments may lose its text, since the attachments remain.
  if (!text && !message.attachments?.length) throw invalid("Escreva a mensagem.", "content");
  if (message.authorId !== context.user.id) throw forbidden("Só quem escreveu a mensagem pode alterá-la.");
  const reason = canEditAt({ ...message, isOfficial: isOfficialMessage(context, message) });
  if (reason) throw invalid(reason, "content");
  demandReach(context, message);
  return context.transaction(() => {
    const edited = changeMessage(context, message, { content: text, editedAt: now() });
    renewQuotes(context, edited);
    // `message` is still the state before the change, so the line quotes the old words. A typing
    // error corrected after 30 seconds leaves no line, unless the message was already marked as
    // read; after two minutes each change of text leaves one.
    if (wasRead(message) && message.content !== text)
      addLine(
        context,
        getCase(context, caseId),
        `${context.user.name} alterou uma mensagem que dizia: ${message.content}`,
      );
    return { interaction: edited };
  });
});

/** Typing errors are corrected at once. */
const CORRECTION = 2 * 60_000;

/** What the customer may have read by now, such as where to pay, must not become something else, or nothing, unseen. */
const wasRead = ({ createdAt = "", channelMetadata }: CaseInteractionJson): boolean =>
  Date.now() - Date.parse(createdAt) > CORRECTION || channelMetadata?.delivery_status === "READ";

/** Refuses edits and deletions if the channel's connection does not work: the customer's screen would not change. */
const demandReach = (context: Context, { isInternal, channelId }: CaseInteractionJson): void => {
  // Notes stay within the team, so they can be changed even while the channel is disconnected.
  if (!isInternal) demandConnection(context, usableChannel(context, channelId));
};

const isOfficialMessage = (context: Context, { channelId = "" }: CaseInteractionJson): boolean => {
  const channel = channelOf(context, channelId);
  return isOfficial(context, channel?.integrationId);
};

/** Updates the quotes of an edited or deleted message in its replies. */
function renewQuotes(context: Context, { id, caseId, content, deleted }: CaseInteractionJson): void {
  // Callers pass the message as it is after the change, since its new text is what gets copied
  // into the replies. For a deleted message the quote becomes empty.
  for (const quoting of messagesOf(context).list({ match: { caseId, replyToInteractionId: id } })) {
    changeMessage(context, quoting, { replyPreview: { ...quoting.replyPreview, content: deleted ? "" : content } });
  }
}

rule(method.reactMessage, ({ caseId, interactionId, emoji = "" }, context) => {
  const message = own(context, caseId, interactionId);
  if (message.deleted || message.isSystem) throw invalid("Não há como reagir a esta mensagem.", "interactionId");
  const { id, name } = context.user;
  // Each user has at most one reaction on a message. Choosing another emoji replaces the earlier
  // one, and choosing the same one again removes it.
  const others = (message.reactions ?? []).filter(({ authorId }) => authorId !== id);
  const had = message.reactions?.find(({ authorId }) => authorId === id);
  const mine: CaseReactionJson = {
    emoji,
    authorId: id,
    authorName: name,
    authorType: "CASE_AUTHOR_TYPE_OPERATOR",
    createdAt: now(),
  };
  return {
    interaction: changeMessage(context, message, { reactions: had?.emoji === emoji ? others : [...others, mine] }),
  };
});

/** Channels on which a message cannot be deleted for the customer, and why. */
const final: Partial<Record<NonNullable<CaseInteractionJson["channel"]>, string>> = {
  CHANNEL_EMAIL: "Um e-mail enviado não pode ser apagado da caixa de quem o recebeu.",
};

rule(method.deleteMessage, ({ caseId, interactionId }, context) => {
  const message = own(context, caseId, interactionId);
  // Deleting twice is no error: the second call returns the emptied message and adds no further
  // line.
  if (message.deleted) return { interaction: message };
  // This goes by the author's type, so a message sent as the assistant is refused here, although
  // its authorId is the operator's.
  if (message.isSystem || message.authorType !== "CASE_AUTHOR_TYPE_OPERATOR")
    throw invalid("Só mensagens da equipe podem ser apagadas.", "interactionId");
  if (message.authorId !== context.user.id) throw forbidden("Só quem escreveu a mensagem pode apagá-la.");
  // Notes and messages that failed are not on the customer's side. They can be deleted on channels
  // that otherwise refuse it, need no working connection and leave no line.
  const isOut = !message.isInternal && message.channelMetadata?.delivery_status !== "FAILED";
  const reason = isOfficialMessage(context, message)
    ? "A conta oficial do WhatsApp não apaga mensagens já enviadas."
    : final[message.channel!];
  if (isOut && reason) throw invalid(reason, "interactionId");
  if (isOut) demandReach(context, message);
  return context.transaction(() => {
    for (const { fileId = "" } of message.attachments ?? [])
      if (context.records(FileSchema).find(fileId)) removeFile(context, fileId);
    // The message stays in the list as an empty shell, so replies to it still have something to
    // point to. `message` keeps the old text, date and delivery status, which the line below
    // needs.
    const deleted = changeMessage(context, message, {
      deleted: true,
      content: "",
      attachments: [],
      linkPreview: undefined,
      replyPreview: undefined,
      reactions: [],
      channelMetadata: {},
    });
    renewQuotes(context, deleted);
    const sentAt = formatDatetime(message.createdAt, "DD/MM/YYYY HH:mm");
    const said = wasRead(message) && message.content ? `, que dizia: ${message.content}` : "";
    if (isOut)
      addLine(context, getCase(context, caseId), `${context.user.name} apagou a sua mensagem de ${sentAt}${said}`);
    // Read again after the changes, so that the event carries the case's current preview and not
    // that of the deleted text.
    const item = getCase(context, caseId);
    tellTeam(context, "message_deleted", {
      case_id: item.id,
      interaction_id: deleted.id,
      last_message_preview: item.lastMessagePreview,
      last_message_interaction_id: item.lastMessageInteractionId,
      last_message_delivery_status: item.lastMessageDeliveryStatus,
    });
    return { interaction: deleted };
  });
});

rule(method.transcribeAudio, async ({ caseId, interactionId, attachmentId }, context) => {
  // Used before and after the transcription, so both times the same checks apply and a message
  // emptied in the meantime is refused.
  const find = () => {
    const message = own(context, caseId, interactionId);
    const attachment = message.attachments?.find(({ fileId }) => fileId === attachmentId);
    if (!attachment?.contentType?.startsWith("audio/"))
      throw invalid("Esta mensagem não tem este áudio.", "attachmentId");
    return { message, attachment };
  };
  const {
    message: { channelMetadata },
    attachment: known,
  } = find();
  // An audio that already has its text is not transcribed again.
  if (known.transcription) return { attachment: known };
  // Sample voice messages contain their transcription.
  const transcription = channelMetadata?.spoken || (await transcribe(context, known.fileId!));
  return context.transaction(() => {
    // Read the message again: it may have been deleted during the transcription.
    const { message, attachment } = find();
    // `attachment` comes from the same message object that is mapped here, so comparing by
    // identity replaces exactly that entry and leaves the others as they are.
    const heard = { ...attachment, transcription };
    changeMessage(context, message, {
      attachments: message.attachments!.map((one) => (one === attachment ? heard : one)),
    });
    return { attachment: heard };
  });
});

rule(method.linkAttachments, ({ caseId, fileIds = [] }, context) => {
  const item = getCase(context, caseId);
  const files = context.records(FileSchema);
  // At most 200 ids are looked at. Unknown files and those of another case are left out without an
  // error, so the answer can be shorter than the request and must be matched by fileId, not by
  // position.
  const links = fileIds
    .slice(0, 200)
    .filter((id) => files.find(id)?.ownerId === item.id)
    .map((id) => ({ fileId: id, link: signedAddress(context, id) }));
  return { links };
});
