import { answering } from "@/core/dialogs/answering";
import type { OnceKey } from "@/core/services/once";

const question = { title: "Mesma mercadoria?", yes: "Sim, é a mesma", no: "Não, é outra" };

/** Moves goods by a document. Where another one seems to have moved them already, the user says whether they are the same. */
export const askingForGoods = <Answer>(
  move: (same?: { sameGoods: boolean }) => Promise<Answer>,
  once?: OnceKey,
): Promise<Answer> =>
  answering("JA_MOVIDO", question, (sameGoods) => move(sameGoods === undefined ? undefined : { sameGoods }), once);
