import type { ConciliarResponseJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { reais } from "./paper.ts";
import { untold } from "./sales.ts";
import { step } from "./story.ts";

/** Ana reads the bank's statement, and agrees to all that the system finds for its lines. */
export const readStatement = step<object>({
  weight: 2,
  draw: (choice, town) => {
    choice.one(untold(town));
    return {};
  },
  says: (_, town) =>
    `Ana reads the bank's statement: ${untold(town)
      .map(({ text, cents }) => `${text} ${reais(cents)}`)
      .join(", ")}.`,
  take: async (_, town) => {
    const lines = untold(town);
    town.toldByBank = town.paper.money.length;
    const rows = lines.map(({ day, text, cents }) => `${day};${text};${(cents / 100).toFixed(2).replace(".", ",")}`);
    await town.call("Ana", "POST", "/conciliacao/importar", {
      caixaId: "bank",
      arquivo: Buffer.from(["Data;Histórico;Valor", ...rows].join("\n")).toString("base64"),
    });
    const { sugestoes = [] } = await town.call<{ sugestoes?: SugestaoJson[] }>("Ana", "POST", "/conciliacao/sugerir", {
      caixaId: "bank",
    });
    const itens = sugestoes.map(({ lancamentoId, movimentoCaixaId, movimentoCaixaIds, contaId }) => ({
      lancamentoId,
      movimentoCaixaId,
      movimentoCaixaIds,
      contaId,
    }));
    const { erros = [] } = await town.call<ConciliarResponseJson>("Ana", "POST", "/conciliacao/conciliar", { itens });
    for (const { identificacao, motivo } of erros) town.tell(`${identificacao}: ${motivo}`);
  },
});
