/**
 * Whoever takes a day's cash home, and pays its sales with that of a later one, has a right drawer each night, and no sale is ever
 * open for long: what is paid in cash long after it was taken along stands in the word of the week.
 */
import { AbastecimentoSchema } from "#schema/abastecimento/abastecimento_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { isFromStore } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines, type SoldLine } from "../../../src/modules/orders/shared/limits.ts";
import { isCash, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { isRepair } from "./openSales.rules.ts";
import { joinSales } from "./shared/joining.ts";
import { enteredAt } from "./shared/orders.ts";
import { isPast } from "./shared/stock.ts";
import { tellInWeek } from "./shared/takenBack.ts";

/** Who is nobody of the register pays before he goes, and guests when their evening ends. */
const LATE = 12 * 3_600_000;

/** Whether the customer may still have had to come: somebody of the register, or whoever has ordered by name for a day. */
const isAwaited = (order: PedidoJson): boolean =>
  isRepair(order) ||
  !["ped", "os"].includes(order.tipo!) ||
  isFromStore(order) ||
  Boolean(order.pessoa?.id || (order.pessoa?.nome && order.previsaoEntrega) || !order.userId);

/** When a line was taken along: fuel is in the car before anybody writes its sale, and at the counter goods go with their sale. */
function takenAt(context: Context, order: PedidoJson, { id, postoAbastecimentoIds = [] }: SoldLine): string {
  const fillUps = context.records(AbastecimentoSchema);
  const [first] = postoAbastecimentoIds.flatMap((one) => fillUps.find(one)?.dataHora ?? []).toSorted();
  if (first || isAwaited(order)) return first ?? "";
  const entered = enteredAt(order, id);
  const { createdAt = entered, consumptionControl, origem } = order;
  // The same goods may have been entered anew. Guests of a table order more, and what was only offered has stayed here.
  const isOlder = entered < createdAt && origem !== "orcamento";
  return consumptionControl?.number || isOlder ? entered : createdAt;
}

joinSales("lateCash", {
  changed: (context, order) => {
    const { user } = context.caller;
    if (!user || order.situacao !== "FECHADO" || isPast(order)) return;
    // Within a day its drawer tells.
    const since = [new Date(Date.now() - LATE).toISOString(), startOf(today())].toSorted()[0]!;
    const cash = (order.pagamentos ?? []).filter(
      (payment) =>
        isCash(payment) && payment.userId === user.id && (payment.updatedAt ?? payment.createdAt ?? "") > since,
    );
    if (!cash.length) return;
    const late = soldLines(order).filter((line) => {
      const at = takenAt(context, order, line);
      return at && at < since;
    });
    const worth = toCents(sum(late.map(({ valorTotal }) => valorTotal)));
    const kept = cash.reduce((all, payment) => all + keptCents(order, payment), 0);
    tellInWeek(context, order, "em dinheiro, por vendas de dias anteriores", Math.min(worth, kept));
  },
});
