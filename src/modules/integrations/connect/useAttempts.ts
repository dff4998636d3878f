import { ref } from "vue";
import { getErrorMessage } from "@/core/services/errors";
import { ConsentRefused } from "./consentWindow";

type Attempt = "save" | "consent" | "retest" | "activation" | "delete" | "rename" | "default";

/** Runs one task at a time, which can be cancelled: after that it shows and stores nothing more. */
export function useAttempts() {
  const busy = ref<"" | Attempt>("");
  const error = ref("");
  /** Counts what was given up. */
  let round = 0;

  const fail = (failure: unknown, fallback: string) =>
    void (error.value = getErrorMessage(failure, fallback) || fallback);

  /** A second click meanwhile does nothing. The work calls `goesOn` before it changes anything. */
  async function attempt(kind: Attempt, fallback: string, work: (goesOn: () => void) => Promise<void>): Promise<void> {
    if (busy.value) return;
    busy.value = kind;
    error.value = "";
    const own = round;
    try {
      await work(() => {
        if (own !== round) throw new ConsentRefused("");
      });
    } catch (failure) {
      if (own !== round) return;
      if (failure instanceof ConsentRefused) error.value = failure.message;
      else fail(failure, fallback);
    } finally {
      if (own === round) busy.value = "";
    }
  }

  function drop() {
    round++;
    busy.value = "";
  }

  return { busy, error, fail, attempt, drop };
}
