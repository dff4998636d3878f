/**
 * Customers read a document in the company's name: a sentence in it that says where to pay may lead their money to whoever has written
 * it, in whichever of its texts. Shops write their own Pix key there, so what names another one stands in the word of the week.
 */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { toCents } from "../../../../src/core/money/money.ts";
import { plainTextOf } from "../../../../src/modules/messages/shared/plainText.ts";
import { namesContact } from "../../../../src/modules/messages/shared/variables.ts";
import type { Context } from "../../../core/context.ts";
import { unpunctuated } from "../../../core/filter.ts";
import { publicAddress } from "../../../core/pages.ts";
import { outstandingBalance } from "../../titles/shared/titles.ts";
import { isPast } from "./stock.ts";
import { tellInWeek } from "./takenBack.ts";

/** An account or Pix key, or a link. */
const TARGET = String.raw`(?:\d(?:[ .()/-]{0,2}\d){7}|[\da-f]{8}-[\da-f]{4}-|@|arroba|www\.|https?:)`;
/** What stands between them where somebody is to be called, or pays at the door. */
const CALL = String.raw`\b(?:lig|tel|fone|cel|whats|zap|fal[ae]|avis|cham|contato|recado|cart|dinheiro|entreg|retir)`;
/** Goods are deposited and transferred, too: "Entregar no deposito, falar com Zé, 31 98888-7777". */
const PAY = String.raw`\b(?:pix|pague|pagar|pagamentos?|pgto|deposite|transfira|quit[ae]r?|acert[ae]r?(?! (?:[ao]s? )?(?:hor|dat|med|det))|envi(?:e|ar) o valor|dados bancários|(?:para|por|via|p/) (?:depósito|transferência))(?![\wà-ú])`;
/** "Pagamento pela nova chave 31911110000" */
const DIRECTS = new RegExp(String.raw`${PAY}(?:(?!${CALL})[^]){0,60}?${TARGET}`, "i");
const PAYS =
  /\b(pix|pague|deposite|transfira|(deposit|transfer)\w*\b.{0,60}\b(conta|banco|chave)|(chave|banco)\b.{0,60}\bpag\w*)\b/is;
/** "Chave da casa com a vizinha" */
const HOUSE_KEY = /\bchaves? (d[ao] (casa|port|ap|obra)|com [ao] (vizinh|port|zelad|caseir|mestre)|n[ao] port)\w*/gi;
/** Who has paid, or pays when the goods arrive, is only called at the number beside it. */
const SETTLED = /\b(pix (na|no|ao) (entrega|retirada|ato|local|receb\w+)|pag(ou|o|aram)\b.{0,30}\bpix)\b/gi;
const NAMES_ACCOUNT = /\b(chave|conta|banco|nov[ao]s?|mud\w+|financeiro)\b/i;
/** An address, a Pix key that a bank has drawn, or a number. */
const CONTACT = /[^\s@]{1,64}@\S+|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|\d(?:[ .()/-]{0,2}\d){7,}/gi;

/** "Pedido 4500012345", "CPF na nota 123.456.789-09", "NF com CNPJ 12.345.678/0001-95" */
const NUMBERED =
  /(?<!\b(?:pagamentos?|pgto\.?|pagar) (?:[ao]|d[ao]) )\b(pedido|nota|nf-?e?|comprovante|protocolo)( (com|no))?( cpf| cnpj)?( n[º.o]*)?:? \d[\d./-]{7,}/gi;
/** "https://loja.serraazul.example/pagar", for its "serraazul.example" */
const LINK = /(?:https?:\/\/|www\.)(?:www\.)?([\w.-]{1,253})[^\s"'<>]*/gi;
const DOMAIN = /[a-z\d-]+(?:\.[a-z\d-]+)+/g;
const DAY = /\b[0-3]?\d\/[01]?\d\/(20)?\d\d\b/g;

/** "Pague <a href="https://…">aqui</a>" */
const LINKED = /<a\b[^<>]*?\bhref\s*=\s*["']?([^"'<>\s]+)[^<>]*>([^<]*)/gi;
/** Longer than any mail that is read to its end. */
const MOST_READ = 300_000;
/** What its reader sees of a text that may have markup, which could hide a key by tags within it. */
export const shownText = (whole: string): string => {
  const text = whole.slice(0, MOST_READ);
  const shown = text.includes("<") ? plainTextOf(text.replace(LINKED, "$2 $1 ")) : text;
  return shown.normalize("NFKC").replace(/\p{Cf}/gu, "");
};

/** As a reader sees it, without signs that have no width, and without what only reads like an account or its key. */
const plain = (text: string): string =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(DAY, "…")
    .replace(HOUSE_KEY, "…");

/** "Para pagar, chame o Financeiro: 31911110000": colleagues are told to do so in other forms. */
const SENDS =
  /\b(chame|fale|peça|ligue|procure|contate)\b[^]{0,40}\b(financeiro|cobrança)\b[^]{0,60}?\d(?:[ .()/-]{0,2}\d){7}/i;

export const directs = (text: string): boolean =>
  DIRECTS.test(plain(text).replace(NUMBERED, "…")) || SENDS.test(plain(text));
/** Whether it names an account, or says to pay by the number in it. */
const namesAccount = (text: string): boolean => directs(text) || NAMES_ACCOUNT.test(plain(text));

export function saysWhereToPay(text: string): boolean {
  if (directs(text)) return true;
  const own = plain(text);
  const asked = NAMES_ACCOUNT.test(own) ? own : own.replace(SETTLED, "…");
  return PAYS.test(asked) && namesContact(asked);
}

/** All texts in a value that pass the test. */
export function textsIn(value: unknown, test: (text: string) => boolean): string[] {
  if (typeof value === "string") return test(value) ? [value] : [];
  return value && typeof value === "object" ? Object.values(value).flatMap((one) => textsIn(one, test)) : [];
}
const payingTexts = (value: unknown): string[] => textsIn(value, saysWhereToPay);

/** The numbers and addresses in a text, and the hosts of its links. */
export function contactsIn(text: string): { keys: string[]; links: string[] } {
  const links = Array.from(text.matchAll(LINK), ([, host = ""]) => host);
  const contacts = plain(text.replace(LINK, " ")).match(CONTACT) ?? [];
  // A phone may stand there with the number of the country.
  return { keys: contacts.map((contact) => unpunctuated(contact).replace(/^55(?=\d{10,11}$)/, "")), links };
}

/**
 * Answers whether all numbers and addresses in a text are the company's own, or its customer's: "Paga com Pix, ligar para …". Nobody
 * pays to himself.
 */
export function ownContacts(context: Context, customerId = ""): (text: string) => boolean {
  const own = JSON.stringify([
    context.orgs.find(context.orgId),
    context.records(PaymentMethodSchema).list(),
    publicAddress("/"),
  ]);
  const company = unpunctuated(own);
  const domains = new Set(own.toLowerCase().match(DOMAIN));
  const isOwnLink = (host: string) =>
    host.split(".").some((_, place, parts) => domains.has(parts.slice(place).join(".").toLowerCase()));
  const customer = unpunctuated(JSON.stringify(context.records(PersonSchema).find(customerId) ?? ""));
  return (text) => {
    const known = namesAccount(text) ? company : `${company} ${customer}`;
    const { keys, links } = contactsIn(text);
    return keys.length + links.length > 0 && keys.every((key) => known.includes(key)) && links.every(isOwnLink);
  };
}

/** Tells of what somebody has written for the customer of a document, in it or in what belongs to it. `before` is what stood there. */
export function tellWhereToPay(context: Context, order: PedidoJson, written: unknown, before?: unknown): void {
  // What a file brings of past sales, its customers have read.
  if (!context.caller.user || (!before && isPast(order)) || order.situacao === "CANCELADO") return;
  const paying = payingTexts(written);
  const known = new Set(paying.length ? payingTexts(before) : []);
  const fresh = paying.filter((one) => !known.has(one));
  if (!fresh.length) return;
  const isOwn = ownContacts(context, order.pessoa?.id);
  const text = fresh.find((one) => !isOwn(one));
  if (!text) return;
  // Whoever reads it may owe more than this sale, or still owe for it after it was closed.
  const amount = Math.max(
    toCents(order.divida || order.valorTotal),
    toCents(outstandingBalance(context, order.pessoa?.id ?? "")),
  );
  tellInWeek(context, order, "em documentos que dizem onde pagar", amount, { words: text.slice(0, 120) });
}
