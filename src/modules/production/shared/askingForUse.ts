import { answering } from "@/core/dialogs/answering";
import type { OnceKey } from "@/core/services/once";
import { askingForCount } from "@/modules/stock/shared/countedBefore";
import { askingForGoods } from "@/modules/stock/shared/sameGoods";

const question = { title: "Material já enviado?", yes: "Sim, foi esse", no: "Não, foi outro" };

interface Answers {
  materialSent?: boolean;
  sameGoods?: boolean;
  countedBefore?: boolean;
}

/** Reports what was made. Notes may have moved its material and its pieces before, and somebody may have counted them: the user knows. */
export const askingForUse = <Answer>(report: (answers: Answers) => Promise<Answer>, once?: OnceKey): Promise<Answer> =>
  answering(
    "MATERIAL_ENVIADO",
    question,
    (materialSent) =>
      askingForGoods(
        (same) =>
          askingForCount(
            (counted) => report({ ...(materialSent !== undefined && { materialSent }), ...same, ...counted }),
            once,
          ),
        once,
      ),
    once,
  );
