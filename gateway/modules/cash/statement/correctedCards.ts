/** Card payments that were typed as cash, and are corrected after the bank's statement has told of their payout. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { explainedBy } from "../shared/explained.ts";
import { broughtBefore, reverseMovement } from "../shared/movements.ts";
import { CARD_FEES } from "../shared/standardChart.ts";
import { lines, movementsOfLine, paidOn } from "../shared/statementLines.ts";
import { bringHere } from "./booked.ts";
import { invoiceOf } from "./invoices.ts";
import { matchWithRest, payWhole } from "./paying.ts";
import { feeOf } from "./payouts.ts";

/**
 * The payout has brought what the till's count had found: it pays what the card company owes for the corrected payment instead, with its fee.
 * `received`: the payment's movement.
 */
export function payByEarlierPayout(
  context: Context,
  received: MovimentoCaixaJson | undefined,
  owed: readonly ContasJson[],
): void {
  if (!received?.aReceber || received.turnoId || !owed.length) return;
  const closing = explainedBy(context, received);
  if (!closing) return;
  const { tipoPagamento, valor } = received;
  const brought = broughtBefore(context, closing, { tipoPagamento }, (side) => side.valor! >= valor!);
  if (!brought) return;
  const { found, moved, here, line } = brought;
  lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
  for (const { id = "", createdAt } of moved)
    reverseMovement(context, id, "O pagamento foi corrigido", { turnoId: "", createdAt });
  const others = movementsOfLine(line)
    .map((id) => context.records(MovimentoCaixaSchema).get(id))
    .filter(
      ({ id, source, planoContaNome }) => id !== here.id && !(source === "EXTRATO" && planoContaNome === CARD_FEES),
    );
  const paid = payWhole(
    context,
    line,
    owed.map((title) => invoiceOf(title, paidOn(line))),
  );
  // The count may have found several payments in one sum, of which the others are not corrected yet.
  const rest = toCents(here.valor) - toCents(valor);
  const left = rest ? [bringHere(context, { ...line, valor: fromCents(rest) }, found)] : [];
  const all = [...others, ...left, ...paid];
  const isLower = toCents(line.valor) > toCents(sum(all.map((one) => one.valor)));
  matchWithRest(context, line, all, [], feeOf(context, isLower));
}
