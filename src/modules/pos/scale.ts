import { type CorvaneService, corvaneErrorMessage } from "@/core/connector/CorvaneService";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";

/** What lies on this till's scale, in kilos. Null: there is none, or the cashier types the quantity. */
export async function readWeight(corvane: CorvaneService): Promise<number | null> {
  if (!corvane.balancaLigada || !(await corvane.verificaConexao())) return null;
  for (;;) {
    let text = "A balança marcou peso zero. Coloque o produto na balança.";
    try {
      const weight = await corvane.lePeso();
      if (weight > 0) return weight;
    } catch (failure) {
      text = corvaneErrorMessage(failure);
    }
    const options = {
      confirmButtonText: "Ler de novo",
      cancelButtonText: "Digitar a quantidade",
      type: "warning",
    } as const;
    if (!(await agrees($confirm(text, "Balança", options)))) return null;
  }
}
