/** Lists and segments: whom they stand for, and who has left them. */
import {
  SegmentSchema,
  SegmentService,
  type ContactJson,
  type SegmentJson,
} from "#schema/marketing/segment/segment_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { followRefusals } from "../privacy/shared/subscriptions.ts";
import { asItStands, companyOf, contactsOf, isActive, withIds } from "./audience.ts";

const service = SegmentService.method;

/** What is written on a contact follows from his record, and from what he has asked for himself. */
function known(context: Context, contact: ContactJson): ContactJson {
  const person = contact.id ? context.records(PersonSchema).find(contact.id) : undefined;
  return asItStands(context, person ? { ...contact, company: companyOf(person) } : contact);
}

function completed(context: Context, segment: SegmentJson): SegmentJson {
  const contacts = withIds(segment.contacts).map((contact) => known(context, contact));
  return {
    ...segment,
    contacts,
    contactIds: contacts.flatMap(({ id }) => id || []),
    contactCount: contacts.filter(isActive).length,
  };
}

/** Who comes back is back in every list that had closed him for his refusal. Whom the staff took off stays off. */
followRefusals((company, email, { before, now }) => {
  if (!before || now) return;
  const times = [before.at, ...(before.earlier ?? [])];
  const isClosed = (contact: ContactJson) =>
    contact.email?.trim().toLowerCase() === email && !isActive(contact) && times.includes(contact.unsubscribedAt ?? "");
  const lists = company.records(SegmentSchema);
  const known = lists.list({ conditions: [{ fieldName: "contacts[*].email", value: email }] });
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
  segment.kind === "segment"
    ? segment
    : { ...segment, contacts: withIds(segment.contacts).map((contact) => asItStands(context, contact)) };

rule(service.create, (request, context, generic) => generic({ segment: completed(context, request.segment ?? {}) }));

rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    const lists = context.records(SegmentSchema);
    const before = lists.get(request.id || request.segment?.id || "");
    if (before.contacts?.some(({ id }) => !id))
      lists.update(before.id!, { ...before, contacts: withIds(before.contacts) }, { version: false });
    const { segment } = generic(request);
    return { segment: lists.update(segment!.id!, completed(context, segment!), { version: false }) };
  }),
);

rule(service.get, (request, context, generic) => ({ segment: shown(context, generic(request).segment!) }));

/** A list of audiences needs no addresses, but tells how many there are. */
function counted(context: Context, segment: SegmentJson): SegmentJson {
  let contacts: ContactJson[] = [];
  try {
    contacts = contactsOf(context, segment);
  } catch (error) {
    // One that asks for what the user may not see, or for a field that is gone, must not hide the others.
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
