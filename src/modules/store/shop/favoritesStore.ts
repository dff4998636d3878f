/** Hearts of this browser, without an account. */
import { defineStore } from "pinia";
import { computed, ref, shallowRef } from "vue";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { FavoritesResponseJson, StoreFavoriteJson, StoreItemJson } from "#schema/ecommerce/store_pb.js";
import { ask, failureText } from "./api";
import { getOrCreateDeviceId } from "./visitorData";
import { isEmail, onlyNumber } from "@/core/format/text";

export { getOrCreateDeviceId };

const CONTACT = "ecommerce_favorite_contact";

interface Favorite {
  id: string;
  productId: string;
  productName: string;
  productImage: string;
  productPrice: number;
  favoritedAt: string | null;
  addedAt: string | null;
  active: boolean;
  email: string;
  phone: string;
}

type Loose = Partial<Favorite> & { priceWhenAdded?: number };

/**
 * Brings server records and local ones to one shape. Either date fills both date fields, the price
 * falls back to `priceWhenAdded` and then 0, and a record counts as active unless it says false
 * outright.
 */
export function normalizeFavorite(record: Loose | StoreFavoriteJson): Favorite {
  const {
    id = "",
    productId = "",
    productName = "",
    productImage = "",
    productPrice,
    priceWhenAdded,
    favoritedAt,
    addedAt,
    active,
    email = "",
    phone = "",
  } = record as Loose;
  const at = favoritedAt ?? addedAt ?? null;
  return {
    id,
    productId,
    productName,
    productImage,
    productPrice: Number(productPrice ?? priceWhenAdded) || 0,
    favoritedAt: at,
    addedAt: at,
    active: active !== false,
    email,
    phone,
  };
}

type Product = StoreItemJson & { Id?: string; name?: string; price?: number };

export const favoriteFromProduct = (product: Product): Favorite =>
  normalizeFavorite({
    productId: product.id ?? product.Id,
    productName: product.nome ?? product.name,
    productImage: product.primaryMedia?.url,
    productPrice: Number(product.valorUnitario ?? product.price) || 0,
    favoritedAt: new Date().toISOString(),
  });

/**
 * Formats while the visitor types, so partial input works too: "11" stays bare, "1133" gives "(11)
 * 33", "1133334444" gives "(11) 3333-4444" and "11987654321" gives "(11) 98765-4321". Digits
 * beyond eleven are cut.
 */
export function formatPhoneMask(text: string): string {
  const digits = onlyNumber(text).slice(0, 11);
  if (digits.length <= 2) return digits;
  const [area, rest] = [digits.slice(0, 2), digits.slice(2)];
  if (digits.length <= 6) return `(${area}) ${rest}`;
  // Only the eleventh digit moves the hyphen, from after four digits to after five.
  const middle = digits.length === 11 ? 5 : 4;
  return `(${area}) ${rest.slice(0, middle)}-${rest.slice(middle)}`;
}

export const isValidEmail = (text: string): boolean => isEmail(text.trim());
export const isValidPhone = (text: string): boolean => onlyNumber(text).length >= 10;

/** Stores of several companies may share an address: only the one that was given the contact is told it. */
const noContact = { email: "", phone: "", orgId: "" };
/**
 * Spreading over `noContact` gives an empty string for any field that the stored object lacks.
 * Broken JSON or forbidden storage counts as no contact.
 */
function readContact(): typeof noContact {
  try {
    return { ...noContact, ...(JSON.parse(localStorage.getItem(CONTACT) ?? "{}") as object) };
  } catch {
    return noContact;
  }
}

export const useFavoritesStore = defineStore("storeFavorites", () => {
  const storeSlug = ref("");
  const orgId = ref("");
  const customerId = ref("");
  const favorites = shallowRef<Favorite[]>([]);
  const contact = ref(readContact());
  const ids = computed(() => new Set(favorites.value.map(({ productId }) => productId)));
  /** The products behind the hearts, as they are sold now. */
  const items = shallowRef(new Map<string, StoreItemJson>());
  /** Why the hearts are not known: nobody shall think that there are none. */
  const error = ref("");

  // Number of the latest change. `toggle` and `shareContact` raise it, `loadFavorites` only notes
  // it; an answer is taken only if no newer change has begun since, or it would undo a heart just
  // touched.
  let turn = 0;
  function take({ favorites: list = [] }: FavoritesResponseJson): void {
    favorites.value = list.map(normalizeFavorite);
    // Entries without `item` stay among the favourites but get no product here.
    items.value = new Map(list.flatMap(({ productId = "", item }) => (item ? [[productId, item]] : [])));
    error.value = "";
  }

  async function loadFavorites(): Promise<void> {
    if (!storeSlug.value) return;
    const mine = turn;
    try {
      const answer = await ask(calls.favorites, { slug: storeSlug.value, deviceId: customerId.value });
      // A heart that was touched meanwhile brings the newer list.
      if (mine === turn) take(answer);
    } catch (failure) {
      // The former list is left as it was; `error` tells that it could not be refreshed.
      console.error("Os favoritos não vieram:", failure);
      if (mine === turn) error.value = failureText(failure);
    }
  }

  /** Sends changes one after the other, so that the last tap on a heart counts. */
  let queue: Promise<unknown> = Promise.resolve();
  // Returns the outcome of this one change, failure included, while the queue behind it goes on in
  // any case.
  function send(
    productId: string,
    active: boolean,
    given?: { email: string; phone: string },
  ): Promise<FavoritesResponseJson> {
    // Store and visitor are fixed at the tap, not when the queue gets to it, so a change made
    // while waiting does not send the heart elsewhere.
    const place = { slug: storeSlug.value, deviceId: customerId.value };
    const sent = queue.then(async () => {
      // Read only when its turn comes, so a contact that an earlier entry in the queue has just
      // stored is already sent along.
      const { email, phone } = given ?? (contact.value.orgId === orgId.value ? contact.value : noContact);
      const answer = await ask(calls.setFavorite, { ...place, productId, active, email, phone }, { skipDedup: true });
      // Stored only after the server took it; a refused contact is not remembered.
      if (given) setContact(email, phone);
      return answer;
    });
    // Swallows the failure for the queue alone. Without this, one refused change would reject all
    // that follow.
    queue = sent.catch(() => undefined);
    return sent;
  }

  /** Optimistic update: the heart changes at once, and back if the server refuses. */
  async function toggle(product: StoreItemJson): Promise<void> {
    // Kept for the way back; the list is replaced and never changed in place, so this reference
    // stays as it was.
    const before = favorites.value;
    const active = !ids.value.has(product.id!);
    const mine = ++turn;
    favorites.value = active
      ? [favoriteFromProduct(product), ...before]
      : before.filter(({ productId }) => productId !== product.id);
    // A shallow ref notices only a new Map, hence the copy. The product stays in it when the heart
    // is removed.
    items.value = new Map(items.value).set(product.id!, product);
    if (!storeSlug.value) return;
    try {
      const answer = await send(product.id!, active);
      if (mine === turn) take(answer);
    } catch (failure) {
      console.error("O favorito não foi guardado:", failure);
      // A newer tap has set the list since, and restoring the older one would overwrite it.
      if (mine !== turn) return;
      // `before` may itself contain a tap that was not confirmed yet, so the server's list is
      // fetched as well.
      favorites.value = before;
      void loadFavorites();
    }
  }

  /** Remembers the contact here; the server gets it with the next favourite, or by `shareContact`. */
  function setContact(email: string, phone: string): void {
    // The company's id is stored along with it, as `send` gives the contact only to the company
    // that matches.
    contact.value = { email, phone, orgId: orgId.value };
    try {
      localStorage.setItem(CONTACT, JSON.stringify(contact.value));
    } catch {
      // Holds for this visit.
    }
  }
  // The contact travels with a favourite, so the first one is sent again as active; the list must
  // not be empty. Unlike `toggle`, a failure goes to the caller.
  async function shareContact(email: string, phone: string): Promise<void> {
    const mine = ++turn;
    const answer = await send(favorites.value[0]!.productId, true, { email, phone });
    if (mine === turn) take(answer);
  }
  return {
    storeSlug,
    orgId,
    customerId,
    favorites,
    items,
    error,
    contact,
    loadFavorites,
    shareContact,
    toggle,
    setContact,
    isFavorite: (id = "") => ids.value.has(id),
    setStoreSlug: (slug: string) => void (storeSlug.value = slug),
    setOrgId: (id: string) => void (orgId.value = id),
    setCustomerId: async (id: string) => void (customerId.value = id),
  };
});
