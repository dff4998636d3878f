import { computed, nextTick, reactive, ref } from "vue";
import { useRoute, useRouter } from "vue-router";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { startSession } from "@/core/session/signIn";
import { warmUp } from "@/core/session/warmUp";
import { useAppStore } from "@/core/stores/app";
import { AuthService } from "@/modules/identity/AuthService";
import { getOrgFromDomain } from "@/core/session/device";
import { clearStoredPasskey, getStoredPasskey, signInWithPasskey } from "@/modules/identity/passkeys";
import { hasErrorCode } from "@/core/services/errors";
import { ownAddress } from "./arrival";
import { forgetWaiting } from "./authorization";
import { useMessages } from "./messages";
import { rememberEmail } from "./remembered";
import { useDeviceAuthorization } from "./useDeviceAuthorization";
import { useDeviceCode } from "./useDeviceCode";
import { type SignInScreen, useRefusals } from "./useRefusals";

const loginSuccess = "Tudo certo! Abrindo o sistema…";

/** What the sign-in page knows and does; its template only shows it. */
export function useSignIn(screen: SignInScreen) {
  const route = useRoute();
  const router = useRouter();
  const appStore = useAppStore();
  const service = new AuthService();

  const model = reactive({ email: "", password: "", rememberMe: false });
  const messages = useMessages();
  const { errorMsg, successMsg, resetMessages } = messages;
  const captchaToken = ref("");
  const signingIn = useWork("", "inPlace");
  const passkey = ref(getStoredPasskey());
  const passkeyInFlight = ref(false);

  const focusPassword = () => void nextTick(() => screen.focus("password"));
  const { awaitingAuthorization, waitForAuthorization, stopWaiting } = useDeviceAuthorization(
    service,
    messages,
    (email) => {
      model.email = email;
      focusPassword();
    },
  );
  const { askForCode, showTwoFactor, confirming, resending, ...deviceCode } = useDeviceCode(service, messages, {
    focus: () => screen.focus("code"),
    finish: finishLogin,
    goOn: (refusal) => refuse(refusal),
    signInAgain: () => login(),
  });
  const { refuse, showCaptcha, companiesToChoose } = useRefusals(screen, model, messages, {
    askForCode,
    waitForAuthorization,
  });

  /** The company choice repeats the way by which the person came. */
  let cameByPasskey = false;

  async function finishLogin(answer: AuthLoginResponseJson, chosenOrg = "") {
    forgetWaiting();
    const { redirect } = route.query;
    startSession(answer, chosenOrg || getOrgFromDomain() || (redirect ? appStore.lastOrgId : ""));
    await router.replace(ownAddress(redirect));
  }

  /** One sign-in at a time, whichever way it goes. */
  async function attempt(step: () => Promise<void>) {
    if (signingIn.isBusy) return;
    resetMessages();
    const enter = async () => {
      if (appStore.isAuthenticated) appStore.logout();
      warmUp();
      await step();
    };
    await signingIn.run(enter, { lost: refuse });
  }

  async function login() {
    if (signingIn.isBusy) return;
    model.email = model.email.trim();
    if (showCaptcha.value && !captchaToken.value) {
      errorMsg.value = ["Complete a verificação de segurança para continuar"];
      return;
    }
    rememberEmail(model.rememberMe ? model.email : "");
    cameByPasskey = false;
    await attempt(async () => {
      const { data } = await service.login(model.email, model.password, captchaToken.value);
      successMsg.value = [loginSuccess];
      sessionStorage.setItem("passkey_offer_pending", "1");
      await finishLogin(data);
    });
  }

  /** Signs in again, for the company that the person chose. */
  async function loginInCompany(orgId: string) {
    await attempt(async () => {
      try {
        const { data } = cameByPasskey
          ? await signInWithPasskey(service, orgId)
          : await service.login(model.email, model.password, captchaToken.value, orgId);
        companiesToChoose.value = [];
        await finishLogin(data, orgId);
      } catch (error) {
        if (!hasErrorCode(error, "TERMINAL_AWAITING_AUTHORIZATION")) companiesToChoose.value = [];
        throw error;
      }
    });
  }

  async function loginWithPasskey() {
    if (signingIn.isBusy) return;
    passkeyInFlight.value = true;
    cameByPasskey = true;
    model.email = passkey.value?.email ?? model.email;
    await attempt(async () => {
      try {
        const { data } = await signInWithPasskey(service);
        await finishLogin(data);
      } catch (error) {
        // The person would rather type; that needs no message.
        if ((error as Error).name === "NotAllowedError") return screen.focus("password");
        if (hasErrorCode(error, "PASSKEY_NOT_FOUND")) {
          clearStoredPasskey();
          passkey.value = null;
        }
        throw error;
      }
    });
    passkeyInFlight.value = false;
  }

  const loginWithSocialToken = (token: string) =>
    attempt(async () => {
      const { data } = await service.loginWithToken(token);
      await finishLogin(data);
    });

  function backToForm() {
    resetMessages();
    showTwoFactor.value = false;
    companiesToChoose.value = [];
    focusPassword();
  }

  return reactive({
    model,
    errorMsg,
    successMsg,
    ...deviceCode,
    showTwoFactor,
    showCaptcha,
    captchaToken,
    loginInFlight: computed(() => signingIn.isBusy),
    confirmInFlight: computed(() => confirming.isBusy),
    resendLoading: computed(() => resending.isBusy),
    passkey,
    passkeyInFlight,
    awaitingAuthorization,
    companiesToChoose,
    resetMessages,
    login,
    loginInCompany,
    loginWithPasskey,
    loginWithSocialToken,
    checkAwaitingAuthorization: waitForAuthorization,
    stopWaiting,
    backToForm,
  });
}
