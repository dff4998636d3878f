import { noResponseMessage } from "./errors";

const PATIENCE_MS = 4000;

/** Whether the browser reports that there is no network. */
export const isOffline = (): boolean => globalThis.navigator?.onLine === false;
export const OFFLINE = "Você está sem conexão com a internet. Confira a rede e tente de novo.";

/** Asks the server whether it is up, and says in plain words why a call got no answer. */
export async function probeServerHealth(address: string, seconds: number): Promise<string> {
  if (isOffline()) return OFFLINE;
  try {
    const answer = await fetch(address, { cache: "no-store", signal: AbortSignal.timeout(PATIENCE_MS) });
    if (!answer.ok) return "O servidor está temporariamente indisponível. Aguarde um momento e tente de novo.";
  } catch {
    return noResponseMessage(seconds);
  }
  return seconds > 0
    ? `O servidor está no ar, mas não terminou esta operação em ${seconds.toLocaleString("pt-BR")} segundos. Ela pode ainda ser concluída.`
    : "A conexão caiu durante a operação, mas o servidor está no ar. Tente de novo.";
}
