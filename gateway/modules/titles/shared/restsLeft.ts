/**
 * What stays open of a debt although its customer has brought cash for nearly all of it, such as fine and interest: he may have paid these as well,
 * and believe that he owes nothing any more.
 */
import type { PagamentoJson } from "#schema/contas/contas_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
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
    const first = payments.findIndex(isMeant);
    if (first < 0) return [];
    // Who has come back with the rest knew of it, and one more cent changes nothing.
    const [before, now] = [payments.slice(0, first), payments.slice(first)];
    const { dataHora, createdAt = "" } = now[0]!;
    const asked = debtOn({ ...title, pagamentos: before }, dayOf(dataHora ?? createdAt)).total;
    const open = asked - addCents(now.map(({ valor }) => toCents(valor)));
    const [most] = now.filter(isMeant).toSorted((a, b) => toCents(b.valor) - toCents(a.valor));
    return { userId: most!.userId ?? "", asked, left: open > 0 && open <= QUARTER * asked ? open : 0 };
  });
}
