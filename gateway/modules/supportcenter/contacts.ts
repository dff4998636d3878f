/** Contacts of the support center: a visitor for each person outside, found by his addresses on the channels. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { VisitorSchema, type ChannelIdentityJson, type VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { fold } from "../../../src/core/format/text.ts";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { wordsIn } from "../../../src/modules/supportcenter/shared/replyWords.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { Records } from "../../core/records.ts";
import { addressKey } from "../messages/shared/lastWord.ts";
import { noteWritten } from "../messages/shared/writtenToMany.ts";
import { isProvenBy } from "../people/shared/contacts.ts";
import { casesOf, changeCase, now, OPEN, openCaseOf } from "./cases.ts";
import { currentVisitorId } from "./shared/merged.ts";

const IDENTITY = "supportcenter.Identity";

export const visitorsOf = (context: Context): Records<typeof VisitorSchema> => context.records(VisitorSchema);

/** The channel's kind: the official and the unofficial WhatsApp reach the same telephone. */
export const kindOf = (channel: ChannelJson = "CHANNEL_UNSPECIFIED"): ChannelJson =>
  channel === "CHANNEL_WHATSAPP_OFFICIAL" ? "CHANNEL_WHATSAPP" : channel;

const keyOf = (channel: ChannelJson, address: string) => `${kindOf(channel)} ${addressKey(address)}`;

export function knowAs(context: Context, visitorId: string, { channel, externalId = "" }: ChannelIdentityJson): void {
  context.store.put(IDENTITY, context.orgId, { id: keyOf(channel!, externalId), data: { visitorId } });
}

/** The contact to whom an address belonged first, even if he was merged into another one since. */
export const ownerOf = (context: Context, channel: ChannelJson, address: string): string =>
  String(context.store.get(IDENTITY, context.orgId, keyOf(channel, address))?.data.visitorId ?? "");

export function findVisitor(context: Context, channel: ChannelJson, address: string): VisitorJson | undefined {
  const owner = ownerOf(context, channel, address);
  return owner ? visitorsOf(context).find(currentVisitorId(context, owner)) : undefined;
}

/** The contact, or the one into which he was merged. */
export const getVisitor = (context: Context, id = ""): VisitorJson =>
  visitorsOf(context).get(currentVisitorId(context, id));

/** Of several people with one telephone, such as mother and daughter, or the firms of one accountant, the one who is called like the writer. */
function whoWrites(people: readonly PersonJson[], name = ""): PersonJson | undefined {
  // One customer who was entered twice.
  if (new Set(people.map((person) => fold(person.name ?? "").trim())).size < 2) return people[0];
  const [first] = wordsIn(name);
  const named = people.filter((person) => first && wordsIn(person.name ?? "").includes(first));
  return named.length === 1 ? named[0] : undefined;
}

/** The registered person with this telephone or e-mail. */
function findPerson(context: Context, address: string, name?: string): PersonJson | undefined {
  const isMail = isEmailAddress(address);
  const wanted = isMail ? address.toLowerCase() : phoneDigits(address);
  if (!isMail && !isPhoneNumber(wanted)) return undefined;
  // Compare the whole address: the person can read the conversation in his portal.
  const isHis = (person: PersonJson) =>
    isMail
      ? isProvenBy(context, person, "email", (email) => email.toLowerCase() === wanted)
      : isProvenBy(context, person, "phone", (phone) => phoneDigits(phone) === wanted);
  return whoWrites(context.records(PersonSchema).list({ main: wanted, limit: 200 }).filter(isHis), name);
}

const identity = (channel: ChannelJson, address: string, name: string): ChannelIdentityJson => ({
  channel: kindOf(channel),
  externalId: addressKey(address),
  displayName: name,
  firstSeenAt: now(),
  lastSeenAt: now(),
  verified: true,
});

export interface Contact {
  channel: ChannelJson;
  address: string;
  name?: string;
  avatarUrl?: string;
  personId?: string;
}

/** Finds the registered person by telephone or e-mail, the only addresses that the register has. */
function personBehind(context: Context, channel: ChannelJson, address: string, name?: string): PersonJson | undefined {
  const isKnown = ["CHANNEL_EMAIL", "CHANNEL_WHATSAPP", "CHANNEL_PHONE"].includes(kindOf(channel));
  return isKnown ? findPerson(context, address, name) : undefined;
}

/** The visitor with this address; creates him if he writes for the first time. */
export function visitorFor(
  context: Context,
  { channel, address, name = "", avatarUrl = "", personId = "" }: Contact,
): VisitorJson {
  const known = findVisitor(context, channel, address);
  if (known) {
    // Look for the person again: he may have been registered since his first message.
    const person =
      known.personId || known.personRemoved ? undefined : personBehind(context, channel, address, known.name || name);
    const identities = (known.channelIdentities ?? []).map((one) =>
      one.channel === kindOf(channel) && one.externalId === addressKey(address) ? { ...one, lastSeenAt: now() } : one,
    );
    const visitor = visitorsOf(context).update(
      known.id!,
      {
        ...known,
        ...(person && { personId: person.id, personName: person.name }),
        name: known.name || name,
        channelIdentities: identities,
        lastActivity: now(),
      },
      { version: false },
    );
    if (person) copyToCases(context, visitor);
    return visitor;
  }
  const isMail = kindOf(channel) === "CHANNEL_EMAIL";
  const isPhone = ["CHANNEL_WHATSAPP", "CHANNEL_PHONE"].includes(kindOf(channel));
  const person = personId
    ? context.records(PersonSchema).find(personId)
    : personBehind(context, channel, address, name);
  const own = identity(channel, address, name);
  const visitor = visitorsOf(context).create({
    name: name || person?.name || "",
    externalId: own.externalId,
    channel: kindOf(channel),
    ...(isMail && { email: own.externalId, emailVerified: true }),
    ...(isPhone && { phone: own.externalId }),
    ...(person && { personId: person.id, personName: person.name }),
    avatarUrl,
    channelIdentities: [own],
    lastActivity: now(),
  });
  knowAs(context, visitor.id!, own);
  return visitor;
}

/** Whether only somebody of the staff says that an address is this contact's: it may be a colleague's second phone. */
export function isClaimed(context: Context, visitor: VisitorJson, channel: ChannelJson, address: string): boolean {
  const key = addressKey(address);
  const own = visitor.channelIdentities?.find(
    (one) => one.channel === kindOf(channel) && addressKey(one.externalId ?? "") === key,
  );
  if (own && !own.verified) return true;
  const person = context.records(PersonSchema).find(visitor.personId ?? "");
  if (person && isEmailAddress(key)) return !isProvenBy(context, person, "email", (email) => addressKey(email) === key);
  if (person && isPhoneNumber(key)) return !isProvenBy(context, person, "phone", (phone) => addressKey(phone) === key);
  // Somebody has merged the contact whose address it was into this one.
  return ownerOf(context, channel, address) !== visitor.id;
}

/** The contact who calls from this number, also if he is known by WhatsApp. */
export const callerOf = (context: Context, number: string, name?: string): VisitorJson =>
  findVisitor(context, "CHANNEL_PHONE", number) ??
  findVisitor(context, "CHANNEL_WHATSAPP", number) ??
  visitorFor(context, { channel: "CHANNEL_PHONE", address: number, name });

/** Refuses messages to a blocked contact, since his answer would be dropped. */
export function demandUnblocked({ blocked }: VisitorJson): void {
  if (blocked) throw invalid("Este contato está bloqueado. Desbloqueie-o para conversar.", "visitorId");
}

/** The visitor's data that each of his cases repeats. */
export const copiesOf = (visitor: VisitorJson): CaseJson => ({
  visitorId: visitor.id,
  visitorName: visitor.name,
  visitorEmail: visitor.email,
  visitorEmailVerified: visitor.emailVerified,
  visitorPhone: visitor.phone,
  visitorCompany: visitor.company,
  visitorAvatarUrl: visitor.avatarUrl,
  personId: visitor.personId,
});

/** Counts the customer, once a day, among those to whom the user has written of his own accord. */
export const noteWrittenTo = (
  context: Context,
  { visitorEmail, visitorPhone, visitorName, visitorId, id }: CaseJson,
): void => noteWritten(context, [visitorEmail || visitorPhone || visitorName || visitorId || id!]);

export function copyToCases(context: Context, visitor: VisitorJson): void {
  for (const item of casesOf(context).list({ match: { visitorId: visitor.id } }))
    changeCase(context, item.id!, copiesOf(visitor));
}

/** The visitor with his number of conversations and his open case. */
export function withOpenCase(context: Context, visitor: VisitorJson): VisitorJson {
  const match = { visitorId: visitor.id, mergedIntoCaseId: "" };
  const item = openCaseOf(context, { visitorId: visitor.id });
  return {
    ...visitor,
    conversationCount: casesOf(context).count({ match }),
    openCaseId: item?.id ?? "",
    activeConversationId: item?.id ?? "",
    openCaseNumber: item?.number ?? "0",
    unreadCount: item?.unreadCount ?? 0,
    openCaseOperatorId: item?.operatorId ?? "",
    openCaseOperatorName: item?.operatorName ?? "",
    openCaseJoinedOperators: item?.joinedOperators ?? [],
  };
}

/** Keys by which cases belong to the same contact: person, telephone or confirmed e-mail. */
export const contactKeys = ({
  visitorId,
  personId,
  visitorPhone,
  visitorEmail,
  visitorEmailVerified,
}: CaseJson): string[] =>
  [
    visitorId && `v ${visitorId}`,
    personId && `p ${personId}`,
    visitorPhone && `t ${visitorPhone}`,
    visitorEmailVerified && visitorEmail && `e ${visitorEmail}`,
  ].filter(Boolean) as string[];

/** The customer's other open cases. */
export function sameContact(context: Context, item: CaseJson): CaseJson[] {
  const keys = new Set(contactKeys(item));
  const found: CaseJson[] = [];
  for (const other of casesOf(context).iterate({ match: { status: OPEN, mergedIntoCaseId: "" } })) {
    if (other.id !== item.id && contactKeys(other).some((key) => keys.has(key))) found.push(other);
  }
  return found;
}
