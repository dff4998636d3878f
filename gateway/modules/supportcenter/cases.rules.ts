/*
 * Registers what the service's methods for cases do: checks and side effects live here, while
 * storing an edit or deletion is left to the `generic` handler passed in. Reading and updating go
 * through `getCase`, which follows merges, so the case answered may have another id than the one
 * asked for. Deleting looks at the exact record instead. After an update or deletion `tellCase` is
 * called with the id that was changed.
 */
import { CaseService, type CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { isEmailAddress, isMobileNumber } from "../../../src/modules/messages/shared/addresses.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { removeFile } from "../files/shared/contents.ts";
import { filesOf } from "../files/shared/ownerFiles.ts";
import { addressKey } from "../messages/shared/lastWord.ts";
import { casesOf, getCase, isActive, messagesOf, numberText, openCaseOf, ownAuthor } from "./cases.ts";
import { kindOf, noteWrittenTo, visitorFor, visitorsOf } from "./contacts.ts";
import { tellCase } from "./events.ts";
import { newCase } from "./inbound.ts";
import { listCases } from "./listing.ts";
import { silence, take } from "./routing.ts";
import { addressesOf, answerCustomer, isLocked } from "./sending.ts";
import { templatesOf } from "./templates.ts";

const { method } = CaseService;

rule(method.list, (request, context) => listCases(context, request));

rule(method.get, ({ id }, context) => ({ case: getCase(context, id) }));

/**
 * A recipient given in the request wins. Otherwise the contact's first address for this kind of
 * channel is used, and an unknown contact or one without such an address is refused. The format is
 * checked by the caller.
 */
function recipientOf(context: Context, channelId: string, visitorId: string, recipient: string): string {
  if (recipient) return recipient;
  const channel = context.records(SupportChannelSchema).get(channelId);
  const visitor = visitorsOf(context).find(visitorId);
  const [address] = visitor ? addressesOf(context, visitor, kindOf(channel.type)) : [];
  if (!address) throw invalid("O contato não tem endereço neste canal.", "recipient");
  return address;
}

/** Starts a conversation with a customer. If one is open on the channel, it is offered instead. */
rule(method.create, (request, context) => {
  const {
    channelId = "",
    visitorId = "",
    personId,
    name,
    content = "",
    templateName,
    templateLanguage,
    templateParams,
  } = request;
  const channel = context.records(SupportChannelSchema).find(channelId);
  // `isActive` takes a missing `active` as true, so a channel must be switched off explicitly to
  // be refused here.
  if (!channel || !isActive(channel)) throw invalid("Escolha um canal ativo para a conversa.", "channelId");
  if (!content.trim()) throw invalid("Escreva a primeira mensagem.", "content");
  const address = recipientOf(context, channelId, visitorId, request.recipient ?? "");
  const kind = kindOf(channel.type);
  if (kind === "CHANNEL_WHATSAPP" && !isMobileNumber(address))
    throw invalid("Informe um celular com DDD.", "recipient");
  if (kind === "CHANNEL_EMAIL" && !isEmailAddress(address)) throw invalid("Informe um e-mail válido.", "recipient");
  // Contact, case and first message are stored together: if sending throws, no empty case stays
  // behind.
  return context.transaction(() => {
    const visitor = visitorFor(context, { channel: channel.type!, address, name, personId });
    const open = openCaseOf(context, { visitorId: visitor.id, channelId });
    // The open case is returned as it is, and the text in `content` is not sent.
    if (open) return { case: open, existing: true };
    // Only these four fields are taken over, so a request cannot set status, operator or counters
    // of a new case.
    const { title, tags, priority, customFields } = request.case ?? {};
    const item = newCase(context, visitor, channel, { title, tags, priority, customFields });
    noteWrittenTo(context, item);
    const { authorId, authorName } = ownAuthor(context);
    const own = take(context, item, { id: authorId!, name: authorName! }, "");
    return {
      case: answerCustomer(context, own, {
        content,
        channelId,
        recipient: addressKey(address),
        templateName,
        templateLanguage,
        templateParams,
      }).item,
    };
  });
});

rule(method.listTemplates, ({ channelId = "", recipient = "" }, context) => {
  const channel = context.records(SupportChannelSchema).get(channelId);
  return {
    templates: templatesOf(context, channel),
    sentMessageLocked: isLocked(context, channel, recipient),
  };
});

rule(method.update, (request, context, generic) => {
  // If A was merged into B, an update of A changes B, and the pages are told about B.
  const id = getCase(context, request.id).id!;
  const changes: CaseJson = { ...request.case };
  const answer = generic({ ...request, id, case: changes });
  tellCase(context, id);
  return answer;
});

/** Deletes the messages of a case for good, with their files. */
function dropMessages(context: Context, caseId: string): void {
  for (const { id } of messagesOf(context).iterate({ match: { caseId } })) messagesOf(context).remove(id!);
  // Files are stored under the case, not under a message, so they are removed by the case's id.
  for (const { id } of filesOf(context, caseId)) removeFile(context, id!, true);
}

rule(method.delete, ({ id = "", hard }, context, generic) => {
  // `getCase` would follow a merge and delete the wrong case: the one that took this one in. The
  // plain lookup finds the part itself, which is then refused.
  const item = casesOf(context).find(id);
  if (!item) throw notFound("Este atendimento já foi excluído.");
  if (item.mergedIntoCaseId)
    throw invalid(`O atendimento ${numberText(item)} faz parte de outro desde a mesclagem.`, "id");
  silence(context, item);
  return context.transaction(() => {
    // Without `hard`, messages and files stay where they are.
    if (hard) dropMessages(context, id);
    const answer = generic({ id, hard });
    tellCase(context, id);
    return answer;
  });
});
