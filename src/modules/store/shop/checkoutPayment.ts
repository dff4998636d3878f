/** Charging the open document: each way to pay, one at a time. */
import { reactive, ref, type Ref } from "vue";
import type { CheckoutDataJson, CheckoutPaymentRequestJson } from "#schema/ecommerce/checkout_pb.js";
import { OnceKey } from "@/core/services/once";
import { codeOf, failureText } from "./api";
import { emptyCard, isCardComplete, tokenize } from "./cards";
import type { CheckoutForm } from "./checkoutForm";
import type { PaymentMethod } from "./checkoutMethod";
import type { StoreCheckoutService } from "./StoreCheckoutService";
import { t } from "./texts";
import { getOrCreateDeviceId, trackingOfVisit } from "./visitorData";

/** What the payment needs of the page around it. */
interface Host {
  service: StoreCheckoutService;
  data: Ref<CheckoutDataJson | undefined>;
  /** The document's id, whether it is paid outside a store, and its company's address then. */
  place: () => readonly [id: string, isOwn: boolean, org: string];
  form: CheckoutForm;
  method: PaymentMethod;
  news: Ref<string>;
  isOver: () => boolean;
  load: (silent?: boolean) => Promise<void>;
  saveAll: () => Promise<void>;
  follow: () => void;
  forgetCart: (id: string) => void;
}

/**
 * Holds the state of one payment form and routes each way to pay through `run`. The refs taken
 * from `host.method` are the same ones that the page changes, so each payload is built from what
 * is selected at the moment of sending. `card`, `once` and the captcha state live as long as this
 * call's result.
 */
export function usePayment(host: Host) {
  const { service, data, place, form, load, follow, forgetCart } = host;
  const { selectedFormaPagamento, selectedTipoPagamento, isOfflinePayment, partialValue, amountOf } = host.method;
  const card = reactive(emptyCard());
  // Serves as both the progress text and the lock of `run`: an empty string means that nothing is
  // under way.
  const processing = ref("");
  const checkoutActionError = ref("");
  /** Some requests are taken from people alone; a token of theirs serves once. */
  const [needsCaptcha, captchaToken] = [ref(false), ref("")];
  /** Idempotency key of the payment: neither a second tap nor a retry after a lost answer charges twice. */
  const once = new OnceKey();

  // Entries of `more` win over those of the form, as they are spread last. The card is read at the
  // time of the call, so a token must be in `card` before this runs.
  const cardPayload = (more: CheckoutPaymentRequestJson["card"] = {}): CheckoutPaymentRequestJson["card"] => ({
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
  });
  // The amount is told in three fields that derive from the same choice. Without a partial amount,
  // a method with value "80" gives chargeMode "FULL", value 0 and expectedValue 80, so the full
  // price is found in `expectedValue` and not in `value`.
  const paymentPayload = (paidCard = cardPayload()): CheckoutPaymentRequestJson => ({
    pedidoId: place()[0],
    formaPagamentoId: selectedFormaPagamento.value?.formaPagamentoId,
    paymentMethodName: selectedFormaPagamento.value?.nome ?? "",
    tipoPagamento: selectedTipoPagamento.value,
    chargeMode: partialValue.value ? "PARTIAL" : "FULL",
    paymentContext: form.deliveryState.selectedType === "pickup" ? "PICKUP" : "DELIVERY",
    note: "",
    value: partialValue.value || 0,
    tracking: trackingOfVisit(),
    pessoa: form.personPayload(),
    card: paidCard,
    delivery: form.deliveryPayload(),
    expectedValue: selectedFormaPagamento.value ? amountOf(selectedFormaPagamento.value) : 0,
  });

  // Wraps every payment: takes the lock, clears old messages, does the work, and on a thrown
  // failure reloads the document before showing the text. A refusal that `work` merely returns
  // skips that reload. The returned promise also resolves when the work failed, so callers learn
  // the outcome from `checkoutActionError`.
  async function run(message: string, fallback: string, work: () => Promise<void>): Promise<void> {
    // One flow at a time, whatever is tapped twice.
    if (processing.value) return;
    // Set before the first await, so a second tap in the same moment already finds the lock taken.
    processing.value = message;
    checkoutActionError.value = "";
    host.news.value = "";
    try {
      await work();
    } catch (failure) {
      const text = failureText(failure, fallback);
      // What stands in the document now decides, before anybody pays again. Whoever pays otherwise than by the code that he holds pays today's price.
      if (codeOf(failure) === "VALOR_MUDOU") await host.saveAll().catch(() => load(true));
      else await load(true);
      // Asked after the reload, because the document may turn out to be settled although the
      // answer was lost; an error would then mislead the buyer.
      if (!host.isOver()) checkoutActionError.value = text;
    } finally {
      // Released in `finally`, after the reload too, so no new attempt starts while the document
      // is still being refreshed.
      processing.value = "";
    }
  }

  // For answers that arrived but say no, and for input that is not ready. It does not throw, so
  // `run` ends normally and the message stays.
  const refuse = (text: string) => void (checkoutActionError.value = text);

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
    // Stays null where no tab was wanted or the browser blocked it; the code below copes with
    // both.
    const tab = opensTab ? window.open("", "_blank") : null;
    return run(t("Gerando boleto..."), "Erro ao gerar boleto", async () => {
      const [id, isOwn, company] = place();
      try {
        const answer = await service.checkoutBoleto(id, paymentPayload(), isOwn, company, once);
        if (answer.status !== "success" && answer.status !== "pending")
          return refuse(answer.message || "Erro ao gerar boleto");
        // An answer without an address leaves nothing to show, so the blank tab is closed instead.
        if (answer.url && tab) tab.location.href = answer.url;
        else tab?.close();
        // A boleto may be paid days later: its cart stays with the order, and the visitor begins a new one.
        forgetCart(id);
        follow();
        await load();
      } catch (failure) {
        // Closes the blank tab and throws on, since the reload and the message are the work of
        // `run`.
        tab?.close();
        throw failure;
      }
    });
  };

  // The buyer types the card on the other page, so only the number of installments is sent from
  // here. The cart is not forgotten at this point: leaving for that page does not mean that
  // anything was paid.
  const payOnHostedPage = () =>
    run(t("Abrindo a página de pagamento..."), "Erro ao abrir a página de pagamento", async () => {
      const [id, isOwn, company] = place();
      const payment = paymentPayload({ installments: Number(card.parcelas) || 1 });
      const answer = await service.checkoutCard(id, payment, isOwn, company, once);
      if (!answer.url) return refuse(answer.message || "O gateway não devolveu a página de pagamento");
      window.location.assign(answer.url);
    });

  // Requires a selected method, which `submitPayment` has checked. The hosted page is chosen
  // before the form is tested, because its buyers fill in no card here; an incomplete card is
  // refused before the lock is taken or anything is sent.
  const payWithCard = async () => {
    const method = selectedFormaPagamento.value!;
    if (method.hosted) return payOnHostedPage();
    if (!isCardComplete(card)) return refuse("Preencha todos os dados do cartão");
    return run(t("Processando pagamento..."), "Erro ao processar cartão", async () => {
      card.deviceId ||= getOrCreateDeviceId();
      // Must finish before `cardPayload` below, which reads the token and the other card data from
      // this same object.
      Object.assign(card, await tokenize(card, method, form.customer.cpfCnpj));
      // Fallback for a token result without expiry numbers: "08/27" becomes month 8 and year 27 +
      // 2000 = 2027.
      const [month = "", year = ""] = card.vencimento.split("/");
      const [id, isOwn, company] = place();
      const paidCard = cardPayload({
        expMonth: card.expMonth || Number(month),
        expYear: card.expYear || Number(year) + 2000,
        saveCard: Boolean(data.value?.account) && !card.savedId && card.salvarCartao,
      });
      const answer = await service.checkoutCard(id, paymentPayload(paidCard), isOwn, company, once);
      if (answer.status !== "pending" && answer.status !== "success")
        return refuse(answer.message || "Erro ao processar cartão");
      forgetCart(id);
      // Empties the form once the charge was accepted, so the used token and the typed data do not
      // go into a later payment. After a refusal they stay for correction.
      Object.assign(card, emptyCard());
      follow();
      await load();
    });
  };

  const confirmOffline = () =>
    run(t("Confirmando pedido..."), "Erro ao confirmar pedido", async () => {
      const [id, isOwn, company] = place();
      // The token is copied into the payload before the next line clears it; in the other order an
      // empty one would be sent.
      const payload = { ...paymentPayload(), captchaToken: captchaToken.value };
      captchaToken.value = "";
      const answer = await service.confirmOfflineOrder(id, payload, isOwn, company, once).catch((failure: unknown) => {
        // Only ever switches the demand on here; a later failure of another kind leaves it
        // standing until an answer comes through. Throwing on lets `run` show the message.
        needsCaptcha.value ||= codeOf(failure) === "CAPTCHA_REQUIRED";
        throw failure;
      });
      needsCaptcha.value = false;
      if (answer.status !== "offline_confirmed" && answer.status !== "success")
        return refuse(answer.message || "Erro ao confirmar pedido");
      forgetCart(id);
      const description = answer.message || "Pedido confirmado. O pagamento será realizado na retirada ou na entrega.";
      // Builds a new object with the confirmation added and keeps the other fields; this happens
      // before the reload starts.
      data.value = { ...data.value, offlineConfirmation: { description } };
      await load();
    });

  // The order of the tests matters: a missing partial amount stops everything, and an offline
  // method is confirmed as such even if its type reads "PIX". The types are compared letter by
  // letter, and one that is not listed here does nothing.
  async function submitPayment(): Promise<void> {
    if (!selectedFormaPagamento.value) return;
    if (host.method.lacksAmount.value) return refuse(t("Informe quanto quer pagar agora, como 10,50."));
    if (isOfflinePayment.value) return confirmOffline();
    if (selectedTipoPagamento.value === "PIX") return payWithPix();
    if (selectedTipoPagamento.value === "BOLETO") return payWithBoleto();
    if (selectedTipoPagamento.value === "CARTAO CREDITO") return payWithCard();
  }

  return { card, processing, checkoutActionError, needsCaptcha, captchaToken, payWithBoleto, submitPayment };
}
