/** What a customer may see of his conversations with the company: no notes, nothing of the assistant's workings. */
import {
  CaseInteractionSchema,
  CaseSchema,
  type CaseInteractionJson,
  type CaseJson,
  type VisitorOpenCaseJson,
} from "#schema/supportcenter/case/case_pb.js";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { signedAddress } from "../../files/shared/contents.ts";

/** A person of the registry, or a visitor who has proved who he is. */
export type Customer = { personId: string } | { visitorId: string };

const matchOf = (customer: Customer) => {
  const [[name, id]] = Object.entries(customer) as [string, string][];
  // An empty id would match everybody who has none.
  if (!id) throw notFound("Não encontramos as suas conversas.");
  return { [name]: id, mergedIntoCaseId: "" };
};

export interface CustomerCase extends VisitorOpenCaseJson {
  preview: string;
  /** He can write in it; another message opens a new one. */
  open: boolean;
}

const isOpen = ({ status }: CaseJson) => status === "CASE_STATUS_WAITING" || status === "CASE_STATUS_IN_SERVICE";

/** His conversations, the last one first. */
export const customerCases = (context: Context, customer: Customer, limit = 50): CustomerCase[] =>
  context
    .records(CaseSchema)
    .list({
      match: matchOf(customer),
      conditions: [{ fieldName: "spam", fieldType: "BOOLEAN", value: "false" }],
      orderBy: [{ fieldName: "lastActivityAt", direction: "DESC" }],
      limit,
    })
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

export interface CustomerMessage extends Omit<CaseInteractionJson, "attachments"> {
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

/** Notes and lines such as "Camila assumiu" are for the team. */
export const isForCustomer = ({ isInternal, isSystem, channelMetadata }: CaseInteractionJson): boolean =>
  !isInternal && !isSystem && channelMetadata?.signal !== "true";

/** A page of one of his conversations, the oldest message first. Somebody else's does not exist for him. */
export function customerMessages(
  context: Context,
  customer: Customer,
  caseId: string,
  { limit = 50, beforeId = "" } = {},
): { messages: CustomerMessage[]; hasMore: boolean } {
  const item = context.records(CaseSchema).first({ match: matchOf(customer), ids: [caseId] });
  if (!item) throw notFound("Não encontramos esta conversa.");
  const found: CaseInteractionJson[] = [];
  const query = {
    match: { caseId },
    conditions: beforeId ? [{ fieldName: "id", operator: "LT", value: beforeId } as const] : [],
    orderBy: [{ fieldName: "id", direction: "DESC" } as const],
  };
  for (const message of context.records(CaseInteractionSchema).iterate(query)) {
    if (isForCustomer(message) && found.push(message) > limit) break;
  }
  return {
    messages: found
      .slice(0, limit)
      .reverse()
      .map((message) => customerMessage(context, message)),
    hasMore: found.length > limit,
  };
}
