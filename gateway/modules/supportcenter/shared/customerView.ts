/** What a customer may see of his conversations: no notes, and nothing internal of the assistants. */
import {
  CaseInteractionSchema,
  CaseSchema,
  type CaseInteractionJson,
  type CaseJson,
  type VisitorOpenCaseJson,
} from "#schema/supportcenter/case/case_pb.js";
import { VisitorSchema } from "#schema/supportcenter/visitor/visitor_pb.js";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { signedAddress } from "../../files/shared/contents.ts";
import { conversationsOf, findCase, isOpen, partsOf } from "../cases.ts";
import { currentVisitorId } from "./merged.ts";

/** A registered person, or a visitor who is identified. */
export type Customer = { personId: string } | { visitorId: string };

/** Metadata key of a message: its contact at that time, who may be merged into another one later. */
export const VISITOR = "visitor_id";
/** Metadata key of a message: the address from which it came or to which it was sent. */
export const ADDRESS = "address";
/** Metadata key of what the company writes of its own accord on the site: the contact reads it on each of his pages, also if he was merged. */
export const ON_ALL_PAGES = "all_pages";
/** Metadata key of an answer that has gone to the address of somebody who had left the site: the contact as whom he had asked there. */
export const ASKED_ON_SITE = "asked_on_site";

const matchOf = (customer: Customer): CaseJson => {
  const [[name, id]] = Object.entries(customer) as [string, string][];
  // An empty id would match all records without one.
  if (!id) throw notFound("Não encontramos as suas conversas.");
  return { [name]: id };
};

/** The contact who wrote or received the message, since merged cases may have several. */
export function contactOf(
  context: Context,
  { caseId, mergedFromCaseId, channelMetadata }: CaseInteractionJson,
): string {
  const id =
    channelMetadata?.[VISITOR] || context.records(CaseSchema).find(mergedFromCaseId || caseId!)?.visitorId || "";
  return currentVisitorId(context, id);
}

/** Tells whether a message was exchanged with this customer, and not with another contact of a merged case. */
function isWith(context: Context, customer: Customer): (message: CaseInteractionJson) => boolean {
  const known = new Map<string, boolean>();
  const isHis = (message: CaseInteractionJson) => {
    const id = contactOf(context, message);
    if ("visitorId" in customer) return id === customer.visitorId;
    const home = context.records(CaseSchema).find(message.mergedFromCaseId || message.caseId!);
    // Use the contact at that time, so that a wrong merge shows nobody's messages to another customer.
    const visitors = context.records(VisitorSchema);
    const personId = visitors.find(message.channelMetadata?.[VISITOR] ?? "")?.personId || visitors.find(id)?.personId;
    return personId ? personId === customer.personId : id === home?.visitorId && home.personId === customer.personId;
  };
  return (message) => {
    const key = `${message.mergedFromCaseId || message.caseId} ${message.channelMetadata?.[VISITOR] ?? ""}`;
    if (!known.has(key)) known.set(key, isHis(message));
    return known.get(key)!;
  };
}

interface CustomerCase extends VisitorOpenCaseJson {
  preview: string;
  /** Whether the customer can write in it; else his next message starts a new one. */
  open: boolean;
}

/** A customer's conversations, newest first. */
export const customerCases = (context: Context, customer: Customer, limit = 50): CustomerCase[] =>
  conversationsOf(context, matchOf(customer), limit)
    .filter(({ spam }) => !spam)
    .map((item) => {
      const last = customerMessages(context, customer, item.id!, { limit: 1 }).messages.at(-1);
      return {
        id: item.id,
        number: item.number,
        channelOrigin: item.channelOrigin,
        title: item.title,
        updatedAt: item.lastActivityAt ?? item.createdAt,
        preview: last?.content || last?.attachments?.[0]?.name || "",
        open: isOpen(item),
      };
    });

interface CustomerMessage extends Omit<CaseInteractionJson, "attachments"> {
  attachments: { id: string; name: string; contentType: string; size: number; link: string }[];
  /** Written by the customer himself. */
  own: boolean;
}

const outward = new Set(["delivery_status", "delivery_at", "forwarded", "gif", "shared_contact", "pix"]);

/** The message as the customer may see it. */
export function customerMessage(context: Context, message: CaseInteractionJson): CustomerMessage {
  const {
    id,
    caseId,
    content,
    authorType,
    authorName,
    createdAt,
    editedAt,
    channel,
    deleted,
    attachments = [],
    replyToInteractionId,
    replyPreview,
    reactions,
    channelMetadata = {},
  } = message;
  const metadata = Object.fromEntries(
    Object.entries(channelMetadata).filter(([key]) => outward.has(key) || key.startsWith("call_")),
  );
  return {
    id,
    caseId,
    content,
    authorType,
    authorName,
    createdAt,
    editedAt,
    channel,
    deleted,
    replyToInteractionId,
    replyPreview,
    reactions,
    channelMetadata: metadata,
    own: authorType === "CASE_AUTHOR_TYPE_VISITOR",
    attachments: attachments.map(({ fileId = "", name = "", contentType = "", size = "0" }) => ({
      id: fileId,
      name,
      contentType,
      size: Number(size),
      link: signedAddress(context, fileId),
    })),
  };
}

/** Whether customers may see the message: notes and system lines such as "Camila assumiu" are for the team. */
export const isForCustomer = ({ isInternal, isSystem, channelMetadata }: CaseInteractionJson): boolean =>
  !isInternal && !isSystem && channelMetadata?.signal !== "true";

const isPartOf = (part: CaseJson, match: CaseJson) =>
  Object.entries(match).every(([name, value]) => part[name as keyof CaseJson] === value);

/** A page of a conversation, oldest message first. Conversations of others are refused as not found. */
export function customerMessages(
  context: Context,
  customer: Customer,
  caseId: string,
  { limit = 50, beforeId = "" } = {},
): { messages: CustomerMessage[]; hasMore: boolean } {
  const item = findCase(context, caseId);
  const isHis = item && partsOf(context, item).some((part) => isPartOf(part, matchOf(customer)));
  if (!isHis) throw notFound("Não encontramos esta conversa.");
  const isForHim = isWith(context, customer);
  const found: CaseInteractionJson[] = [];
  const query = {
    match: { caseId: item.id },
    conditions: beforeId ? [{ fieldName: "id", operator: "LT", value: beforeId } as const] : [],
    orderBy: [{ fieldName: "id", direction: "DESC" } as const],
  };
  for (const message of context.records(CaseInteractionSchema).iterate(query)) {
    if (isForCustomer(message) && isForHim(message) && found.push(message) > limit) break;
  }
  return {
    messages: found
      .slice(0, limit)
      .reverse()
      .map((message) => customerMessage(context, message)),
    hasMore: found.length > limit,
  };
}
