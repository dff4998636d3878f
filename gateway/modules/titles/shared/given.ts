/** What was paid for titles, also if other titles have replaced them. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { isBooked, isReturn, moneyFor, principalLeft, principalOf } from "./debt.ts";
import { replacedBy, successorsOf } from "./successors.ts";
import { paidWith, soldFor } from "./titles.ts";

/** Amounts without fines, interest and discounts. The share of a title may contain fractions of a cent, so only the sum is rounded. */
export interface Given {
  money: Cents;
  /** Paid with credit letters and cashback. */
  credit: Cents;
  /** Reductions for returned goods. */
  returned: Cents;
  owed: Cents;
  /** Let off after the sale, such as for goods of a worse kind, or because he has paid early. */
  letOff: Cents;
}

const nothing: Given = { money: 0, credit: 0, returned: 0, owed: 0, letOff: 0 };

export const inAll = (parts: readonly Given[]): Given =>
  parts.reduce(
    (sum, { money, credit, returned, owed, letOff }) => ({
      money: sum.money + money,
      credit: sum.credit + credit,
      returned: sum.returned + returned,
      owed: sum.owed + owed,
      letOff: sum.letOff + letOff,
    }),
    nothing,
  );

function givenWith(context: Context, payment: PagamentoJson): Given {
  // Taxes that the customer withholds are neither paid nor returned.
  if (payment.id?.startsWith("nfse-")) return nothing;
  if (isReturn(payment)) return { ...nothing, returned: principalOf(payment) };
  const isCredit = payment.cartaCreditoId || paidWith(context, payment)?.usarCarteiraCashback;
  return { ...nothing, [isCredit ? "credit" : "money"]: moneyFor(payment), letOff: toCents(payment.valorDesconto) };
}

/** What was paid for a title. If others have replaced it, it is its share of what was paid for them. */
export function givenForTitle(context: Context, title: ContasJson): Given {
  const payments = (title.pagamentos ?? []).filter(isBooked).map((payment) => givenWith(context, payment));
  const lowered = title.situacao === "CANCELADO" ? 0 : Math.max(0, soldFor(title) - toCents(title.valor));
  const successors = title.baixadoSistema ? successorsOf(context, title) : [];
  if (!successors.length)
    return inAll([
      ...payments,
      { ...nothing, owed: title.situacao === "PENDENTE" ? Math.max(0, principalLeft(title)) : 0, letOff: lowered },
    ]);
  const later = inAll(successors.map((successor) => givenForTitle(context, successor)));
  const replaced = replacedBy(context, successors[0]).reduce((sum, part) => sum + principalLeft(part), 0);
  // The new titles may be higher because of fine and interest, or lower because of a discount.
  const asked = successors.reduce((sum, successor) => sum + soldFor(successor), 0);
  const whole = Math.max(
    replaced,
    successors.reduce((sum, { valor }) => sum + toCents(valor), 0),
  );
  const shareOf = (cents: Cents) => (cents * principalLeft(title)) / whole;
  return inAll([
    ...payments,
    {
      money: shareOf(later.money),
      credit: shareOf(later.credit),
      returned: shareOf(later.returned),
      owed: shareOf(later.owed),
      letOff: lowered + shareOf(later.letOff + Math.max(0, replaced - asked)),
    },
  ]);
}
