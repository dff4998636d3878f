/** The payment of one document, from its data to the moment in which it is paid. */
import { computed, onScopeDispose, ref, shallowRef } from "vue";
import { useRoute, useRouter } from "vue-router";
import type { CheckoutDataJson } from "#schema/ecommerce/checkout_pb.js";
import type { CartLineJson } from "#schema/ecommerce/store_pb.js";
import { track } from "./analytics";
import { failureText } from "./api";
import { useCartStore } from "./cart";
import { emptyCard } from "./cards";
import { inReais, toCents } from "./cartPricing";
import { usePaymentNews } from "./checkoutFollowing";
import { useCheckoutForm } from "./checkoutForm";
import { usePaymentMethod } from "./checkoutMethod";
import { usePayment } from "./checkoutPayment";
import { useDocumentPrice } from "./checkoutPrice";
import { StoreCheckoutService } from "./StoreCheckoutService";
import { t } from "./texts";

const CUSTOMER_STEP = 0;
const OBSTACLE_MS = 15_000;

const isOver = ({ situacao = "" }: { situacao?: string } = {}) => situacao === "FECHADO" || situacao === "CANCELADO";

const linesOf = ({ produtos = [], servicos = [] }: { produtos?: CartLineJson[]; servicos?: CartLineJson[] } = {}) =>
  [...produtos, ...servicos].map(({ produtoId, servicoId, id, nome, valorUnitario, quantidade }) => ({
    id: produtoId || servicoId || id,
    name: nome ?? "",
    price: Number(valorUnitario) || 0,
    quantity: Number(quantidade) || 1,
  }));

/** Tells the store's statistics of a checkout that began, and of one that was paid: once each. */
function useReport() {
  const tracked = new Set<string>();
  const once = (event: string, facts: Record<string, unknown>) => {
    if (!tracked.has(event)) track(event, facts);
    tracked.add(event);
  };
  return ({ pedido = {} }: CheckoutDataJson, id: string): void => {
    const items = linesOf(pedido);
    const facts = { items, value: Number(pedido.valorTotal) || 0, currency: pedido.tipoMoeda || "BRL" };
    if (pedido.situacao === "FECHADO")
      once("purchase", {
        ...facts,
        transaction_id: pedido.id || id,
        shipping: Number(pedido.valorFrete) || 0,
        coupon: pedido.cupomCodigo ?? "",
      });
    else if (items.length) once("begin_checkout", facts);
  };
}

/** Since the last answer, in reais. */
const receivedSince = (before: CheckoutDataJson, now: CheckoutDataJson): number =>
  toCents(Number(now.pedido?.valorTotalPago ?? 0) - Number(before.pedido?.valorTotalPago ?? 0));

/** Money that came in, and a code that is over, are told: whoever hears nothing pays again. Nothing: what is told stands. */
function newsSince(before: CheckoutDataJson, now: CheckoutDataJson): string | undefined {
  const received = receivedSince(before, now);
  const code = before.pixPending ?? before.boletoPending;
  const isCodeOver = code && !now.pixPending && !now.boletoPending;
  if (now.pedido?.situacao !== "PENDENTE") return "";
  if (received > 0)
    return t("{paid} recebidos, faltam {open}.", { paid: inReais(received), open: inReais(now.openValue) });
  if (isCodeOver && Number(now.openValue) !== Number(before.openValue))
    return t("O valor a pagar mudou: agora são {open}. A cobrança anterior, de {old}, não vale mais.", {
      open: inReais(now.openValue),
      old: inReais(code.value),
    });
  return undefined;
}

export function useCheckout(service = new StoreCheckoutService()) {
  const [route, router, cart] = [useRoute(), useRouter(), useCartStore()];
  const standalone = computed(() => route.name === "OrgCheckout");
  const org = computed(() => (standalone.value ? String(route.params.org ?? "") : ""));
  const routeId = computed(() => String(route.params.pedidoId ?? ""));

  const data = shallowRef<CheckoutDataJson>();
  const order = computed(() => data.value?.pedido);
  const documentId = computed(() => order.value?.id || routeId.value);
  const place = () => [documentId.value, standalone.value, org.value] as const;
  /** What happened to the document while the page was open. */
  const news = ref("");

  const loading = ref(false);
  const loadError = ref("");
  const awaitingConfirmation = ref(false);

  // --- Its steps

  const hasDelivery = computed(() => Boolean(data.value?.hasDeliveryStep) && !isOver(order.value));
  /** Whoever did not type them does not see the customer's data, and is not asked for them; the delivery is his to choose where nobody has. */
  const steps = computed(() => [
    ...(data.value?.isMasked ? [] : ["customer"]),
    ...(hasDelivery.value ? ["delivery"] : []),
    "payment",
  ]);
  const currentStep = ref(0);
  const nextStep = () => void (currentStep.value = Math.min(currentStep.value + 1, steps.value.length - 1));

  const form = useCheckoutForm(data, hasDelivery, () => (standalone.value ? undefined : cart));
  const method = usePaymentMethod();
  const { selectedFormaPagamento, selectedTipoPagamento, part } = method;
  /** A boleto bears the payer's document. */
  const paymentFields = computed(() =>
    selectedTipoPagamento.value === "BOLETO" && !data.value?.isMasked && !form.customer.cpfCnpj ? ["document"] : [],
  );

  // --- Loading

  let [turn, latestVisible] = [0, 0];
  let obstacleClock: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(obstacleClock));

  async function load(silent = false): Promise<void> {
    if (!routeId.value) return;
    const mine = ++turn;
    if (!silent) {
      latestVisible = mine;
      loading.value = true;
      loadError.value = "";
    }
    try {
      const answer = standalone.value
        ? await service.getStandaloneCheckoutData(org.value, routeId.value)
        : await service.getCheckoutData(routeId.value);
      if (!silent && mine !== latestVisible && turn > mine) return;
      apply(answer);
      if (!silent && mine === latestVisible) payment.checkoutActionError.value = "";
    } catch (failure) {
      if (!silent && mine === latestVisible) loadError.value = failureText(failure, "Erro ao carregar checkout");
    } finally {
      if (!silent && mine === latestVisible) loading.value = false;
    }
  }

  /** The paid cart is the visitor's cart no more. Its lines stay: they are what was bought. */
  function forgetCart(id = routeId.value): void {
    if (cart.loadCartFromCookie() === id || (cart.cartId && cart.cartId === id)) cart.forget();
  }

  const report = useReport();

  /** An order that came out of a cart has an address of its own. */
  function moveTo(pedidoId: string): void {
    void router.replace(
      standalone.value
        ? { name: "OrgCheckout", params: { org: org.value, pedidoId } }
        : { name: "StoreCheckout", params: { slug: route.params.slug, pedidoId } },
    );
  }

  function apply(answer: CheckoutDataJson): void {
    const before = data.value;
    const [known, next] = [before?.pedido, answer.pedido];
    // An older answer that comes late says nothing new. An order that came out of a cart counts its changes anew.
    if (known?.id && known.id === next?.id && Number(next?.revisao) < Number(known.revisao)) return;
    if (before) {
      if (receivedSince(before, answer) > 0) Object.assign(part, { isOn: false, typed: "" });
      news.value = newsSince(before, answer) ?? news.value;
    }
    data.value = { ...answer, offlineConfirmation: answer.offlineConfirmation ?? before?.offlineConfirmation };
    if (isOver(next)) awaitingConfirmation.value = false;
    if (next?.situacao === "FECHADO" || data.value.offlineConfirmation) forgetCart();
    // Change the address only while the checkout page is open.
    if (next?.id && routeId.value && next.id !== routeId.value) moveTo(next.id);
    report(answer, routeId.value);
    const isNew =
      !before ||
      Boolean(before.isMasked) !== Boolean(answer.isMasked) ||
      before.account?.email !== answer.account?.email;
    if (isNew) form.takeAnswer(answer);
    method.takeMethods(answer);
    // The order may be paid or changed elsewhere, so keep asking for its state.
    if (!isOver(next)) follow();
    // What stands in the way may go by itself, such as another buyer whose card was refused.
    clearTimeout(obstacleClock);
    if (answer.obstacle) obstacleClock = setTimeout(() => void load(true), OBSTACLE_MS);
  }

  // --- Saving

  async function persistCheckoutProgress(step: number): Promise<void> {
    const delivery = step >= 1 ? form.deliveryPayload() : undefined;
    const formaPagamentoId = selectedFormaPagamento.value?.formaPagamentoId;
    const typed = {
      pessoa: form.personPayload(),
      ...(delivery && { delivery }),
      ...(formaPagamentoId && { paymentSelection: { formaPagamentoId } }),
    };
    apply(await service.saveProgress(documentId.value, step, typed, standalone.value, org.value));
  }

  // --- Paying it

  const follow = usePaymentNews({
    id: () => documentId.value,
    subscribe: (id, onEvent) =>
      service.createPaymentRealtime(
        id,
        onEvent,
        () => void load(true),
        () => Boolean(documentId.value) && !isOver(order.value),
        standalone.value,
        org.value,
      ),
    awaitingConfirmation,
    mayLook: () => Boolean(data.value) && !isOver(order.value) && !payment.processing.value,
    look: () => load(true),
  });

  const payment = usePayment({
    service,
    data,
    place,
    form,
    method,
    news,
    isOver: () => isOver(order.value),
    load,
    saveAll: () => persistCheckoutProgress(1),
    follow,
    forgetCart,
  });
  const { card } = payment;

  function forgetCustomer(): void {
    form.clearCustomer();
    Object.assign(card, emptyCard());
  }

  async function forgetCard(cardId: string): Promise<void> {
    if (card.savedId === cardId) Object.assign(card, { savedId: "", codigo: "" });
    apply(await service.forgetCard(documentId.value, cardId, standalone.value, org.value));
  }

  /** The buyer has opened the link that was sent to him: only now the order counts. */
  async function confirmByLink(token: string): Promise<void> {
    loadError.value = "";
    try {
      apply(await service.confirmOrder(routeId.value, token));
    } catch (failure) {
      loadError.value = failureText(failure, "Erro ao confirmar pedido");
    }
  }

  const price = useDocumentPrice({ service, place, cpfCnpj: () => form.customer.cpfCnpj, load });

  return {
    data,
    order,
    documentId,
    routeId,
    standalone,
    org,
    customer: form.customer,
    address: form.address,
    deliveryAddress: form.deliveryAddress,
    deliveryState: form.deliveryState,
    card,
    selectedFormaPagamento,
    selectedTipoPagamento,
    isOfflinePayment: method.isOfflinePayment,
    paymentFields,
    part,
    partialValue: method.partialValue,
    amountOf: method.amountOf,
    news,
    loading,
    loadError,
    processing: payment.processing,
    checkoutActionError: payment.checkoutActionError,
    awaitingConfirmation,
    needsCaptcha: payment.needsCaptcha,
    captchaToken: payment.captchaToken,
    currentStep,
    steps,
    stepName: computed(() => steps.value[Math.min(currentStep.value, steps.value.length - 1)]),
    deliveryStep: computed(() => steps.value.indexOf("delivery")),
    CUSTOMER_STEP,
    nextStep,
    load,
    apply,
    persistCheckoutProgress,
    forgetCustomer,
    forgetCard,
    submitPayment: payment.submitPayment,
    confirmByLink,
    payWithBoleto: payment.payWithBoleto,
    follow,
    ...price,
  };
}
export type Checkout = ReturnType<typeof useCheckout>;
