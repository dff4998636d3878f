/** Card sales that were typed as cash, and are corrected after the bank's statement has told of their payout. */
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { SALE, titleKeys } from "../../orders/shared/saleTitles.ts";
import { titles } from "../../titles/shared/titles.ts";
import { closings } from "../shared/drawer.ts";
import { findMovement, reverseMovement } from "../shared/movements.ts";
import { CARD_FEES } from "../shared/standardChart.ts";
import { lines, linesOf, movementsOfLine, paidOn } from "../shared/statementLines.ts";
import { invoiceOf } from "./invoices.ts";
import { matchWithRest, payWhole } from "./paying.ts";
import { feeOf } from "./payouts.ts";
import { movedHere } from "./takingBack.ts";

/** The payout has brought what the till's count had found: it pays the titles of the corrected payment instead, with their fee. */
export function payByEarlierPayout(context: Context, payment: PedidoPagamentoJson): void {
  const sale = findMovement(context, SALE, payment.id!);
  if (!sale?.aReceber || sale.turnoId) return;
  const closing = closings(context).first({
    conditions: [{ fieldName: "explicacoes[*].movimentoCaixaId", operator: "EQUALS", value: sale.id }],
  });
  const owed = titles(context).list({ match: { origem: SALE, origemId: titleKeys(payment), situacao: "PENDENTE" } });
  if (!closing || !owed.length) return;
  const { tipoPagamento, valor } = sale;
  const movements = context.records(MovimentoCaixaSchema);
  for (const found of movements.list({ match: { source: "ACERTO", sourceId: closing.id, tipoPagamento, valor } })) {
    const moved = movedHere(context, found.id!);
    const here = moved.find((one) => one.valor === valor);
    const line = here && linesOf(context, here)[0];
    if (!line) continue;
    lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
    for (const { id = "", createdAt } of moved)
      reverseMovement(context, id, "O pagamento foi corrigido", { turnoId: "", createdAt });
    const others = movementsOfLine(line)
      .map((id) => movements.get(id))
      .filter(
        ({ id, source, planoContaNome }) => id !== here.id && !(source === "EXTRATO" && planoContaNome === CARD_FEES),
      );
    const paid = payWhole(
      context,
      line,
      owed.map((title) => invoiceOf(title, paidOn(line))),
    );
    const all = [...others, ...paid];
    const isLower = toCents(line.valor) > toCents(sum(all.map((one) => one.valor)));
    return matchWithRest(context, line, all, [], feeOf(context, isLower));
  }
}
