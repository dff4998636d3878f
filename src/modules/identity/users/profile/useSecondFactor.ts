/*
 * Switches both second factors on and off and holds the state of their dialogs. Turning e-mail
 * codes on goes straight to the server; turning either factor off opens a dialog for the password
 * first, and the app needs a secret, its QR code and a confirming code. The server's state,
 * brought in by `takeSettings`, changes after an accepted call, and the switches fall back to it.
 * The steps share one `reactive` object, and `onDialogClosed` has to run when a dialog closes.
 */
import { reactive, toRefs } from "vue";
import type { UserJson } from "#schema/user/user_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork, type Work } from "@/core/dialogs/useWork";
import type { UserService } from "@/modules/identity/shared/UserService";

const done = (msg: string | undefined, otherwise: string) =>
  $showMessage({ message: msg || otherwise, type: "success" });

const passwordDialog = (work: Work) => ({
  isOpen: false,
  password: "",
  // A getter, so that each read asks `work` anew; a plain value would keep what it was at
  // creation.
  get busy() {
    return work.isBusy;
  },
});

/** The two ways to confirm a new device besides the password: a code by e-mail, or that of an authenticator app. */
export function useSecondFactor(service: UserService, reloadDevices: () => unknown) {
  const byEmail = useWork("Verificação em duas etapas");
  const byApp = useWork("Aplicativo autenticador");
  const secretLoad = useLoad("", "notice");

  // `…Enabled` is the position of a switch; `…Active` is the server's state, to which it returns after a failure.
  const state = reactive({
    twoFactorEnabled: false,
    twoFactorActive: false,
    twoFactorDisable: passwordDialog(byEmail),
    totpEnabled: false,
    totpActive: false,
    totpSetup: {
      isOpen: false,
      secret: "",
      url: "",
      qr: "",
      code: "",
      get busy() {
        return byApp.isBusy || secretLoad.isBusy;
      },
    },
    totpDisable: passwordDialog(byApp),
  });

  function takeSettings({ securitySettings }: UserJson) {
    // Switch and server state start out equal; settings that are missing count as off.
    state.twoFactorEnabled = state.twoFactorActive = securitySettings?.twoFactorAuthEnabled ?? false;
    state.totpEnabled = state.totpActive = securitySettings?.totpEnabled ?? false;
  }

  // --- Code by e-mail

  async function applyTwoFactor(enabled: boolean, password?: string) {
    const { msg } = await service.setTwoFactor(enabled, undefined, password);
    state.twoFactorEnabled = state.twoFactorActive = enabled;
    done(msg, "Configuração atualizada.");
    await reloadDevices();
  }

  async function onToggleTwoFactor(isOn: boolean): Promise<void> {
    // Nothing is sent yet and `twoFactorActive` stays as it is, so closing the dialog unconfirmed
    // turns the switch on again.
    if (!isOn) {
      Object.assign(state.twoFactorDisable, { isOpen: true, password: "" });
      return;
    }
    const failed = "Não foi possível ligar a verificação em duas etapas.";
    if (!(await byEmail.run(() => applyTwoFactor(true), { failed }))) state.twoFactorEnabled = state.twoFactorActive;
  }

  async function disableTwoFactor(): Promise<void> {
    const dialog = state.twoFactorDisable;
    const failed = "Não foi possível desligar a verificação em duas etapas.";
    // After a failure the dialog stays open with the password, ready for another try.
    if (await byEmail.run(() => applyTwoFactor(false, dialog.password), { failed })) dialog.isOpen = false;
  }

  // --- Authenticator app

  async function newSecret() {
    // The QR library is loaded on demand, alongside the request rather than after it; the picture
    // needs the `url` from the answer and is drawn last.
    const [{ secret = "", url = "" }, { toDataURL }] = await Promise.all([service.setupTotp(), import("qrcode")]);
    return { secret, url, qr: await toDataURL(url, { width: 200, margin: 1 }) };
  }

  async function startTotpSetup(): Promise<void> {
    const setup = state.totpSetup;
    // Emptied before the load, so that the dialog doesn't show an earlier attempt's secret while
    // the new one is on its way.
    Object.assign(setup, { isOpen: true, secret: "", url: "", qr: "", code: "" });
    await secretLoad.run(newSecret, (secret) => Object.assign(setup, secret), {
      failed: "Não foi possível iniciar a ativação do aplicativo autenticador.",
      lost() {
        setup.isOpen = false;
        state.totpEnabled = state.totpActive;
      },
    });
  }

  async function confirmTotp(): Promise<void> {
    const setup = state.totpSetup;
    if (!setup.code.trim()) {
      const text = "Informe o código que o aplicativo mostra.";
      void $alert({ title: "Aplicativo autenticador", text, icon: "warning" });
      return;
    }
    const confirm = async () => {
      const { msg } = await service.confirmTotp(setup.code);
      // The state changes before the dialog closes: `onDialogClosed` copies `totpActive` to the
      // switch, and from the old value it would turn the switch off again.
      state.totpEnabled = state.totpActive = true;
      setup.isOpen = false;
      done(msg, "Aplicativo autenticador ativado.");
      await reloadDevices();
    };
    await byApp.run(confirm, { failed: "Código inválido." });
  }

  async function disableTotp(): Promise<void> {
    const dialog = state.totpDisable;
    const disable = async () => {
      const { msg } = await service.disableTotp(dialog.password);
      state.totpEnabled = state.totpActive = false;
      dialog.isOpen = false;
      done(msg, "Aplicativo autenticador desativado.");
    };
    await byApp.run(disable, { failed: "Não foi possível desativar." });
  }

  async function onToggleTotp(isOn: boolean): Promise<void> {
    if (isOn) await startTotpSetup();
    else Object.assign(state.totpDisable, { isOpen: true, password: "" });
  }

  /** A dialog that closes without having changed anything puts its switch back, and forgets what was typed. */
  function onDialogClosed() {
    // After a successful change both sides are equal already, so this moves a switch only when
    // nothing was changed.
    state.twoFactorEnabled = state.twoFactorActive;
    state.totpEnabled = state.totpActive;
    state.twoFactorDisable.password = state.totpDisable.password = "";
    // Gives up a secret still loading, whose late arrival would fill the fields emptied next.
    secretLoad.drop();
    Object.assign(state.totpSetup, { secret: "", url: "", qr: "", code: "" });
  }

  // `toRefs` keeps each member tied to `state`, so callers may destructure the result.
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
