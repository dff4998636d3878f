/** Simulates the tokenisation services of the gateways. */
import { clientSettings } from "../../core/pages.ts";
import { path } from "../../core/rules.ts";
import { makeCardToken, makeSavedCardToken } from "./cardTokens.ts";

// Set when the module is loaded, so that pages send card data to the two routes below. The
// addresses carry the /api prefix, which the routes themselves are declared without.
clientSettings.mercadoPagoUrl = "/api/public/tokenizador/mercadopago";
clientSettings.pagarmeUrl = "/api/public/tokenizador/pagarme";

path(
  "POST",
  "/public/tokenizador/mercadopago/v1/card_tokens",
  (body, { store }) => {
    const {
      public_key: key,
      card_number: number,
      cardholder,
      security_code: code,
      expiration_month: month,
      expiration_year: year,
    } = body as Record<string, unknown>;
    const holder = String((cardholder as { name?: string } | undefined)?.name ?? "");
    // A card id means that a saved card is used again: then only the key, the id and the security
    // code are passed on, and number, holder and expiry are ignored. Without it a token is made
    // from the typed card.
    const cardId = String((body as { card_id?: unknown }).card_id ?? "");
    const { id, card } = cardId
      ? makeSavedCardToken(store, { key: String(key ?? ""), cardId, code: String(code ?? "") })
      : makeCardToken(store, {
          key: String(key ?? ""),
          number: String(number ?? ""),
          holder,
          month: Number(month),
          year: Number(year),
          code: String(code ?? ""),
        });
    // The reply names the card by its last four digits, brand and expiry; the full number and the
    // code aren't sent back.
    return {
      id,
      last_four_digits: card.lastFourDigits,
      payment_method_id: card.brand,
      expiration_month: card.expMonth,
      expiration_year: card.expYear,
    };
  },
  { public: true, query: ["public_key"] },
);

// Does the same as the route above with other names: the key is called appId, and the card's
// fields lie in an object of their own.
path(
  "POST",
  "/public/tokenizador/pagarme/core/v5/tokens",
  (body, { store }) => {
    const { appId: key, card: typed } = body as { appId?: string; card?: Record<string, unknown> };
    // A request without a card is read as an empty one, so the fields become empty text instead of
    // failing here.
    const { number, holder_name: holder, exp_month: month, exp_year: year, cvv } = typed ?? {};
    // The year may come with two digits or four, and both 30 and 2030 give 2030. As above, an id
    // in the card selects the saved one.
    const { id, card } = typed?.id
      ? makeSavedCardToken(store, { key: String(key ?? ""), cardId: String(typed.id), code: String(cvv ?? "") })
      : makeCardToken(store, {
          key: String(key ?? ""),
          number: String(number ?? ""),
          holder: String(holder ?? ""),
          month: Number(month),
          year: 2000 + (Number(year) % 100),
          code: String(cvv ?? ""),
        });
    return {
      id,
      type: "card",
      card: {
        last_four_digits: card.lastFourDigits,
        brand: card.brand,
        exp_month: card.expMonth,
        exp_year: card.expYear,
      },
    };
  },
  { public: true, query: ["appId"] },
);
