import { onBeforeUnmount, ref } from "vue";
import type { AuthService } from "@/modules/identity/AuthService";
import { authorizationMessages, forgetWaiting, readWaiting } from "./authorization";
import type { Messages } from "./messages";

const ASK_AGAIN_MS = 5000;

/** A device that waits until an administrator lets it in; `decided` hears who asked. */
export function useDeviceAuthorization(
  service: AuthService,
  { errorMsg, successMsg }: Messages,
  decided: (email: string) => void,
) {
  const awaitingAuthorization = ref(false);
  let next: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => clearTimeout(next));

  /** Shows that the device waits, and asks now and then what was decided. */
  async function waitForAuthorization(): Promise<void> {
    clearTimeout(next);
    const waiting = readWaiting();
    awaitingAuthorization.value = Boolean(waiting);
    if (!waiting) return;
    const state = await service.getDeviceState(waiting.token).then(
      ({ data }) => data.state ?? "STATE_WAITING",
      () => "STATE_WAITING",
    );
    if (!awaitingAuthorization.value) return;
    if (state === "STATE_WAITING") {
      next = setTimeout(waitForAuthorization, ASK_AGAIN_MS);
      return;
    }
    stopWaiting();
    if (state === "STATE_AUTHORIZED") successMsg.value = [authorizationMessages.autorizado];
    if (state === "STATE_REFUSED") errorMsg.value = [authorizationMessages.recusado];
    decided(waiting.email);
  }

  /** Back to the form, such as for another user of the same device. */
  function stopWaiting() {
    clearTimeout(next);
    forgetWaiting();
    awaitingAuthorization.value = false;
  }

  return { awaitingAuthorization, waitForAuthorization, stopWaiting };
}
