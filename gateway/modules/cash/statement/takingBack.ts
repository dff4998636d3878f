/** Takes back what the match of a bank line has booked. */
import type { ConciliarItemJson, ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { drawerSources } from "../../../../src/modules/cash/shared/movementSources.ts";
import { isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { changeOrder } from "../../orders/shared/orders.ts";
import { giveBackPayment } from "../../orders/shared/receiving.ts";
import { oweAgain } from "../../policies/shared/moneyBack.ts";
import { notPaidTwice } from "../../titles/shared/paidTwice.ts";
import { takeBackFound } from "../../titles/shared/soldLetters.ts";
import { cancelPayment, raisePayable, titles } from "../../titles/shared/titles.ts";
import { isStanding, reverseMovement } from "../shared/movements.ts";
import { movementsOfLine } from "../shared/statementLines.ts";

/** The key of a movement in its document, such as the payment's id. */
const keyOf = ({ source = "", sourceKey = "" }: MovimentoCaixaJson): string => sourceKey.slice(source.length + 1);

/**
 * Takes money back where it was booked: what it had paid is owed again, and what was only typed or launched never happened. `never`: the bank has
 * given nothing back, since the money was somebody else's from the start. `on`: when it went back.
 */
export function takeBack(
  context: Context,
  movement: MovimentoCaixaJson,
  reason: string,
  { never = false, on = "" } = {},
): void {
  const { id = "", source, sourceId = "", competence, createdAt } = movement;
  const key = keyOf(movement);
  if (source === "TITULO") {
    cancelPayment(context, sourceId, key, reason, { never, on });
    takeBackFound(context, sourceId, reason);
  } else if (source === "PEDIDO")
    changeOrder(context, sourceId, (order) => {
      const payment = order.pagamentos?.find((one) => one.id === key);
      return payment && isEffective(payment) ? giveBackPayment(context, order, payment, reason, on) : order;
    });
  else {
    reverseMovement(context, id, reason, { competence, createdAt: never ? createdAt : on || undefined });
    if (source === "DEVOLUCAO") oweAgain(context, movement);
    if (source === "EXTRATO") notPaidTwice(context, sourceId, reason, never);
  }
}

/** Why what a line had booked is taken back when the line is matched with something else. */
export const OTHER_LINE = "A linha do extrato é de outro lançamento";

/** Reverses what an earlier match of the line has booked, when it is matched with something else. */
export function takeBackFormer(context: Context, line: ExtratoLancamentoJson, item: ConciliarItemJson = {}): void {
  const { id = "" } = line;
  const { contaId } = item;
  const reason = OTHER_LINE;
  for (const former of movementsOfLine(line).filter((one) => !movementsOfLine(item).includes(one))) {
    const movement = context.records(MovimentoCaixaSchema).find(former);
    if (!movement || movement.reversedById) continue;
    const { source = "", sourceId = "" } = movement;
    const isOwn = keyOf(movement).startsWith(`extrato-${id}`);
    const isCashHere = isOwn && drawerSources.some((one) => one === source);
    if ((source === "EXTRATO" && sourceId === id) || isCashHere) takeBack(context, movement, reason, { never: true });
    if (source === "TITULO" && sourceId !== contaId && isOwn) {
      takeBack(context, movement, reason, { never: true });
      for (const { id: off = "" } of titles(context).get(sourceId).pagamentos ?? [])
        if (off.startsWith(`extrato-${id}-taxa`)) raisePayable(context, sourceId, off, reason, true);
    }
    if (["PEDIDO", "DEVOLUCAO"].includes(source) && isOwn) takeBack(context, movement, reason, { never: true });
    if (source === MOVED) for (const side of movedHere(context, sourceId)) reverseMovement(context, side.id!, reason);
  }
}

/** Reverses the payment of an earlier match. A movement made for the line itself stays, like a typed one. */
export function takeBackPaid(context: Context, line: ExtratoLancamentoJson): void {
  const former = context.records(MovimentoCaixaSchema).find(line.movimentoCaixaId ?? "");
  if (former?.source !== "EXTRATO") takeBackFormer(context, line);
}

export const MOVED = "TRANSFERENCIA";

/** The transfer that has moved a payment from another account to the one in the bank's statement. */
export function movedHere(context: Context, twinId: string): MovimentoCaixaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  if (!twinId.startsWith("extrato-") && !movements.find(twinId)) return [];
  return movements.list({ match: { source: MOVED, sourceId: twinId } }).filter(isStanding);
}
