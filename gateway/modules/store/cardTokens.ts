/**
 * Tokenises cards in the payer's browser. The number is sent only to this service, and not stored; harmless data of the card are kept for an
 * hour.
 */
import { randomBytes } from "node:crypto";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import type { Store } from "../../core/store.ts";
import { withConnection } from "../pos/shared/connection.ts";
import type { CardFacts } from "../pos/shared/charging.ts";
import { findSavedCard } from "./buyers.ts";

/**
 * Exchanges card data, typed or saved, for a random id that stands for the card for one hour. Both
 * ways of making a token check the integration's key before anything else, then their own input,
 * and end in keepToken, which clears expired tokens and stores the new one. cardOfToken leads back
 * from the id to the card and checks the age again, because an expired token stays in the store
 * until another one is made.
 */
const TOKEN = "gateway.CardToken";
const HOUR = 3_600_000;

interface Card extends Omit<CardFacts, "deviceId"> {
  /** Owner of the saved card, who alone can use it. */
  customerId?: string;
}

/**
 * Luhn check over 13 to 19 digits. Counted from the right, digits at odd indexes are doubled, and
 * the table holds the digit sum of the result: 8 becomes 16, so 7. For a 4 followed by fifteen 1s
 * the sum is 8 + 7 × 2 + 8 × 1 = 30, which divides by 10 and passes.
 */
const isCardNumber = (digits: string): boolean =>
  /^\d{13,19}$/.test(digits) &&
  [...digits]
    .reverse()
    .reduce(
      (sum, digit, index) => sum + (index % 2 ? [0, 2, 4, 6, 8, 1, 3, 5, 7, 9][Number(digit)] : Number(digit)),
      0,
    ) %
    10 ===
    0;

const brandOf = (digits: string): string =>
  digits.startsWith("4") ? "visa" : /^5[1-5]|^2[2-7]/.test(digits) ? "master" : /^3[47]/.test(digits) ? "amex" : "elo";

const refusal = (message: string) => new Refusal(400, "INVALID_CARD", message, [], { error: "bad_request" });

/** Refuses a key that belongs to no payment method or integration. */
function demandKey(store: Store, key: string): void {
  // An empty key ends here, before it could equal an empty publicKey. The request doesn't say
  // which company it is for, so the credit card methods of all are searched until one matches.
  const isKnown =
    key &&
    new Context(store).orgs.list().some(({ id: orgId }) => {
      const context = new Context(store, { orgId });
      return context
        .records(PaymentMethodSchema)
        .list({ match: { tipoPagamento: "CARTAO CREDITO" } })
        .some((method) => withConnection(context, method)?.integration?.publicKey === key);
    });
  if (!isKnown) throw refusal("A chave pública do gateway não é válida.");
}

interface TypedCard {
  key: string;
  number: string;
  holder: string;
  month: number;
  year: number;
  code: string;
}

export function makeCardToken(
  store: Store,
  { key, number, holder, month, year, code }: TypedCard,
): { id: string; card: Card } {
  demandKey(store, key);
  const digits = onlyNumber(number);
  if (!isCardNumber(digits)) throw refusal("Confira o número do cartão.");
  // The ranges are negated as a whole so that NaN, for which every comparison is false, is refused
  // too.
  if (!(month >= 1 && month <= 12) || !(year >= 2000 && year < 2100)) throw refusal("Confira a validade do cartão.");
  if (!/^\d{3,4}$/.test(code)) throw refusal("Confira o código de segurança.");
  if (!holder.trim()) throw refusal("Informe o nome como está no cartão.");
  // The full number and the security code end here: of the number only the last four digits and
  // the brand go on.
  return keepToken(store, {
    holderName: holder.trim().slice(0, 100),
    lastFourDigits: digits.slice(-4),
    brand: brandOf(digits),
    expMonth: month,
    expYear: year,
  });
}

/** Token for a saved card; the security code proves that the payer has it. */
export function makeSavedCardToken(
  store: Store,
  { key, cardId, code }: { key: string; cardId: string; code: string },
): { id: string; card: Card } {
  demandKey(store, key);
  const saved = findSavedCard(store, cardId);
  // A card that wasn't found gives undefined, which differs from the key, so it gets the same
  // refusal as a card saved under another integration.
  if (saved?.card.integrationPublicKey !== key)
    throw refusal("Este cartão não está mais guardado. Digite o cartão de novo.");
  if (!/^\d{3,4}$/.test(code)) throw refusal("Confira o código de segurança.");
  const { holderName, lastFourDigits = "", brand = "", expMonth = 0, expYear = 0 } = saved.card;
  return keepToken(store, { holderName, lastFourDigits, brand, expMonth, expYear, customerId: saved.customerId });
}

function keepToken(store: Store, card: Card): { id: string; card: Card } {
  const id = randomBytes(18).toString("base64url");
  store.transaction(() => {
    // Expired tokens go first, oldest first, up to the first one still valid. The oldest is read
    // anew in each round, since the last one was just removed.
    for (
      let oldest = store.oldest(TOKEN, "");
      oldest && Number(oldest.data.at) < Date.now() - HOUR;
      oldest = store.oldest(TOKEN, "")
    )
      store.remove(TOKEN, "", oldest.id);
    store.put(TOKEN, "", { id, data: { at: Date.now(), card: card as unknown as JsonObject } });
  });
  return { id, card };
}

export function cardOfToken(store: Store, token: string): Card {
  const kept = store.get(TOKEN, "", token)?.data;
  if (!kept || Number(kept.at) < Date.now() - HOUR)
    throw invalid("Os dados do cartão venceram. Digite o cartão de novo.", "card.token");
  return kept.card as unknown as Card;
}
