/** Cash in the drawer that is not part of the open turn: left by earlier turns, or counted and waiting for a manager. */
import {
  FechamentoCaixaSchema,
  type FechamentoCaixaJson,
  type TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import type { Records } from "../../../core/records.ts";
import { accountOf } from "./accounts.ts";
import { balanceOf } from "./balances.ts";
import { cashIn, turns } from "./turns.ts";

export const closings = (context: Context): Records<typeof FechamentoCaixaSchema> =>
  context.records(FechamentoCaixaSchema);

const waitingClosings = (context: Context): FechamentoCaixaJson[] =>
  closings(context).list({ match: { situacao: "PENDENTE" }, orderBy: [{ fieldName: "numero", direction: "DESC" }] });

/** Cash of a pending closing, without what later turns have taken of it. */
const cashWaiting = (context: Context, { turnoId = "", trocoMantido }: FechamentoCaixaJson): Cents => {
  const turn = turns(context).find(turnoId);
  return turn ? cashIn(context, turn) - toCents(trocoMantido) : 0;
};

/** Cash left in the till by earlier turns, without that of pending closings. */
export function cashLeft(context: Context): Cents {
  const open = turns(context)
    .list({ match: { aberto: true } })
    .reduce((sum, turn) => sum + cashIn(context, turn), 0);
  const waiting = waitingClosings(context).reduce((sum, closing) => sum + cashWaiting(context, closing), 0);
  return Math.max(
    0,
    balanceOf(context, accountOf(context).id!, undefined, { tipoPagamento: "DINHEIRO" }) - open - waiting,
  );
}

/**
 * Covers a turn's need for cash with money that is in the drawer already, and answers how much. What is taken from a pending
 * closing is not withdrawn when it is accepted. `reason`: its purpose, if not as change.
 */
export function takeFromDrawer(
  context: Context,
  turno: TurnoCaixaJson,
  amount: Cents,
  left: Cents,
  reason = "",
): Cents {
  let missing = Math.max(0, amount - left);
  for (const closing of waitingClosings(context)) {
    const { operadorId = "" } = turns(context).find(closing.turnoId!) ?? {};
    const part = Math.min(missing, cashWaiting(context, closing));
    if (part <= 0 || (operadorId && operadorId !== turno.operadorId)) continue;
    closings(context).update(closing.id!, {
      ...closing,
      trocoMantido: fromCents(toCents(closing.trocoMantido) + part),
      saidasDepois: [closing.saidasDepois, reason].filter(Boolean).join("; ").slice(0, 500),
    });
    missing -= part;
  }
  return amount - missing;
}
