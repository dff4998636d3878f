/**
 * "Pode fazer o Pix na chave …": a message in the company's name may lead its reader's money to whoever has written it. Shops send their own
 * key and links every day, and not all of them have registered these: the word of the week has each place to pay once.
 */
import { countText } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { countOfDay, shorten } from "../../../core/dayNotices.ts";
import { unpunctuated } from "../../../core/filter.ts";
import { defineEvent } from "../../../core/notifications.ts";
import { contactsIn, ownContacts, saysWhereToPay, shownText, textsIn } from "./payees.ts";

const permission = "sistema.usuario.altera";
const event = defineEvent({
  key: "comunicacao.mensagem.pagamento",
  name: "Mensagens que dizem onde pagar",
  description: "Para onde um colega pediu que clientes pagassem, se não é uma chave ou um endereço da empresa",
  group: "vendas",
  permission,
});

/** What banks make of a key for copying, with many other figures. */
const PIX_CODE = /000201[^]{20,500}?6304[\da-f]{4}/gi;
function keyIn(code: string): string {
  const [, length, rest = ""] = /br\.gov\.bcb\.pix01(\d\d)([^]*)/i.exec(code) ?? [];
  return rest.slice(0, Number(length));
}
/** The line of a boleto names no account that its reader could know again. */
const isBoleto = (key: string): boolean => /^\d{15,}$/.test(key);

export function tellToldToPay(context: Context, written: string, to: readonly string[]): void {
  if (!context.caller.user || context.can(permission)) return;
  const text = shownText(written).replaceAll(PIX_CODE, (code) => ` ${keyIn(code)} `);
  if (!saysWhereToPay(text)) return;
  const { keys, links } = contactsIn(text);
  const [readers, isOwn] = [unpunctuated(to.join(" ")), ownContacts(context)];
  const places = [...keys.filter((key) => !isBoleto(key)), ...links.map((host) => `https://${host}`)];
  // His own number may stand there for money that he gets back.
  const place = places.find((one) => !readers.includes(one) && !isOwn(one));
  if (!place) return;
  const titleOf = (count: number) =>
    `${context.user.name} pediu pagamento em ${place} a ${countText(count, "cliente", "clientes")} hoje`;
  const names = to.map((address, index) => (index ? address : `${address}, "${shorten(text.trim(), 120)}"`));
  countOfDay(context, event, { about: place, names, titleOf, callsFrom: Infinity, leastOfWeek: 1, isHabit: true });
}

/** So long is no paper for a customer. */
const MOST_DATA = 300_000;

/** What a file says of paying that is drawn from somebody's own data, as JSON. */
export function payingTextsIn(data: string): string[] {
  if (!data || data.length > MOST_DATA) return [];
  return textsIn(JSON.parse(data), saysWhereToPay);
}
