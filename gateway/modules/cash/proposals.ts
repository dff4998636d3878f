/** Proposes matches for lines of bank statements: existing movements before open titles, and each only once. */
import type { SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Cents } from "../../../src/core/money/money.ts";

export interface OpenLine {
  id: string;
  amount: Cents;
  /** The day, as a number of days since 1970. */
  day: number;
  text: string;
  /** Movement with which the line was matched before. */
  before?: string;
}

export interface Counterpart {
  kind: "movement" | "title";
  id: string;
  amount: Cents;
  day: number;
  /** Name of the person who paid or was paid. */
  person: string;
  /** How it was paid, such as "PIX". */
  way?: string;
  proposal: SugestaoJson;
}

const fold = (text: string) => text.normalize("NFD").replace(/[̀-ͯ]/g, "").toUpperCase();

function confidenceOf(line: OpenLine, { kind, id, day, person, way }: Counterpart): number {
  if (kind === "movement" && line.before === id) return 1;
  const apart = Math.abs(line.day - day);
  const [name = ""] = fold(person).split(" ");
  const isNamed = name.length > 2 && fold(line.text).includes(name);
  const isItsWay = Boolean(way) && fold(line.text).includes(fold(way!));
  const start = kind === "movement" ? 0.96 : 0.86;
  return Math.max(
    0.1,
    Math.round(
      (start + (isNamed ? 0.09 : 0) + (isItsWay ? 0.02 : 0) - apart * (kind === "movement" ? 0.03 : 0.01)) * 100,
    ) / 100,
  );
}

export function candidatesFor(line: OpenLine, byAmount: ReadonlyMap<Cents, readonly Counterpart[]>): SugestaoJson[] {
  return (byAmount.get(line.amount) ?? [])
    .map((counterpart) => ({
      ...counterpart.proposal,
      lancamentoId: line.id,
      confianca: Math.min(1, confidenceOf(line, counterpart)),
    }))
    .sort((a, b) => b.confianca - a.confianca);
}

export function propose(lines: readonly OpenLine[], counterparts: readonly Counterpart[]): SugestaoJson[] {
  const byAmount = Map.groupBy(counterparts, ({ amount }) => amount);
  const equal = Map.groupBy(lines, ({ amount }) => amount);
  const pairs = lines.flatMap((line) => {
    const found = candidatesFor(line, byAmount);
    // Number of other titles that would fit, so that the user knows of them.
    const others = found.length - equal.get(line.amount)!.length;
    return found
      .slice(0, 50)
      .map((proposal) =>
        proposal.contaId && others > 0
          ? { ...proposal, descricao: `${proposal.descricao}, e há mais ${others} com este valor` }
          : proposal,
      );
  });
  const taken = new Set<string>();
  return pairs
    .sort((a, b) => b.confianca! - a.confianca!)
    .filter(({ lancamentoId, movimentoCaixaId, contaId }) => {
      const keys = [lancamentoId!, (movimentoCaixaId || contaId)!];
      if (keys.some((key) => taken.has(key))) return false;
      for (const key of keys) taken.add(key);
      return true;
    });
}
