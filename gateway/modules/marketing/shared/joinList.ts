import { SegmentSchema, type ContactJson } from "#schema/marketing/segment/segment_pb.js";
import type { Context } from "../../../core/context.ts";

interface Source {
  /** Tells the list again, also after somebody has renamed it. */
  key: string;
  name: string;
  description: string;
}

/** Somebody asks to hear from the company himself: he joins the contact list of this place, and is back in it if he had left. */
export function joinList(
  context: Context,
  { key, name: listName, description }: Source,
  { email = "", name, ...contact }: ContactJson,
): void {
  const lists = context.records(SegmentSchema);
  const found = lists
    .list({ match: { kind: "list" } })
    .find(({ customAttributes }) => customAttributes?.source === key);
  const list = found ?? lists.create({ kind: "list", name: listName, description, customAttributes: { source: key } });
  const isSame = (one: ContactJson) => one.email?.toLowerCase() === email.toLowerCase();
  const before = list.contacts?.find(isSame);
  const contacts = [
    ...(list.contacts ?? []).filter((one) => !isSame(one)),
    {
      ...before,
      ...contact,
      email,
      name: name || before?.name,
      status: "active",
      subscribedAt: new Date().toISOString(),
    },
  ];
  lists.update(
    list.id!,
    { ...list, contacts, contactCount: contacts.filter(({ status }) => status !== "unsubscribed").length },
    { version: false },
  );
}
