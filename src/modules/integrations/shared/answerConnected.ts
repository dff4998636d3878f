/*
 * Ends an event of the connect modal in a fixed order: close if the work is done, reload, wait for
 * the page to settle, then show a message chosen by the action.
 */
import { nextTick } from "vue";
import { $showMessage } from "@/core/dialogs";
import type { ConnectedEvent } from "./providerEntry";

function messageOf({ action, result, message }: ConnectedEvent): { type: "success" | "error"; text: string } {
  if (action === "retest") {
    const { success } = result ?? {};
    return {
      type: success ? "success" : "error",
      text:
        result?.message ||
        (success ? "Teste de conexão executado com sucesso." : "Falha ao testar conexão da integração."),
    };
  }
  if (action === "failed")
    return {
      type: "error",
      text: message || "A integração foi salva, mas o onboarding do WhatsApp Business não foi concluído.",
    };
  const texts: Record<string, string> = {
    updated: "Integração atualizada e retestada com sucesso.",
    disconnected: "Conexão excluída.",
    renamed: "Nome da conexão salvo.",
    "default-changed": "Conexão padrão alterada.",
  };
  // Actions without a text of their own count as a new connection.
  return { type: "success", text: texts[action] ?? "Integração conectada com sucesso." };
}

/**
 * After these actions the modal remains in use, for instance to try again after a failure.
 */
const staysOpen = new Set<ConnectedEvent["action"]>(["failed", "retest", "renamed", "default-changed"]);

/** What every screen does with an event of the connect modal: close it once its work is done, load anew, say what came of it. */
export async function answerConnected(event: ConnectedEvent, close: () => void, load: () => unknown): Promise<void> {
  // Closing comes before the reload, so a slow or failing load does not hold the modal open; if
  // load rejects, no message follows.
  if (!staysOpen.has(event.action)) close();
  await load();
  await nextTick();
  const { type, text } = messageOf(event);
  $showMessage({ title: "Integrações", message: text, type });
}
