import { SegmentSchema, type ContactJson } from "#schema/marketing/segment/segment_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { isWithinPace } from "../../../core/access/attempts.ts";
import type { Context } from "../../../core/context.ts";
import { calledName, sendMail } from "../../../core/outbox.ts";
import { refusesMailings, unsubscribePath } from "../../privacy/shared/subscriptions.ts";

interface Source {
  /** Key by which the list is found again, even if it was renamed. */
  key: string;
  name: string;
  description: string;
}

const DAY_IN_MINUTES = 24 * 60;

/** Sends a link for subscribing again, at most once a day. */
function inviteBack(context: Context, email: string): void {
  if (!isWithinPace(`back to mailings ${context.orgId} ${email}`, 1, { minutes: DAY_IN_MINUTES })) return;
  sendMail(context, {
    to: email,
    subject: `Quer voltar a receber as novidades de ${companyName(context.orgs.get(context.orgId))}?`,
    text: "Alguém pediu as nossas novidades para este e-mail, que tinha saído da lista. Se foi você, confirme na página abaixo. Se não foi, ignore esta mensagem: nada muda.",
    action: { text: "Voltar a receber", path: unsubscribePath(context, email) },
  });
}

/**
 * Adds a contact who subscribes himself to the list of this source. Anybody can type an address, so one who had unsubscribed
 * must confirm by a link in his e-mail first, and a name that is none would stand in the next mailing.
 */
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
  const hasLeft = refusesMailings(context, email);
  if (hasLeft) inviteBack(context, email);
  // Whoever was only taken out with all others is back by his own wish.
  if (before && hasLeft) return;
  const contacts = [
    ...(list.contacts ?? []).filter((one) => !isSame(one)),
    {
      ...before,
      ...contact,
      email,
      name: calledName(name) || before?.name,
      status: "active",
      unsubscribedAt: "",
      unsubscribeReason: "",
      // A date after his refusal would override it.
      subscribedAt: hasLeft ? "" : new Date().toISOString(),
    },
  ];
  lists.update(
    list.id!,
    { ...list, contacts, contactCount: contacts.filter(({ status }) => status !== "unsubscribed").length },
    { version: false },
  );
}
