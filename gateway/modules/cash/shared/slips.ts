/** Slips of Pix and cards of which only the count tells whether they lay with those of the turn. */
import type {
  ExplicacaoJson,
  FechamentoCaixaRapidoRequestJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { countedKinds } from "../../../../src/modules/cash/shared/counting.ts";
import { documentSources } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { daySpan } from "../../../core/zone.ts";
import { during } from "./balances.ts";
import { lastCount } from "./drawer.ts";
import { kindOf, misfit, sumsOf } from "./fit.ts";
import { enteredByOffice } from "./office.ts";
import { drawerOf, totalsOf, turnIds } from "./turns.ts";

/** What went back or was entered again in a turn, by what was counted: `ofOthers` are corrections of payments that others had counted. */
interface Doubtful {
  own: MovimentoCaixaJson[];
  ofOthers: MovimentoCaixaJson[];
}

function doubtfulIn(context: Context, turnoId: string[]): Map<string, Doubtful> {
  const movements = context.records(MovimentoCaixaSchema);
  const all = movements.list({ match: { turnoId, source: documentSources }, orderBy: [{ fieldName: "code" }] });
  const isOfOther = ({ reversesId }: MovimentoCaixaJson) =>
    Boolean(reversesId) && !turnoId.includes(movements.get(reversesId!).turnoId ?? "");
  const corrected = new Set(all.filter(isOfOther).map(({ sourceId }) => sourceId));
  /** Whoever corrects an earlier payment receives nothing anew, but what a customer owes now has a slip, which has to be there. */
  const isEnteredAgain = ({ sourceId, reversedById, tipoPagamento, valor }: MovimentoCaixaJson) =>
    corrected.has(sourceId) && !reversedById && toCents(valor) > 0 && kindOf(tipoPagamento) !== "DUPLICATA";
  const undone = new Set(all.map(({ reversesId }) => reversesId));
  const wentBack = all.filter(
    ({ id, reversesId, source, valor }) =>
      toCents(valor) < 0 && (reversesId || (source === "DEVOLUCAO" && !undone.has(id))),
  );
  const ofOthers = [...wentBack.filter(isOfOther), ...all.filter(isEnteredAgain)];
  const byKind = Map.groupBy(new Set([...ofOthers, ...wentBack]), ({ tipoPagamento }) => kindOf(tipoPagamento));
  return new Map(
    [...byKind].map(([kind, some]) => [
      kind,
      {
        own: some.filter((one) => !ofOthers.includes(one)),
        ofOthers: some.filter((one) => ofOthers.includes(one)),
      },
    ]),
  );
}

/** By kind, what was counted beyond the turn's movements of these types, or less. */
export function foundIn(
  totals: ReadonlyMap<string, Cents>,
  counted: FechamentoCaixaRapidoRequestJson,
): Map<string, Cents> {
  const found = new Map<string, Cents>(
    countedKinds.map(({ field, modalidade }) => [modalidade, toCents(counted[field])]),
  );
  for (const [type, cents] of totals) found.set(kindOf(type), (found.get(kindOf(type)) ?? 0) - cents);
  return found;
}

/**
 * What customers have paid for debts since the last count, and no turn has: whoever may change debts also enters what she sees in the bank, or has
 * the till herself and receives it there. By what it is counted as.
 */
function paidBeside(context: Context, turn: TurnoCaixaJson): Map<string, MovimentoCaixaJson[]> {
  const { operadorId, inicio = "", fim } = turn;
  const since = lastCount(context, drawerOf(turn), { before: fim })?.dataHoraFinal ?? "";
  // Money of a former day was there before anybody has opened the till.
  const start = new Date(daySpan(dayOf(inicio))!.start).toISOString();
  const all = context.records(MovimentoCaixaSchema).list({
    match: { source: "TITULO", turnoId: "", ...(operadorId && { userId: operadorId }) },
    conditions: during(["GT", since > start ? since : start], ["LTE", fim ?? new Date()]),
  });
  const paid = all.filter(
    ({ userId, tipoPagamento, valor, caixaTipoMoeda, reversesId, reversedById }) =>
      userId &&
      kindOf(tipoPagamento) !== "DINHEIRO" &&
      toCents(valor) > 0 &&
      !isForeign(caixaTipoMoeda) &&
      !reversesId &&
      !reversedById,
  );
  return Map.groupBy(paid, ({ tipoPagamento }) => kindOf(tipoPagamento));
}

/**
 * What the turn has of each type, without the doubtful slips that nobody has counted. As a surplus, one that nobody has taken out
 * would stand for cash that is missing. `ofOffice` is for `withoutOffice`.
 */
export function slipsOf(
  context: Context,
  turn: TurnoCaixaJson,
  counted: FechamentoCaixaRapidoRequestJson,
  operatorId = turn.operadorId || context.caller.user?.id,
): {
  totals: Map<string, Cents>;
  voltaram: ExplicacaoJson[];
  recebidasFora: ExplicacaoJson[];
  ofOffice: Map<string, Cents>;
} {
  const totals = totalsOf(context, turn);
  const leftOut = new Set<string>();
  const voltaram: ExplicacaoJson[] = [];
  const recebidasFora: ExplicacaoJson[] = [];
  const found = foundIn(totals, counted);
  const doubtful = doubtfulIn(context, turnIds(turn));
  doubtful.delete("DINHEIRO");
  for (const [kind, { own, ofOthers }] of doubtful) {
    const more = found.get(kind)!;
    const beside = addCents([...found].map(([other, cents]) => (other === kind ? 0 : cents)));
    const sums = sumsOf([...own, ...ofOthers]);
    // What was typed as another kind is beside them and missing there, or the other way round.
    const uncounted = sums.get(-more) ?? sums.get(-more - beside) ?? ofOthers;
    for (const movement of uncounted) {
      const { id = "", tipoPagamento = "", valor, descricao } = movement;
      leftOut.add(id);
      totals.set(tipoPagamento, totals.get(tipoPagamento)! - toCents(valor));
      found.set(kind, found.get(kind)! + toCents(valor));
      if (own.includes(movement))
        voltaram.push({ modalidade: kind, valor: -Number(valor), descricao, movimentoCaixaId: id });
    }
  }
  if ([...found].some(([kind, cents]) => kind !== "DINHEIRO" && cents))
    for (const [kind, paid] of paidBeside(context, turn)) {
      const fitWith = (cents: Cents) => misfit(new Map(found).set(kind, (found.get(kind) ?? 0) - cents));
      const [, seen] = [...sumsOf(paid)].reduce((best, one) => (fitWith(one[0]) < fitWith(best[0]) ? one : best));
      for (const { id: movimentoCaixaId, tipoPagamento = "", valor, descricao } of seen) {
        recebidasFora.push({ modalidade: kind, valor, descricao, movimentoCaixaId });
        totals.set(tipoPagamento, (totals.get(tipoPagamento) ?? 0) + toCents(valor));
        found.set(kind, (found.get(kind) ?? 0) - toCents(valor));
      }
    }
  return { totals, voltaram, recebidasFora, ofOffice: enteredByOffice(context, turn, { operatorId, leftOut }) };
}
