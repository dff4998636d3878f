/**
 * Sellers earn with what their customers buy. Whoever loses customers hears who has made the change, whichever way it was written;
 * if nobody is there to hear it, whoever sets commissions does.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { asUser, Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import type { Store } from "../../core/store.ts";
import { hasAddress } from "./shared/contacts.ts";
import { sellersOf, usersOf } from "./shared/sellers.ts";

const lost = defineEvent({
  key: "vendas.vendedor.clientes",
  name: "Clientes que deixaram de ser seus",
  description: "Um colega pôs outro vendedor no cadastro de clientes seus",
  group: "vendas",
});

const claimed = defineEvent({
  key: "vendas.vendedor.clientes_assumidos",
  name: "Clientes sem vendedor que alguém assumiu",
  description:
    "Um vendedor pôs a si mesmo ou a um colega no cadastro de vários clientes, que rendem comissão nas compras",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

interface Change {
  org: string;
  authorId: string;
  /** The customer's seller before; none for a new record. */
  former?: string;
}

const sellerOf = ({ cliente }: PersonJson): string => cliente?.vendedorId ?? "";

/** What the open transaction has changed, by customer: a file may bring thousands, which are told together. */
const changes = new WeakMap<Store, Map<string, Change>>();

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !author.id) return;
  const former = before && sellerOf(before);
  if (sellerOf(store.get(typeName, org, id)?.data ?? {}) === (former ?? "")) return;
  const gathered = changes.get(store) ?? new Map<string, Change>();
  changes.set(store, gathered.set(id, gathered.get(id) ?? { org, authorId: author.id, former }));
  // The first one that comes to its turn tells all.
  store.afterwards(() => tellTaken(store));
});

/** Files bring thousands of new customers, and to look for each would hold up everybody. */
const FEW = 20;

/** The seller of the customer who is registered with the same e-mail or phone already. */
function sellerOfTwin(context: Context, { id, contacts: [{ email = "", phone = "" } = {}] = [] }: PersonJson) {
  const search = (member: "email" | "phone", address: string, main: string) =>
    (main ? context.records(PersonSchema).list({ main, limit: 2000 }) : []).find(
      (other) => other.id !== id && sellerOf(other) && hasAddress(other, member, address),
    );
  // The last digits stand together in every notation.
  const twin = search("email", email, email.trim()) ?? search("phone", phone, phoneDigits(phone).slice(-4));
  return twin && sellerOf(twin);
}

function tellTaken(store: Store): void {
  const gathered = changes.get(store);
  changes.delete(store);
  const told = new Map<string, { change: Change; sellerId: string; names: string[] }>();
  for (const [id, change] of gathered ?? []) {
    const { data = {}, deletedAt } = store.get(PersonSchema.typeName, change.org, id) ?? {};
    const sellerId = sellerOf(data);
    const isKnown = change.former !== undefined || gathered!.size > FEW;
    const former = isKnown ? change.former : sellerOfTwin(new Context(store, { orgId: change.org }), data);
    // What a part of the transaction had changed may have been taken back.
    if (deletedAt || former === undefined || sellerId === former) continue;
    const key = [change.org, change.authorId, former, sellerId].join(" ");
    if (!told.has(key)) told.set(key, { change: { ...change, former }, sellerId, names: [] });
    told.get(key)!.names.push(String(data.name ?? ""));
  }
  for (const { change, sellerId, names } of told.values()) tell(store, change, sellerId, names);
}

function tell(store: Store, { org, authorId, former = "" }: Change, sellerId: string, names: readonly string[]): void {
  const context = asUser(store, org, authorId);
  if (!context) return;
  const company = new Context(store, { orgId: org });
  const nameOf = (id: string) => company.records(PersonSchema).find(id)?.name;
  const seller = nameOf(sellerId) ?? "nenhum vendedor";
  const formers = usersOf(company, former);
  const isSeller = () => usersOf(company, sellerId).includes(authorId) || sellersOf(company, context.user).length > 0;
  if (formers.length) {
    const titleOf = (count: number) =>
      count === 1 ? `${names[0]} agora é de ${seller}` : `${count} clientes seus agora são de ${seller}`;
    countOfDay(context, lost, { about: sellerId, names, titleOf }, formers);
  } else if (sellerId && (former || isSeller()) && !context.can(COMMISSION_RIGHT)) {
    // Whoever deals out the customers of many sellers is told of once.
    const kindOf = (count: number) =>
      former ? (count === 1 ? "de outro vendedor" : "de outros vendedores") : "sem vendedor";
    const titleOf = (count: number) =>
      `${countText(count, "cliente", "clientes")} ${kindOf(count)} agora ${count === 1 ? "é" : "são"} de ${seller}`;
    const theirs = names.map((name) => (former ? `${name} (de ${nameOf(former) ?? "quem saiu"})` : name));
    countOfDay(context, claimed, { about: `${Boolean(former)} ${sellerId}`, names: theirs, titleOf, callsFrom: 2 });
  }
}
