import { $alert, $showMessage } from "@/core/dialogs";
import { type ErrorRecord, errorRecord, getErrorMessage } from "@/core/services/errors";
import { OFFLINE } from "@/core/services/health";
import { useAlertStore } from "@/core/stores/alert";

const LOST = "A gravação pode ter sido concluída. Confira na listagem antes de salvar de novo.";

// Failures that have been shown already, or need no message.
const told = new WeakSet<object>();

export function silent(message: string, members?: Partial<ErrorRecord>): ErrorRecord {
  const error = errorRecord(message, members);
  told.add(error);
  return error;
}

/** Tells the user why a save failed; waits until he has closed the message if he must read it. */
export async function tellSaveFailure(failure: unknown, wasOffline: boolean): Promise<void> {
  if (typeof failure === "object" && failure !== null) {
    if (told.has(failure)) return;
    told.add(failure);
  }
  const { code, messageList } = (failure ?? {}) as Partial<ErrorRecord>;
  if (code === "NO_RESPONSE" && wasOffline) {
    await $alert({ title: "Sem conexão", text: OFFLINE, icon: "warning" });
    return;
  }
  if (code === "NO_RESPONSE") {
    await $alert({
      title: "Sem resposta do servidor",
      text: LOST,
      icon: "warning",
    });
    return;
  }
  if (code === "CHANGED_MEANWHILE") {
    await $alert({ title: "Outra pessoa mudou este registro", text: getErrorMessage(failure), icon: "warning" });
    return;
  }
  $showMessage({
    title: "Documento não foi salvo",
    type: "error",
    message: (failure as Error | undefined)?.message ?? getErrorMessage(failure),
    messageList,
    time: 4500,
  });
}

/** Closes the message about a lost connection once it is back: the entries are then sent by themselves. */
export function takeBackLost(): void {
  const box = useAlertStore();
  if (box.visible && box.message === LOST) box.close();
}
