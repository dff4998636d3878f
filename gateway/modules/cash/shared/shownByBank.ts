/** Pix that a till's count has lacked, though the bank shows it. */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { closingOf } from "./counted.ts";
import { explain } from "./explained.ts";
import { isPartOf, unexplained } from "./fit.ts";
import { isStanding } from "./movements.ts";
import { withoutLines } from "./statementLines.ts";
import { turnIds, turns } from "./turns.ts";

const tipoPagamento = "PIX";

/** Who counts a till that was left open for days may count the last day's slips alone: then those of the days before are missing. */
function lackedBy(
  { dataHoraFinal = "" }: FechamentoCaixaJson,
  received: readonly MovimentoCaixaJson[],
  missing: Cents,
): readonly MovimentoCaixaJson[] {
  const before = received.filter(({ createdAt = "" }) => dayOf(createdAt) < dayOf(dataHoraFinal));
  return toCents(sum(before.map(({ valor }) => valor))) === missing ? before : received;
}

/** How much of the Pix that a count has lacked the bank shows, and one that it does. */
function shownPix(context: Context, closing: FechamentoCaixaJson): { shown: Cents; first?: MovimentoCaixaJson } {
  const missing = -unexplained(closing, tipoPagamento);
  if (missing <= 0) return { shown: 0 };
  const turnoId = turnIds(turns(context).get(closing.turnoId!));
  const movements = context.records(MovimentoCaixaSchema);
  const all = movements
    .list({ match: { turnoId, tipoPagamento } })
    .filter(({ valor, reversesId }) => toCents(valor) > 0 && !reversesId);
  const received = lackedBy(closing, all, missing);
  const unseen = [...Map.groupBy(received, ({ caixa }) => caixa).values()].flatMap((own) => withoutLines(context, own));
  // What has gone back to the customer since had come as well.
  const first = received.find((movement) => !unseen.includes(movement));
  const isSettled = ({ reversedById = "" }: MovimentoCaixaJson) =>
    closing.explicacoes?.some(({ movimentoCaixaId }) => reversedById && movimentoCaixaId === reversedById) ||
    turnoId.includes(movements.find(reversedById)?.turnoId ?? "");
  const open = unseen.filter((movement) => !isSettled(movement));
  return { shown: first ? Math.max(0, missing - toCents(sum(open.map(({ valor }) => valor)))) : 0, first };
}

export const pixShown = (context: Context, closing: FechamentoCaixaJson): Cents => shownPix(context, closing).shown;

/**
 * Of the Pix of a turn, no more can be missing than what no line of the bank stands for: the rest was only forgotten in the count, and is no
 * loss. Asked when the closing is accepted, and whenever a line is matched.
 */
export function trustBank(context: Context, turnoId: string): void {
  const closing = closingOf(context, turnoId);
  if (closing?.situacao !== "ACEITO") return;
  const { shown, first } = shownPix(context, closing);
  if (!shown) return;
  // The loss is taken back in its own month, whenever the Pix had come.
  const { decididoEm: at } = closing;
  const there = { ...first, valor: fromCents(-shown), descricao: "Pix que o banco mostra", competence: at };
  explain(context, closing, there, at);
}

/** Whether the count of its till has found this Pix to be other money, such as cash: a line of its amount is rather somebody else's. */
export function wasOtherMoney(
  context: Context,
  { id, turnoId, tipoPagamento: type, valor }: MovimentoCaixaJson,
): boolean {
  const closing = turnoId && type === tipoPagamento ? closingOf(context, turnoId) : undefined;
  if (closing?.situacao !== "ACEITO") return false;
  const tooMuch = (closing.apuracoes ?? []).map(({ diferenca }) => Math.max(0, toCents(diferenca)));
  const found = Math.min(-unexplained(closing, tipoPagamento), addCents(tooMuch));
  const own = toCents(valor);
  // What was given back is no money of another kind.
  if (own < 0 || found < own) return false;
  const match = { turnoId: turnIds(turns(context).get(closing.turnoId!)), tipoPagamento };
  const open = withoutLines(context, context.records(MovimentoCaixaSchema).list({ match }).filter(isStanding));
  const others = open.flatMap((one) => (one.id !== id && toCents(one.valor) > 0 ? toCents(one.valor) : []));
  // It is one of those that were typed otherwise, and no smaller one beside them.
  const isMeant = own + addCents(others) <= found || isPartOf(found, own, others);
  return isMeant && own + addCents(others.filter((amount) => amount === own)) <= found;
}

/** The turns in which Pix was received that lines of the bank stand for now. */
export const turnsOfPix = (movements: readonly MovimentoCaixaJson[]): Set<string> =>
  new Set(movements.flatMap((one) => (one.tipoPagamento === tipoPagamento && one.turnoId) || []));
