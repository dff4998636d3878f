/**
 * What the office enters while somebody else has the till, such as members' monthly fees by Pix: he never saw it, so his count
 * can't have it. Only the count tells, since its slips may lie with his all the same.
 */
import type { TurnoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isCard } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { mayHear, members } from "../../../core/notifications.ts";
import { kindOf, type Difference } from "./fit.ts";
import { turnIds } from "./turns.ts";

/** By kind, what those who decide on closings have entered in somebody else's turn, beside cash and the movements that were left out. */
export function enteredByOffice(
  context: Context,
  turn: TurnoCaixaJson,
  { operatorId = "", leftOut }: { operatorId?: string; leftOut: ReadonlySet<string> },
): Map<string, Cents> {
  const deciders = members(context).filter((user) => mayHear(context, "financeiro.fechamento_caixa.aceita", user));
  const userId = deciders.flatMap(({ id }) => (id && id !== operatorId ? id : []));
  const sums = new Map<string, Cents>();
  if (!userId.length) return sums;
  const match = { turnoId: turnIds(turn), userId };
  for (const { id = "", source, tipoPagamento, valor } of context.records(MovimentoCaixaSchema).list({ match })) {
    const kind = kindOf(tipoPagamento);
    // What is owed once more has its slip where it was sold.
    if (kind === "DINHEIRO" || source === "RECEBIVEL" || leftOut.has(id)) continue;
    sums.set(kind, (sums.get(kind) ?? 0) + toCents(valor));
  }
  return sums;
}

export const isOwed = (kind: string): boolean => kind === "DUPLICATA" || isCard(kind);

/**
 * What a count has found or lacked of the operator's own money: of each kind that it lacks, as much is taken out as the office has
 * entered, and no more than `atMost` in all.
 */
export function withoutOffice(found: Difference, ofOffice: ReadonlyMap<string, Cents>, atMost = Infinity): Difference {
  const own = new Map(found);
  let left = atMost;
  // Cash is typed as Pix rather than as something that is still owed.
  for (const kind of [...found.keys()].toSorted((one, other) => Number(isOwed(other)) - Number(isOwed(one)))) {
    const theirs = Math.max(0, Math.min(left, -found.get(kind)!, ofOffice.get(kind) ?? 0));
    left -= theirs;
    own.set(kind, found.get(kind)! + theirs);
  }
  return own;
}
