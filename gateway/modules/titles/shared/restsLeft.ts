/**
 * What stays open of a debt although its customer has brought cash for nearly all of it, such as fine and interest: he may have paid these as well,
 * and believe that he owes nothing any more.
 */
import type { PagamentoJson } from "#schema/contas/contas_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { givesChange } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { debtOn, isBooked } from "./debt.ts";
import { titles } from "./titles.ts";

interface Asked {
  /** Who has received the cash. */
  userId: string;
  asked: Cents;
  left: Cents;
}

/** Who leaves more than this part of it open knows that he does. */
const QUARTER = 0.25;

export function restsLeft(context: Context, from: string, until: string): Asked[] {
  const isMeant = ({ createdAt = "", tipoPagamento }: PagamentoJson) =>
    createdAt >= from && createdAt < until && givesChange(tipoPagamento);
  const paidLately = titles(context).list({
    match: { tipo: "rec" },
    conditions: [{ fieldName: "ultimoPagamentoEm", operator: "GTE", value: from }],
  });
  return paidLately.flatMap((title) => {
    const payments = (title.pagamentos ?? []).filter((payment) => isBooked(payment) && toCents(payment.valor) > 0);
    return payments.flatMap((payment, place) => {
      if (!isMeant(payment)) return [];
      const before = { ...title, pagamentos: payments.slice(0, place) };
      const asked = debtOn(before, dayOf(payment.dataHora ?? payment.createdAt!)).total;
      const open = asked - toCents(payment.valor);
      // Who comes back with the rest knew of it.
      const isLeft = place === payments.length - 1 && open > 0 && open <= QUARTER * asked;
      return { userId: payment.userId ?? "", asked, left: isLeft ? open : 0 };
    });
  });
}
