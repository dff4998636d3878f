/**
 * Orders that are paid at the counter or at the door. They hold goods for which nobody has paid, so that a stranger could
 * empty the store for everybody: each is a cart until its buyer has shown that he exists, and one network address has few.
 */
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isEmail } from "../../../src/core/format/text.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { sendMail, shortGreeting } from "../../core/outbox.ts";
import type { Store } from "../../core/store.ts";
import { isHuman } from "../identity/shared/humanCheck.ts";
import { orderFromCart } from "../orders/shared/carts.ts";
import { orders } from "../orders/shared/orders.ts";
import { CONFIRMED, keepVisit, visitOf, waitingText } from "./checkout.ts";

const PURPOSE = "store-order";
const KIND = "gateway.UnpaidOrder";
const MOST = 3;
const HOUR = 3_600_000;
/** The link is good for so long; the cart stays a cart, and may be paid in any other way meanwhile. */
const HOURS = 24;

/** How many orders of the visitor's network address nobody has paid. */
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

/** Refuses a further one; from the second on, a person has to ask for it. */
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

/** The cart becomes an order, and its goods are put aside. */
export function placeOrder(context: Context, cartId: string): string {
  orderFromCart(context, cartId, (order) =>
    keepVisit(context, order.id!, { ...visitOf(context, cartId), offline: CONFIRMED, waitsFor: "" }),
  );
  return CONFIRMED;
}

/** Sends the link that makes an order of the cart. What the page says until then is answered. */
export function askBuyer(context: Context, { storeInfo, storeSlug }: EcommerceJson, cart: PedidoJson): string {
  const { id = "", pessoa: { email = "", nome } = {} } = cart;
  const address = email.trim();
  if (!isEmail(address))
    throw invalid("Informe o seu e-mail: enviamos a ele o link que confirma o pedido.", "pessoa.email");
  const message = waitingText(address);
  // A second tap, or a second try after a lost answer.
  if (visitOf(context, id).waitsFor === address) return message;
  keepVisit(context, id, { offline: message, waitsFor: address });
  const token = makeLink(context, PURPOSE, { id }, { days: HOURS / 24, same: id, to: address });
  const name = storeInfo?.storeName ?? "Loja";
  sendMail(context, {
    to: address,
    subject: `${name}: confirme o seu pedido`,
    text: `${shortGreeting(nome)}!\n\nAlguém fez com este e-mail um pedido para pagar na retirada ou na entrega. Se foi você, confirme: só então separamos os itens.\n\nSe não foi, ignore esta mensagem. O link vale por ${HOURS} horas.`,
    action: { text: "Confirmar o pedido", path: `/loja/${storeSlug}/pedido/${id}?confirma=${token}` },
  });
  return message;
}

/** The cart whose buyer has opened his link. */
export const openOrderLink = (store: Store, token?: string): { orgId: string; id: string } => {
  const { context, data } = openLink<{ id: string }>(store, PURPOSE, token);
  return { orgId: context.orgId, id: data.id };
};
