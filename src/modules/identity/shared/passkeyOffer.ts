/*
 * Asks after a sign-in whether this device should get a passkey, and registers one on a yes. A
 * flag in sessionStorage opens the way and is used up by the first call. A no is remembered
 * through declinePasskeyOffer, while a failed registration is only reported here.
 */
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useAppStore } from "@/core/stores/app";
import { AuthService } from "../AuthService";
import {
  declinePasskeyOffer,
  getStoredPasskey,
  isPasskeyAvailable,
  isPasskeyOfferDeclined,
  registerPasskey,
} from "../passkeys";

const PENDING = "passkey_offer_pending";

/** After a sign-in with a password: offers this device's fingerprint for the next one, at most once. */
export async function offerPasskey(): Promise<void> {
  if (sessionStorage.getItem(PENDING) !== "1") return;
  // Removed before the first await, so that a second call made meanwhile finds no flag and cannot
  // ask again.
  sessionStorage.removeItem(PENDING);
  // The device is asked last, and only if neither a stored passkey nor a refusal has settled the
  // matter.
  if (getStoredPasskey() || isPasskeyOfferDeclined() || !(await isPasskeyAvailable())) return;
  const question = "Quer usar a digital deste aparelho para entrar, sem digitar e-mail e senha?";
  const buttons = { confirmButtonText: "Ativar", cancelButtonText: "Agora não" };
  if (!(await agrees($confirm(question, { title: "Entrar com a digital", type: "question", ...buttons }))))
    return declinePasskeyOffer();
  const { email, userId, name } = useAppStore().infoLogin;
  try {
    const { UserService } = await import("./UserService");
    await registerPasskey(new AuthService(), new UserService(), { email, userId, name });
    $showMessage({ message: "Entrada pela digital ativada neste aparelho.", type: "success" });
  } catch (error) {
    const { name: kind, message } = error as Error;
    // WebAuthn reports a prompt that was cancelled or timed out under this name, hence a passing
    // warning instead of an alert.
    if (kind === "NotAllowedError") {
      const text = "A digital não foi confirmada no aparelho. Dá para ativar depois em Perfil > Segurança.";
      $showMessage({ message: text, type: "warning", time: 6000 });
      return;
    }
    // An error "Sem conexão" of kind "Error" reads "Sem conexão (Error)"; without a message the
    // general sentence takes its place.
    const text = [message || "Não foi possível ativar a digital neste aparelho.", kind && `(${kind})`]
      .filter(Boolean)
      .join(" ");
    await $alert({ title: "Entrar com a digital", text, icon: "error" });
  }
}
