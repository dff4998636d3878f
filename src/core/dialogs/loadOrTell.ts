import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { whenShown } from "./drawnAhead";
import { $showMessage } from "./index";

const SHOWN_FOR = 20_000;

/**
 * Loads the options of a field. On failure the user is told and can retry; otherwise the field would look as if there were nothing to choose.
 * Users without the permission see no message.
 */
export async function loadOrTell<T>(what: string, load: () => Promise<T>, take: (found: T) => void): Promise<void> {
  const shown = whenShown();
  try {
    const waiting = shown();
    if (waiting) await waiting;
    take(await load());
  } catch (error) {
    if (hasErrorCode(error, "PERMISSION_DENIED")) return;
    const again = { text: "Tentar de novo", run: () => loadOrTell(what, load, take) };
    $showMessage({
      type: "error",
      title: `Não carregado: ${what}`,
      message: getErrorMessage(error),
      time: SHOWN_FOR,
      action: again,
    });
  }
}
