/** Public API of the online stores: catalogue and carts. */
import type { DescMessage, DescMethodUnary, MessageJsonType } from "@bufbuild/protobuf";
import { DomainSchema } from "#schema/domain/domain_pb.js";
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import {
  StockAlertSchema,
  StoreService,
  type CartJson,
  type SplitCartRequestJson,
  type StoreConfigResponseJson,
} from "#schema/ecommerce/store_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, PedidoTrackingJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { isEmail, onlyNumber } from "../../../src/core/format/text.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { demandPace } from "../../core/access/attempts.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { counterOn } from "../integrations/shared/counters.ts";
import { joinList } from "../marketing/shared/joinList.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { createOrder, orders } from "../orders/shared/orders.ts";
import { withConnection } from "../pos/shared/connection.ts";
import { usableStock } from "../stock/shared/batches.ts";
import { followArrivals } from "../stock/shared/moveStock.ts";
import { companyAddress, companyLine } from "./address.ts";
import {
  cartOf,
  changeCart,
  FROM_STORE,
  isAgreed,
  lookAtCart,
  publicCart,
  withItem,
  withoutItem,
  withQuantity,
} from "./cart.ts";
import { demandReady, withDocument } from "./checkout.ts";
import { keepVisit, visitOf } from "./visits.ts";
import { catalogueOf, findItems, readItem } from "./catalogue.ts";
import { shippingOptions } from "./shipping.ts";
import { findStoreBySlug, isStoreOpen, slugOfStore, type StorePlace } from "./shared/stores.ts";

/** Add `error`, in which store pages expect the message. */
const readable = ({ status, code, message, details, more }: Refusal) =>
  new Refusal(status, code, message, details, { error: message, ...more });

function open(store: Store, slug: string | undefined): StorePlace {
  const place = findStoreBySlug(store, slug);
  if (!place) throw notFound("Esta loja não existe.");
  if (!isStoreOpen(place)) throw new Refusal(403, "LOJA_DESATIVADA", "Esta loja está desativada no momento.");
  return place;
}

/** Defines a public operation on an open store, which runs for its company without a user. */
export function storeRule<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  run: (request: MessageJsonType<I>, place: StorePlace) => MessageJsonType<O>,
): void {
  rule(method, (request, { store, caller }) => {
    try {
      const { context, record } = open(store, (request as { slug?: string }).slug);
      // Keep the network address, by which rate limits count.
      Object.assign(context.caller, { ip: caller.ip });
      return run(request, { context, record });
    } catch (error) {
      throw error instanceof Refusal ? readable(error) : error;
    }
  });
}

// --- The store itself

/** The store's settings that are public. */
function publicRecord(record: EcommerceJson): EcommerceJson {
  const { delivery, catalogFilter: _1, fields: _2, domainId: _3, ...shown } = record;
  return {
    ...shown,
    delivery: { deliveryType: delivery?.deliveryType, pickupInstructions: delivery?.pickupInstructions },
  };
}

export function storeConfig({ context, record }: StorePlace): StoreConfigResponseJson {
  const { categories, brands } = catalogueOf(context, record);
  const [best] = context
    .records(PaymentMethodSchema)
    .list({ match: { disponivelCheckout: true } })
    .filter(({ descontoPercentual }) => Number(descontoPercentual) > 0)
    .filter((method) => withConnection(context, method))
    .toSorted((a, b) => Number(b.descontoPercentual) - Number(a.descontoPercentual));
  const org = context.orgs.find(context.orgId);
  return {
    ecommerce: {
      ...publicRecord(record),
      googleAnalyticsId: counterOn(context, record.googleAnalyticsId),
      facebookPixelId: counterOn(context, record.facebookPixelId),
    },
    orgId: context.orgId,
    categories,
    brands,
    paymentDiscount: best && { name: best.checkoutNomeTela || best.nome, percent: Number(best.descontoPercentual) },
    companyName: org?.name,
    companyDocument: org?.cpfCnpj,
    companyAddress: companyAddress(context),
    companyLine: companyLine(context),
    hostname: record.domainId ? context.records(DomainSchema).find(record.domainId)?.hostname : "",
  };
}

storeRule(StoreService.method.config, (_request, place) => storeConfig(place));
storeRule(StoreService.method.categories, (_request, { context, record }) => ({
  categories: catalogueOf(context, record).categories,
}));
storeRule(StoreService.method.brands, (_request, { context, record }) => ({
  brands: catalogueOf(context, record).brands,
}));

storeRule(StoreService.method.products, (request, { context, record }) => {
  const { items, hasMore } = findItems(context, record, "product", request);
  return { products: items, hasMore };
});
storeRule(StoreService.method.services, (request, { context, record }) => {
  const { items, hasMore } = findItems(context, record, "service", request);
  return { services: items, hasMore };
});

const itemRule = (method: typeof StoreService.method.product, type: "product" | "service") =>
  storeRule(method, ({ id = "" }, { context, record }) => {
    const item = readItem(context, record, type, id);
    if (!item) throw notFound("Este item não está mais à venda.");
    return item;
  });
itemRule(StoreService.method.product, "product");
itemRule(StoreService.method.service, "service");

// --- The cart

/** Creates a cart, together with its first item. */
export function newCart(
  context: Context,
  store: EcommerceJson,
  { deviceId = "", tracking, ...more }: { deviceId?: string; tracking?: PedidoTrackingJson } & PedidoJson,
): PedidoJson {
  // Rate limit: each cart uses a number, and stays in the staff's list.
  demandPace(`carts ${context.orgId} ${context.caller.ip}`, 60, {
    text: "Muitos carrinhos em pouco tempo. Espere um minuto e tente de novo.",
  });
  return createOrder(context, {
    ...more,
    tipo: "cart",
    origem: FROM_STORE,
    origemId: store.id,
    origin: { name: store.storeInfo?.storeName || "Loja virtual", id: store.id },
    deviceInfo: { deviceId, appType: "APP_TYPE_STORE" },
    tracking,
  });
}

storeRule(StoreService.method.cart, ({ cartId }, { context, record }) => {
  const cart = cartOf(context, record, cartId);
  // Show current prices, which may have changed since the last visit.
  return { cart: publicCart(context, record, lookAtCart(context, record, cart)) };
});

storeRule(
  StoreService.method.addToCart,
  (
    { cartId, itemId = "", itemType = "product", quantity = 1, variationProductId, deviceId, tracking },
    { context, record },
  ) =>
    context.transaction(() => {
      const known = cartId ? cartOf(context, record, cartId) : undefined;
      // If the cart was paid meanwhile, start a new one.
      const cart = known?.situacao === "PENDENTE" ? known : newCart(context, record, { deviceId, tracking });
      return {
        cart: publicCart(
          context,
          record,
          changeCart(context, record, cart.id!, (stored) =>
            withItem(context, record, stored, { itemId, itemType, quantity: Number(quantity), variationProductId }),
          ),
        ),
      };
    }),
);

storeRule(
  StoreService.method.removeFromCart,
  ({ cartId, itemId = "", itemType = "product", removeAll = false }, { context, record }) => ({
    cart: publicCart(
      context,
      record,
      changeCart(context, record, cartOf(context, record, cartId).id!, (cart) =>
        withoutItem(cart, { itemId, itemType }, removeAll),
      ),
    ),
  }),
);

storeRule(
  StoreService.method.cartQuantity,
  ({ cartId, itemId = "", itemType = "product", quantity }, { context, record }) => ({
    cart: publicCart(
      context,
      record,
      changeCart(context, record, cartOf(context, record, cartId).id!, (cart) =>
        withQuantity(context, record, cart, { itemId, itemType, quantity: Number(quantity) }),
      ),
    ),
  }),
);

storeRule(StoreService.method.clearCart, ({ cartId }, { context, record }) => ({
  cart: publicCart(
    context,
    record,
    changeCart(context, record, cartOf(context, record, cartId).id!, (cart) => ({
      ...cart,
      produtos: [],
      servicos: [],
      cupomCodigo: "",
    })),
  ),
}));

/** Moves some lines of a cart into a new one. */
function splitCart(
  { context, record }: StorePlace,
  { cartId, selections = [] }: SplitCartRequestJson,
): { chosen: PedidoJson; rest: PedidoJson } {
  const cart = cartOf(context, record, cartId);
  const isChosen =
    (type: string) =>
    ({ id }: { id?: string }) =>
      selections.some(({ lineId, itemType }) => lineId === id && (itemType === "service") === (type === "service"));
  const produtos = (cart.produtos ?? []).filter(isChosen("product"));
  const servicos = (cart.servicos ?? []).filter(isChosen("service"));
  if (!produtos.length && !servicos.length) throw invalid("Escolha ao menos um item do carrinho.", "selections");
  const rest = changeCart(context, record, cart.id!, (stored) => ({
    ...stored,
    produtos: stored.produtos?.filter((line) => !produtos.some(({ id }) => id === line.id)),
    servicos: stored.servicos?.filter((line) => !servicos.some(({ id }) => id === line.id)),
  }));
  const { pessoa, tracking, deviceInfo, cupomCodigo } = cart;
  // Keep the coupon, even if the part is too small for it at present.
  const made = newCart(context, record, { deviceId: deviceInfo?.deviceId, tracking, pessoa, cupomCodigo });
  keepVisit(context, made.id!, { deviceId: visitOf(context, cart.id).deviceId });
  return { chosen: changeCart(context, record, made.id!, (stored) => ({ ...stored, produtos, servicos })), rest };
}

storeRule(StoreService.method.splitCart, (request, place) => {
  const { context, record } = place;
  if (request.onlyCheck) {
    let shown: CartJson = {};
    context.rehearse(() => (shown = publicCart(context, record, splitCart(place, request).chosen)));
    return { newCart: shown };
  }
  return context.transaction(() => {
    const { chosen, rest } = splitCart(place, request);
    // Refuse if the part cannot be paid by itself, so that it stays in the cart.
    demandReady(context, chosen, record);
    keepVisit(context, rest.id!, { parts: [...(visitOf(context, rest.id).parts ?? []), chosen.id!] });
    const isEmpty = !rest.produtos?.length && !rest.servicos?.length;
    return {
      newCart: publicCart(context, record, chosen),
      remainingCart: isEmpty ? undefined : publicCart(context, record, rest),
    };
  });
});

/** Joins the lines of two carts, with one line for each item. */
function joined<L extends PedidoProdutoJson | PedidoServicoJson>(own: readonly L[] = [], more: readonly L[] = []): L[] {
  const itemOf = (line: L) =>
    "servicoId" in line && line.servicoId
      ? line.servicoId
      : "produtoId" in line
        ? `${line.produtoId}/${line.variationProductId ?? ""}`
        : line.id;
  const kept = own.map((line) => {
    const same = more.find((other) => itemOf(other) === itemOf(line));
    return same ? { ...line, quantidade: Number(line.quantidade) + Number(same.quantidade) } : line;
  });
  return [...kept, ...more.filter((line) => !own.some((other) => itemOf(other) === itemOf(line)))];
}

storeRule(StoreService.method.joinCart, ({ cartId }, { context, record }) =>
  context.transaction(() => {
    let cart = cartOf(context, record, cartId);
    const parts = (visitOf(context, cart.id).parts ?? []).filter((id) => {
      const part = orders(context).find(id);
      return part?.tipo === "cart" && part.situacao === "PENDENTE";
    });
    const waiting = parts.filter((id) => isAgreed(context, id));
    if (cart.situacao === "PENDENTE" && !isAgreed(context, cart.id))
      for (const id of parts.filter((part) => !waiting.includes(part))) {
        const { produtos, servicos, pessoa, cupomCodigo } = cartOf(context, record, id);
        cancelOrder(context, id, `Voltou ao carrinho nº ${cart.numero}`, null);
        const { deviceId } = visitOf(context, id);
        if (deviceId) keepVisit(context, cart.id!, { deviceId });
        cart = changeCart(context, record, cart.id!, (stored) => ({
          ...stored,
          produtos: joined(stored.produtos, produtos),
          servicos: joined(stored.servicos, servicos),
          cupomCodigo: stored.cupomCodigo || cupomCodigo,
          pessoa: deviceId ? pessoa : stored.pessoa,
        }));
        keepVisit(context, cart.id!, { parts: waiting });
      }
    return { cart: publicCart(context, record, cart), waitingCartId: waiting.at(-1) };
  }),
);

// --- Coupons and freight

const couponsOf = ({ enableCoupons }: EcommerceJson): boolean => enableCoupons !== false;

storeRule(StoreService.method.validateCoupon, ({ cartId, code = "", cpfCnpj = "" }, { context, record }) => {
  if (!couponsOf(record)) return { valid: false, message: "Cupons de desconto não estão habilitados nesta loja" };
  const before = cartOf(context, record, cartId);
  try {
    const cart = changeCart(context, record, before.id!, (stored) => ({
      ...stored,
      cupomCodigo: code.trim().toUpperCase(),
      pessoa: withDocument(context, stored, { cpfCnpj, deviceId: stored.deviceInfo?.deviceId }),
    }));
    return {
      valid: true,
      coupon: cart.cupomCodigo,
      discount: fromCents(toCents(cart.cupomAplicado?.valor)),
      cart: publicCart(context, record, cart),
    };
  } catch (failure) {
    if (!(failure instanceof Refusal) || failure.status !== 400) throw failure;
    return { valid: false, message: failure.message };
  }
});

storeRule(StoreService.method.removeCoupon, ({ cartId }, { context, record }) => ({
  cart: publicCart(
    context,
    record,
    changeCart(context, record, cartOf(context, record, cartId).id!, (cart) => ({ ...cart, cupomCodigo: "" })),
  ),
}));

export function shippingAnswer(record: EcommerceJson, cart: PedidoJson, cep: string) {
  const options = shippingOptions(record, cart, cep);
  return { options, message: options.length ? "" : "Não entregamos neste CEP. Você pode retirar na loja." };
}

storeRule(StoreService.method.shipping, ({ cartId, cep = "" }, { context, record }) => {
  if (onlyNumber(cep).length !== 8) throw invalid("Informe um CEP com 8 números.", "cep");
  return shippingAnswer(record, cartOf(context, record, cartId), cep);
});

// --- Notifications for visitors

const slowly = ({ orgId, caller }: Context) =>
  demandPace(`store addresses ${orgId} ${caller.ip}`, 20, {
    text: "Recebemos muitos e-mails em pouco tempo. Espere um minuto e tente de novo.",
  });

const demandMail = (email = ""): string => {
  const address = email.trim().toLowerCase();
  if (!isEmail(address)) throw invalid("Informe um e-mail válido.", "email");
  return address;
};

storeRule(StoreService.method.subscribe, ({ email, name = "" }, { context, record }) => {
  const storeName = record.storeInfo?.storeName ?? "";
  const address = demandMail(email);
  slowly(context);
  joinList(
    context,
    {
      key: `store ${record.id}`,
      name: `Novidades ${storeName}`.trim(),
      description: "Quem pediu para receber as novidades na loja virtual",
    },
    { email: address, name: name.trim() },
  );
  return {};
});

storeRule(StoreService.method.notifyStock, ({ email, productId = "" }, { context, record }) => {
  const alerts = context.records(StockAlertSchema);
  const address = demandMail(email);
  if (
    !readItem(context, record, "product", productId) &&
    !context.store.get("produto.Produto", context.orgId, productId)
  )
    throw notFound("Este item não está mais à venda.");
  slowly(context);
  if (!alerts.exists({ match: { email: address, productId } }))
    alerts.create({ email: address, productId, storeId: record.id, createdAt: new Date().toISOString() });
  return {};
});

followArrivals((context, product) => {
  const { id = "", nome, variation } = product;
  if (usableStock(context, product) <= 0) return;
  const alerts = context.records(StockAlertSchema);
  const waiting = alerts.list({ match: { productId: id } });
  if (!waiting.length) return;
  // Read the product, not the cached catalogue, in which it is still sold out.
  const shown = variation?.parentId ? context.records(ProdutoSchema).find(variation.parentId) : product;
  if (shown?.situacao !== "ATIVO" || !shown.ecommerce?.availableOnline) return;
  for (const alert of waiting) {
    const slug = slugOfStore(context.store, context.orgId, alert.storeId);
    // While a store is closed, wait: visitors are notified of the next arrival.
    const place = slug ? findStoreBySlug(context.store, slug) : undefined;
    if (slug && !(place && isStoreOpen(place))) continue;
    alerts.remove(alert.id!);
    const text = `${nome} voltou ao estoque. São poucas unidades: se ainda quiser, garanta a sua.`;
    if (slug)
      sendMail(context, {
        to: alert.email!,
        subject: `${nome} está de volta`,
        text,
        action: { text: "Ver na loja", path: `/loja/${slug}/produto/${variation?.parentId || id}` },
      });
  }
});
