import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";

const hints: [pattern: RegExp, text: string][] = [
  [/TARIFA|TAR(?!\w)|PACOTE|MANUTEN|CESTA/, "Parece tarifa bancária. Não há nada parecido no sistema."],
  [/IOF|IMPOSTO|DARF|DAS(?!\w)|TRIBUT/, "Parece imposto ou tributo. Não há nada parecido no sistema."],
  [/REND|JUROS|REMUNERA/, "Parece rendimento da conta. Não há nada parecido no sistema."],
  [/TRANSF|TED|DOC|ENTRE CONTAS|APLIC|RESGATE/, "Parece transferência ou aplicação. Se for entre contas suas, ignore."],
];

/** The category of what banks take and pay by themselves; empty for all else. */
export function bankCategory({ descricao = "", valor = 0 }: ExtratoLancamentoJson): string {
  const text = descricao.toUpperCase();
  if (hints[0][0].test(text)) return "Tarifas bancárias";
  // Neither interest nor a loan is a sale, of which taxes are paid.
  if (valor > 0 && /\b(REND|JUROS|REMUNERA)/.test(text)) return "Juros recebidos";
  return /\b(EMPREST|CAP(ITAL)? (DE )?GIRO|PRONAMPE)/.test(text) ? "Empréstimos" : "";
}

/** What a statement line without a proposal looks like. */
export const statementHint = (description = ""): string =>
  hints.find(([pattern]) => pattern.test(description.toUpperCase()))?.[1] ??
  'Nenhum lançamento parecido. "Lançar" mostra também vendas e contratos em aberto.';

/** Proposals from here on are marked in advance. */
export const isConfident = (confidence: unknown): boolean => Number(confidence) >= 0.9;
