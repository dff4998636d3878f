/**
 * Orders to be paid at the pickup or on delivery. They reserve unpaid goods, so strangers could empty the store: the buyer must confirm each by
 * e-mail, and a network address can have only a few.
 */
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isEmail } from "../../../src/core/format/text.ts";
import { demandPace, forgetPace } from "../../core/access/attempts.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { sendMail, shortGreeting } from "../../core/outbox.ts";
import type { Store } from "../../core/store.ts";
import { isHuman } from "../identity/shared/humanCheck.ts";
import { orderFromCart } from "../orders/shared/carts.ts";
import { orders } from "../orders/shared/orders.ts";
import { confirmedText, isFree, waitingText } from "./checkout.ts";
import { keepVisit, visitOf } from "./visits.ts";

const PURPOSE = "store-order";
const KIND = "gateway.UnpaidOrder";
const MOST = 3;
const HOUR = 3_600_000;
/** Hours for which the confirmation link is valid. Meanwhile the cart can still be paid in another way. */
const HOURS = 24;
/** Confirmation links a day for one cart, and for one network address. */
const MOST_MAILS = 10;

/** Number of unpaid orders from the visitor's network address. */
function unpaidFrom(context: Context, exceptId: string): number {
  const { store, orgId, caller } = context;
  const isUnpaid = (cartId: string) => {
    const cart = orders(context).find(cartId);
    const order = cart?.convertidoParaId ? orders(context).find(cart.convertidoParaId) : cart;
    return order?.situacao === "PENDENTE" && !Number(order.valorTotalPago);
  };
  let count = 0;
  for (const { id, data } of store.list(KIND, orgId)) {
    if (Number(data.at) < Date.now() - HOURS * HOUR || !isUnpaid(id)) store.remove(KIND, orgId, id);
    else if (data.ip === (caller.ip ?? "") && id !== exceptId) count++;
  }
  return count;
}

/** Refuses too many unpaid orders; from the second on a captcha is required. */
export function countUnpaid(context: Context, cartId: string, captchaToken?: string): void {
  const { store, orgId, caller } = context;
  const count = unpaidFrom(context, cartId);
  if (count >= MOST)
    throw new Refusal(
      429,
      "TOO_MANY_ATTEMPTS",
      `Já há ${MOST} pedidos seus sem pagamento. Pague um deles, ou pague este agora.`,
    );
  if (count && !store.get(KIND, orgId, cartId) && !isHuman(store, captchaToken))
    throw new Refusal(
      403,
      "CAPTCHA_REQUIRED",
      "Por segurança, marque que você é uma pessoa e confirme o pedido de novo.",
    );
  store.put(KIND, orgId, { id: cartId, data: { ip: caller.ip ?? "", at: Date.now() } });
}

const mailsOf = ({ orgId }: Context, sender: unknown): string => `order mails ${orgId} ${String(sender)}`;

const linesOf = ({ produtos = [], servicos = [] }: PedidoJson): string =>
  [...produtos, ...servicos].map(({ id, quantidade }) => `${id} ${quantidade}`).join();

/** Whoever has the cart's address can put goods into it: its buyer confirms what he has seen. */
export function demandAsked(context: Context, cart: PedidoJson): void {
  const { asked } = visitOf(context, cart.id);
  if (asked && asked !== linesOf(cart))
    throw new Refusal(409, "PEDIDO_MUDOU", "Os itens mudaram depois do pedido. Confira-os, e abra o link de novo.");
}

/** Converts the cart into an order, and reserves its goods. */
export function placeOrder(context: Context, cartId: string): string {
  const { store, orgId } = context;
  // A whole office, or all guests in the shop's own network, may order from one address: whoever confirms is no stranger.
  forgetPace(mailsOf(context, store.get(KIND, orgId, cartId)?.data.ip));
  const message = confirmedText(orders(context).get(cartId));
  orderFromCart(context, cartId, (order) =>
    keepVisit(context, order.id!, { ...visitOf(context, cartId), offline: message, waitsFor: "" }),
  );
  return message;
}

/** Sends the confirmation link; answers the message for the page. */
export function askBuyer(context: Context, { storeInfo, storeSlug }: EcommerceJson, cart: PedidoJson): string {
  const { id = "", pessoa: { email = "", nome } = {} } = cart;
  const address = email.trim();
  if (!isEmail(address))
    throw invalid("Informe o seu e-mail: enviamos a ele o link que confirma o pedido.", "pessoa.email");
  const message = waitingText(address);
  // The link was sent already: a double click, or a retry after a lost answer.
  const { waitsFor, asked } = visitOf(context, id);
  if (waitsFor === address && asked === linesOf(cart)) return message;
  // Whoever mistypes his address tries a few; strangers who never asked for them would get the others.
  for (const sender of [id, context.caller.ip])
    demandPace(mailsOf(context, sender), MOST_MAILS, {
      minutes: HOURS * 60,
      text: "Muitos e-mails em um dia. Pague este pedido agora, ou fale com a loja.",
    });
  const waitsUntil = new Date(Date.now() + HOURS * HOUR).toISOString();
  keepVisit(context, id, { offline: message, waitsFor: address, waitsUntil, asked: linesOf(cart) });
  const token = makeLink(context, PURPOSE, { id }, { days: HOURS / 24, same: id, to: address });
  const name = storeInfo?.storeName ?? "Loja";
  sendMail(context, {
    to: address,
    subject: `${name}: confirme o seu pedido`,
    text: `${shortGreeting(nome)}!\n\nAlguém fez com este e-mail um pedido${isFree(cart) ? "" : " para pagar na retirada ou na entrega"}. Se foi você, confirme: só então separamos os itens.\n\nSe não foi, ignore esta mensagem. O link vale por ${HOURS} horas.`,
    action: { text: "Confirmar o pedido", path: `/loja/${storeSlug}/pedido/${id}?confirma=${token}` },
  });
  return message;
}

/** Finds the cart of a confirmation link. */
export const openOrderLink = (store: Store, token?: string): { orgId: string; id: string } => {
  const { context, data } = openLink<{ id: string }>(store, PURPOSE, token);
  return { orgId: context.orgId, id: data.id };
};
