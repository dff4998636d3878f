import { nextTick, onBeforeUnmount, ref } from "vue";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { hasErrorCode } from "@/core/services/errors";
import type { AuthService } from "@/modules/identity/AuthService";
import type { Messages } from "./messages";

const RESEND_SECONDS = 60;

/** Errors that mean that the code was right, and that another step follows. */
const leadOn = [
  "TERMINAL_CHOOSE_COMPANY",
  "TERMINAL_AWAITING_AUTHORIZATION",
  "TERMINAL_REFUSED",
  "PASSWORD_CHANGE_REQUIRED",
] as const;

interface Steps {
  focus: () => void;
  finish: (answer: AuthLoginResponseJson) => Promise<void>;
  /** Takes a refusal that leads on. */
  goOn: (refusal: unknown) => void;
  /** Signs in once more with the same e-mail and password. */
  signInAgain: () => Promise<void>;
}

/** The code that a device asks for on its first sign-in, from the person's e-mail or authenticator app. */
export function useDeviceCode(service: AuthService, { errorMsg, successMsg, resetMessages }: Messages, steps: Steps) {
  const showTwoFactor = ref(false);
  const twoFactorMethod = ref<"email" | "totp">("email");
  const twoFactorCode = ref("");
  const confirming = useWork("", "inPlace");
  const resending = useWork("", "inPlace");
  /** The code may have been taken although nobody has heard of it: then it is no longer valid, and the device is known. */
  let isAnswerLost = false;
  /** User name for which the code was sent; the form may hold another one by now. */
  let username = "";

  const resendSecondsLeft = ref(0);
  let countdown: ReturnType<typeof setInterval> | undefined;
  onBeforeUnmount(() => clearInterval(countdown));

  function holdResend() {
    clearInterval(countdown);
    resendSecondsLeft.value = RESEND_SECONDS;
    countdown = setInterval(() => {
      if (--resendSecondsLeft.value <= 0) clearInterval(countdown);
    }, 1000);
  }

  function askForCode(method: "email" | "totp", account: string) {
    username = account;
    twoFactorMethod.value = method;
    twoFactorCode.value = "";
    showTwoFactor.value = true;
    void nextTick(steps.focus);
    if (method === "totp") return;
    successMsg.value = ["Enviamos um código de verificação para o seu e-mail."];
    holdResend();
  }

  function refuse(failure: unknown) {
    const wasLost = isAnswerLost;
    isAnswerLost = hasErrorCode(failure, "NO_RESPONSE");
    if (wasLost && hasErrorCode(failure, "CODE_EXPIRED")) {
      showTwoFactor.value = false;
      return steps.signInAgain();
    }
    if (leadOn.some((code) => hasErrorCode(failure, code))) {
      showTwoFactor.value = false;
      steps.goOn(failure);
    } else {
      errorMsg.value = [(failure as Error).message];
      steps.focus();
    }
  }

  async function confirmDevice() {
    if (confirming.isBusy) return;
    resetMessages();
    if (!twoFactorCode.value.trim()) return steps.focus();
    const confirm = async () => {
      const { data } = await service.confirmDevice(username, twoFactorCode.value);
      await steps.finish(data);
    };
    await confirming.run(confirm, { lost: refuse });
  }

  async function resendDeviceCode() {
    if (resendSecondsLeft.value > 0 || resending.isBusy) return;
    resetMessages();
    const resend = async () => {
      const { data } = await service.resendDeviceCode(username);
      successMsg.value = [data.msg || "Código reenviado. Verifique seu e-mail."];
      holdResend();
    };
    await resending.run(resend, { lost: (failure) => (errorMsg.value = [(failure as Error).message]) });
  }

  return {
    showTwoFactor,
    twoFactorMethod,
    twoFactorCode,
    confirming,
    resending,
    resendSecondsLeft,
    askForCode,
    confirmDevice,
    resendDeviceCode,
  };
}
