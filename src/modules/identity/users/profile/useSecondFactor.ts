import { reactive, toRefs } from "vue";
import type { UserJson } from "#schema/user/user_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import type { UserService } from "@/modules/identity/shared/UserService";
import { getErrorMessage } from "@/core/services/errors";

const closedDialog = () => ({ isOpen: false, password: "", busy: false });

/** The two ways to confirm a new device besides the password: a code by e-mail, or that of an authenticator app. */
export function useSecondFactor(service: UserService, reloadDevices: () => unknown) {
  // A switch has a position; the server's state is what it goes back to.
  const state = reactive({
    twoFactorEnabled: false,
    twoFactorActive: false,
    twoFactorDisable: closedDialog(),
    totpEnabled: false,
    totpActive: false,
    totpSetup: { isOpen: false, secret: "", url: "", qr: "", code: "", busy: false },
    totpDisable: closedDialog(),
  });

  function takeSettings({ securitySettings }: UserJson) {
    state.twoFactorEnabled = state.twoFactorActive = securitySettings?.twoFactorAuthEnabled ?? false;
    state.totpEnabled = state.totpActive = securitySettings?.totpEnabled ?? false;
  }

  // --- Code by e-mail

  const tellTwoFactor = (error: unknown, fallback: string) =>
    void $alert({ title: "Verificação em duas etapas", text: getErrorMessage(error, fallback), icon: "error" });

  async function applyTwoFactor(enabled: boolean, password?: string) {
    const { msg } = await service.setTwoFactor(enabled, undefined, password);
    state.twoFactorEnabled = state.twoFactorActive = enabled;
    $showMessage({ message: msg || "Configuração atualizada.", type: "success" });
    await reloadDevices();
  }

  async function onToggleTwoFactor(isOn: boolean): Promise<void> {
    if (!isOn) {
      state.twoFactorDisable = { ...closedDialog(), isOpen: true };
      return;
    }
    try {
      await applyTwoFactor(true);
    } catch (error) {
      state.twoFactorEnabled = state.twoFactorActive;
      tellTwoFactor(error, "Não foi possível ligar a verificação em duas etapas.");
    }
  }

  async function disableTwoFactor(): Promise<void> {
    const dialog = state.twoFactorDisable;
    dialog.busy = true;
    try {
      await applyTwoFactor(false, dialog.password);
      dialog.isOpen = false;
    } catch (error) {
      tellTwoFactor(error, "Não foi possível desligar a verificação em duas etapas.");
    } finally {
      dialog.busy = false;
    }
  }

  // --- Authenticator app

  const tellTotp = (text: string, icon: "error" | "warning" = "error") =>
    void $alert({ title: "Aplicativo autenticador", text, icon });

  async function startTotpSetup(): Promise<void> {
    state.totpSetup = { isOpen: true, secret: "", url: "", qr: "", code: "", busy: true };
    const setup = state.totpSetup;
    try {
      const [{ secret = "", url = "" }, { toDataURL }] = await Promise.all([service.setupTotp(), import("qrcode")]);
      Object.assign(setup, { secret, url, qr: await toDataURL(url, { width: 200, margin: 1 }) });
    } catch (error) {
      setup.isOpen = false;
      state.totpEnabled = state.totpActive;
      const message = getErrorMessage(error, "Não foi possível iniciar a ativação do aplicativo autenticador.");
      $showMessage({ message, type: "error" });
    } finally {
      setup.busy = false;
    }
  }

  async function confirmTotp(): Promise<void> {
    const setup = state.totpSetup;
    if (!setup.code.trim()) return tellTotp("Informe o código que o aplicativo mostra.", "warning");
    setup.busy = true;
    try {
      const { msg } = await service.confirmTotp(setup.code);
      state.totpEnabled = state.totpActive = true;
      setup.isOpen = false;
      $showMessage({ message: msg || "Aplicativo autenticador ativado.", type: "success" });
      await reloadDevices();
    } catch (error) {
      tellTotp(getErrorMessage(error, "Código inválido."));
    } finally {
      setup.busy = false;
    }
  }

  async function disableTotp(): Promise<void> {
    const dialog = state.totpDisable;
    dialog.busy = true;
    try {
      const { msg } = await service.disableTotp(dialog.password);
      state.totpEnabled = state.totpActive = false;
      dialog.isOpen = false;
      $showMessage({ message: msg || "Aplicativo autenticador desativado.", type: "success" });
    } catch (error) {
      tellTotp(getErrorMessage(error, "Não foi possível desativar."));
    } finally {
      dialog.busy = false;
    }
  }

  async function onToggleTotp(isOn: boolean): Promise<void> {
    if (isOn) await startTotpSetup();
    else state.totpDisable = { ...closedDialog(), isOpen: true };
  }

  /** A dialog that closes without having changed anything puts its switch back, and forgets what was typed. */
  function onDialogClosed() {
    state.twoFactorEnabled = state.twoFactorActive;
    state.totpEnabled = state.totpActive;
    state.twoFactorDisable.password = state.totpDisable.password = "";
    Object.assign(state.totpSetup, { secret: "", url: "", qr: "", code: "" });
  }

  return {
    ...toRefs(state),
    takeSettings,
    onToggleTwoFactor,
    disableTwoFactor,
    onToggleTotp,
    startTotpSetup,
    confirmTotp,
    disableTotp,
    onDialogClosed,
  };
}
