import { answering } from "@/core/dialogs/answering";
import type { OnceKey } from "@/core/services/once";

const question = { title: "Já contado?", yes: "Sim, está na contagem", no: "Não, foi depois" };

/** Reports what was made, delivered or lost. Where a stock count seems to have found that already, whoever reports it says so. */
export const askingForCount = <Answer>(
  report: (counted?: { countedBefore: boolean }) => Promise<Answer>,
  once?: OnceKey,
): Promise<Answer> =>
  answering(
    "JA_CONTADO",
    question,
    (countedBefore) => report(countedBefore === undefined ? undefined : { countedBefore }),
    once,
  );
