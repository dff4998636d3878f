/*
 * Turns sign-in by passkey on and off for this device. The switch starts on only when the passkey
 * stored here carries the e-mail of the signed-in user. `onTogglePasskey` registers or removes the
 * passkey first and then settles the switch by the outcome.
 */
import { ref } from "vue";
import type { UserJson } from "#schema/user/user_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useAppStore } from "@/core/stores/app";
import { AuthService } from "@/modules/identity/AuthService";
import {
  getStoredPasskey,
  isPasskeySupported,
  registerPasskey,
  removeDevicePasskey,
} from "@/modules/identity/passkeys";
import type { UserService } from "@/modules/identity/shared/UserService";

/** Sign-in with this device's fingerprint, face or screen lock. */
export function usePasskeySwitch(service: UserService, user: () => UserJson) {
  const { infoLogin } = useAppStore();
  const passkeySupported = ref(isPasskeySupported());
  // The device keeps one passkey; it may belong to a colleague who works here too.
  const passkeyEnabled = ref(getStoredPasskey()?.email === infoLogin.email);

  async function onTogglePasskey(isOn: boolean): Promise<void> {
    const { email, userId } = infoLogin;
    try {
      if (isOn) await registerPasskey(new AuthService(), service, { email, userId, name: user().name });
      else await removeDevicePasskey(service);
      passkeyEnabled.value = isOn;
      const message = `Entrada pela digital ${isOn ? "ativada" : "desativada"} neste aparelho.`;
      $showMessage({ message, type: "success" });
    } catch (failure) {
      // Set explicitly, as the switch may have moved with the click already: a failed switching on
      // ends at false, a failed switching off at true.
      passkeyEnabled.value = !isOn;
      const { name, message } = failure as { name?: string; message?: string };
      // The browser raises this name when the person cancels or lets the prompt time out, so it
      // gets a warning instead of an error.
      if (name === "NotAllowedError") {
        $showMessage({ message: "A digital não foi confirmada no aparelho.", type: "warning" });
        return;
      }
      const text = message || "Não foi possível alterar a entrada pela digital.";
      $showMessage({ message: name ? `${text} (${name})` : text, type: "error" });
    }
  }

  return { passkeySupported, passkeyEnabled, onTogglePasskey };
}
