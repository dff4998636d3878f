/** How a cart becomes an order, whoever asks for it: a payment, the buyer who pays at the counter, or the staff. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CHECKOUT_MARK } from "../../../src/modules/orders/shared/deliveryRows.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { termsOf } from "../../../src/modules/orders/shared/limits.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { linkTo } from "./linked.ts";

import { convertCartsBy } from "./shared/carts.ts";
import { copyOf, prepared } from "./shared/documents.ts";
import { changeOrder, createOrder, orders, settled, tellPages, withEvent } from "./shared/orders.ts";
import { seenTogether } from "./shared/seenTotals.ts";

/** Makes the order with the prices, discounts and freight that the buyer saw. Offers of the store need no approval. */
function orderOf(context: Context, cart: PedidoJson): PedidoJson {
  const { id, numero, deviceInfo, transactionsOnline, tracking } = cart;
  // A shallow copy, so that the delete below leaves the cart's own delivery as it was.
  const delivery = cart.delivery && { ...cart.delivery };
  if (delivery?.deliveryInstructions?.startsWith(CHECKOUT_MARK)) delete delivery.deliveryInstructions;
  // The keys after the spread win over what copyOf brings along, so the type and origin are always
  // the order's own.
  const order = prepared(
    context,
    {
      ...copyOf(context, cart, false, { goesOn: true }),
      tipo: "ped",
      delivery,
      deviceInfo: { ...deviceInfo, appType: "APP_TYPE_STORE" },
      origem: "carrinho",
      origemId: id,
      origin: { name: "Carrinho", id, referenceNumber: String(numero ?? "") },
    },
    cart,
  );
  const sold = settled(context, {
    ...order,
    transactionsOnline,
    tracking,
    convertidoDeId: id,
    totalVisto: seenTogether(context, [cart]),
  });
  // The approval takes its terms from the settled order, so it has to come after settled. A cart
  // with liberacaoNecessaria gets none here.
  return cart.liberacaoNecessaria
    ? sold
    : { ...sold, liberacao: { ...termsOf(sold), userName: "Loja virtual", liberadoEm: new Date().toISOString() } };
}

// Creating the order and closing the cart share one transaction, so a failure in either should
// leave neither behind.
convertCartsBy((context, cartId, adopt) =>
  context.transaction(() => {
    const cart = orders(context).get(cartId);
    if (cart.tipo !== "cart") throw invalid(`${documentLabel(cart)} não é um carrinho.`);
    // Converting twice gives the same order, and adopt still runs for it. This must precede the
    // status check: a converted cart is FECHADO and would be refused with 409. If the linked order
    // is not found, that check decides.
    const known = cart.convertidoParaId ? orders(context).find(cart.convertidoParaId) : undefined;
    if (known) {
      adopt?.(known);
      return known;
    }
    if (cart.situacao !== "PENDENTE")
      throw new Refusal(409, "CARRINHO_ENCERRADO", `${documentLabel(cart)} não está pendente.`);
    if (!cart.produtos?.length && !cart.servicos?.length) throw invalid("Este carrinho está vazio.");
    const order = createOrder(context, orderOf(context, cart));
    adopt?.(order);
    // Read only after adopt has run, so that the link and the result include what adopt may have
    // stored on the order.
    const made = orders(context).get(order.id!);
    changeOrder(
      context,
      cartId,
      (stored) => {
        const now = new Date().toISOString();
        // Here convertidoParaId is what a repeated call looks up. Links the cart already had stay,
        // and the new one goes last.
        const closed = {
          ...stored,
          situacao: "FECHADO",
          dataHoraFechamento: now,
          convertidoParaId: order.id,
          pedidosVinculados: [...(stored.pedidosVinculados ?? []), linkTo(made, stored)],
        };
        return withEvent(context, closed, "PEDIDO_EVENT_TYPE_CONVERTED", `Virou ${documentLabel(order)}`);
      },
      { right: null },
    );
    context.afterwards(() => tellPages(context, order));
    return made;
  }),
);
