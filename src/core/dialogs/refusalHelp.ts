import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { RefusalCode } from "@/core/services/refusals";

interface Help {
  text: string;
  /** Page that opens in a new tab, so that nothing typed here is lost. */
  to: string;
  /** Whether this user may open the page. */
  when?: () => boolean;
  /** Only for refusals with these words; the others get the next help of their code. */
  about?: RegExp;
}

/** Pages where the user can mend the cause of a refusal, by its code. Modules add their own. */
export const refusalHelp: Partial<Record<RefusalCode, readonly Help[]>> = {};

export function helpFor(failure: unknown): { text: string; run: () => void } | undefined {
  const known = Object.entries(refusalHelp).find(([code]) => hasErrorCode(failure, code as RefusalCode))?.[1];
  const help = known?.find(({ about, when }) => (about?.test(getErrorMessage(failure)) ?? true) && (when?.() ?? true));
  return help ? { text: help.text, run: () => void window.open(help.to, "_blank", "noopener") } : undefined;
}
