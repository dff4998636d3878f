/** Simulated customers: telephones and mailboxes outside the company, which the page "/clientes" shows and controls. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import type { CaseInteractionJson } from "#schema/supportcenter/case/case_pb.js";
import { isMobileNumber } from "../../../src/modules/messages/shared/addresses.ts";
import type { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { addressKey } from "../messages/shared/lastWord.ts";
import { clearAlarm, defineAlarm, setAlarm } from "./alarms.ts";
import { changeMessage, messagesOf } from "./cases.ts";
import { kindOf } from "./contacts.ts";
import { passFailure } from "./events.ts";

/**
 * The company reaches one such customer under a different member depending on the channel:
 * `addressOn` picks it, and `playedBehind` goes the other way, from an address back to the
 * customer.
 */
export interface PlayedCustomer {
  id: string;
  name: string;
  phone: string;
  email: string;
  /** The user name on Telegram, Instagram and Facebook. */
  handle: string;
}

/**
 * The position in this list gives each customer the id under which his habits are stored, so a new
 * person belongs at the end. Inserting one further up would hand the stored habits to the
 * neighbour.
 */
const people: [name: string, phone: string, email: string][] = [
  ["Rita Aguiar", "31991110001", "rita.aguiar@correio.example"],
  ["Joaquim Prado", "31991110002", "joaquim@prado.example"],
  ["Luciana Teles", "31991110003", "lu.teles@correio.example"],
  ["Marcos Vilela", "31991110004", "marcos@vilelabar.example"],
  ["Sofia Rezende", "31991110005", "sofia.r@correio.example"],
  ["Benedito Cruz", "31991110006", "benedito@cruz.example"],
  ["Patrícia Lobo", "31991110007", "patricia@loboeventos.example"],
  ["Heitor Sales", "31991110008", "heitor.sales@correio.example"],
  ["Vera Lúcia Dias", "31991110009", "vera@pousadadias.example"],
  ["Otávio Brandão", "31991110010", "otavio@brandao.example"],
];

export const playedCustomers: PlayedCustomer[] = people.map(([name, phone, email], index) => ({
  id: `cliente-${index + 1}`,
  name,
  phone,
  email,
  handle: email.split("@")[0].replace(/\W/g, "_"),
}));

/**
 * Any channel that is neither mail, WhatsApp nor telephone falls through to the handle, including
 * kinds added later.
 */
export function addressOn(customer: PlayedCustomer, channel: ChannelJson): string {
  const kind = kindOf(channel);
  if (kind === "CHANNEL_EMAIL") return customer.email;
  return kind === "CHANNEL_WHATSAPP" || kind === "CHANNEL_PHONE" ? customer.phone : customer.handle;
}

/**
 * Both sides go through `addressKey`, so its results are compared and not the raw spellings. The
 * result is undefined when the address belongs to none of the simulated customers.
 */
const playedBehind = (channel: ChannelJson, address: string): PlayedCustomer | undefined =>
  playedCustomers.find((customer) => addressKey(addressOn(customer, channel)) === addressKey(address));

/** How a simulated customer reacts to messages. */
export interface Habits {
  /** Reads messages as soon as they arrive. */
  reads?: boolean;
  /** The customer's telephone is off. */
  isOff?: boolean;
  /** The customer has blocked the company. */
  blocks?: boolean;
  /**
   * Makes messages fail on WhatsApp only; the customer's other channels are not affected.
   */
  hasNoWhatsApp?: boolean;
  /** The mailbox sends an out-of-office reply to every mail. */
  isAway?: boolean;
}

/**
 * Records of this type are kept by organization and customer id, so the same customer can behave
 * differently towards two companies.
 */
const HABITS = "supportcenter.Habits";
/**
 * Stored habits come after the default and win: a customer without a record reads at once, while a
 * stored `reads: false` stays false.
 */
export const habitsOf = ({ store, orgId }: Context, id: string): Habits => ({
  reads: true,
  ...store.get(HABITS, orgId, id)?.data,
});
/**
 * Nothing is merged with the stored habits here, so pass the complete set, as the page does with
 * its five boxes.
 */
export const setHabits = ({ store, orgId }: Context, id: string, habits: Habits): void =>
  store.put(HABITS, orgId, { id, data: { ...habits } as JsonObject });

/**
 * Returns the reason why a message fails, or undefined when it can go out. The WhatsApp check
 * comes first: a customer without WhatsApp who has also blocked the company gives the WhatsApp
 * reason there, and the block on other channels.
 */
function excuse(channel: ChannelJson, address: string, habits: Habits): string | undefined {
  if (kindOf(channel) === "CHANNEL_WHATSAPP" && (habits.hasNoWhatsApp || !isMobileNumber(address)))
    return "Número sem WhatsApp.";
  return habits.blocks ? "O contato bloqueou a empresa." : undefined;
}

const at = (milliseconds: number) => Date.now() + milliseconds;

/** Simulates the delivery of a message, with its ticks or its failure. */
export function deliver(context: Context, message: CaseInteractionJson, recipient: string): void {
  // The alarm is keyed by the message id, and the later steps and `markSeen` use the same key. The
  // recipient travels in the data because the handler takes it from there and not from the
  // message.
  setAlarm(context, "delivery", message.id!, at(400), { id: message.id!, recipient, step: "SENT" });
}

/**
 * The old metadata is spread first so that its other facts survive the change. An empty detail
 * adds no `delivery_detail` member, and an undefined one counts as empty through the default.
 */
const move = (context: Context, message: CaseInteractionJson, status: string, detail = "") =>
  changeMessage(context, message, {
    channelMetadata: {
      ...message.channelMetadata,
      delivery_status: status,
      delivery_at: new Date().toISOString(),
      ...(detail && { delivery_detail: detail }),
    },
  });

// Each run makes one step and sets the alarm for the next. With the delays used here a message is
// sent after about 400 ms, delivered at 1200 ms and read at 2700 ms, if the telephone is on and
// the customer reads at once.
defineAlarm("delivery", (context, data) => {
  const { id, recipient, step } = data as { id: string; recipient: string; step: string };
  const message = messagesOf(context).find(id);
  // The message is looked up anew in each step, since it may have been deleted or have failed in
  // the meantime. Returning without a new alarm ends the chain.
  if (!message || message.deleted || message.channelMetadata?.delivery_status === "FAILED") return;
  const channel = message.channel!;
  const played = playedBehind(channel, recipient);
  // An address outside the simulated customers still gets its ticks up to "DELIVERED", but nobody
  // is there to read, so "READ" never follows from here.
  const habits = played ? habitsOf(context, played.id) : { reads: false };
  if (step === "SENT") {
    const reason = excuse(channel, recipient, habits);
    const moved = move(context, message, reason ? "FAILED" : "SENT", reason);
    // Followers receive the result of the change, not `message`, which was loaded before the
    // failure was recorded.
    if (reason) passFailure(context, moved);
    if (!reason) setAlarm(context, "delivery", id, at(800), { ...data, step: "DELIVERED" });
    return;
  }
  // Try again later, until the telephone is on.
  if (habits.isOff) return setAlarm(context, "delivery", id, at(5000), data);
  // Here the step is "DELIVERED" or "READ". A telephone switched off between the two also holds
  // back "READ", because the check above repeats the same step every five seconds.
  move(context, message, step);
  // Bound to the delivery step, so that the later "READ" step does not trigger a second reply to
  // the same mail.
  if (step === "DELIVERED" && habits.isAway && played && channel === "CHANNEL_EMAIL")
    setAlarm(context, "played-absence", id, at(500), { customer: played.id, channelId: message.channelId ?? "" });
  // "READ" meets neither condition, so no further alarm is set and the chain ends.
  if (step === "DELIVERED" && habits.reads) setAlarm(context, "delivery", id, at(1500), { ...data, step: "READ" });
});

/** Marks all delivered messages of the conversation as read by the customer. */
export function markSeen(context: Context, caseId: string): void {
  // Newest first, so the limit keeps the latest 50 messages; older ones keep their status.
  const recent = messagesOf(context).list({
    match: { caseId },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
    limit: 50,
  });
  for (const message of recent) {
    // Messages without a delivery status, already read or failed are left as they are.
    if (!["SENT", "DELIVERED"].includes(message.channelMetadata?.delivery_status ?? "")) continue;
    // The pending step must go first: the alarm handler does not check for "READ", so a waiting
    // "DELIVERED" step would set a message that was already read back to delivered.
    clearAlarm(context, "delivery", message.id!);
    move(context, message, "READ");
  }
}
