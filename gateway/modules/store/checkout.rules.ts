/** The public checkout, for carts of the store and documents with a payment link. */
import type { DescMessage, DescMethodUnary, MessageJsonType } from "@bufbuild/protobuf";
import { TransactionSchema, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import {
  StoreCheckoutService,
  type CheckoutDataJson,
  type CheckoutPaymentRequestJson,
  type CheckoutPersonJson,
  type DeliveryChoiceJson,
} from "#schema/ecommerce/checkout_pb.js";
import { EcommerceSchema, type EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoDeliveryJson, PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { isEmail, isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import {
  documentLabel,
  documentPath,
  documentType,
  isFromStore,
} from "../../../src/modules/orders/shared/documentTypes.ts";
import { CHECKOUT_MARK } from "../../../src/modules/orders/shared/deliveryRows.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { demandPace } from "../../core/access/attempts.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { sendMail, shortGreeting } from "../../core/outbox.ts";
import { publicWeb } from "../../core/publicWeb.ts";
import { rule } from "../../core/rules.ts";
import { changeOrder, newsForBuyer, orders, withEvent } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { placeOf } from "../orders/shared/ownPlace.ts";
import { demandSeen } from "../orders/shared/seenTotals.ts";
import {
  amountFor,
  authorize,
  beforeCards,
  catchUp,
  type CardFacts,
  chargeBoleto,
  chargeCard,
  chargePix,
  methodFor,
} from "../pos/shared/charging.ts";
import { withConnection } from "../pos/shared/connection.ts";
import { buyerOf, forgetCard, needsAccount, saveCard } from "./buyers.ts";
import { changeCart, demandStock, isCustomers, isPromised, lookAtCart, withUnchecked } from "./cart.ts";
import { cardOfToken } from "./cardTokens.ts";
import {
  checkoutData,
  confirmedText,
  demandOffered,
  demandReady,
  findCheckout,
  hasDeliveryChoice,
  isFree,
  isOwner,
  mayChooseDelivery,
  mayPayPart,
  NOTHING,
  OFFLINE,
  takesOffline,
  storeOfOrder,
  withDocument,
  type Checkout,
} from "./checkout.ts";
import { companyAddress } from "./address.ts";
import { missingGoods } from "../stock/shared/sellable.ts";
import { askBuyer, countUnpaid, demandAsked, openOrderLink, placeOrder } from "./unpaid.ts";
import { keepVisit, visitOf } from "./visits.ts";
import { delivers, handsOver, shippingOptions } from "./shipping.ts";
import { readState } from "../cities/shared/states.ts";
import { newCart, shippingAnswer } from "./store.rules.ts";

/**
 * The part of a request that says which document it is about. checkoutRule reads org and pedidoId
 * from it, so a message used with that helper must carry both.
 */
interface Address {
  org?: string;
  pedidoId?: string;
  deviceId?: string;
}

/** Add `error`, in which the pages expect the message. */
const readable = (failure: unknown) =>
  failure instanceof Refusal
    ? new Refusal(failure.status, failure.code, failure.message, failure.details, {
        error: failure.message,
        ...failure.more,
      })
    : failure;

/**
 * Registers a rule that works on one document: it finds the checkout for the caller and hands it
 * to `run`, and a Refusal from either step leaves with the extra `error` field. `run` has to be
 * synchronous, because its result is returned without await and a rejected promise would slip past
 * the catch. That is why the data and card rules, which wait for the card gateway, call `rule`
 * themselves and repeat the try.
 */
function checkoutRule<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  run: (request: MessageJsonType<I>, checkout: Checkout) => MessageJsonType<O>,
): void {
  rule(method, (request, { store, caller }) => {
    try {
      // The generic request type hides its fields from the compiler, hence the cast; nothing
      // checks here that they are present.
      const { org, pedidoId } = request as Address;
      return run(request, findCheckout(store, org, pedidoId, caller));
    } catch (failure) {
      throw readable(failure);
    }
  });
}

/**
 * Only in this state do the rules below store typed data or start a payment.
 */
const isPending = ({ situacao }: PedidoJson) => situacao === "PENDENTE";

/** Warns if the total has increased because a coupon is no longer available. */
const withLostCoupon = (data: CheckoutDataJson, before: PedidoJson, now: PedidoJson, why: string): CheckoutDataJson =>
  before.cupomAplicado && !now.cupomAplicado
    ? { ...data, notice: `O cupom ${before.cupomCodigo} ${why}, e o desconto saiu do total.` }
    : data;

// --- Reading the checkout

rule(StoreCheckoutService.method.data, async ({ org, pedidoId, deviceId }, { store, caller }) => {
  try {
    const { context, order } = findCheckout(store, org, pedidoId);
    // Check for a card payment whose answer was lost.
    const unsure = isPending(order)
      ? context
          .records(TransactionSchema)
          .list({ match: { originId: order.id, status: "TRANSACTION_STATUS_PENDING", timeout: true } })
      : [];
    // The charges are asked about one after the other. A failing gateway is only logged, so the
    // buyer still gets the page, with the charge as it was last known.
    for (const charge of unsure)
      await catchUp(context, charge).catch((failure: unknown) =>
        console.warn("O gateway de cartões não respondeu:", failure),
      );
    // The document is looked up again because the awaited calls above may have changed it, for
    // instance from pending to paid. Using the first `order` here would show the old state.
    const checkout = findCheckout(store, org, pedidoId, caller);
    const before = checkout.order;
    // `before` keeps the stored cart while checkout.order becomes the cart as lookAtCart sees it
    // now. The next line needs both to notice that a coupon fell out. Other documents are shown as
    // they are stored.
    if (before.tipo === "cart" && checkout.store) checkout.order = lookAtCart(checkout.context, checkout.store, before);
    return withLostCoupon(checkoutData(checkout, deviceId), before, checkout.order, "não vale mais");
  } catch (failure) {
    throw readable(failure);
  }
});

// --- The customer's data

const shortened = /\*\*\*/;

/**
 * Only the name is required. CPF/CNPJ and e-mail may be empty, but are refused if filled in
 * wrongly. The second argument of `invalid` names the form field concerned.
 */
function demandPerson({ nome = "", cpfCnpj = "", email = "" }: CheckoutPersonJson): void {
  if (!nome.trim()) throw invalid("Nome é obrigatório", "pessoa.nome");
  if (cpfCnpj && !isValidCpf(cpfCnpj) && !isValidCnpj(cpfCnpj)) throw invalid("CPF/CNPJ inválido", "pessoa.cpfCnpj");
  if (email && !isEmail(email.trim())) throw invalid("Informe um e-mail válido", "pessoa.email");
}

/**
 * Stores the customer as he typed himself. If the CPF is in the register, he is linked for the staff, but the person is neither shown nor
 * changed. Only a signed-in customer is certain: even an account with that CPF may not belong to its owner, and must not show him others'
 * purchases.
 */
function typedPerson(
  context: Context,
  typed: CheckoutPersonJson,
  known: PedidoPessoaJson = {},
  { buyer, sellsToAccounts }: { buyer?: PortalUserJson; sellsToAccounts: boolean },
): PedidoPessoaJson {
  // A value containing *** is a shortened one that the page sent back, not something typed. It is
  // dropped, so that the stored value survives the merge below: with a stored CPF and a typed
  // "123.***.***-00", the stored CPF stays. An empty text does pass, and so clears the stored
  // value.
  const clean = Object.fromEntries(
    Object.entries(typed)
      .filter(([, value]) => typeof value === "string" && !shortened.test(value))
      .map(([name, value]) => [name, String(value).trim()]),
  );
  const person: PedidoPessoaJson = { ...known, ...clean };
  // A store that sells only to accounts uses the account's person.
  if (sellsToAccounts && buyer?.personId)
    return {
      ...person,
      cpfCnpj: buyer.cpfCnpj,
      id: buyer.personId,
      avulso: false,
      identificado: true,
      digitado: false,
    };
  // Outside the account case, the link to the register depends on the document number alone. No
  // number or no match gives avulso true and an empty id. A match gives avulso false, and then
  // either identificado, if the signed-in buyer is that same person, or digitado, if someone
  // merely typed the number.
  const cpfCnpj = onlyCpfCnpj(person.cpfCnpj);
  const id = cpfCnpj ? context.records(PersonSchema).first({ match: { cpfCnpj } })?.id : undefined;
  // Boolean(id) is needed because both sides are undefined for a guest whose CPF is not in the
  // register, and undefined === undefined would mark him as identified.
  const identificado = Boolean(id) && id === buyer?.personId;
  return { ...person, cpfCnpj, id: id ?? "", avulso: !id, identificado, digitado: Boolean(id) && !identificado };
}

/**
 * Turns the choice made on the page into the delivery stored in the order, or refuses it with the
 * field at fault. The request supplies the address and the id of the shipping option; name, fee
 * and days are taken from the options worked out here, so a fee in the request has no effect.
 */
function chosenDelivery(
  context: Context,
  store: EcommerceJson,
  order: PedidoJson,
  { type, sameAsBilling = false, address = {}, shipping }: DeliveryChoiceJson,
  pessoa: PedidoPessoaJson = {},
): PedidoDeliveryJson {
  // The choice itself is stored as JSON behind the mark, in the field for instructions, since
  // deliveryMethod alone does not tell whether the billing address was used.
  const deliveryInstructions = CHECKOUT_MARK + JSON.stringify({ selectedType: type, sameAsBilling });
  if (type === "pickup") {
    if (!handsOver(store)) throw invalid("Esta loja não tem retirada no local.", "delivery.type");
    return {
      deliveryMethod: "DELIVERY_METHOD_PICKUP",
      pickupLocationName: companyAddress(context) || store.storeInfo?.storeName,
      deliveryInstructions,
    };
  }
  // Pickup has returned by now, so this refuses a missing or unknown type as well as delivery from
  // a store that does not deliver.
  if (type !== "delivery" || !delivers(store)) throw invalid("Selecione o tipo de entrega", "delivery.type");
  // With sameAsBilling the address comes from `pessoa`, so the caller must pass the person as just
  // typed, not the one stored before.
  const target = sameAsBilling
    ? placeOf(pessoa)
    : {
        zipCode: address.cep,
        address: address.endereco,
        number: address.numero,
        neighborhood: address.bairro,
        city: address.cidade,
        state: readState(address.uf, "delivery.address.uf"),
      };
  // Punctuation is removed before the length is checked: "12345-678" becomes "12345678" and
  // passes, while "1234-567" has 7 digits and is refused. The stored address gets the digits only.
  const cep = onlyNumber(target.zipCode);
  if (cep.length !== 8) throw invalid("CEP inválido", "delivery.address.cep");
  if (!target.address?.trim() || !target.number?.trim())
    throw invalid("Informe o endereço de entrega com o número.", "delivery.address.endereco");
  // The options depend on the cart and the CEP, so an id chosen for another address may no longer
  // be found. The delivery is then stored as standard, with no zone, fee or days.
  const option = shippingOptions(store, order, cep).find(({ id }) => id === shipping?.id);
  // For ids that start with "correios-", the option's name is the service. "PAC" gives
  // DELIVERY_METHOD_CORREIOS_PAC, and any other name gives DELIVERY_METHOD_SEDEX. Zones of the
  // store leave `service` empty and keep the standard method.
  const service = option?.id?.startsWith("correios-") ? option.name : "";
  return {
    deliveryMethod: service
      ? `DELIVERY_METHOD_${service === "PAC" ? "CORREIOS_PAC" : "SEDEX"}`
      : "DELIVERY_METHOD_STANDARD",
    address: { ...target, zipCode: cep },
    deliveryInstructions,
    deliveryZoneId: option?.id,
    deliveryZoneName: option?.name,
    shippingFee: option?.fee,
    estimatedDays: option?.days,
    ...(service && { carrierName: "Correios", carrierService: service }),
  };
}

/** Stores typed data. Only the customer's own browser may change them. */
function withTyped(
  { context, order, store }: Checkout,
  { deviceId, pessoa, delivery }: Pick<CheckoutPaymentRequestJson, "deviceId" | "pessoa" | "delivery">,
): PedidoJson {
  // A closed document comes back unchanged and without an error, so that the progress rule can
  // still show it. demandPayable makes its own check and refuses.
  if (!isPending(order)) return order;
  // Another browser than the owner's may at most choose the delivery of a cart, and only if
  // mayChooseDelivery agrees. Whatever it sends about the person is ignored, without an error.
  if (!isOwner(context, order, deviceId)) {
    if (order.tipo !== "cart" || !store || !delivery?.type || !mayChooseDelivery(context, order, deviceId))
      return order;
    // Remembers which browser chose the delivery, apart from the owner's deviceId.
    keepVisit(context, order.id!, { deliveryDeviceId: deviceId });
    // chosenDelivery gets no person here, so "same as billing" would find no address. The address
    // has to come from the request.
    const own = { ...delivery, sameAsBilling: false };
    return changeCart(context, store, order.id!, (cart) => ({
      ...cart,
      delivery: chosenDelivery(context, store, cart, own),
    }));
  }
  // Once a document other than a cart is linked to a registered person, data typed at the checkout
  // no longer replace that person. A cart can still change its customer.
  const isKnown = Boolean(order.pessoa?.id) && order.tipo !== "cart";
  // A form whose fields are all empty counts as not sent. Otherwise saving only the delivery would
  // fail for want of a name.
  const hasPerson = pessoa && Object.values(pessoa).some(Boolean) && !isKnown;
  if (hasPerson) demandPerson(pessoa);
  // Ties the visit to this browser. If the owner chooses a delivery himself, the note of another
  // browser's choice is cleared.
  if (deviceId) keepVisit(context, order.id!, { deviceId, ...(delivery?.type && { deliveryDeviceId: "" }) });
  const person = hasPerson
    ? typedPerson(context, pessoa, order.pessoa, {
        buyer: buyerOf(context),
        sellsToAccounts: needsAccount(context, store),
      })
    : order.pessoa;
  // Documents other than carts take the person only; a delivery sent along is ignored. `right:
  // null` is passed because the change comes from the buyer and not from staff with a permission.
  if (order.tipo !== "cart" || !store) {
    return hasPerson
      ? changeOrder(context, order.id!, (stored) => ({ ...stored, pessoa: person }), { right: null })
      : order;
  }
  // Person and delivery go into one change. chosenDelivery receives the new person, so "same as
  // billing" uses the address typed in this same request. Without a delivery type, the stored
  // delivery stays.
  return changeCart(context, store, order.id!, (cart) => ({
    ...cart,
    pessoa: person,
    ...(delivery?.type && { delivery: chosenDelivery(context, store, cart, delivery, person) }),
  }));
}

// Saves what was typed so far and answers with the fresh page. checkout.order is left as it was
// found, so that it can be compared with the new order to report a lost coupon.
checkoutRule(StoreCheckoutService.method.progress, (request, checkout) => {
  const order = withTyped(checkout, request);
  const paymentId = request.paymentSelection?.formaPagamentoId;
  // Ownership is checked after withTyped, which may just have tied the visit to this browser.
  // Other browsers can't change the remembered payment method.
  if (paymentId && isPending(order) && isOwner(checkout.context, order, request.deviceId))
    keepVisit(checkout.context, order.id!, { paymentId });
  const data = checkoutData({ ...checkout, order }, request.deviceId);
  // If a person was sent, the coupon is taken to have failed for that customer; otherwise it has
  // simply stopped being valid.
  return withLostCoupon(data, checkout.order, order, request.pessoa ? "não vale para este cliente" : "não vale mais");
});

checkoutRule(StoreCheckoutService.method.coupon, ({ code = "", cpfCnpj = "", deviceId }, { context, order, store }) => {
  if (!store || order.tipo !== "cart") return { valid: false, message: "Este documento não aceita cupons." };
  // An empty code skips this check, so a coupon can still be removed after the store has switched
  // coupons off.
  if (code && store.enableCoupons === false)
    return { valid: false, message: "Cupons de desconto não estão habilitados nesta loja" };
  // The code is tried by storing it: " promo10 " goes in as "PROMO10", together with the document
  // number, in a single change. If changeCart refuses the cart, the coupon is answered as not
  // valid.
  try {
    changeCart(context, store, order.id!, (cart) => ({
      ...cart,
      cupomCodigo: code.trim().toUpperCase(),
      pessoa: withDocument(context, cart, { cpfCnpj, deviceId }),
    }));
    return { valid: true };
  } catch (failure) {
    // Only a 400 means that the coupon was turned down, and its message is shown beside the field.
    // Other failures, such as a conflict or a program error, must not look like a bad coupon and
    // are thrown on.
    if (!(failure instanceof Refusal) || failure.status !== 400) throw failure;
    return { valid: false, message: failure.message };
  }
});

checkoutRule(StoreCheckoutService.method.shipping, ({ cep = "" }, { order, store }) => {
  // A document without a store gets an empty list and a text, not an error, so that the page can
  // go on.
  if (!store) return { options: [], message: "Este documento não tem entrega." };
  return shippingAnswer(store, order, cep);
});

// --- Paying

/** Prepares the document for payment with all typed data; refuses if anything prevents it, before a charge is made. */
function demandPayable(checkout: Checkout, request: CheckoutPaymentRequestJson): PedidoJson {
  const { context, store } = checkout;
  const label = documentLabel(checkout.order);
  // A document that is no longer pending is refused with 409. The text tells paid from otherwise
  // closed by whether newsForBuyer reports a transaction status, and the article of the document
  // type completes the word: "pag" + "o" or "pag" + "a".
  if (!isPending(checkout.order)) {
    const isPaid = newsForBuyer(context, checkout.order).transactionStatus !== "";
    throw new Refusal(
      409,
      "DOCUMENTO_FECHADO",
      `${label} já está ${isPaid ? `pag${documentType(checkout.order.tipo).artigo}` : "encerrado"}.`,
    );
  }
  // Comes before withTyped, so that nothing typed is stored for a visitor who must sign in first.
  if (checkout.order.tipo === "cart" && needsAccount(context, store) && !buyerOf(context))
    throw new Refusal(403, "CONTA_NECESSARIA", "Entre com a sua conta para comprar nesta loja.");
  let order = withTyped(checkout, request);
  // The remaining steps concern carts only. A document that was already issued keeps its prices
  // and goes straight to the charge.
  if (order.tipo !== "cart") return order;
  if (!store) throw notFound("Esta loja não existe mais.");
  // Whoever pays another one's cart types nothing, and pays today's price as well.
  order = changeCart(context, store, order.id!);
  // Must follow the recalculation above, because the checks have to see the cart with the prices
  // and coupon that will be charged.
  demandReady(context, order, store);
  if (!order.pessoa?.nome) throw invalid("Nome é obrigatório", "pessoa.nome");
  // Only goods need a delivery choice. A cart with services alone passes, as does a store whose
  // delivery type is NONE.
  if (order.produtos?.length && store.delivery?.deliveryType !== "DELIVERY_TYPE_NONE" && !hasDeliveryChoice(order)) {
    throw new Refusal(409, "ENTREGA_PENDENTE", "Escolha como quer receber o pedido: entrega ou retirada.");
  }
  const { tracking } = request;
  // Tracking data are stored once. The first set with a filled value stays, and later attempts to
  // pay do not replace it.
  if (tracking && !order.tracking && Object.values(tracking).some(Boolean))
    order = changeOrder(context, order.id!, (stored) => ({ ...stored, tracking }), { right: null });
  return order;
}

/**
 * Works out the amount, has it checked against the total the buyer saw, and returns the part to
 * charge, or undefined for the whole. `value` is in money units while amountFor gives cents: with
 * 5000 cents due, a value of 50 becomes 5000, equals the whole and returns undefined; a value of
 * 30 returns 30.
 */
function demandExpected(
  context: Context,
  order: PedidoJson,
  method: PaymentMethodJson,
  { value, expectedValue }: CheckoutPaymentRequestJson,
): number | undefined {
  const part = Number(value) || undefined;
  const amount = amountFor(context, order, method, part);
  demandSeen(amount, expectedValue || undefined);
  return part && toCents(part) === amountFor(context, order, method) ? undefined : part;
}

/**
 * Called first by the pix, boleto and card rules, before typed data are stored. A missing or zero
 * value means the whole amount and passes.
 */
function demandWhole({ context, order }: Checkout, { value }: CheckoutPaymentRequestJson): void {
  if (Number(value) && !mayPayPart(context, order)) throw invalid("Este documento é pago de uma vez.", "value");
}

/**
 * Finds the payment method by id and kind, then makes sure that it is offered for this order. It
 * must run on the order that demandPayable returned, not on the one first found. The type of the
 * last parameter is borrowed from methodFor so that the two stay in step.
 */
function offeredMethod(
  { context, store }: Checkout,
  order: PedidoJson,
  { formaPagamentoId = "" }: CheckoutPaymentRequestJson,
  type: Parameters<typeof methodFor>[3],
): PaymentMethodJson {
  const method = methodFor(context, order, formaPagamentoId, type);
  demandOffered(order, store, method);
  return method;
}

checkoutRule(StoreCheckoutService.method.pix, (request, checkout) => {
  demandWhole(checkout, request);
  // From here on `order` replaces checkout.order, which may still hold the total from before the
  // recalculation. The charge comes last, once nothing can be refused by the checks any more.
  const order = demandPayable(checkout, request);
  const method = offeredMethod(checkout, order, request, "PIX");
  const part = demandExpected(checkout.context, order, method, request);
  const { charge } = chargePix(checkout.context, order, method, { part, isOnly: true });
  return { status: "pix", transactionId: charge.id };
});

checkoutRule(StoreCheckoutService.method.boleto, (request, checkout) => {
  demandWhole(checkout, request);
  const order = demandPayable(checkout, request);
  const method = offeredMethod(checkout, order, request, "BOLETO");
  const { orgId, caller } = checkout.context;
  // Each cart of a guest keeps goods for days, and costs nothing. Bills of what was sold already are as many as they are.
  const isGuests = order.tipo === "cart" && !isCustomers(checkout.context, order);
  // The count is kept per organization and IP address: 10 in 24 × 60 = 1440 minutes. A cart for
  // which isPromised already holds is not counted, so a second boleto for it does not use up the
  // limit. This runs before chargeBoleto, so that a refusal leaves no charge behind.
  if (isGuests && !isPromised(checkout.context, order.id))
    demandPace(`boletos ${orgId} ${caller.ip}`, 10, {
      minutes: 24 * 60,
      text: "Muitos boletos em um dia. Pague com Pix ou cartão, ou tente de novo amanhã.",
    });
  const part = demandExpected(checkout.context, order, method, request);
  const { charge } = chargeBoleto(checkout.context, order, method, "", { part, isOnly: true });
  return { status: "success", url: charge.url, transactionId: charge.id };
});

// Check the stock right before a card is charged, so that only one buyer pays for the last piece.
beforeCards((context, { originId = "" }) => {
  const order = orders(context).find(originId);
  // Stays undefined for an unknown id and for documents other than carts, whose cards are then
  // charged without a stock check.
  const store = order?.tipo === "cart" ? storeOfOrder(context, order) : undefined;
  if (store) demandStock(context, store, order!);
});

/**
 * Translates a charge into the answer for the page, and the order of the cases matters. A hosted
 * charge is pending, with the url where the buyer pays. A charge that is paid or timed out without
 * being authorized is pending too: calling it refused would invite the buyer to pay twice. Only
 * what is left is a refusal.
 */
const outcomeOf = ({ status, paid, timeout, transactionReturn, id, url }: TransactionJson, isHosted: boolean) => {
  if (isHosted) return { status: "pending", url, transactionId: id };
  if (status === "TRANSACTION_STATUS_AUTHORIZED") return { status: "success", transactionId: id };
  if (paid || timeout) return { status: "pending", message: transactionReturn, transactionId: id };
  return {
    status: "refused",
    message: transactionReturn || "O cartão foi recusado. Confira os dados ou use outro.",
    transactionId: id,
  };
};

rule(StoreCheckoutService.method.card, async (request, { store: db, caller }) => {
  try {
    const checkout = findCheckout(db, request.org, request.pedidoId, caller);
    const { context } = checkout;
    demandWhole(checkout, request);
    const { card = {} } = request;
    // Without a token there are no card facts, and the charge ends on the hosted page instead.
    const facts = card.token ? cardOfToken(db, card.token) : undefined;
    const buyer = buyerOf(context);
    // A token of a saved card carries its customer. It works only while that customer is signed
    // in; a guest has no buyer id and is refused as well. Cards just typed have no customerId and
    // pass.
    if (facts?.customerId && facts.customerId !== buyer?.id)
      throw invalid("Este cartão é de outra conta. Digite o seu.", "card.token");
    // Checks, typed data and the new charge are stored together or not at all. The transaction
    // ends before the gateway is called, so it is not held open during the wait.
    const made = context.transaction(() => {
      const order = demandPayable(checkout, request);
      const method = offeredMethod(checkout, order, request, "CARTAO CREDITO");
      const part = demandExpected(context, order, method, request);
      return chargeCard(context, order, method, Number(card.installments), { part, isOnly: true });
    });
    if (!facts) return outcomeOf(made.charge, true);
    // customerId is taken out so that it goes neither into the facts for the gateway nor into a
    // newly saved card.
    const { customerId, ...known } = facts;
    const paying: CardFacts = { ...known, deviceId: card.deviceId || request.deviceId || "" };
    const charge = await authorize(context, made.charge.id!, paying, true);
    const method = context.records(PaymentMethodSchema).find(request.formaPagamentoId ?? "");
    const integrationPublicKey = method && withConnection(context, method)?.integration?.publicKey;
    // A card is saved only if the buyer asked for it, is signed in, did not use a card saved
    // before, and the charge was paid. A refused card is never kept.
    if (card.saveCard && buyer && !customerId && charge.paid)
      saveCard(context, buyer, { ...known, integrationPublicKey });
    return outcomeOf(charge, false);
  } catch (failure) {
    throw readable(failure);
  }
});

checkoutRule(StoreCheckoutService.method.forgetCard, ({ cardId = "", deviceId }, checkout) => {
  // For a guest nothing is removed, and he simply gets the page's data back.
  const buyer = buyerOf(checkout.context);
  if (buyer) forgetCard(checkout.context, buyer, cardId);
  return checkoutData(checkout, deviceId);
});

checkoutRule(StoreCheckoutService.method.offline, (request, checkout) => {
  const { context, store } = checkout;
  const isNothing = request.formaPagamentoId === NOTHING;
  // Two choices are accepted: NOTHING, and OFFLINE if the store takes it for this order. Any other
  // id is refused, so an online method can't be confirmed through here.
  if (!store || !(isNothing || (request.formaPagamentoId === OFFLINE && takesOffline(store, checkout.order))))
    throw invalid("Esta loja recebe o pagamento on-line.", "formaPagamentoId");
  // Read before demandPayable, which answers a closed document with 409; a repeated click would
  // otherwise get an error for an order that went through. A filled waitsFor means that the buyer
  // has yet to confirm, so that request goes on.
  const { offline, waitsFor } = visitOf(context, checkout.order.id);
  // Confirmed already: a double click, or a retry after a lost answer.
  if (offline && !waitsFor) return { status: "offline_confirmed", message: offline };
  // Price, stock, the count of unpaid orders and the order itself belong together: if one step
  // refuses, the steps before it are undone too.
  return context.transaction(() => {
    const cart = demandPayable(checkout, request);
    // For NOTHING the seen total is a fixed 0, whatever the request says. For OFFLINE it is the
    // expected value, and a missing one is passed as undefined.
    demandSeen(toCents(cart.valorTotal), isNothing ? 0 : request.expectedValue || undefined);
    demandStock(context, store, cart);
    countUnpaid(context, cart.id!, request.captchaToken);
    // A signed-in buyer's order is placed at once. A guest is asked first, and his order is placed
    // when the confirm rule receives the token of his link. The status is the same in both cases;
    // the message tells them apart.
    const message = buyerOf(context) ? placeOrder(context, cart.id!) : askBuyer(context, store, cart);
    return { status: "offline_confirmed", message };
  });
});

rule(StoreCheckoutService.method.confirm, ({ token, deviceId }, { store: db, caller }) => {
  try {
    // Organization and cart come from the token alone, so the link can't be pointed at another
    // document through the request.
    const { orgId, id } = openOrderLink(db, token);
    const { context, order, store } = findCheckout(db, orgId, id, caller);
    // The link was opened before: show its order.
    if (order.tipo === "cart" && isPending(order) && store)
      try {
        // This transaction is over before the catch below clears the visit, so its rollback does
        // not take that clearing with it.
        context.transaction(() => {
          demandAsked(context, order);
          demandReady(context, order, store);
          placeOrder(context, id);
        });
      } catch (failure) {
        // What was agreed can't be had any more, such as the last use of a coupon: the buyer goes on with what is true today.
        keepVisit(context, id, { offline: "", waitsFor: "", asked: "" });
        throw failure;
      }
    // Looked up again because placing the order has changed the document that was read above.
    return checkoutData(findCheckout(db, orgId, id, caller), deviceId);
  } catch (failure) {
    throw readable(failure);
  }
});

// --- Links that put items into a cart

rule(
  StoreCheckoutService.method.prepare,
  (
    { orgId = "", items = [], cpfCnpj = "", callbackUrl = "", externalReference, storeSlug, deviceId },
    { store, caller },
  ) => {
    try {
      // There is no document yet, so the context is built by hand from the organization in the
      // link.
      const context = new Context(store, { orgId, ip: caller.ip });
      // An unknown organization gives an empty list and ends in the same "not found" as one
      // without an enabled store.
      const shops = context.orgs.find(orgId) ? context.records(EcommerceSchema).list({ match: { enabled: true } }) : [];
      // Takes the store with the given slug, else the default one, else the first enabled. A slug
      // that no longer exists therefore still leads to a store.
      const shop =
        shops.find((one) => one.storeSlug === storeSlug) ?? shops.find(({ isDefault }) => isDefault) ?? shops[0];
      if (!shop) throw notFound("Esta loja não existe.");
      if (!items.length) throw invalid("O link não tem nenhum item.", "items");
      if (callbackUrl && !/^https:\/\//i.test(callbackUrl))
        throw invalid("O endereço de retorno deve começar com https.", "callbackUrl");
      // If an item is unknown or out of stock, the new cart is undone as well, so a broken link
      // leaves no half-filled carts.
      const pedidoId = context.transaction(() => {
        // An invalid document number is ignored here, unlike in demandPerson, since the buyer can
        // still type his own at the checkout.
        const pessoa = isValidCpf(cpfCnpj) || isValidCnpj(cpfCnpj) ? { cpfCnpj: onlyCpfCnpj(cpfCnpj) } : undefined;
        const cart = newCart(context, shop, { deviceId, pessoa, externalReference });
        if (deviceId || callbackUrl) keepVisit(context, cart.id!, { deviceId, callbackUrl });
        // All items are added within one changeCart, each to the result of the one before.
        const filled = changeCart(context, shop, cart.id!, (stored) =>
          items.reduce((next, { productCode = "", serviceCode = "", quantity = 1 }) => {
            const product = productCode
              ? context.records(ProdutoSchema).first({ match: { codigoProduto: productCode } })
              : undefined;
            const service = serviceCode
              ? context.records(ServicoSchema).first({ match: { codigo: serviceCode } })
              : undefined;
            // A product wins over a service when a line gives both codes; the service is used if
            // the product code finds nothing.
            const found = product ?? service;
            if (!found) throw notFound(`O item ${productCode || serviceCode} não está mais à venda.`);
            // The code may belong to a variation. The cart line then carries the parent as its
            // item and the variation beside it: variation "v1" of product "p1" gives itemId "p1"
            // and variationProductId "v1". A quantity of zero or one that is not a number becomes
            // 1.
            const parentId = product?.variation?.parentId;
            return withUnchecked(context, shop, next, {
              itemId: parentId || found.id!,
              itemType: product ? "product" : "service",
              quantity: Number(quantity) || 1,
              variationProductId: parentId ? product!.id : undefined,
            });
          }, stored),
        );
        // withUnchecked leaves the stock to this one check on the finished cart.
        demandStock(context, shop, filled);
        return cart.id;
      });
      return { pedidoId };
    } catch (failure) {
      throw readable(failure);
    }
  },
);

// --- After an order

const sold = defineEvent({
  key: "vendas.loja.pedido",
  name: "Pedido da loja virtual",
  description: "Um cliente comprou na loja virtual",
  group: "vendas",
  permission: "vendas.pedido.consulta",
  hasGroups: true,
});

/**
 * Tells the staff and then the buyer about a new order. It reads the order by id because it runs
 * later than the change, and does nothing if the order is gone. The staff is told in any case; the
 * e-mail needs an address and a store.
 */
function tell(context: Context, id: string): void {
  const order = orders(context).find(id);
  if (!order) return;
  const store = storeOfOrder(context, order);
  const missing = missingGoods(context, order);
  const total = formataDinheiro(order.valorTotal);
  // Parts that do not apply are false, zero or empty and drop out in the filter. An unpaid order
  // in full stock reads like "Ana · R$ 50,00 · ainda não pago".
  const body = [
    order.pessoa?.nome,
    total,
    order.situacao !== "FECHADO" && !isFree(order) && "ainda não pago",
    missing.length && `Sem estoque: ${missing.join(", ")}`,
  ]
    .filter(Boolean)
    .join(" · ");
  notify(context, {
    event: sold,
    title: `${documentLabel(order)} chegou pela loja virtual`,
    body,
    actionUrl: documentPath(order),
    ...(missing.length && { priority: "PRIORITY_HIGH" as const }),
  });
  const { email, nome = "" } = order.pessoa ?? {};
  if (!email || !store) return;
  const lines = [
    ...(order.produtos ?? []).map((line) => `${quantityText(line.quantidade, 4)} × ${line.nome}`),
    ...(order.servicos ?? []).map((line) => `${quantityText(line.quantidade, 4)} × ${line.servicoNome}`),
  ];
  // The cases go from settled to open: closed, nothing due, payment agreed for the handover, and
  // last the request to pay. The visit can be read under the new order's id because the `changed`
  // handler copies it from the cart.
  const payment =
    order.situacao === "FECHADO"
      ? "O pagamento foi confirmado."
      : isFree(order)
        ? "Não há nada a pagar."
        : visitOf(context, id).offline
          ? "O pagamento será feito na retirada ou na entrega."
          : "Falta só o pagamento: abra o pedido e escolha como quer pagar.";
  const text = `${shortGreeting(nome)}! Recebemos o seu pedido Nº ${order.numero}, de ${total}.\n\n${lines.join("\n")}\n\n${payment}`;
  sendMail(context, {
    to: email,
    subject: `${store.storeInfo?.storeName ?? "Loja"}: pedido Nº ${order.numero} recebido`,
    text,
    action: { text: "Ver o pedido", path: `/loja/${store.storeSlug}/pedido/${id}` },
  });
}

/** Whoever waits for his goods hears that none will come. Money that was paid online goes back by itself. */
function tellCancelled(context: Context, order: PedidoJson, before: PedidoJson): void {
  const { email, nome = "" } = order.pessoa ?? {};
  const store = storeOfOrder(context, order);
  if (!email || !store) return;
  // The payments are taken from the order before the cancellation, since cancelling may change
  // which of them still count.
  const paid = (before.pagamentos ?? []).filter(isEffective);
  // A refund by the same means is promised only if every payment was made online. With 80 paid
  // online and 20 in cash, the buyer is asked to get in touch instead.
  const refund = !paid.length
    ? ""
    : paid.every(({ pagamentoOnlineId }) => pagamentoOnlineId)
      ? "\n\nO valor que você pagou é devolvido pelo mesmo meio."
      : "\n\nFale com a gente sobre o valor que você pagou.";
  const name = store.storeInfo?.storeName ?? "Loja";
  sendMail(context, {
    to: email,
    subject: `${name}: pedido Nº ${order.numero} cancelado`,
    text: `${shortGreeting(nome)}. O seu pedido Nº ${order.numero}, de ${formataDinheiro(order.valorTotal)}, foi cancelado.${refund}`,
    action: { text: "Ver o pedido", path: `/loja/${store.storeSlug}/pedido/${order.id}` },
  });
}

joinSales("store", {
  // A deleted order does not come either; one that was cancelled before has been told of.
  remove: (context, order) => {
    // There is no earlier state to compare when an order is deleted, so the same order is passed
    // twice.
    if (isFromStore(order) && order.tipo !== "cart" && order.situacao === "PENDENTE")
      tellCancelled(context, order, order);
  },
  changed: (context, order, before) => {
    // Carts change all the time while the buyer shops; only orders of the store that came out of
    // them are reported.
    if (!isFromStore(order) || order.tipo === "cart") return;
    if (before && order.situacao === "CANCELADO") tellCancelled(context, order, before);
    // No earlier state together with a source cart means that the order has just been created from
    // that cart.
    if (!before && order.convertidoDeId) {
      const visit = visitOf(context, order.convertidoDeId);
      // If the staff converted the cart, the buyer need not confirm it.
      keepVisit(context, order.id!, visit.waitsFor ? { ...visit, offline: confirmedText(order), waitsFor: "" } : visit);
      // Runs after the change is finished, in a new context with only the store and the
      // organization, because the context of the change should not be used beyond it.
      context.afterwards(() => tell(new Context(context.store, { orgId: context.orgId }), order.id!));
    }
    const { callbackUrl } = visitOf(context, order.id);
    if (order.situacao !== "FECHADO" || !callbackUrl) return;
    // The address is cleared in the same change that announces the payment, so later changes to
    // the closed order do not send the notice again.
    keepVisit(context, order.id!, { callbackUrl: "" });
    const body = JSON.stringify({
      pedidoId: order.id,
      cartId: order.convertidoDeId,
      number: order.numero,
      status: "PAID",
      value: fromCents(toCents(order.valorTotal)),
      externalReference: order.externalReference,
    });
    // The note about a failed notice is written when the call has ended, long after this change,
    // so it needs a context of its own.
    const own = new Context(context.store, { orgId: context.orgId });
    const note = (text: string) =>
      changeOrder(own, order.id!, (stored) => withEvent(own, stored, "PEDIDO_EVENT_TYPE_NOTICE_FAILED", text), {
        right: null,
      });
    // The call waits until the change is finished and nobody waits for its answer. A failure does
    // not touch the sale; it only leaves an event on the order for the staff to see.
    context.afterwards(
      () =>
        void publicWeb
          .post(callbackUrl, { "Content-Type": "application/json" }, Buffer.from(body))
          .catch(() => note("O aviso do pagamento não chegou ao sistema que criou o link")),
    );
  },
});
