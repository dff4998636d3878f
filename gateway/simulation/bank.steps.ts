import type { ConciliarResponseJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import type { Town } from "./town.ts";

const DAYS = 4;

/** What came to the bank or left it since the last statement: the bank writes one line for what one person pays on a day. */
function newLines(town: Town): { text: string; cents: number }[] {
  const lines: { text: string; cents: number }[] = [];
  let last = "";
  for (const { from, to, cents, at } of town.paper.money.slice(town.statement.lines)) {
    const isOwn = from === "bank" || to === "bank";
    const key = `${from} ${to} ${dayOf(new Date(at))}`;
    if (isOwn && key === last) lines.at(-1)!.cents += to === "bank" ? cents : -cents;
    else if (isOwn)
      lines.push({ text: to === "bank" ? `DE ${from}` : `PARA ${to}`, cents: to === "bank" ? cents : -cents });
    last = key;
  }
  return lines;
}

/** Ana reads the bank's statement, and agrees to all that the system finds for its lines. */
export const readStatement = step<object>({
  weight: 2,
  draw: (choice, town) => {
    choice.one(newLines(town));
    return {};
  },
  says: (_, town) =>
    `Ana reads the bank's statement: ${newLines(town)
      .map(({ text, cents }) => `${text} ${reais(cents)}`)
      .join(", ")}.`,
  take: async (_, town) => {
    const lines = newLines(town);
    const isLate = Date.now() - town.statement.at > DAYS * 86_400_000;
    town.statement = { lines: town.paper.money.length, at: Date.now() };
    // Older ones were in the statement of another week.
    if (isLate) return;
    const rows = lines.map(
      ({ text, cents }) => `${dayOf(new Date())};${text};${(cents / 100).toFixed(2).replace(".", ",")}`,
    );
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
