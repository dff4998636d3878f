import { hasErrorCode } from "@/core/services/errors";
import type { RefusalCode } from "@/core/services/refusals";

interface Help {
  text: string;
  /** Opens beside the page, on which something may be typed. */
  to: string;
  /** Whether this user may see it. */
  when?: () => boolean;
}

/** Where the user finds what a refusal asks for. Modules name their pages. */
export const refusalHelp: Partial<Record<RefusalCode, Help>> = {};

export function helpFor(failure: unknown): { text: string; run: () => void } | undefined {
  const help = Object.entries(refusalHelp).find(([code]) => hasErrorCode(failure, code as RefusalCode))?.[1];
  return help && (help.when?.() ?? true)
    ? { text: help.text, run: () => void window.open(help.to, "_blank", "noopener") }
    : undefined;
}
