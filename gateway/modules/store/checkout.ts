/** Public data of a checkout, and what is stored about the visit. */
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { EcommerceSchema, type EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type {
  CheckoutDataJson,
  CheckoutMethodJson,
  CheckoutOrderJson,
  CheckoutPersonJson,
} from "#schema/ecommerce/checkout_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, split, sum, toCents } from "../../../src/core/money/money.ts";
import {
  documentType,
  isDocumentType,
  isFromStore,
  knownNumber,
} from "../../../src/modules/orders/shared/documentTypes.ts";
import { methodIn } from "../../../src/modules/orders/shared/payments.ts";
import { owedCents, paidCharges } from "../../../src/modules/orders/shared/totals.ts";
import { Context, type Caller } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import type { Store } from "../../core/store.ts";
import { pick } from "../../core/pick.ts";
import { orders, successorOf } from "../orders/shared/orders.ts";
import { openDebtsOfSale } from "../orders/shared/saleTitles.ts";
import { amountFor, boletoDay, cardInstalments, wholeOf } from "../pos/shared/charging.ts";
import { withConnection } from "../pos/shared/connection.ts";
import { mayBePaid, takesOnline } from "../pos/shared/openCharges.ts";
import { companyAddress, companyLine } from "./address.ts";
import { accountData } from "./buyers.ts";
import { FROM_STORE, isBelowLeast, publicLines, shortages, shortageText } from "./cart.ts";
import { isStoreOpen } from "./shared/stores.ts";
import { delivers, handsOver } from "./shipping.ts";
import { withServiceFee } from "../orders/shared/serviceFee.ts";
import { keepVisit, visitOf } from "./visits.ts";

// --- The document

export interface Checkout {
  context: Context;
  order: PedidoJson;
  /** The store, for documents that come from one. */
  store?: EcommerceJson;
}

const unknown = () => notFound("Este pagamento não existe, ou o link está incompleto.");

export function storeOfOrder(context: Context, order: PedidoJson): EcommerceJson | undefined {
  const cart =
    order.tipo === "cart"
      ? order
      : order.convertidoDeId && isFromStore(order)
        ? orders(context).find(order.convertidoDeId)
        : undefined;
  return cart?.origem === FROM_STORE && cart.origemId
    ? context.records(EcommerceSchema).find(cart.origemId)
    : undefined;
}

/** Finds a document by the ids in the address; a converted or merged one leads to its successor. */
export function findCheckout(
  store: Store,
  orgId = "",
  id = "",
  { ip, token }: Pick<Caller, "ip" | "token"> = {},
): Checkout {
  const context = new Context(store, { orgId, ip, token });
  const known = orgId && id && context.orgs.find(orgId) ? orders(context).find(id) : undefined;
  const order = known && successorOf(context, known);
  if (!order || !isDocumentType(order.tipo ?? "") || !documentType(order.tipo).isPayable) throw unknown();
  return { context, order: withServiceFee(context, order), store: storeOfOrder(context, order) };
}

/** Whether nothing is to be paid, as with a coupon for all of it. */
export const isFree = ({ valorTotal }: PedidoJson): boolean => !toCents(valorTotal);

/** Message for orders that are not paid online. */
export const confirmedText = (order: PedidoJson): string =>
  `Pedido confirmado. ${isFree(order) ? "Não há nada a pagar." : "O pagamento será realizado na retirada ou na entrega."}`;

/** Message until the buyer has confirmed the order. */
export const waitingText = (address: string): string =>
  `Falta confirmar: enviamos um link para ${address}. O pedido só vale, e os itens só ficam separados, depois que você o abrir.`;

// --- The customer's data

const words = (text: string, shorten: (word: string) => string) =>
  text.split(" ").filter(Boolean).map(shorten).join(" ");
const first = (count: number) => (word: string) => `${word.slice(0, count)}***`;

/** Shortens personal data, so that only the customer himself recognises them. */
export function masked({
  nome = "",
  email = "",
  cpfCnpj = "",
  telefone = "",
  endCidade,
  endUf,
  endEndereco,
}: CheckoutPersonJson): CheckoutPersonJson {
  const digits = onlyNumber(telefone);
  const [name, domain = ""] = email.split("@");
  return {
    nome: words(nome, first(1)),
    cpfCnpj: cpfCnpj && `***${cpfCnpj.replace(/\W/g, "").slice(-2)}`,
    email: email && `${name.slice(0, 1)}***@${first(1)(domain)}`,
    telefone: digits && `***${digits.slice(-2)}`,
    endCidade,
    endUf,
    endEndereco: endEndereco && "***",
  };
}

const isEmpty = ({ nome, cpfCnpj, email, telefone }: CheckoutPersonJson = {}) =>
  !nome && !cpfCnpj && !email && !telefone;

/** Whether a buyer has typed the customer, or signed in as him. Whom the staff have chosen from the register may be somebody else. */
const isBuyers = ({ id, digitado, identificado }: PedidoPessoaJson = {}): boolean =>
  !id || Boolean(digitado || identificado);

/** Whether this browser may read and change the customer's data: if it has typed them, or there are none. */
export const isOwner = (context: Context, { id, pessoa }: PedidoJson, deviceId = ""): boolean =>
  isEmpty(pessoa) || (Boolean(deviceId) && isBuyers(pessoa) && visitOf(context, id).deviceId === deviceId);

export const hasDeliveryChoice = ({ delivery }: PedidoJson): boolean =>
  delivery?.deliveryMethod === "DELIVERY_METHOD_PICKUP" || Boolean(delivery?.deliveryZoneId);

/** The customer with the CPF that a coupon depends on. Whoever typed it is he, and types the rest in the same browser. */
export function withDocument(
  context: Context,
  { id = "", pessoa }: PedidoJson,
  { cpfCnpj = "", deviceId = "" }: { cpfCnpj?: string; deviceId?: string },
): PedidoJson["pessoa"] {
  if (!cpfCnpj || pessoa?.cpfCnpj || !isOwner(context, { id, pessoa }, deviceId)) return pessoa;
  keepVisit(context, id, { deviceId });
  return { ...pessoa, cpfCnpj: onlyCpfCnpj(cpfCnpj) };
}

const knowsPlace = (context: Context, order: PedidoJson, deviceId = ""): boolean =>
  isOwner(context, order, deviceId) || (Boolean(deviceId) && visitOf(context, order.id).deliveryDeviceId === deviceId);

/** Whether this browser may choose the delivery: also for others who pay the cart, if the customer has not chosen. */
export const mayChooseDelivery = (context: Context, order: PedidoJson, deviceId?: string): boolean =>
  !hasDeliveryChoice(order) || knowsPlace(context, order, deviceId);

function publicOrder(
  order: PedidoJson,
  { isOwn, seesPlace }: { isOwn: boolean; seesPlace: boolean },
  short: Map<string, string>,
): CheckoutOrderJson {
  const { delivery } = order;
  const pessoa = pick(order.pessoa ?? {}, [
    "nome",
    "email",
    "cpfCnpj",
    "telefone",
    "endCep",
    "endEndereco",
    "endNumero",
    "endBairro",
    "endCidade",
    "endUf",
  ]);
  const { zipCode: cep, address: street, number, neighborhood, city, state } = delivery?.address ?? {};
  return {
    ...pick(order, [
      "id",
      "tipo",
      "numero",
      "situacao",
      "valorSubtotal",
      "valorFrete",
      "descontoValor",
      "valorTotal",
      "valorTotalPago",
      "valorNotas",
      "valorAbatido",
      "cupomCodigo",
      "revisao",
    ]),
    numeroConhecido: knownNumber(order),
    tipoMoeda: order.tipoMoeda || "BRL",
    pessoa: isOwn ? pessoa : masked(pessoa),
    ...publicLines(order, short),
    delivery: delivery && {
      deliveryMethod: delivery.deliveryMethod,
      deliveryZoneId: delivery.deliveryZoneId,
      deliveryZoneName: delivery.deliveryZoneName,
      shippingFee: delivery.shippingFee,
      estimatedDays: delivery.estimatedDays,
      pickupLocationName: delivery.pickupLocationName,
      deliveryInstructions: seesPlace ? delivery.deliveryInstructions : "",
      address: seesPlace ? { cep, street, number, neighborhood, city, state } : { city, state },
    },
  };
}

// --- Payment

/** Types of online payment, in the order of the page. */
const online = ["PIX", "CARTAO CREDITO", "BOLETO"];
/** Types of payment at the counter or on delivery. */
const atPickup = new Set(["DINHEIRO", "CARTAO DEBITO", "CARTAO CREDITO", "PIX"]);
export const OFFLINE = "offline";
/** Id of the choice in place of the payment methods, when nothing is to be paid. */
export const NOTHING = "nothing";

const isReady = ({ tipoPagamento, integration }: PaymentMethodJson) =>
  tipoPagamento !== "PIX" || Boolean(integration?.gatewayPix?.chavePix);
export const isHosted = ({ integration }: PaymentMethodJson): boolean =>
  !["MERCADOPAGO", "PAGARME"].includes(integration?.gateway ?? "") ||
  !integration?.publicKey ||
  (integration.modalidadeCartao ?? "MODALIDADE_CARTAO_TRANSPARENTE") !== "MODALIDADE_CARTAO_TRANSPARENTE";

/** Whether the document expires before a boleto could be paid, such as a reserved appointment. */
function endsBefore({ tipo, origem, agendaEventId, transactionsOnline }: PedidoJson, due: Day): boolean {
  const until = transactionsOnline?.paymentLinkExpirationDate;
  return (
    tipo === "TIPO_AUTHORIZATION" && origem === "portal" && Boolean(agendaEventId && until) && dayOf(until!) <= due
  );
}

/** Whether the payment method is offered here; others, such as those of the till, have other discounts. */
const isOffered = (order: PedidoJson, method: PaymentMethodJson): boolean =>
  Boolean(method.disponivelCheckout) &&
  Number(method.valorVendaMaiorQue ?? 0) <= Number(order.valorTotal ?? 0) &&
  !(method.tipoPagamento === "BOLETO" && endsBefore(order, boletoDay(order, method)));

export function demandOffered(order: PedidoJson, store: EcommerceJson | undefined, method: PaymentMethodJson): void {
  if (!isOffered(order, method) || store?.paymentMode === "PAYMENT_MODE_OFFLINE")
    throw invalid("Esta forma de pagamento não está disponível aqui. Escolha outra.", "formaPagamentoId");
}

/** Whether the buyer may pay when he gets his goods. The post collects no money, so a store that takes it online does not offer it there. */
export const takesOffline = (store: EcommerceJson | undefined, { delivery }: PedidoJson): boolean =>
  store?.paymentMode === "PAYMENT_MODE_OFFLINE" ||
  (store?.paymentMode === "PAYMENT_MODE_BOTH" && !delivery?.carrierService);

const nothingToPay: CheckoutMethodJson = { formaPagamentoId: NOTHING, nome: "Nada a pagar", offline: true, value: 0 };

function methodsFor(
  context: Context,
  order: PedidoJson,
  store: EcommerceJson | undefined,
): { methods: CheckoutMethodJson[]; obstacle: string } {
  const open = owedCents(order, { withEntered: true });
  const mode = store?.paymentMode ?? "PAYMENT_MODE_ONLINE";
  const known = context
    .records(PaymentMethodSchema)
    .list({ match: { disponivelCheckout: true } })
    .filter((method) => takesOnline(order, method.id) && isOffered(order, method))
    .flatMap((method) => withConnection(context, method) ?? []);
  let obstacle = "";
  const methods =
    mode === "PAYMENT_MODE_OFFLINE"
      ? []
      : online
          .flatMap((type) => known.filter((method) => method.tipoPagamento === type && isReady(method)))
          .flatMap((method): CheckoutMethodJson[] => {
            try {
              amountFor(context, order, method);
            } catch (failure) {
              if (!(failure instanceof Refusal)) throw failure;
              obstacle = failure.message;
              return [];
            }
            const value = wholeOf(order, open, method);
            const most = method.tipoPagamento === "CARTAO CREDITO" ? cardInstalments(order, method) : 1;
            const { id, nome, checkoutNomeTela, tipoPagamento, integration, descontoPercentual } = methodIn(
              order,
              method,
            );
            // A name such as "5% de desconto" is not true any more once there is a note.
            const isLess = Number(descontoPercentual) < Number(method.descontoPercentual);
            return [
              {
                formaPagamentoId: id,
                nome: (!isLess && checkoutNomeTela) || nome,
                tipoPagamento,
                gateway: integration?.gateway,
                integrationPublicKey: integration?.publicKey,
                descontoPercentual,
                hosted: tipoPagamento === "CARTAO CREDITO" && isHosted(method),
                value: fromCents(value),
                installments: Array.from({ length: most }, (_, index) => ({
                  count: index + 1,
                  value: fromCents(split(value, index + 1)[0]),
                })),
              },
            ];
          });
  if (takesOffline(store, order)) {
    const names = [
      ...new Set(known.filter(({ tipoPagamento = "" }) => atPickup.has(tipoPagamento)).map(({ nome }) => nome)),
    ];
    const where = order.delivery?.deliveryMethod === "DELIVERY_METHOD_PICKUP" ? "na retirada" : "na entrega";
    methods.push({
      formaPagamentoId: OFFLINE,
      nome: `Pagar ${where}`,
      tipoPagamento: names.length === 1 ? "DINHEIRO" : "",
      offline: true,
      value: fromCents(open),
    });
  }
  return { methods, obstacle: methods.length ? "" : obstacle };
}

function pendingOf(context: Context, id = "") {
  const open = context
    .records(TransactionSchema)
    .list({
      match: { originId: id, status: "TRANSACTION_STATUS_PENDING" },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: 20,
    })
    .filter(mayBePaid);
  const held = open.find(({ paid }) => paid);
  const unsure = open.find(({ timeout }) => timeout);
  const pix = held ? undefined : open.find(({ paymentType }) => paymentType === "PIX");
  const boleto = held ? undefined : open.find(({ paymentType }) => paymentType === "BOLETO");
  return {
    chargedBy: (pix ?? boleto)?.paymentMethodId,
    pixPending: pix && {
      id: pix.id,
      qrCodeString: pix.pixDetails?.qrCodeString,
      expiration: pix.expiration,
      value: pix.value,
    },
    boletoPending: boleto && {
      id: boleto.id,
      url: boleto.url,
      line: boleto.gatewayCode,
      dueDate: boleto.dueDate,
      value: boleto.value,
    },
    cardPending: Boolean(held || unsure),
    pendingMessage: held
      ? "Recebemos o seu pagamento e ele está em análise. Avisamos assim que for confirmado; não é preciso pagar de novo."
      : unsure
        ? "O pagamento está sendo confirmado. Não pague de novo: o resultado chega sozinho."
        : "",
  };
}

/** What the staff has put on credit, such as on a boleto, is not paid with that. What his health plan or employer pays is none of his business. */
function onCredit(context: Context, order: PedidoJson): CheckoutDataJson | undefined {
  if (order.situacao !== "FECHADO") return undefined;
  const customerId = order.pessoa?.id ?? "";
  const open = openDebtsOfSale(context, order).filter(({ pessoaId = "" }) => pessoaId === customerId);
  const [next] = open;
  if (!next) return undefined;
  // Others' sales may stand in the same invoice.
  const openValue = Math.min(Number(order.valorTotal), sum(open.map(({ valorAberto }) => valorAberto)));
  return { openValue, boletoPending: { url: next.checkoutUrl, dueDate: next.vencimento, value: openValue } };
}

/** Why a cart cannot be paid yet. */
function obstacleOf(
  context: Context,
  order: PedidoJson,
  store: EcommerceJson | undefined,
  short: Map<string, string>,
): string {
  if (order.situacao !== "PENDENTE" || order.tipo !== "cart" || !store) return "";
  if (!isStoreOpen({ context, record: store })) return "Esta loja está desativada no momento.";
  if (!order.produtos?.length && !order.servicos?.length) return "Este carrinho está vazio.";
  if (isBelowLeast(store, order))
    return `O pedido mínimo desta loja é de ${Number(store.checkout?.minimumOrder).toLocaleString("pt-BR", { style: "currency", currency: "BRL" })}.`;
  return shortageText(order, short);
}

/** Whether the document can be paid in parts: only those of the staff, if the company allows it. */
export const mayPayPart = (context: Context, order: PedidoJson): boolean =>
  !isFromStore(order) && Boolean(context.records(ConfigSchema).find(context.orgId)?.checkout?.allowPartial);

export function checkoutData({ context, order, store }: Checkout, deviceId?: string): CheckoutDataJson {
  const isOwn = isOwner(context, order, deviceId);
  const isCart = order.tipo === "cart" && Boolean(store);
  const short = isCart && order.situacao === "PENDENTE" ? shortages(context, store!, order) : new Map<string, string>();
  const settings = context.records(ConfigSchema).find(context.orgId);
  const org = context.orgs.find(context.orgId);
  const isPayable = order.situacao === "PENDENTE" && owedCents(order, { withEntered: true }) > 0;
  const { methods, obstacle } = isPayable
    ? methodsFor(context, order, isCart ? store : undefined)
    : { methods: isCart && order.situacao === "PENDENTE" && isFree(order) ? [nothingToPay] : [], obstacle: "" };
  const { offline, waitsFor, paymentId } = visitOf(context, order.id);
  const { chargedBy, ...pending } = pendingOf(context, order.id);
  // Beside an open code stands what it costs, not the price without its discount.
  const chosen = chargedBy || (isOwn && paymentId);
  const hasGoods = Boolean(order.produtos?.length);
  return {
    pedido: publicOrder(order, { isOwn, seesPlace: knowsPlace(context, order, deviceId) }, short),
    ...accountData(context, isCart ? store : undefined),
    ...pending,
    paymentMethods: methods,
    paymentSelection: chosen ? { formaPagamentoId: chosen } : undefined,
    offlineConfirmation:
      offline && order.situacao === "PENDENTE"
        ? {
            description: waitsFor ? waitingText(isOwn ? waitsFor : masked({ email: waitsFor }).email!) : offline,
            waits: Boolean(waitsFor),
          }
        : undefined,
    company: {
      name: store?.storeInfo?.storeName || companyName(org),
      phone: store?.storeInfo?.phone || org?.telefone,
      logoUrl: store?.storeInfo?.logoUrl || org?.logoLink,
      imageUrl: settings?.checkout?.imageUrl,
      address: companyAddress(context),
      line: companyLine(context),
    },
    storeSlug: store?.storeSlug,
    hasDeliveryStep:
      isCart &&
      hasGoods &&
      store!.delivery?.deliveryType !== "DELIVERY_TYPE_NONE" &&
      mayChooseDelivery(context, order, deviceId),
    mayDeliver: isCart && delivers(store!),
    mayPickUp: isCart && handsOver(store!),
    pickupInstructions: store?.delivery?.pickupInstructions,
    isMasked: !isOwn,
    mayPayPart: mayPayPart(context, order),
    hasCoupons: isCart && store!.enableCoupons !== false,
    obstacle: obstacleOf(context, order, store, short) || obstacle,
    notice: settings?.checkout?.notice,
    openValue: fromCents(Math.max(0, owedCents(order, { withEntered: true }))),
    paidCharges: fromCents(paidCharges(order)),
    ...onCredit(context, order),
  };
}

export const demandReady = (context: Context, order: PedidoJson, store: EcommerceJson | undefined): void => {
  const reason = obstacleOf(
    context,
    order,
    store,
    order.tipo === "cart" && store ? shortages(context, store, order) : new Map(),
  );
  if (reason) throw new Refusal(409, "CARRINHO_INCOMPLETO", reason);
};
