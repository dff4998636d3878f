import { computed, nextTick, onBeforeUnmount, reactive, ref } from "vue";
import { useRoute, useRouter } from "vue-router";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { startSession } from "@/core/session/signIn";
import { warmUp } from "@/core/session/warmUp";
import { useAppStore } from "@/core/stores/app";
import { AuthService } from "@/modules/identity/AuthService";
import { getOrgFromDomain } from "@/core/session/device";
import { clearStoredPasskey, getStoredPasskey, signInWithPasskey } from "@/modules/identity/passkeys";
import { type ErrorRecord, getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { RefusalCode } from "@/core/services/refusals";
import { ownAddress, pendingInvitation } from "./arrival";
import { authorizationMessages, forgetWaiting, keepWaiting } from "./authorization";
import { handOver } from "@/core/session/handOver";
import { useMessages } from "./messages";
import { rememberEmail } from "./remembered";
import { useDeviceAuthorization } from "./useDeviceAuthorization";
import { useDeviceCode } from "./useDeviceCode";

const loginSuccess = "Tudo certo! Abrindo o sistema…";

export interface CompanyToChoose {
  orgId: string;
  name: string;
}

type Field = "email" | "password" | "code";

interface Screen {
  focus: (field: Field) => void;
  resetCaptcha: () => void;
}

/** The first detail of a refusal carries what its code needs. */
const factsOf = (error: unknown) =>
  ((error as ErrorRecord).body as { details?: { reason?: string; metadata?: Record<string, string> }[] } | undefined)
    ?.details ?? [];

export const companiesFromError = (error: unknown): CompanyToChoose[] =>
  factsOf(error).map(({ reason = "", metadata = {} }) => ({ orgId: metadata.orgId ?? "", name: reason }));

/** What the sign-in page knows and does; its template only shows it. */
export function useSignIn(screen: Screen) {
  const route = useRoute();
  const router = useRouter();
  const appStore = useAppStore();
  const service = new AuthService();

  const model = reactive({ email: "", password: "", rememberMe: false });
  const messages = useMessages();
  const { errorMsg, successMsg, resetMessages } = messages;
  const showCaptcha = ref(false);
  const captchaToken = ref("");
  const signingIn = useWork("", "inPlace");
  const passkey = ref(getStoredPasskey());
  const passkeyInFlight = ref(false);
  const companiesToChoose = ref<CompanyToChoose[]>([]);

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
    goOn: handleLoginError,
  });

  let leaving: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => clearTimeout(leaving));
  /** The company choice repeats the way by which the person came. */
  let cameByPasskey = false;

  async function finishLogin(answer: AuthLoginResponseJson, chosenOrg = "") {
    forgetWaiting();
    const { redirect } = route.query;
    startSession(answer, chosenOrg || getOrgFromDomain() || (redirect ? appStore.lastOrgId : ""));
    await router.replace(ownAddress(redirect));
  }

  /** What each refusal asks for; the first code that fits counts. */
  const outcomes: { [Code in RefusalCode]?: (error: ErrorRecord, username: string) => void } = {
    TERMINAL_CHOOSE_COMPANY(error) {
      resetMessages();
      companiesToChoose.value = companiesFromError(error);
    },
    TERMINAL_AWAITING_AUTHORIZATION(error) {
      resetMessages();
      const token = factsOf(error)[0]?.metadata?.token;
      if (token) keepWaiting({ email: model.email, token });
      model.password = "";
      companiesToChoose.value = [];
      void waitForAuthorization();
    },
    TERMINAL_REFUSED() {
      errorMsg.value = [authorizationMessages.recusado];
    },
    CAPTCHA_REQUIRED({ message }) {
      showCaptcha.value = true;
      errorMsg.value = [message || "Por segurança, complete a verificação abaixo e tente novamente"];
    },
    MISSING_CONFIRMATION() {
      errorMsg.value = ["Usuário precisa confirmar seu registro"];
      leaving = setTimeout(() => void router.push({ name: "Confirmacao", query: { username: model.email } }), 1000);
    },
    TWOFA_REQUIRED_TOTP: (_error, username) => askForCode("totp", username),
    TWOFA_REQUIRED: (_error, username) => askForCode("email", username),
    PENDING_INVITATION() {
      errorMsg.value = [pendingInvitation(model.email)];
    },
    PASSWORD_CHANGE_REQUIRED(error) {
      handOver({ message: error.message });
      void router.push({
        name: "NewPassword",
        query: { username: model.email, token: factsOf(error)[0]?.metadata?.token },
      });
    },
  };

  function handleLoginError(error: unknown, username = model.email) {
    console.error("Entrada recusada:", (error as Error).message);
    if (showCaptcha.value) screen.resetCaptcha();
    const code = (Object.keys(outcomes) as RefusalCode[]).find((candidate) => hasErrorCode(error, candidate));
    if (code) return outcomes[code]!(error as ErrorRecord, username);
    errorMsg.value = [getErrorMessage(error, "Não foi possível entrar. Tente de novo.")];
    screen.focus("password");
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
    await signingIn.run(enter, { lost: handleLoginError });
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
