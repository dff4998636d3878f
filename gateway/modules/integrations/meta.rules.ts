/** Simulates Meta's lists of pages and pixels, which the browser loads. */
import { Refusal } from "../../core/errors.ts";
import { clientSettings } from "../../core/pages.ts";
import { path } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { choicesOf } from "./providerAccounts.ts";
import { accountBehind } from "./signIns.ts";

// The routes below are registered without the `/api` prefix that this address carries.
clientSettings.metaGraphUrl = "/api/public/meta";

/**
 * Each list goes through this check, so a token with no account behind it is refused with 401
 * before any list is built. A missing token is looked up as an empty string, not as the text
 * "undefined".
 */
function accountOf(store: Store, token: unknown): string {
  const account = accountBehind(store, String(token ?? ""));
  if (!account) throw new Refusal(401, "190", "O acesso à conta da Meta terminou.");
  return account;
}

const listOf = (service: string, store: Store, token: unknown) =>
  choicesOf(service, accountOf(store, token)).map(({ values = {} }) => values);

path(
  "GET",
  "/public/meta/me/accounts",
  ({ access_token: token }, { store }) => ({ data: listOf("facebook", store, token) }),
  { public: true },
);
path(
  "GET",
  "/public/meta/me/businesses",
  ({ access_token: token }, { store }) => ({
    data: listOf("metapixel", store, token).map(({ businessId, businessName }) => ({
      id: businessId,
      name: businessName,
    })),
  }),
  { public: true },
);
// The `id` in the path is matched against `businessId`: 501 gives the pixel 9501, while a business
// of another account gives an empty list instead of an error.
path(
  "GET",
  "/public/meta/{id}/adspixels",
  ({ id, access_token: token }, { store }) => ({
    data: listOf("metapixel", store, token)
      .filter(({ businessId }) => businessId === id)
      .map(({ pixelId, pixelName }) => ({ id: pixelId, name: pixelName })),
  }),
  { public: true },
);
