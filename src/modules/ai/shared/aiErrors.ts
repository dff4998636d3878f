import { hasErrorCode } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";

interface Failure {
  response?: { data?: unknown };
  body?: unknown;
  message?: string;
}

/** What to tell of a failed call to an AI: the server's own words, else the error's. */
export function getAiErrorMessage(error: unknown, fallback = "Erro ao processar com IA."): string {
  const { response, body, message } = (error ?? {}) as Failure;
  const data = (response?.data ?? body ?? {}) as Record<string, unknown>;
  return (
    [data.message, data.error, data.error_description, message].find(
      (text): text is string => typeof text === "string" && text !== "",
    ) ?? fallback
  );
}

export const connectAi = () =>
  void import("@/modules/integrations/shared/openHub").then(({ openHub }) => openHub("AI"));

/** True once it has told the user that no AI is connected, and offered the way there. Other failures are the caller's. */
export function handleAiFailure(error: unknown): boolean {
  if (!hasErrorCode(error, "AI_NOT_CONFIGURED")) return false;
  void useAlertStore().show({
    title: "Nenhuma IA conectada",
    message:
      "Para usar este recurso, conecte uma conta de inteligência artificial à sua empresa. Leva um minuto: basta a chave do provedor.",
    type: "info",
    action: {
      text: "Conectar uma IA",
      onClick: connectAi,
    },
  });
  return true;
}

/**
 * Runs a call to an AI. Answers false once the user was told that no AI is connected; other failures are thrown with a
 * message for him.
 */
export async function withAi<Answer>(
  step: () => Promise<Answer>,
  wordsFor: (error: unknown) => string = getAiErrorMessage,
): Promise<Answer | false> {
  try {
    return await step();
  } catch (error) {
    if (handleAiFailure(error)) return false;
    throw new Error(wordsFor(error), { cause: error });
  }
}
