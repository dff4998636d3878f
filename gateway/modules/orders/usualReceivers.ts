/** In many shops one sells and another one receives: whose sale stays open may know nothing of its money. */
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { orders } from "./shared/orders.ts";

const DAYS = 28;

/** Whom customers usually pay for what a colleague has sold, if these are mostly others than he himself. */
export function usualReceivers(context: Context): (userId: string) => string {
  const paidTo = new Map<string, string[]>();
  const closed = orders(context).parts(["userId", "pagamentos"], {
    match: { situacao: "FECHADO" },
    conditions: [{ fieldName: "dataHoraFechamento", operator: "GTE", value: startOf(addDays(today(), -DAYS)) }],
  });
  for (const { userId = "", pagamentos } of closed) {
    const receiver = pagamentos?.find(isEffective)?.userId;
    if (!receiver) continue;
    const all = paidTo.get(userId);
    if (all) all.push(receiver);
    else paidTo.set(userId, [receiver]);
  }
  return (userId) => {
    const all = paidTo.get(userId) ?? [];
    const others = all.filter((one) => one !== userId);
    if (2 * others.length <= all.length) return "";
    return someOf([...new Set(others)].flatMap((id) => context.users.find(id)?.name ?? []));
  };
}
