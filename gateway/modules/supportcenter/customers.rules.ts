/** The page "/clientes": telephones and mailboxes of simulated customers, only available on this machine. */
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { SupportChannelSchema, type SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import {
  channelKindOrder,
  channelNumber,
  kindOfChannel,
} from "../../../src/modules/supportcenter/shared/channelKinds.ts";
import { plainTextOf } from "../../../src/modules/messages/shared/plainText.ts";
import { phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { Context } from "../../core/context.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { clientSettings, definePage } from "../../core/pages.ts";
import type { Json, JsonObject } from "../../core/protoJson.ts";
import { path } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { defineAlarm } from "./alarms.ts";
import {
  casesOf,
  conversationsOf,
  changeMessage,
  getMessage,
  isActive,
  messagesOf,
  now,
  OPEN,
  usableChannel,
} from "./cases.ts";
import { findVisitor } from "./contacts.ts";
import { customersPage, PASS } from "./customersPage.ts";
import {
  addressOn,
  habitsOf,
  markSeen,
  playedCustomers,
  setHabits,
  type Habits,
  type PlayedCustomer,
} from "./customers.ts";
import { tellTeam } from "./events.ts";
import { receive, receiveFromDevice } from "./inbound.ts";
import { customerMessages } from "./shared/customerView.ts";
import { movement, setMovement } from "./movement.ts";
import { BY_ITSELF } from "./ownWords.ts";

const CUSTOMERS_PATH = "/clientes";

/** Refuses requests from other machines, since the page shows private messages. */
const demandThisMachine = (headers: Record<string, unknown>) => {
  // Proxies add such headers when they pass a request on, so a single one is enough to refuse.
  if (headers.forwarded || headers["x-forwarded-for"] || headers.via)
    throw forbidden("Os clientes de demonstração só aparecem na própria máquina.");
};

definePage(CUSTOMERS_PATH, (_, { headers }) => {
  demandThisMachine(headers);
  return customersPage;
});
clientSettings.customersUrl = CUSTOMERS_PATH;

/**
 * One stored channel is enough, whether it is active or not.
 */
const companiesOf = (store: Store): OrgJson[] =>
  (store.live(OrgSchema.typeName, "") as OrgJson[]).filter(
    ({ id = "" }) => store.list(SupportChannelSchema.typeName, id).length > 0,
  );

/**
 * An unknown or missing company is not refused: the first one with channels takes its place, so
 * the page can open before anything is chosen. The new context carries only the company and
 * nothing of the caller.
 */
function companyOf({ store }: Context, org: Json | undefined): Context {
  const [first, ...others] = companiesOf(store);
  const chosen = [first, ...others].find((company) => company?.id === org) ?? first;
  if (!chosen) throw notFound("Nenhuma empresa tem canais de atendimento ainda.");
  return new Context(store, { orgId: chosen.id });
}

const customerOf = (id: Json | undefined): PlayedCustomer => {
  const customer = playedCustomers.find((one) => one.id === id);
  if (!customer) throw notFound("Este cliente não existe.");
  return customer;
};

/**
 * Joins the active channels with those that still have open cases, so a conversation does not
 * vanish from the page when its channel is switched off. The Set removes channels found both ways,
 * and flatMap drops ids for which there is no usable channel. Web and telephone channels are left
 * out.
 */
const channelsOf = (context: Context): SupportChannelJson[] => {
  const active = context.records(SupportChannelSchema).list().filter(isActive);
  const talkedOn = casesOf(context).countValues({ fieldName: "channelId" }, { match: { status: OPEN } });
  return [...new Set([...active.map(({ id = "" }) => id), ...talkedOn.keys()])]
    .flatMap((id) => usableChannel(context, id) ?? [])
    .filter(({ type }) => type !== "CHANNEL_WEB" && type !== "CHANNEL_PHONE")
    .sort((a, b) => channelKindOrder(channelNumber(a.type)) - channelKindOrder(channelNumber(b.type)));
};

/**
 * Unlike "list", which falls back to the first channel, an action on an unknown channel is
 * refused, so that nothing is written to the wrong one.
 */
const channelIn = (context: Context, id: Json | undefined): SupportChannelJson => {
  const channel = usableChannel(context, String(id));
  if (!channel) throw notFound("Este canal não existe mais.");
  return channel;
};

/** Messages that other parts of the system have sent to the customer, such as a charge. He can answer them. */
function notices(context: Context, customer: PlayedCustomer, channel: SupportChannelJson): JsonObject[] {
  const isMail = channel.type === "CHANNEL_EMAIL";
  // The address must have the form in which messages store their participants: the e-mail as it
  // is, the telephone as digits.
  const address = isMail ? customer.email : phoneDigits(customer.phone);
  if (!isMail && channel.type !== "CHANNEL_WHATSAPP") return [];
  return (
    context
      .records(MessageSchema)
      .list({ conditions: [{ fieldName: "participantIds", value: address }], limit: 20 })
      .filter(({ integrationId }) => !channel.integrationId || integrationId === channel.integrationId)
      // Leave out messages that are still queued or have failed.
      .filter(({ status = "" }) => ["STATUS_SENT", "STATUS_DELIVERED", "STATUS_READ"].includes(status))
      .map(({ id = "", title = "", content = "", createdAt }) => ({
        id,
        own: false,
        automatic: true,
        author: "",
        text: [title, isMail ? plainTextOf(content) : content].filter(Boolean).join("\n"),
        at: createdAt as string,
        status: "",
        files: [],
        reactions: [],
        deleted: false,
      }))
  );
}

/**
 * Builds the chat as the customer sees it, from his conversations and the notices. A customer who
 * has never written has no visitor yet, but still sees the notices.
 */
function conversation(context: Context, customer: PlayedCustomer, channel: SupportChannelJson): JsonObject[] {
  const visitor = findVisitor(context, channel.type!, addressOn(customer, channel.type!));
  const messages = visitor
    ? conversationsOf(context, { visitorId: visitor.id }, 10).flatMap(
        ({ id = "" }) => customerMessages(context, { visitorId: visitor.id! }, id, { limit: 60 }).messages,
      )
    : [];
  // A visitor's conversations may hold messages of several channels. The stored message tells
  // which channel it belongs to, and only those of the chosen one stay.
  const own = messages
    .filter((message) => messagesOf(context).find(message.id!)?.channelId === channel.id)
    .map(
      ({
        id = "",
        own,
        authorName = "",
        content = "",
        createdAt,
        deleted = false,
        attachments,
        reactions = [],
        replyPreview,
        editedAt,
      }) => {
        // The metadata of the stored message adds what the customer's view lacks. A signed message
        // gets its author on top, as in "Ana:" followed by the text on the next line, and
        // `delivery_status` decides in the filter below whether it is shown.
        const facts = messagesOf(context).find(id)?.channelMetadata ?? {};
        return {
          id,
          own,
          deleted,
          text: content && facts.signed === "true" ? `${authorName}:\n${content}` : content,
          author: own ? "" : authorName,
          at: createdAt as string,
          edited: Boolean(editedAt),
          status: facts.delivery_status ?? "",
          files: attachments,
          reactions: reactions.map(({ emoji = "" }) => emoji),
          quote: replyPreview?.content ?? "",
        };
      },
    )
    // Leave out messages that did not reach him.
    .filter(({ own, status }) => own || !["FAILED", "PENDING"].includes(status));
  // The two lists are joined before sorting, so notices fall between the messages by time. Cutting
  // comes last and keeps the newest 80.
  return ([...own, ...notices(context, customer, channel)] as JsonObject[])
    .sort((a, b) => String(a.at).localeCompare(String(b.at)))
    .slice(-80);
}

/**
 * Registers one action of the page. The route is public, so no login stands before it and `pass`
 * is checked first, before any company is looked up. `run` then gets the context of the company
 * named in the body, not that of the caller.
 */
const played = (name: string, run: (body: JsonObject, context: Context) => Json): void =>
  path(
    "POST",
    `/played-customers/${name}`,
    (body, context) => {
      // The secret is in the page, which only this machine can open.
      if (body.pass !== PASS) throw forbidden("Abra a página dos clientes de novo.");
      return run(body, companyOf(context, body.org));
    },
    // The body may contain photos and files.
    { public: true, largestBody: 28_672 },
  );

// Gives the page its whole state in one answer and changes nothing. Unknown or missing choices
// fall back to the first channel and the first customer, and the answer names what was chosen so
// that the page can follow. A company without a channel to show gets an empty list of messages.
played("list", ({ customer, channel }, context) => {
  const channels = channelsOf(context);
  const chosen = channels.find(({ id }) => id === channel) ?? channels[0];
  const who = playedCustomers.find(({ id }) => id === customer) ?? playedCustomers[0];
  return {
    companies: companiesOf(context.store).map((org) => ({ id: org.id ?? "", name: companyName(org) })),
    org: context.orgId,
    channels: channels.map(({ id = "", name = "", type }) => ({ id, name, kind: kindOfChannel(type)?.label ?? "" })),
    channel: chosen?.id ?? "",
    customers: playedCustomers.map((one) => ({
      id: one.id,
      name: one.name,
      phone: one.phone,
      email: one.email,
      habits: { ...habitsOf(context, one.id) } as JsonObject,
    })),
    customer: who.id,
    messages: chosen ? conversation(context, who, chosen) : [],
    movement: movement(context),
  };
});

// The customer's address depends on the type of the channel, so the channel is looked up first. An
// unknown customer or channel is refused before anything is received.
played("write", ({ customer, channel, text = "", files = [], replyTo = "", facts = {} }, context) => {
  const who = customerOf(customer);
  const { id = "", type } = channelIn(context, channel);
  receive(context, {
    channelId: id,
    address: addressOn(who, type!),
    name: who.name,
    content: String(text),
    files: files as object[],
    replyToInteractionId: String(replyTo),
    facts: facts as Record<string, string>,
  });
  return {};
});

/** Simulates an employee who answers on the company's own phone instead of in the support center. */
played("device", ({ customer, channel, text = "" }, context) => {
  const { id = "", type } = channelIn(context, channel);
  const answer = receiveFromDevice(context, {
    channelId: id,
    address: addressOn(customerOf(customer), type!),
    content: String(text),
  });
  // Here the result matters, unlike in "write": the company's phone can only answer in a
  // conversation that is already going on.
  if (!answer) throw invalid("Este cliente não tem uma conversa em andamento neste número.");
  return {};
});

/** Sends the customer's out-of-office reply, marked as automatic like that of a real mailbox. */
defineAlarm("played-absence", (context, { customer, channelId }) => {
  // Always uses the e-mail address, so this alarm suits only channels that are mailboxes.
  const { email, name } = customerOf(customer);
  const text = "Estou fora do escritório e respondo quando voltar. Esta é uma resposta automática.";
  // The channel may have been removed between setting the alarm and its ringing; then nothing is
  // sent and no error is raised.
  if (context.records(SupportChannelSchema).find(String(channelId)))
    receive(context, {
      channelId: String(channelId),
      address: email,
      name,
      content: text,
      facts: { [BY_ITSELF]: "true" },
    });
});

/** The customer's open conversation on the channel. */
function openCase(context: Context, customer: Json | undefined, channelId: Json | undefined) {
  const channel = context.records(SupportChannelSchema).get(String(channelId));
  const visitor = findVisitor(context, channel.type!, addressOn(customerOf(customer), channel.type!));
  const [item] = visitor ? conversationsOf(context, { visitorId: visitor.id, channelId: channel.id }) : [];
  // Gives back something falsy when the visitor or the conversation is missing and leaves the
  // reaction to the caller: "typing" and "read" do nothing, "react" and "delete" refuse.
  return visitor && item && { item, visitor };
}

// Empty text is reported as "paused". The event leaves `content` empty, so the team learns that
// the customer is typing but not what.
played("typing", ({ customer, channel, text = "" }, context) => {
  const found = openCase(context, customer, channel);
  if (found)
    tellTeam(context, "typing", {
      case_id: found.item.id,
      visitor_id: found.visitor.id,
      state: text ? "typing" : "paused",
      channel: found.item.lastMessageChannel ?? "",
      content: "",
    });
  return {};
});

played("read", ({ customer, channel }, context) => {
  const found = openCase(context, customer, channel);
  if (found) markSeen(context, found.item.id!);
  return {};
});

// Each customer has at most one reaction per message. His earlier one is taken out first, then the
// new one is added, so changing a heart to a thumb leaves only the thumb. An empty emoji just
// removes it.
played("react", ({ customer, channel, message = "", emoji = "" }, context) => {
  const found = openCase(context, customer, channel);
  if (!found) throw notFound("Esta conversa não existe mais.");
  const stored = getMessage(context, found.item.id!, String(message));
  const others = (stored.reactions ?? []).filter(({ authorId }) => authorId !== found.visitor.id);
  const own = {
    emoji: String(emoji),
    authorId: found.visitor.id,
    authorName: found.visitor.name,
    authorType: "CASE_AUTHOR_TYPE_VISITOR",
    createdAt: now(),
  } as const;
  // The list is replaced as a whole, so it must also contain the reactions of everyone else.
  changeMessage(context, stored, { reactions: emoji ? [...others, own] : others });
  return {};
});

played("delete", ({ customer, channel, message = "" }, context) => {
  const found = openCase(context, customer, channel);
  if (!found) throw notFound("Esta conversa não existe mais.");
  const stored = getMessage(context, found.item.id!, String(message));
  // The message id comes from the request and may belong to an employee's message, so the author
  // is compared before anything is emptied.
  if (stored.authorId !== found.visitor.id) throw forbidden("Só as próprias mensagens podem ser apagadas.");
  // The message stays in place, marked as deleted, while its text, files, reactions and metadata
  // are emptied. With the metadata gone it also has no delivery status or signature in the chat
  // any more.
  const deleted = changeMessage(context, stored, {
    deleted: true,
    content: "",
    attachments: [],
    reactions: [],
    channelMetadata: {},
  });
  // `found.item` was read before the deletion. The case is read again so that the event carries
  // the preview as it stands now.
  const item = casesOf(context).get(found.item.id!);
  tellTeam(context, "message_deleted", {
    case_id: item.id,
    interaction_id: deleted.id,
    last_message_preview: item.lastMessagePreview,
    last_message_interaction_id: item.lastMessageInteractionId,
    last_message_delivery_status: "",
  });
  return {};
});

// customerOf refuses unknown customers, so habits are stored only for those in the list.
played("habits", ({ customer, habits = {} }, context) => {
  setHabits(context, customerOf(customer).id, habits as Habits);
  return {};
});

// The pace belongs to the company and not to one customer; "list" returns the current movement to
// the page.
played("movement", ({ pace = "" }, context) => {
  setMovement(context, String(pace));
  return {};
});
