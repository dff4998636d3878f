/** The register of lists and segments, with their contacts and those who have left. */
import {
  SegmentSchema,
  SegmentService,
  type ContactJson,
  type SegmentJson,
} from "#schema/marketing/segment/segment_pb.js";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { addressKey } from "../messages/shared/lastWord.ts";
import { followRefusals, refusalOf, setSubscription } from "../privacy/shared/subscriptions.ts";
import { asItStands, asRegistered, contactsOf, isActive, withIds, withoutDeleted } from "./audience.ts";

const service = SegmentService.method;

/** A contact with data from the register of people and his present consent. */
const known = (context: Context, contact: ContactJson): ContactJson =>
  asItStands(context, asRegistered(context, contact) ?? contact);

const listed = (context: Context, { contacts }: SegmentJson): ContactJson[] =>
  withoutDeleted(context, withIds(contacts)).map((contact) => known(context, contact));

function completed(context: Context, segment: SegmentJson): SegmentJson {
  const contacts = listed(context, segment);
  return {
    ...segment,
    contacts,
    contactIds: contacts.flatMap(({ id }) => id || []),
    contactCount: contacts.filter(isActive).length,
  };
}

/** Reactivates a contact in all lists that he has left himself, when he subscribes again; not where a user removed him. */
followRefusals((company, email, { before, now }) => {
  if (!before || now) return;
  const times = [before.at, ...(before.earlier ?? [])];
  const isClosed = (contact: ContactJson) =>
    [contact.email, contact.phone].some((address) => address && addressKey(address) === email) &&
    !isActive(contact) &&
    times.includes(contact.unsubscribedAt ?? "");
  const lists = company.records(SegmentSchema);
  // Only e-mails can be searched; phone numbers are written in many ways.
  const conditions = email.includes("@") ? [{ fieldName: "contacts[*].email", value: email }] : [];
  const known = lists.list({ conditions });
  for (const list of known) {
    if (!list.contacts?.some(isClosed)) continue;
    const contacts = list.contacts.map((contact) => {
      if (!isClosed(contact)) return contact;
      const { unsubscribedAt: _at, unsubscribeReason: _reason, ...open } = contact;
      return { ...open, status: "active" };
    });
    lists.update(list.id!, completed(company, { ...list, contacts }), { version: false });
  }
});

const shown = (context: Context, segment: SegmentJson): SegmentJson =>
  segment.kind === "segment" ? segment : { ...segment, contacts: listed(context, segment) };

/** Reason used when a user unsubscribes a whole list, which is no wish of the contacts. */
const ALL_AT_ONCE = "Desinscrição em massa pelo administrador";

/**
 * When a user unsubscribes a contact at his request, applies that to all lists until a user adds him again. Returns the
 * contacts, each with the day of his wish, by which he comes back to all lists at once.
 */
function noteWishes(
  context: Context,
  before: readonly ContactJson[],
  contacts: readonly ContactJson[],
): readonly ContactJson[] {
  // As the page showed them: a contact may have been switched off in another list.
  const earlier = new Map(before.map((contact) => [contact.id, asItStands(context, contact)]));
  const isChanged = (contact: ContactJson) => {
    const known = earlier.get(contact.id);
    return known !== undefined && isActive(known) !== isActive(contact);
  };
  const left = Map.groupBy(
    contacts.filter((contact) => isChanged(contact) && !isActive(contact)),
    ({ unsubscribedAt }) => unsubscribedAt,
  );
  // The reason stays with a contact who was added again: alone it does not mean that all were taken out.
  const isTakenOut = ({ id, unsubscribeReason, unsubscribedAt }: ContactJson) =>
    unsubscribeReason === ALL_AT_ONCE &&
    (earlier.get(id)?.unsubscribeReason !== ALL_AT_ONCE || (left.get(unsubscribedAt)?.length ?? 0) > 1);
  return contacts.map((contact) => {
    const isOn = isActive(contact);
    if (!isChanged(contact) || (!isOn && isTakenOut(contact))) return contact;
    const reason = contact.unsubscribeReason === ALL_AT_ONCE ? "" : contact.unsubscribeReason;
    const addresses = [contact.email, contact.phone].flatMap((address) => address || []);
    for (const email of addresses) {
      const { byStaff, at = "" } = refusalOf(context, email) ?? {};
      // A page that was opened before still has him as he was.
      const isBack = isOn && byStaff && (contact.subscribedAt ?? "") > at;
      if (!isOn || isBack) setSubscription({ company: context, email, byStaff: true }, isOn, isOn ? "" : reason);
    }
    const wish = isOn ? undefined : refusalOf(context, addresses[0] ?? "");
    return wish ? { ...contact, unsubscribedAt: wish.at, unsubscribeReason: reason } : contact;
  });
}

rule(service.create, (request, context, generic) => generic({ segment: completed(context, request.segment ?? {}) }));

rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    const lists = context.records(SegmentSchema);
    const before = lists.get(request.id || request.segment?.id || "");
    if (before.contacts?.some(({ id }) => !id))
      lists.update(before.id!, { ...before, contacts: withIds(before.contacts) }, { version: false });
    const { segment } = generic(request);
    const contacts = noteWishes(context, withIds(before.contacts), withIds(segment!.contacts));
    const whole = completed(context, { ...segment, contacts: [...contacts] });
    return { segment: lists.update(segment!.id!, whole, { version: false }) };
  }),
);

rule(service.get, (request, context, generic) => ({ segment: shown(context, generic(request).segment!) }));

/** Adds the number of contacts in place of the contacts themselves, for lists. */
function counted(context: Context, segment: SegmentJson): SegmentJson {
  let contacts: ContactJson[] = [];
  try {
    contacts = contactsOf(context, segment);
  } catch (error) {
    // A segment that fails, such as for a deleted field, must not hide the others.
    if (!(error instanceof Refusal)) throw error;
  }
  const active = contacts.filter(isActive);
  const summary = {
    totalContacts: contacts.length,
    activeContacts: active.length,
    unsubscribedContacts: contacts.length - active.length,
    withEmail: contacts.filter(({ email }) => email).length,
    withPhone: contacts.filter(({ phone }) => phone).length,
    activeWithEmail: active.filter(({ email }) => email).length,
    activeWithPhone: active.filter(({ phone }) => phone).length,
  };
  return { ...segment, contacts: [], contactIds: [], contactCount: active.length, summary };
}

rule(service.list, (request, context, generic) => {
  const { kind, filter, ids } = request;
  const conditions = [...(filter?.conditions ?? []), ...(kind ? [{ fieldName: "kind", value: kind }] : [])];
  const { segmentList = [] } = generic({ ...request, filter: { ...filter, conditions } });
  if (ids?.length) return { segmentList: segmentList.map((segment) => shown(context, segment)) };
  return { segmentList: segmentList.map((segment) => counted(context, segment)) };
});

rule(service.resolveContacts, ({ id = "" }, context) => ({
  contacts: contactsOf(context, context.records(SegmentSchema).get(id)).filter(isActive),
}));

rule(service.count, ({ criteria = [] }, context) => {
  const contacts = contactsOf(context, { kind: "segment", criteria }).filter(isActive);
  return { count: contacts.length, contacts: contacts.slice(0, 10) };
});
