/** What the checkout asks of the server. `standalone`: a document outside a store, under its company's own address. */
import type {
  CheckoutDataJson,
  CheckoutPaymentRequestJson,
  CheckoutPaymentResponseJson,
  CheckoutPersonJson,
  DeliveryChoiceJson,
  PaymentSelectionJson,
  PrepareRequestJson,
} from "#schema/ecommerce/checkout_pb.js";
import { StoreCheckoutService as calls } from "#schema/ecommerce/checkout_calls.js";
import type { ShippingOptionJson } from "#schema/ecommerce/store_pb.js";
import type { OnceKey } from "@/core/services/once";
import { ask } from "./api";
import { useStoreConfigStore } from "./storeConfig";
import { getOrCreateDeviceId } from "./visitorData";

/**
 * The shape expected of a live message. All fields are optional and nothing here checks them, so a
 * receiver must cope with any being absent.
 */
export interface PaymentEvent {
  transactionStatus?: string;
  status?: string;
  pedidoSituacao?: string;
}

/** Card gateways need longer than other calls. */
const PATIENCE = 45_000;

/**
 * Members written as arrow functions keep their `this` and can be handed on as callbacks;
 * createPaymentRealtime is an ordinary method and must be called on the instance. Apart from
 * prepareCheckout, which has no order id yet, the calls identify their document through address().
 */
export class StoreCheckoutService {
  /**
   * The given org counts only for a standalone document. Within a store it is ignored and the
   * loaded store configuration decides, which is why store-only calls can pass "".
   */
  private address(pedidoId: string, standalone: boolean, org: string) {
    return { org: standalone ? org : useStoreConfigStore().orgId, pedidoId, deviceId: getOrCreateDeviceId() };
  }

  getCheckoutData = (pedidoId: string): Promise<CheckoutDataJson> =>
    ask(calls.data, this.address(pedidoId, false, ""), { skipDedup: true });
  getStandaloneCheckoutData = (org: string, pedidoId: string): Promise<CheckoutDataJson> =>
    ask(calls.data, this.address(pedidoId, true, org), { skipDedup: true });

  /**
   * `typed` is spread into the request, so a caller sends just the parts that step has gathered
   * and leaves out the rest.
   */
  saveProgress = (
    pedidoId: string,
    step: number,
    typed: { pessoa?: CheckoutPersonJson; delivery?: DeliveryChoiceJson; paymentSelection?: PaymentSelectionJson },
    standalone: boolean,
    org: string,
  ): Promise<CheckoutDataJson> => ask(calls.progress, { ...this.address(pedidoId, standalone, org), step, ...typed });

  validateCoupon = (pedidoId: string, code: string, cpfCnpj: string, standalone: boolean, org: string) =>
    ask(calls.coupon, { ...this.address(pedidoId, standalone, org), code, cpfCnpj }, { skipDedup: true });

  calculateShipping = async (
    pedidoId: string,
    cep: string,
    standalone: boolean,
    org: string,
  ): Promise<{ options: ShippingOptionJson[]; message: string }> => {
    // Fields absent from the answer become an empty list and an empty text, so callers can loop
    // and show without checking.
    const { options = [], message = "" } = await ask(calls.shipping, {
      ...this.address(pedidoId, standalone, org),
      cep,
    });
    return { options, message };
  };

  /**
   * The one route for all four ways to pay. `once` is made by the caller and passed on untouched,
   * so whether a repeated attempt counts as the same payment depends on the key given.
   */
  private pay(
    method: typeof calls.pix,
    pedidoId: string,
    payment: CheckoutPaymentRequestJson,
    standalone: boolean,
    org: string,
    once: OnceKey,
  ): Promise<CheckoutPaymentResponseJson> {
    // The address comes after the payment, so its org, pedidoId and deviceId win over any of the
    // same name inside it.
    return ask(method, { ...payment, ...this.address(pedidoId, standalone, org) }, { once, timeout: PATIENCE });
  }
  /**
   * The tuple repeats the parameters of pay() after `method`; a change to their order there must
   * be made in all four of these.
   */
  checkoutPix = (...given: [string, CheckoutPaymentRequestJson, boolean, string, OnceKey]) =>
    this.pay(calls.pix, ...given);
  checkoutBoleto = (...given: [string, CheckoutPaymentRequestJson, boolean, string, OnceKey]) =>
    this.pay(calls.boleto, ...given);
  checkoutCard = (...given: [string, CheckoutPaymentRequestJson, boolean, string, OnceKey]) =>
    this.pay(calls.card, ...given);
  confirmOfflineOrder = (...given: [string, CheckoutPaymentRequestJson, boolean, string, OnceKey]) =>
    this.pay(calls.offline, ...given);

  /**
   * For orders within a store only: org comes from the store configuration.
   */
  confirmOrder = (pedidoId: string, token: string): Promise<CheckoutDataJson> =>
    ask(calls.confirm, { ...this.address(pedidoId, false, ""), token });

  forgetCard = (pedidoId: string, cardId: string, standalone: boolean, org: string): Promise<CheckoutDataJson> =>
    ask(calls.forgetCard, { ...this.address(pedidoId, standalone, org), cardId });

  /** Follows the payments of one document until the answered call is made. The hub's client comes late: few visitors get here. */
  createPaymentRealtime(
    pedidoId: string,
    onEvent: (event: PaymentEvent) => void,
    look: () => void,
    mayReconnect: () => boolean,
    standalone: boolean,
    org: string,
  ): () => void {
    // The hub is loaded asynchronously, so the caller may stop before there is anything to leave.
    // isOver remembers that, and `leave` stays undefined until the subscription exists.
    let [leave, isOver]: [(() => void) | undefined, boolean] = [undefined, false];
    void import("@/core/realtime/hub")
      .then(({ subscribeRealtime }) => {
        // Without this check a visitor who left during loading would get a subscription that
        // nothing closes any more.
        if (isOver) return;
        leave = subscribeRealtime("checkout", {
          params: { org: this.address(pedidoId, standalone, org).org, pedidoId },
          onMessage: (message: PaymentEvent) => onEvent(message),
          // Check at once: the payment may have arrived between loading the page and connecting.
          onConnect: look,
          mayReconnect,
        });
      })
      .catch((failure: unknown) => console.warn("O acompanhamento do pagamento não abriu:", failure));
    // Returned at once, before the hub has loaded. If loading fails, there is a warning in the
    // console and this call stays harmless.
    return () => {
      isOver = true;
      leave?.();
    };
  }

  /**
   * orgId and deviceId are set after the payload and therefore replace any it brings along.
   */
  prepareCheckout = (orgId: string, payload: PrepareRequestJson, once: OnceKey) =>
    ask(calls.prepare, { ...payload, orgId, deviceId: getOrCreateDeviceId() }, { once });
}
