/** Learns of a payment that is made elsewhere: at the bank, in its app, or days later. */
import { onScopeDispose, type Ref } from "vue";
import type { PaymentEvent } from "./StoreCheckoutService";

/** How often, and for how long, the page asks whether an authorised payment has closed the document. */
const WAIT_MS = 2000;
const MOST_ATTEMPTS = 30;

interface Host {
  id: () => string;
  /** Opens the line on which the payments of a document are told; its answer closes it. */
  subscribe: (id: string, onEvent: (event: PaymentEvent) => void) => () => void;
  awaitingConfirmation: Ref<boolean>;
  /** There is a document that may still be paid, and nothing else is under way with it. */
  mayLook: () => boolean;
  look: () => Promise<void>;
}

export function usePaymentNews({ id: current, subscribe, awaitingConfirmation, mayLook, look }: Host) {
  let followed = "";
  let leave: (() => void) | undefined;
  let clock: ReturnType<typeof setTimeout> | undefined;
  let attempts = 0;

  /** The money is there, and the document closes in a moment. */
  function awaitClosing(): void {
    awaitingConfirmation.value = true;
    attempts = 0;
    clearTimeout(clock);
    const ask = () => {
      if (!awaitingConfirmation.value || ++attempts > MOST_ATTEMPTS) return void (awaitingConfirmation.value = false);
      void look().then(() => (clock = setTimeout(ask, WAIT_MS)));
    };
    clock = setTimeout(ask, WAIT_MS);
  }

  function onEvent({ transactionStatus, status, pedidoSituacao }: PaymentEvent): void {
    if ((transactionStatus || status) === "TRANSACTION_STATUS_AUTHORIZED" || pedidoSituacao === "FECHADO")
      awaitClosing();
    void look();
  }

  function follow(): void {
    const id = current();
    if (!id || followed === id) return;
    leave?.();
    followed = id;
    leave = subscribe(id, onEvent);
  }

  /** Back from the bank's page or app: the payment may be there, and the phone may have closed the connection meanwhile. */
  const onReturn = () => {
    if (document.visibilityState === "visible" && mayLook()) void look();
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
    awaitingConfirmation.value = false;
  });

  return follow;
}
