import { onBeforeUnmount, ref } from "vue";
import { useRouter } from "vue-router";
import { type ErrorRecord, getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { RefusalCode } from "@/core/services/refusals";
import { handOver } from "@/core/session/handOver";
import { pendingInvitation } from "./arrival";
import { authorizationMessages, keepWaiting } from "./authorization";
import type { Messages } from "./messages";

interface CompanyToChoose {
  orgId: string;
  name: string;
}

type Field = "email" | "password" | "code";

export interface SignInScreen {
  focus: (field: Field) => void;
  resetCaptcha: () => void;
}

/** The steps that some refusals lead to. */
interface Steps {
  askForCode: (method: "email" | "totp", username: string) => void;
  waitForAuthorization: () => Promise<void>;
}

/** Details of a refused sign-in, such as the companies to choose from. */
const factsOf = (error: unknown) =>
  ((error as ErrorRecord).body as { details?: { reason?: string; metadata?: Record<string, string> }[] } | undefined)
    ?.details ?? [];

export const companiesFromError = (error: unknown): CompanyToChoose[] =>
  factsOf(error).map(({ reason = "", metadata = {} }) => ({ orgId: metadata.orgId ?? "", name: reason }));

/** What the sign-in page does when the server does not let somebody in yet. */
export function useRefusals(
  screen: SignInScreen,
  model: { email: string; password: string },
  { errorMsg, resetMessages }: Messages,
  { askForCode, waitForAuthorization }: Steps,
) {
  const router = useRouter();
  const showCaptcha = ref(false);
  const companiesToChoose = ref<CompanyToChoose[]>([]);
  let leaving: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => clearTimeout(leaving));

  /** What each refusal asks for; the first code that fits counts. */
  const outcomes: { [Code in RefusalCode]?: (error: ErrorRecord) => void } = {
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
    TWOFA_REQUIRED_TOTP: () => askForCode("totp", model.email),
    TWOFA_REQUIRED: () => askForCode("email", model.email),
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

  function refuse(error: unknown) {
    console.error("Entrada recusada:", (error as Error).message);
    if (showCaptcha.value) screen.resetCaptcha();
    const code = (Object.keys(outcomes) as RefusalCode[]).find((candidate) => hasErrorCode(error, candidate));
    if (code) return outcomes[code]!(error as ErrorRecord);
    errorMsg.value = [getErrorMessage(error, "Não foi possível entrar. Tente de novo.")];
    screen.focus("password");
  }

  return { refuse, showCaptcha, companiesToChoose };
}
