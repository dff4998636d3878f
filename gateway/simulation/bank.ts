/** The bank's lines, and what the acquirer of cards keeps and owes, for steps and sentences. */
import type { ConciliarResponseJson, ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Town } from "./town.ts";

/** Who has disputed a sale by card. */
export const HOLDER = "holder of a card";

/** The same to the cent for money that is taken back. */
const feeOf = (cents: number) => Math.sign(cents) * Math.round(Math.abs(cents) * 0.03);

/** Its fees for what was sold by card. They come back with money that goes back. */
export const cardFees = ({ paper }: Town): number =>
  paper.money
    .filter(({ from, to }) => to === "acquirer" || (from === "acquirer" && to !== "bank"))
    .reduce((sum, { to, cents }) => sum + (to === "acquirer" ? feeOf(cents) : -feeOf(cents)), 0);

export const owedByAcquirer = (town: Town): number => town.paper.lies("acquirer") - cardFees(town);

/** Ana agrees to all that the system finds for the open lines. */
export async function matchLines(town: Town): Promise<void> {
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
  // The page proposes again what is left.
  if (itens.length && !erros.length) await matchLines(town);
}

interface Told {
  day: string;
  text: string;
  cents: number;
}
/** Ana reads these lines from a statement. */
export async function importLines(town: Town, lines: readonly Told[]): Promise<void> {
  const rows = lines.map(({ day, text, cents }) => `${day};${text};${(cents / 100).toFixed(2).replace(".", ",")}`);
  await town.call("Ana", "POST", "/conciliacao/importar", {
    caixaId: "bank",
    arquivo: Buffer.from(["Data;Histórico;Valor", ...rows].join("\n")).toString("base64"),
  });
}

/** Ana books this line, and agrees to what the system takes it for; `mesmoDinheiro: "NAO"`: she says that it is new. */
export async function launchLine(town: Town, text: string, more: object = {}): Promise<void> {
  const [line] = await town.list<ExtratoLancamentoJson>("/conciliacao/list", { situacao: "PENDENTE", descricao: text });
  // What is sure was matched when the statement was read.
  if (!line) return;
  await town.call("Ana", "POST", "/conciliacao/lancar", {
    ...{ lancamentoId: line.id, descricao: text, mesmoDinheiro: "SIM", ...more },
  });
}
