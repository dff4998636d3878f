/** The payment of one document, from its data to the moment in which it is paid. */
import { computed, onScopeDispose, reactive, ref, shallowRef } from "vue";
import { useRoute, useRouter } from "vue-router";
import type {
  CheckoutDataJson,
  CheckoutMethodJson,
  CheckoutPaymentRequestJson,
  CheckoutPersonJson,
  DeliveryChoiceJson,
} from "#schema/ecommerce/checkout_pb.js";
import type { CartLineJson, ShippingOptionJson } from "#schema/ecommerce/store_pb.js";
import { OnceKey } from "@/core/services/once";
import { settings } from "@/core/settings";
import { track } from "./analytics";
import { codeOf, failureText } from "./api";
import { type FreightCart, useCartStore } from "./cart";
import { emptyCard, isCardComplete, tokenize } from "./cards";
import { inReais, toCents } from "./cartPricing";
import { StoreCheckoutService, type PaymentEvent } from "./StoreCheckoutService";
import { t } from "./texts";
import { getOrCreateDeviceId, trackingOfVisit } from "./visitorData";

export interface Address {
  cep: string;
  endereco: string;
  numero: string;
  bairro: string;
  cidade: string;
  uf: string;
}
const emptyAddress = (): Address => ({ cep: "", endereco: "", numero: "", bairro: "", cidade: "", uf: "" });
export type Shipping = Required<ShippingOptionJson>;

const MARKER = "__ECO_CHECKOUT__";
const CUSTOMER_STEP = 0;
/** How often, and for how long, the page asks whether an authorised payment has closed the document. */
const WAIT_MS = 2000;
const MOST_ATTEMPTS = 30;
const OBSTACLE_MS = 15_000;

/** What the form holds stays; empty members take what the document says. */
function fill<T extends object>(form: T, values: Partial<Record<keyof T, unknown>>): void {
  for (const [name, value] of Object.entries(values))
    if (value && !form[name as keyof T]) form[name as keyof T] = value as T[keyof T];
}

/** What the customer typed in the fields of an address. */
export async function lookupCep(form: Address): Promise<void> {
  const cep = form.cep.replace(/\D/g, "");
  if (cep.length !== 8) return;
  try {
    const found = (await (await fetch(settings.cepLookupUrl.replace("{cep}", cep))).json()) as {
      erro?: unknown;
      logradouro?: string;
      bairro?: string;
      localidade?: string;
      uf?: string;
    };
    // Another postcode was typed meanwhile.
    if (found.erro || form.cep.replace(/\D/g, "") !== cep) return;
    if (found.logradouro) form.endereco = found.logradouro;
    if (found.bairro) form.bairro = found.bairro;
    if (found.localidade) form.cidade = found.localidade;
    if (found.uf) form.uf = found.uf;
  } catch (failure) {
    console.error("checkout: erro ao buscar CEP", failure);
  }
}

const isOver = ({ situacao = "" }: { situacao?: string } = {}) => situacao === "FECHADO" || situacao === "CANCELADO";

export function useCheckout(service = new StoreCheckoutService()) {
  const [route, router, cart] = [useRoute(), useRouter(), useCartStore()];
  const standalone = computed(() => route.name === "OrgCheckout");
  const org = computed(() => (standalone.value ? String(route.params.org ?? "") : ""));
  const routeId = computed(() => String(route.params.pedidoId ?? ""));

  const data = shallowRef<CheckoutDataJson>();
  const order = computed(() => data.value?.pedido);
  const documentId = computed(() => order.value?.id || routeId.value);

  const customer = reactive({ nome: "", email: "", cpfCnpj: "", telefone: "" });
  const address = reactive(emptyAddress());
  const deliveryAddress = reactive(emptyAddress());
  const deliveryState = reactive({
    selectedType: "" as "" | "delivery" | "pickup",
    sameAsBilling: true,
    selectedShipping: null as Shipping | null,
  });
  const card = reactive(emptyCard());
  const selectedFormaPagamento = shallowRef<CheckoutMethodJson | null>(null);
  /** Less than all that is owed, where the company takes that. */
  const part = reactive({ isOn: false, typed: "" });
  const partialValue = computed(() => {
    const value = Number(part.typed.replace(/\./g, "").replace(",", "."));
    return part.isOn && value > 0 ? toCents(value) : 0;
  });
  /** What will be charged by a method now. */
  const amountOf = ({ offline, value }: CheckoutMethodJson): number =>
    (!offline && partialValue.value) || Number(value) || 0;
  /** What happened to the document while the page was open. */
  const news = ref("");

  const loading = ref(false);
  const loadError = ref("");
  const processing = ref("");
  const couponLoading = ref(false);
  const couponError = ref("");
  const checkoutActionError = ref("");
  const awaitingConfirmation = ref(false);
  /** Some requests are taken from people alone; a token of theirs serves once. */
  const [needsCaptcha, captchaToken] = [ref(false), ref("")];
  const currentStep = ref(0);

  const hasDelivery = computed(() => Boolean(data.value?.hasDeliveryStep) && !isOver(order.value));
  /** Whoever did not type them does not see the customer's data, and is not asked for them; the delivery is his to choose where nobody has. */
  const steps = computed(() => [
    ...(data.value?.isMasked ? [] : ["customer"]),
    ...(hasDelivery.value ? ["delivery"] : []),
    "payment",
  ]);
  const deliveryStep = computed(() => steps.value.indexOf("delivery"));
  const stepName = computed(() => steps.value[Math.min(currentStep.value, steps.value.length - 1)]);
  const nextStep = () => void (currentStep.value = Math.min(currentStep.value + 1, steps.value.length - 1));

  const selectedTipoPagamento = computed(() => selectedFormaPagamento.value?.tipoPagamento ?? "");
  const isOfflinePayment = computed(() => Boolean(selectedFormaPagamento.value?.offline));
  /** A boleto bears the payer's document. */
  const paymentFields = computed(() =>
    selectedTipoPagamento.value === "BOLETO" && !data.value?.isMasked && !customer.cpfCnpj ? ["document"] : [],
  );

  // --- Loading

  let [turn, latestVisible] = [0, 0];
  let obstacleClock: ReturnType<typeof setTimeout> | undefined;
  const tracked = new Set<string>();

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
      if (!silent && mine === latestVisible) checkoutActionError.value = "";
    } catch (failure) {
      if (!silent && mine === latestVisible) loadError.value = failureText(failure, "Erro ao carregar checkout");
    } finally {
      if (!silent && mine === latestVisible) loading.value = false;
    }
  }

  const linesOf = ({ produtos = [], servicos = [] }: { produtos?: CartLineJson[]; servicos?: CartLineJson[] } = {}) =>
    [...produtos, ...servicos].map(({ produtoId, servicoId, id, nome, valorUnitario, quantidade }) => ({
      id: produtoId || servicoId || id,
      name: nome ?? "",
      price: Number(valorUnitario) || 0,
      quantity: Number(quantidade) || 1,
    }));

  function report(answer: CheckoutDataJson): void {
    const { pedido = {} } = answer;
    const items = linesOf(pedido);
    const once = (event: string, facts: Record<string, unknown>) => {
      if (!tracked.has(event)) track(event, facts);
      tracked.add(event);
    };
    const facts = { items, value: Number(pedido.valorTotal) || 0, currency: pedido.tipoMoeda || "BRL" };
    if (pedido.situacao === "FECHADO")
      once("purchase", {
        ...facts,
        transaction_id: pedido.id || routeId.value,
        shipping: Number(pedido.valorFrete) || 0,
        coupon: pedido.cupomCodigo ?? "",
      });
    else if (items.length) once("begin_checkout", facts);
  }

  /** The paid cart is the visitor's cart no more. Its lines stay: they are what was bought. */
  function afterPayment(id = routeId.value): void {
    if (cart.loadCartFromCookie() === id || (cart.cartId && cart.cartId === id)) cart.forget();
  }

  /** Money that came in, and a code that is over, are told: whoever hears nothing pays again. */
  function tellNews(before: CheckoutDataJson, { pedido: is = {}, openValue, ...answer }: CheckoutDataJson): void {
    const { pedido: was = {}, openValue: openBefore } = before;
    const received = toCents(Number(is.valorTotalPago ?? 0) - Number(was.valorTotalPago ?? 0));
    const code = before.pixPending ?? before.boletoPending;
    if (received > 0) Object.assign(part, { isOn: false, typed: "" });
    if (is.situacao !== "PENDENTE") news.value = "";
    else if (received > 0)
      news.value = t("{paid} recebidos, faltam {open}.", { paid: inReais(received), open: inReais(openValue) });
    else if (code && !answer.pixPending && !answer.boletoPending && Number(openValue) !== Number(openBefore))
      news.value = t("O valor a pagar mudou: agora são {open}. A cobrança anterior, de {old}, não vale mais.", {
        open: inReais(openValue),
        old: inReais(code.value),
      });
  }

  function apply(answer: CheckoutDataJson): void {
    const known = order.value;
    const before = data.value;
    const next = answer.pedido;
    // An older answer that comes late says nothing new. An order that came out of a cart counts its changes anew.
    if (known?.id && known.id === next?.id && Number(next?.revisao) < Number(known.revisao)) return;
    if (before) tellNews(before, answer);
    data.value = { ...answer, offlineConfirmation: answer.offlineConfirmation ?? data.value?.offlineConfirmation };
    if (isOver(next)) awaitingConfirmation.value = false;
    if (next?.situacao === "FECHADO" || data.value.offlineConfirmation) afterPayment();
    if (next?.id && next.id !== routeId.value) {
      void router.replace(
        standalone.value
          ? { name: "OrgCheckout", params: { org: org.value, pedidoId: next.id } }
          : { name: "StoreCheckout", params: { slug: route.params.slug, pedidoId: next.id } },
      );
    }
    report(answer);
    // Once the customer is typing, what he typed, chose or emptied holds.
    const isNew =
      !before ||
      Boolean(before.isMasked) !== Boolean(answer.isMasked) ||
      before.account?.email !== answer.account?.email;
    if (isNew && !answer.isMasked) {
      const { nome, email, cpfCnpj, telefone, endCep, endEndereco, endNumero, endBairro, endCidade, endUf } =
        next?.pessoa ?? {};
      fill(customer, { nome, email, cpfCnpj, telefone });
      fill(address, {
        cep: endCep,
        endereco: endEndereco,
        numero: endNumero,
        bairro: endBairro,
        cidade: endCidade,
        uf: endUf,
      });
      const { account = {} } = answer;
      fill(customer, {
        nome: account.nome,
        email: account.email,
        cpfCnpj: account.cpfCnpj,
        telefone: account.telefone,
      });
      if (!address.cep && !address.endereco)
        fill(address, {
          cep: account.endCep,
          endereco: account.endEndereco,
          numero: account.endNumero,
          bairro: account.endBairro,
          cidade: account.endCidade,
          uf: account.endUf,
        });
    }
    if (isNew) restoreDelivery(answer);
    const methods = answer.paymentMethods ?? [];
    selectedFormaPagamento.value =
      methods.find(
        ({ formaPagamentoId }) =>
          formaPagamentoId === (selectedFormaPagamento.value ?? answer.paymentSelection)?.formaPagamentoId,
      ) ?? (methods.length === 1 ? methods[0]! : null);
    // It may be paid, or changed, elsewhere.
    if (!isOver(next)) follow();
    // What stands in the way may go by itself, such as another buyer whose card was refused.
    clearTimeout(obstacleClock);
    if (answer.obstacle) obstacleClock = setTimeout(() => void load(true), OBSTACLE_MS);
  }

  /** Whoever asked for the freight in the cart types the postcode once, and finds what he chose there. */
  function takeFreight(): void {
    const cep = cart.shippingCep.replace(/\D/g, "");
    if (standalone.value || cep.length !== 8 || deliveryAddress.cep || deliveryState.selectedType) return;
    const { id = "", name = "", fee, days } = cart.selectedShipping ?? {};
    if (id) {
      deliveryState.selectedType = "delivery";
      deliveryState.selectedShipping = { id, name, fee: Number(fee) || 0, days: Number(days) || 0 };
    }
    if (address.cep.replace(/\D/g, "") === cep) return;
    deliveryState.sameAsBilling = false;
    deliveryAddress.cep = cep;
    void lookupCep(deliveryAddress);
  }

  function restoreDelivery({ pedido, hasDeliveryStep, mayDeliver, mayPickUp }: CheckoutDataJson): void {
    const delivery = pedido?.delivery;
    if (!hasDeliveryStep) return;
    if (!delivery?.deliveryMethod) {
      if (mayDeliver) takeFreight();
      if (!deliveryState.selectedType && mayDeliver !== mayPickUp)
        deliveryState.selectedType = mayDeliver ? "delivery" : "pickup";
      return;
    }
    const method: unknown = delivery.deliveryMethod;
    let type = deliveryState.selectedType;
    if (!type && (method === 3 || method === "DELIVERY_METHOD_PICKUP")) type = "pickup";
    else if (!type && (method === 1 || method === "DELIVERY_METHOD_STANDARD")) type = "delivery";
    const instructions = delivery.deliveryInstructions ?? "";
    if (instructions.startsWith(MARKER) && !deliveryState.selectedType) {
      try {
        const own = JSON.parse(instructions.slice(MARKER.length)) as { selectedType?: string; sameAsBilling?: unknown };
        if (typeof own.sameAsBilling === "boolean") deliveryState.sameAsBilling = own.sameAsBilling;
        if (own.selectedType === "pickup" || own.selectedType === "delivery") type = own.selectedType;
      } catch {
        // The method says enough.
      }
    }
    deliveryState.selectedType = type;
    if (delivery.address && !deliveryState.sameAsBilling) {
      const { cep, street, number, neighborhood, city, state } = delivery.address;
      fill(deliveryAddress, { cep, endereco: street, numero: number, bairro: neighborhood, cidade: city, uf: state });
    }
    const { deliveryZoneId, deliveryZoneName, shippingFee, estimatedDays } = delivery;
    if (deliveryZoneId || deliveryZoneName || Number(shippingFee) > 0 || Number(estimatedDays) > 0) {
      deliveryState.selectedShipping = {
        id: deliveryZoneId ?? "",
        name: deliveryZoneName ?? "",
        fee: Number(shippingFee) || 0,
        days: Number(estimatedDays) || 0,
      };
    }
  }

  // --- Saving

  const personPayload = (): CheckoutPersonJson | undefined =>
    data.value?.isMasked
      ? undefined
      : {
          ...customer,
          endCep: address.cep,
          endEndereco: address.endereco,
          endNumero: address.numero,
          endBairro: address.bairro,
          endCidade: address.cidade,
          endUf: address.uf,
        };

  function deliveryPayload(): DeliveryChoiceJson | undefined {
    if (!hasDelivery.value || !deliveryState.selectedType) return undefined;
    const target = deliveryState.sameAsBilling ? address : deliveryAddress;
    return {
      type: deliveryState.selectedType,
      sameAsBilling: deliveryState.sameAsBilling,
      address: { ...target },
      shipping: deliveryState.selectedShipping ?? undefined,
    };
  }

  async function persistCheckoutProgress(step: number): Promise<void> {
    const delivery = step >= 1 ? deliveryPayload() : undefined;
    const formaPagamentoId = selectedFormaPagamento.value?.formaPagamentoId;
    const typed = {
      pessoa: personPayload(),
      ...(delivery && { delivery }),
      ...(formaPagamentoId && { paymentSelection: { formaPagamentoId } }),
    };
    apply(await service.saveProgress(documentId.value, step, typed, standalone.value, org.value));
  }

  /** What the customer's account filled in goes with him. */
  function forgetCustomer(): void {
    for (const form of [customer, address] as Record<string, string>[])
      for (const name of Object.keys(form)) form[name] = "";
    Object.assign(card, emptyCard());
  }

  async function forgetCard(cardId: string): Promise<void> {
    if (card.savedId === cardId) Object.assign(card, { savedId: "", codigo: "" });
    apply(await service.forgetCard(documentId.value, cardId, standalone.value, org.value));
  }

  async function applyCoupon(typed: string): Promise<boolean> {
    const code = typed.trim();
    if (!routeId.value) return false;
    couponLoading.value = true;
    couponError.value = "";
    try {
      const answer = await service.validateCoupon(
        documentId.value,
        code,
        customer.cpfCnpj,
        standalone.value,
        org.value,
      );
      if (answer.valid) {
        await load();
        return true;
      }
      couponError.value = answer.message || "Cupom inválido";
    } catch (failure) {
      couponError.value = failureText(failure);
    } finally {
      couponLoading.value = false;
    }
    return false;
  }

  let freightTurn = 0;
  /** The freight of the document that is being paid, asked for as of a cart: after a partial checkout the visitor's own cart is another one. */
  const documentCart: FreightCart = reactive({
    shippingOptions: [],
    async calculateShipping(cep) {
      const mine = ++freightTurn;
      documentCart.shippingOptions = [];
      try {
        const { options, message } = await service.calculateShipping(
          documentId.value,
          cep,
          standalone.value,
          org.value,
        );
        if (mine === freightTurn) documentCart.shippingOptions = options;
        return { success: true, options, message };
      } catch (failure) {
        return { success: false, error: failureText(failure) };
      }
    },
  });

  // --- Paying

  /** One payment has one key: a second tap, or a second try after a lost answer, charges nobody twice. */
  const once = new OnceKey();

  const paymentPayload = (more: CheckoutPaymentRequestJson["card"] = {}): CheckoutPaymentRequestJson => ({
    pedidoId: documentId.value,
    formaPagamentoId: selectedFormaPagamento.value?.formaPagamentoId,
    paymentMethodName: selectedFormaPagamento.value?.nome ?? "",
    tipoPagamento: selectedTipoPagamento.value,
    chargeMode: partialValue.value ? "PARTIAL" : "FULL",
    paymentContext: deliveryState.selectedType === "pickup" ? "PICKUP" : "DELIVERY",
    note: "",
    value: partialValue.value || 0,
    tracking: trackingOfVisit(),
    pessoa: personPayload(),
    card: {
      holderName: card.nome,
      expiration: card.vencimento,
      installments: Number(card.parcelas) || 1,
      token: card.token,
      lastFourDigits: card.lastFourDigits,
      brand: card.brand,
      expMonth: card.expMonth,
      expYear: card.expYear,
      deviceId: card.deviceId,
      ...more,
    },
    delivery: deliveryPayload(),
    expectedValue: selectedFormaPagamento.value ? amountOf(selectedFormaPagamento.value) : 0,
  });

  async function run(message: string, fallback: string, work: () => Promise<void>): Promise<void> {
    // One flow at a time, whatever is tapped twice.
    if (processing.value) return;
    processing.value = message;
    checkoutActionError.value = "";
    news.value = "";
    try {
      await work();
    } catch (failure) {
      const text = failureText(failure, fallback);
      // What stands in the document now decides, before anybody pays again. Whoever pays otherwise than by the code that he holds pays today's price.
      if (codeOf(failure) === "VALOR_MUDOU") await persistCheckoutProgress(1).catch(() => load(true));
      else await load(true);
      if (!isOver(order.value)) checkoutActionError.value = text;
    } finally {
      processing.value = "";
    }
  }

  const refuse = (text: string) => void (checkoutActionError.value = text);
  const place = () => [documentId.value, standalone.value, org.value] as const;

  const payWithPix = () =>
    run(t("Gerando PIX..."), "Erro ao gerar PIX", async () => {
      const [id, isOwn, company] = place();
      const answer = await service.checkoutPix(id, paymentPayload(), isOwn, company, once);
      if (answer.status !== "pix" && answer.status !== "success") return refuse(answer.message || "Erro ao gerar PIX");
      follow();
      await load(true);
    });

  /** The tab opens on the tap itself: later browsers would stop it. */
  const payWithBoleto = (opensTab = true) => {
    const tab = opensTab ? window.open("", "_blank") : null;
    return run(t("Gerando boleto..."), "Erro ao gerar boleto", async () => {
      const [id, isOwn, company] = place();
      try {
        const answer = await service.checkoutBoleto(id, paymentPayload(), isOwn, company, once);
        if (answer.status !== "success" && answer.status !== "pending")
          return refuse(answer.message || "Erro ao gerar boleto");
        if (answer.url && tab) tab.location.href = answer.url;
        else tab?.close();
        // It may be paid days later, and keeps its cart; the visitor begins a new one.
        afterPayment(id);
        follow();
        await load();
      } catch (failure) {
        tab?.close();
        throw failure;
      }
    });
  };

  const payOnHostedPage = () =>
    run(t("Abrindo a página de pagamento..."), "Erro ao abrir a página de pagamento", async () => {
      const [id, isOwn, company] = place();
      const { pedidoId, card: _1, ...payment } = paymentPayload();
      const answer = await service.checkoutCard(
        id,
        { ...payment, pedidoId, card: { installments: Number(card.parcelas) || 1 } },
        isOwn,
        company,
        once,
      );
      if (!answer.url) return refuse(answer.message || "O gateway não devolveu a página de pagamento");
      window.location.assign(answer.url);
    });

  const payWithCard = async () => {
    const method = selectedFormaPagamento.value!;
    if (method.hosted) return payOnHostedPage();
    if (!isCardComplete(card)) return refuse("Preencha todos os dados do cartão");
    return run(t("Processando pagamento..."), "Erro ao processar cartão", async () => {
      card.deviceId ||= getOrCreateDeviceId();
      const token = await tokenize(card, method, customer.cpfCnpj);
      if (token) Object.assign(card, token);
      const [month = "", year = ""] = card.vencimento.split("/");
      const [id, isOwn, company] = place();
      const more = {
        expMonth: card.expMonth || Number(month),
        expYear: card.expYear || Number(year) + 2000,
        saveCard: Boolean(data.value?.account) && !card.savedId && card.salvarCartao,
      };
      const answer = await service.checkoutCard(id, paymentPayload(more), isOwn, company, once);
      if (answer.status !== "pending" && answer.status !== "success")
        return refuse(answer.message || "Erro ao processar cartão");
      afterPayment(id);
      Object.assign(card, emptyCard());
      follow();
      await load();
    });
  };

  const confirmOffline = () =>
    run(t("Confirmando pedido..."), "Erro ao confirmar pedido", async () => {
      const [id, isOwn, company] = place();
      const payload = { ...paymentPayload(), captchaToken: captchaToken.value };
      captchaToken.value = "";
      const answer = await service.confirmOfflineOrder(id, payload, isOwn, company, once).catch((failure: unknown) => {
        needsCaptcha.value ||= codeOf(failure) === "CAPTCHA_REQUIRED";
        throw failure;
      });
      needsCaptcha.value = false;
      if (answer.status !== "offline_confirmed" && answer.status !== "success")
        return refuse(answer.message || "Erro ao confirmar pedido");
      afterPayment(id);
      data.value = {
        ...data.value,
        offlineConfirmation: {
          description: answer.message || "Pedido confirmado. O pagamento será realizado na retirada ou na entrega.",
        },
      };
      await load();
    });

  /** The buyer has opened the link that was sent to him: only now the order counts. */
  async function confirmByLink(token: string): Promise<void> {
    loadError.value = "";
    try {
      apply(await service.confirmOrder(routeId.value, token));
    } catch (failure) {
      loadError.value = failureText(failure, "Erro ao confirmar pedido");
    }
  }

  async function submitPayment(): Promise<void> {
    if (!selectedFormaPagamento.value) return;
    if (isOfflinePayment.value) return confirmOffline();
    if (selectedTipoPagamento.value === "PIX") return payWithPix();
    if (selectedTipoPagamento.value === "BOLETO") return payWithBoleto();
    if (selectedTipoPagamento.value === "CARTAO CREDITO") return payWithCard();
  }

  // --- Following it

  let followed = "";
  let leave: (() => void) | undefined;
  let attempts = 0;
  let clock: ReturnType<typeof setTimeout> | undefined;

  /** The money is there, and the document closes in a moment. */
  function awaitClosing(): void {
    awaitingConfirmation.value = true;
    attempts = 0;
    clearTimeout(clock);
    const look = () => {
      if (!awaitingConfirmation.value || ++attempts > MOST_ATTEMPTS) return void (awaitingConfirmation.value = false);
      void load(true).then(() => (clock = setTimeout(look, WAIT_MS)));
    };
    clock = setTimeout(look, WAIT_MS);
  }

  function onEvent({ transactionStatus, status, pedidoSituacao }: PaymentEvent): void {
    if ((transactionStatus || status) === "TRANSACTION_STATUS_AUTHORIZED" || pedidoSituacao === "FECHADO")
      awaitClosing();
    void load(true);
  }

  function follow(): void {
    const id = documentId.value;
    if (!id || followed === id) return;
    leave?.();
    followed = id;
    leave = service.createPaymentRealtime(
      id,
      onEvent,
      () => void load(true),
      () => Boolean(documentId.value) && !isOver(order.value),
      standalone.value,
      org.value,
    );
  }

  /** Back from the bank's page or app: the payment may be there, and the phone may have closed the connection meanwhile. */
  const onReturn = () => {
    if (document.visibilityState === "visible" && data.value && !isOver(order.value) && !processing.value)
      void load(true);
  };
  document.addEventListener("visibilitychange", onReturn);
  window.addEventListener("pageshow", onReturn);
  window.addEventListener("online", onReturn);

  onScopeDispose(() => {
    document.removeEventListener("visibilitychange", onReturn);
    window.removeEventListener("pageshow", onReturn);
    window.removeEventListener("online", onReturn);
    leave?.();
    clearTimeout(clock);
    clearTimeout(obstacleClock);
    awaitingConfirmation.value = false;
  });

  return {
    data,
    order,
    documentId,
    routeId,
    standalone,
    org,
    customer,
    address,
    deliveryAddress,
    deliveryState,
    card,
    selectedFormaPagamento,
    selectedTipoPagamento,
    isOfflinePayment,
    paymentFields,
    part,
    partialValue,
    amountOf,
    news,
    loading,
    loadError,
    processing,
    couponLoading,
    couponError,
    checkoutActionError,
    awaitingConfirmation,
    needsCaptcha,
    captchaToken,
    currentStep,
    steps,
    stepName,
    deliveryStep,
    CUSTOMER_STEP,
    nextStep,
    load,
    apply,
    persistCheckoutProgress,
    forgetCustomer,
    forgetCard,
    applyCoupon,
    submitPayment,
    confirmByLink,
    payWithBoleto,
    follow,
    documentCart,
  };
}
export type Checkout = ReturnType<typeof useCheckout>;
