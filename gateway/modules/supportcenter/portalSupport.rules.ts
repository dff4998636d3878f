/** Conversations of customers who are signed in to the customer portal. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { PortalService } from "#schema/portal/portal_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { demandPace } from "../../core/access/attempts.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { provenAddress } from "../people/shared/contacts.ts";
import { personId } from "../portal/shared/own.ts";
import { getCase, isOpen } from "./cases.ts";
import { ownerOf, visitorFor, visitorsOf } from "./contacts.ts";
import { putInto } from "./inbound.ts";
import { customerCases, customerMessages } from "./shared/customerView.ts";

const ownCustomer = (context: Context) => ({ personId: personId(context) });

rule(PortalService.method.listConversations, (_request, context) => ({
  conversations: customerCases(context, ownCustomer(context)).map(
    ({ id, number, title, preview, updatedAt, open }) => ({
      id,
      numero: String(number ?? ""),
      title,
      preview,
      updatedAt,
      open,
    }),
  ),
}));

rule(PortalService.method.listMessages, ({ id = "", beforeId }, context) => {
  const { messages, hasMore } = customerMessages(context, ownCustomer(context), id, { beforeId });
  return {
    hasMore,
    open: isOpen(getCase(context, id)),
    messages: messages.map(({ id: messageId, own, authorName, content, createdAt, deleted, attachments }) => ({
      id: messageId,
      own,
      author: own ? "" : authorName,
      text: deleted ? "Mensagem apagada" : content,
      createdAt,
      attachments: attachments.map(({ name, link: url }) => ({ name, url })),
    })),
  };
});

/** The signed-in customer as contact of the support center, linked to the person of his account. */
function ownVisitor(context: Context): { visitor: VisitorJson; writerId: string } {
  const person = context.records(PersonSchema).get(personId(context));
  demandPace(`messages ${person.id}`, 40);
  const address = `portal-${person.id}`;
  const visitor = visitorFor(context, {
    channel: "CHANNEL_WEB",
    address,
    name: person.name,
    personId: person.id,
  });
  if (visitor.blocked)
    throw invalid("O atendimento pelo portal não está disponível para você. Fale com a empresa por outro meio.");
  const writerId = ownerOf(context, "CHANNEL_WEB", address);
  // If he was merged with another customer's contact, use his own one: he must not read the other's messages.
  const own = visitor.personId && visitor.personId !== person.id ? visitorsOf(context).get(writerId) : visitor;
  // An answer reaches him there as well, when he has left the portal.
  const email = own.email || provenAddress(context, person, "email").toLowerCase();
  if (own.personId === person.id && (own.email ?? "") === email) return { visitor: own, writerId };
  const isNew = email !== (own.email ?? "");
  const named = { ...own, personId: person.id, personName: person.name, ...(isNew && { email, emailVerified: true }) };
  return { visitor: visitorsOf(context).update(own.id!, named, { version: false }), writerId };
}

const contentOf = (text: string) => {
  if (!text.trim()) throw invalid("Escreva a mensagem.", "text");
  return text;
};

rule(PortalService.method.startConversation, ({ text = "" }, context) =>
  context.transaction(() => ({
    conversationId: putInto(context, { ...ownVisitor(context), content: contentOf(text) }).case?.id,
  })),
);

rule(PortalService.method.sendMessage, ({ id = "", text = "" }, context) => {
  // Refuses conversations of others as not found.
  customerMessages(context, ownCustomer(context), id, { limit: 1 });
  return context.transaction(() => {
    const item = getCase(context, id);
    // A message in a finished conversation starts a new one.
    const chosen = isOpen(item) ? item : undefined;
    return {
      conversationId: putInto(context, { ...ownVisitor(context), content: contentOf(text), item: chosen }).case?.id,
    };
  });
});
