import { nextTick, onBeforeUnmount, reactive, ref } from "vue";
import { useRoute, useRouter } from "vue-router";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { startSession } from "@/core/session/signIn";
import { warmUp } from "@/core/session/warmUp";
import { useAppStore } from "@/core/stores/app";
import { AuthService } from "@/modules/identity/AuthService";
import { getOrgFromDomain } from "@/core/session/device";
import { clearStoredPasskey, getStoredPasskey, signInWithPasskey } from "@/modules/identity/passkeys";
import { type ErrorRecord, getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { RefusalCode } from "@/core/services/refusals";
import { ownAddress } from "./arrival";
import { authorizationMessages, forgetWaiting, keepWaiting, readWaiting } from "./authorization";
import { handOver } from "@/core/session/handOver";
import { rememberEmail } from "./remembered";

const RESEND_SECONDS = 60;
const ASK_AGAIN_MS = 5000;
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
  const errorMsg = ref<string[]>([]);
  const successMsg = ref<string[]>([]);
  const showTwoFactor = ref(false);
  const twoFactorMethod = ref<"email" | "totp">("email");
  const twoFactorCode = ref("");
  const usernameDoDesafio = ref("");
  const resendLoading = ref(false);
  const resendSecondsLeft = ref(0);
  const showCaptcha = ref(false);
  const captchaToken = ref("");
  const loginInFlight = ref(false);
  const confirmInFlight = ref(false);
  const passkey = ref(getStoredPasskey());
  const passkeyInFlight = ref(false);
  const awaitingAuthorization = ref(false);
  const companiesToChoose = ref<CompanyToChoose[]>([]);

  let resendCooldownTimer: ReturnType<typeof setInterval> | undefined;
  let later: ReturnType<typeof setTimeout> | undefined;
  /** The company choice repeats the way by which the person came. */
  let cameByPasskey = false;

  onBeforeUnmount(() => {
    clearInterval(resendCooldownTimer);
    clearTimeout(later);
  });

  function resetMessages() {
    errorMsg.value = [];
    successMsg.value = [];
  }

  function startResendCooldown(seconds: number) {
    clearInterval(resendCooldownTimer);
    resendSecondsLeft.value = seconds;
    resendCooldownTimer = setInterval(() => {
      if (--resendSecondsLeft.value <= 0) clearInterval(resendCooldownTimer);
    }, 1000);
  }

  async function finishLogin(answer: AuthLoginResponseJson, chosenOrg = "") {
    forgetWaiting();
    const { redirect } = route.query;
    startSession(answer, chosenOrg || getOrgFromDomain() || (redirect ? appStore.lastOrgId : ""));
    await router.replace(ownAddress(redirect));
  }

  function askForCode(method: "email" | "totp", username: string) {
    usernameDoDesafio.value = username;
    twoFactorMethod.value = method;
    twoFactorCode.value = "";
    showTwoFactor.value = true;
    void nextTick(() => screen.focus("code"));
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
      later = setTimeout(() => void router.push({ name: "Confirmacao", query: { username: model.email } }), 1000);
    },
    TWOFA_REQUIRED_TOTP: (_error, username) => askForCode("totp", username),
    TWOFA_REQUIRED(_error, username) {
      askForCode("email", username);
      successMsg.value = ["Enviamos um código de verificação para o seu e-mail."];
      startResendCooldown(RESEND_SECONDS);
    },
    PENDING_INVITATION() {
      errorMsg.value = [
        `Seu acesso à organização está pendente de confirmação. Um e-mail de confirmação foi enviado para ${model.email}. ` +
          "Verifique sua caixa de entrada e spam e clique no link de confirmação para ativar seu acesso.",
      ];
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
  async function attempt(work: () => Promise<void>) {
    if (loginInFlight.value) return;
    resetMessages();
    loginInFlight.value = true;
    try {
      if (appStore.isAuthenticated) appStore.logout();
      warmUp();
      await work();
    } catch (error) {
      handleLoginError(error);
    } finally {
      loginInFlight.value = false;
    }
  }

  async function login() {
    if (loginInFlight.value) return;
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
    if (loginInFlight.value) return;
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

  async function confirmDevice() {
    if (confirmInFlight.value) return;
    resetMessages();
    if (!twoFactorCode.value.trim()) return screen.focus("code");
    confirmInFlight.value = true;
    try {
      const { data } = await service.confirmDevice(usernameDoDesafio.value || model.email, twoFactorCode.value);
      await finishLogin(data);
    } catch (error) {
      const leavesCode = [
        "TERMINAL_CHOOSE_COMPANY",
        "TERMINAL_AWAITING_AUTHORIZATION",
        "TERMINAL_REFUSED",
        "PASSWORD_CHANGE_REQUIRED",
      ] as const;
      if (leavesCode.some((code) => hasErrorCode(error, code))) {
        showTwoFactor.value = false;
        handleLoginError(error);
      } else {
        errorMsg.value = [(error as Error).message];
        screen.focus("code");
      }
    } finally {
      confirmInFlight.value = false;
    }
  }

  async function resendDeviceCode() {
    if (resendSecondsLeft.value > 0 || resendLoading.value) return;
    resetMessages();
    resendLoading.value = true;
    try {
      const { data } = await service.resendDeviceCode(usernameDoDesafio.value || model.email);
      successMsg.value = [data.msg || "Código reenviado. Verifique seu e-mail."];
      startResendCooldown(RESEND_SECONDS);
    } catch (error) {
      errorMsg.value = [(error as Error).message];
    } finally {
      resendLoading.value = false;
    }
  }

  /** Shows that the device waits, and asks now and then what was decided. */
  async function waitForAuthorization(): Promise<void> {
    clearTimeout(later);
    const waiting = readWaiting();
    awaitingAuthorization.value = Boolean(waiting);
    if (!waiting) return;
    const state = await service.getDeviceState(waiting.token).then(
      ({ data }) => data.state ?? "STATE_WAITING",
      () => "STATE_WAITING",
    );
    if (!awaitingAuthorization.value) return;
    if (state === "STATE_WAITING") {
      later = setTimeout(waitForAuthorization, ASK_AGAIN_MS);
      return;
    }
    stopWaiting();
    if (state === "STATE_AUTHORIZED") successMsg.value = [authorizationMessages.autorizado];
    if (state === "STATE_REFUSED") errorMsg.value = [authorizationMessages.recusado];
    model.email = waiting.email;
    void nextTick(() => screen.focus("password"));
  }

  /** Back to the form, such as for another user of the same device. */
  function stopWaiting() {
    clearTimeout(later);
    forgetWaiting();
    awaitingAuthorization.value = false;
  }

  function backToForm() {
    resetMessages();
    showTwoFactor.value = false;
    companiesToChoose.value = [];
    void nextTick(() => screen.focus("password"));
  }

  return reactive({
    model,
    errorMsg,
    successMsg,
    showTwoFactor,
    twoFactorMethod,
    twoFactorCode,
    resendLoading,
    resendSecondsLeft,
    showCaptcha,
    captchaToken,
    loginInFlight,
    confirmInFlight,
    passkey,
    passkeyInFlight,
    awaitingAuthorization,
    companiesToChoose,
    resetMessages,
    login,
    loginInCompany,
    loginWithPasskey,
    loginWithSocialToken,
    confirmDevice,
    resendDeviceCode,
    checkAwaitingAuthorization: waitForAuthorization,
    stopWaiting,
    backToForm,
  });
}
