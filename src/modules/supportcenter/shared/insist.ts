import { hasErrorCode } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";

const PATIENCE_MS = 120_000;
const AGAIN_MS = 3000;

/** Retries while answers are lost; `work` sends the same idempotency key each time. */
export async function insist<Answer>(
  work: () => Promise<Answer>,
  told: (note: string) => void,
  patience = PATIENCE_MS,
): Promise<Answer> {
  const end = Date.now() + patience;
  for (;;) {
    try {
      return await work();
    } catch (error) {
      if (!hasErrorCode(error, "NO_RESPONSE") || Date.now() > end) throw error;
      told("Sem conexão, tentando de novo…");
      await new Promise((done) => setTimeout(done, AGAIN_MS));
    }
  }
}

/** How long a call that begins waits for its answer: without a sign of this page, the server ends it by then. */
const CALL_PATIENCE_MS = 15_000;

/**
 * Begins, accepts or ends a call. The other side hears of it even if the answer is lost, so the question is repeated, until
 * this side has given the call up.
 */
export function insistOnCall<Answer>(
  work: (once: OnceKey) => Promise<Answer>,
  isOver: () => boolean,
  told: (note: string) => void = () => undefined,
): Promise<Answer> {
  const once = new OnceKey();
  const attempt = async () => {
    if (isOver()) throw new Error("closed");
    return work(once);
  };
  return insist(attempt, told, CALL_PATIENCE_MS);
}
