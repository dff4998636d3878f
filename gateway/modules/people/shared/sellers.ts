/** Finds the seller for a user: by the link in the person's record, else by the name. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { DISCOUNT_RIGHT } from "../../../../src/modules/orders/shared/limits.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { mayHear, members } from "../../../core/notifications.ts";
import { authorOf } from "./contacts.ts";

const isSeller = [{ fieldName: "tags[*].value", value: "salesman" }];

/** Sellers of this name without an active user. */
function withoutUser(context: Context, name: string): PersonJson[] {
  const isTied = ({ usuarioId = "" }: PersonJson) => Boolean(context.users.find(usuarioId)?.orgs?.[context.orgId]);
  return context
    .records(PersonSchema)
    .list({ match: { name }, conditions: isSeller })
    .filter((person) => !isTied(person));
}

/** The sellers of a user; several if only the name is known and not unique. */
export function sellersOf(context: Context, { id = "", name = "" }: UserJson): PersonJson[] {
  const isActive = ({ status = "PERSON_STATUS_ACTIVE" }: PersonJson) => status === "PERSON_STATUS_ACTIVE";
  const own = context
    .records(PersonSchema)
    .list({ match: { usuarioId: id }, conditions: isSeller })
    .filter(isActive);
  return own.length || !name ? own : withoutUser(context, name).filter(isActive);
}

/** Whether this seller still works for the company, and not only for another one of its group. */
export function sellsFor(context: Context, id = ""): boolean {
  const person = context.records(PersonSchema).find(id);
  const user = context.users.find(person?.usuarioId ?? "");
  return person?.status !== "PERSON_STATUS_INACTIVE" && (!user || Boolean(user.orgs?.[context.orgId]));
}

/** Ids of the records by which documents, deals and activities name a user: those tied to him, else the seller of his name. */
export function staffIdsOf(context: Context, user: UserJson): string[] {
  const tied = context.records(PersonSchema).list({ match: { usuarioId: user.id } });
  return (tied.length ? tied : sellersOf(context, user)).map(({ id }) => id!);
}

/** Whether a user with this name would be taken for a seller. */
export const isSellersName = (context: Context, name: string): boolean => withoutUser(context, name).length > 0;

/** The only user who sells under the person's name, before it is changed or given to a second person. */
export function userSellingAs(context: Context, { id, name = "" }: PersonJson): UserJson | undefined {
  const [user, ...others] = members(context).filter((member) => fold(member.name ?? "") === fold(name));
  const sellers = user && !others.length ? sellersOf(context, user) : [];
  return sellers.length === 1 && sellers[0]!.id === id ? user : undefined;
}

/** Whether an e-mail in a seller's record says who he is: anybody may write his own into it, and only some may tie a user to a seller. */
function isProof(context: Context, person: PersonJson, email: string): boolean {
  const author = context.users.find(authorOf(context, person, "email", email));
  return !author || mayHear(context, DISCOUNT_RIGHT, author);
}

/** The active users of a person of the staff: by the link in his record, else by his name, else by his e-mail. Empty while he is away. */
export function usersOf(context: Context, personId = ""): string[] {
  const person = context.records(PersonSchema).find(personId);
  if (!person) return [];
  const staff = members(context);
  const linked = staff.filter(({ id }) => id === person.usuarioId);
  if (linked.length) return linked.map(({ id }) => id!);
  const namesake = userSellingAs(context, person);
  if (namesake) return [namesake.id!];
  const mails = (person.contacts ?? []).flatMap(({ email }) => email || []);
  return staff
    .filter(({ email }) =>
      mails.some((mail) => mail.toLowerCase() === email?.toLowerCase() && isProof(context, person, mail)),
    )
    .map(({ id }) => id!);
}

/** Stores the user in the seller's record, so that both names can change. */
export function tieSeller(context: Context, person: PersonJson, user: UserJson): void {
  context.records(PersonSchema).update(person.id!, { ...person, usuarioId: user.id, usuarioNome: user.name });
}
