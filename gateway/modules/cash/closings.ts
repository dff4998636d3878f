/** Till closings: the counted money of a turn, until a manager accepts or rejects it. */
import type {
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { compare, forgetCount } from "./shared/counted.ts";
import { closings } from "./shared/drawer.ts";
import { postMovement } from "./shared/movements.ts";
import { currentTurn, drawerOf, drawerOfTurn, leftTurns, resumeTurn, turnIds, turns } from "./shared/turns.ts";
import { forgetDifference, tellDifference, tellPaidByOthers } from "./differences.ts";
import { findCountedBefore, findLeft, findStayed, gatherCash, lendTaken, setApart, takeHanded } from "./stayedCash.ts";

/** A turn that was not closed by its operator; only users who may accept closings can count it. */
function leftTurn(context: Context, id: string): TurnoCaixaJson {
  context.demand("financeiro.fechamento_caixa.aceita");
  if (!leftTurns(context).some((one) => one.id === id))
    throw invalid("Este caixa já foi fechado, ou quem o abriu pode fechá-lo.", "turnoId");
  return turns(context).get(id);
}

/** Closes the caller's turn with the counted amounts, or one that was left open by another operator. */
export function closeTurn(
  context: Context,
  { turnoId, deAntes, ...counted }: FechamentoCaixaRapidoRequestJson,
  obs = "",
): FechamentoCaixaJson {
  return context.transaction(() => {
    const turn = turnoId ? leftTurn(context, turnoId) : currentTurn(context);
    if (!turn) throw invalid("Não há caixa aberto para fechar. Abra o caixa primeiro.");
    const left = findLeft(context, turn, counted);
    const used = gatherCash(context, turn, left ? fromCents(left) : deAntes, counted);
    const giveBack = lendTaken(context, turn, counted);
    findStayed(context, turn, counted);
    takeHanded(context, turn, counted);
    // Movements of one moment stand some milliseconds ahead, one after the other: all of the turn come before its end.
    const last = context.records(MovimentoCaixaSchema).first({
      match: { turnoId: turnIds(turn) },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    });
    const now = [new Date().toISOString(), last?.createdAt ?? ""].toSorted().at(-1)!;
    turns(context).update(turn.id!, { ...turns(context).get(turn.id!), aberto: false, fim: now });
    const { user } = context.caller;
    const closing: FechamentoCaixaJson = {
      numero: closings(context).nextNumber("numero"),
      situacao: "PENDENTE",
      dataHoraInicial: turn.inicio,
      dataHoraFinal: now,
      operadorId: turnoId ? turn.operadorId : user?.id,
      operadorNome: (turnoId ? turn.operadorNome : user?.name) ?? "Sistema",
      ...(turnoId && { contadoPorNome: user?.name }),
      turnoId: turn.id,
      obs: obs.trim(),
      faltouNaAbertura: turn.faltouNaAbertura,
      veioDeAntes: fromCents(used),
    };
    const stored = closings(context).create(compare(context, closing, counted));
    setApart(context, drawerOf(turn), stored.id!);
    giveBack?.();
    findCountedBefore(context, stored);
    tellDifference(context, stored);
    tellPaidByOthers(context, stored);
    return stored;
  });
}

/** A closing that waits for a decision; others are refused, so that two managers cannot withdraw the money twice. */
export function pendingClosing(context: Context, id: string): FechamentoCaixaJson {
  const closing = closings(context).get(id);
  if (closing.situacao === "PENDENTE") return closing;
  const done = closing.situacao === "ACEITO" ? "aceito" : "rejeitado";
  throw invalid(`O fechamento nº ${closing.numero} já foi ${done} por ${closing.decididoPorNome}.`);
}

export const decided = (context: Context, situacao: "ACEITO" | "REJEITADO"): FechamentoCaixaJson => ({
  situacao,
  decididoPorNome: context.caller.user?.name ?? "Sistema",
  decididoEm: new Date().toISOString(),
});

export function rejectClosing(context: Context, id: string, reason: string): FechamentoCaixaJson {
  const motivo = reason.trim();
  if (!motivo) throw invalid("Informe o motivo da rejeição.", "motivo");
  return context.transaction(() => {
    const closing = pendingClosing(context, id);
    // Leave out the change that the next turn has taken over already.
    const kept = toCents(closing.trocoMantido);
    const posting = {
      source: "ABERTURA" as const,
      sourceId: id,
      tipoPagamento: "DINHEIRO",
      descricao: `Troco que o fechamento nº ${closing.numero} deixou no caixa`,
    };
    if (kept) {
      postMovement(context, { ...posting, key: newId(), amount: -kept, turnoId: closing.turnoId });
      const gaveta = drawerOfTurn(context, closing.turnoId);
      postMovement(context, { ...posting, key: newId(), amount: kept, turnoId: "", gaveta });
    }
    // Whoever counts again says again how much of the other closings' cash lies there.
    let back = toCents(closing.veioDeAntes);
    for (const other of closings(context).list({ match: { separadoPor: id, situacao: "PENDENTE" } })) {
      const part = Math.min(back, toCents(other.trocoMantido));
      back -= part;
      const trocoMantido = fromCents(toCents(other.trocoMantido) - part);
      closings(context).update(other.id!, { ...other, separadoPor: "", trocoMantido });
    }
    forgetCount(context, closing);
    resumeTurn(context, closing.turnoId!);
    forgetDifference(context, id);
    return closings(context).update(id, { ...closing, ...decided(context, "REJEITADO"), motivo });
  });
}
