/** Customers who have signed in to buy with their portal account, and their saved cards. */
import { randomBytes } from "node:crypto";
import type { CheckoutPersonJson, SavedCardJson } from "#schema/ecommerce/checkout_pb.js";
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { isPortalOpen, readCustomerSession } from "../../core/access/customers.ts";
import type { Context } from "../../core/context.ts";
import { unlessRefused } from "../../core/errors.ts";
import { publicAddress } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import type { Store } from "../../core/store.ts";

/** The signed-in buyer; nothing if the session has expired or belongs to another company. */
export function buyerOf(context: Context): PortalUserJson | undefined {
  const { store, orgId, caller } = context;
  if (!caller.token || !isPortalOpen(store, orgId)) return undefined;
  const session = unlessRefused(() => readCustomerSession(store, caller.token!));
  return session?.orgId === orgId ? session.customer : undefined;
}

/** Whether the store sells only to accounts. Without a portal nobody can have one, so it does not apply. */
export const needsAccount = (context: Context, store?: EcommerceJson): boolean =>
  store?.checkout?.allowGuestCheckout === false && isPortalOpen(context.store, context.orgId);

/**
 * Fills in the checkout from the account and the person record linked to it. The record's name
 * goes before the account's, while email and document come from the account. Of several contacts
 * and addresses the first is taken; without a linked person these stay empty.
 */
function personOf(context: Context, { personId, name, email, cpfCnpj }: PortalUserJson): CheckoutPersonJson {
  const { name: known, contacts = [], address = [] } = (personId && context.records(PersonSchema).find(personId)) || {};
  const [home = {}] = address;
  return {
    nome: known || name,
    email,
    cpfCnpj,
    telefone: contacts[0]?.phone,
    endCep: home.zipCode,
    endEndereco: home.address,
    endNumero: home.number,
    endBairro: home.neighborhood,
    endCidade: home.city,
    endUf: home.state,
  };
}

/**
 * Gives one of three answers: a signed-in buyer gets his data and cards, a shop without an open
 * portal gets nothing about accounts, and other visitors get the page where they can sign in.
 */
export function accountData(context: Context, store: EcommerceJson | undefined) {
  const buyer = buyerOf(context);
  if (buyer) return { hasAccounts: true, account: personOf(context, buyer), savedCards: cardsOf(context, buyer) };
  if (!isPortalOpen(context.store, context.orgId)) return {};
  const { identification, portalSlug } = context.orgs.get(context.orgId);
  const accountPage = publicAddress(
    identification && portalSlug ? `/p/${identification}/${portalSlug}` : "/portal/login",
  );
  return { hasAccounts: true, needsAccount: needsAccount(context, store), accountPage };
}

// --- Cards saved at the gateway: only their harmless data, never numbers or codes

const CARDS = "gateway.SavedCards";
/**
 * New cards go in front, so the one saved longest ago drops out when an eleventh comes.
 */
const MOST_CARDS = 10;

/**
 * The holder's name is kept for use on the server and taken off before cards are listed for the
 * buyer.
 */
interface KeptCard extends SavedCardJson {
  holderName: string;
}

const keptCards = (store: Store, orgId: string, customerId: string) =>
  (store.get(CARDS, orgId, customerId)?.data.cards ?? []) as unknown as KeptCard[];
/**
 * Replaces the buyer's whole list, so callers must pass the cards that are to stay as well.
 */
const keep = ({ store, orgId }: Context, { id = "" }: PortalUserJson, cards: readonly KeptCard[]) =>
  void store.put(CARDS, orgId, { id, data: { cards } as unknown as JsonObject });
/**
 * Months count from 0 in a Date and from 1 on a card, so this is the first day after the card's
 * last month: 5/2030 gives 1 June 2030, and 12/2030 gives 1 January 2031. Without month and year
 * the date lies in 1900, and the card is not valid.
 */
const isValid = ({ expMonth = 0, expYear = 0 }: SavedCardJson) => new Date(expYear, expMonth, 1).getTime() > Date.now();

/**
 * Expired cards are left out when read, but stay in the store.
 */
const cardsOf = ({ store, orgId }: Context, { id = "" }: PortalUserJson): SavedCardJson[] =>
  keptCards(store, orgId, id)
    .filter(isValid)
    .map(({ holderName: _, ...card }) => card);

/** Saves a card, once. */
export function saveCard(context: Context, buyer: PortalUserJson, card: Omit<KeptCard, "id">): void {
  // The number isn't kept, so brand, last digits, expiry and the integration's key together decide
  // whether it is the same card.
  const isSame = (one: KeptCard) =>
    (["brand", "lastFourDigits", "expMonth", "expYear", "integrationPublicKey"] as const).every(
      (name) => one[name] === card[name],
    );
  const others = keptCards(context.store, context.orgId, buyer.id!).filter((one) => !isSame(one));
  // A card saved again replaces its older copy and gets a new id, so the former id is no longer
  // found. Company and buyer are written into the id, as in "loja:42:" and a random part, for
  // findSavedCard to read back.
  keep(
    context,
    buyer,
    [{ ...card, id: [context.orgId, buyer.id, randomBytes(18).toString("base64url")].join(":") }, ...others].slice(
      0,
      MOST_CARDS,
    ),
  );
}

export const forgetCard = (context: Context, buyer: PortalUserJson, cardId: string): void =>
  keep(
    context,
    buyer,
    keptCards(context.store, context.orgId, buyer.id!).filter(({ id }) => id !== cardId),
  );

/**
 * Needs no signed-in buyer: the id itself says in whose list to look. The whole id is then
 * compared, so the random part must match too. An expired card counts as not found.
 */
export function findSavedCard(store: Store, cardId: string): { card: KeptCard; customerId: string } | undefined {
  const [orgId = "", customerId = ""] = cardId.split(":");
  const card = keptCards(store, orgId, customerId).find(({ id }) => id === cardId);
  return card && isValid(card) ? { card, customerId } : undefined;
}
