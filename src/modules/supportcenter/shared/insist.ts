import { hasErrorCode } from "@/core/services/errors";

const PATIENCE_MS = 120_000;
const AGAIN_MS = 3000;

/** Retries while answers are lost; `work` sends the same idempotency key each time. */
export async function insist<Answer>(work: () => Promise<Answer>, told: (note: string) => void): Promise<Answer> {
  const end = Date.now() + PATIENCE_MS;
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
