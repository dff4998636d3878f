import { hasErrorCode } from "@/core/services/errors";
import type { RefusalCode } from "@/core/services/refusals";

interface Help {
  text: string;
  /** Page that opens in a new tab, so that nothing typed here is lost. */
  to: string;
  /** Whether this user may open the page. */
  when?: () => boolean;
}

/** Page where the user can mend the cause of a refusal, by its code. Modules add their own. */
export const refusalHelp: Partial<Record<RefusalCode, Help>> = {};

export function helpFor(failure: unknown): { text: string; run: () => void } | undefined {
  const help = Object.entries(refusalHelp).find(([code]) => hasErrorCode(failure, code as RefusalCode))?.[1];
  return help && (help.when?.() ?? true)
    ? { text: help.text, run: () => void window.open(help.to, "_blank", "noopener") }
    : undefined;
}
