/**
 * Paid goods that a customer has taken along can't be fetched once more: whoever makes their sale wait for him again is told of, since
 * a colleague would hand them out for it.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { isJustNow } from "../orders/shared/orders.ts";
import { firstStage } from "../orders/shared/stages.ts";

const RIGHT = "vendas.pedido.estorno";

const event = defineEvent({
  key: "vendas.entrega.de_novo",
  name: "Vendas entregues que voltaram a esperar",
  description: "Quem fez vendas já pagas e levadas esperarem de novo pelo cliente, que poderia buscar tudo outra vez",
  group: "vendas",
  permission: RIGHT,
});

/** Whether this user takes back what somebody has said of the delivery, but for his own slip. */
function isTakenBack({ caller }: Context, order: PedidoJson, before: PedidoJson): boolean {
  const said = before.events?.findLast(({ type }) => type === "PEDIDO_EVENT_TYPE_DELIVERED");
  const isSlip = said?.userId === caller.user?.id && isJustNow(said?.createdAt);
  return Boolean(before.dataHoraEntrega) && !order.dataHoraEntrega && !isSlip;
}

/** Whether a sale at the till, or to nobody in particular, is put aside only once it is paid. */
function isPutAside(context: Context, order: PedidoJson, before: PedidoJson): boolean {
  const isFurther = ({ tipo, acompanhamento }: PedidoJson) =>
    Boolean(acompanhamento?.id) && acompanhamento!.id !== firstStage(context, tipo ?? "ped")?.id;
  const isOfTill = before.deviceInfo?.appType === "APP_TYPE_PDV" || !before.pessoa?.nome;
  return isOfTill && !before.previsaoEntrega && !order.dataHoraEntrega && isFurther(order) && !isFurther(before);
}

joinSales("againAwaited", {
  of: ["ped", "os"],
  stored: (context, order, before) => {
    const isPaid =
      before?.situacao === "FECHADO" && order.situacao === "FECHADO" && order.pagamentos?.some(isEffective);
    const { user } = context.caller;
    // Glasses wait for their customer, and what is made again is told by the laboratory's rules.
    if (!user || !isPaid || order.otica?.receita?.tipo || context.can(RIGHT)) return;
    const isAgain = isTakenBack(context, order, before);
    if (!isAgain && !isPutAside(context, order, before)) return;
    const [one, many] = isAgain ? ["venda já entregue", "vendas já entregues"] : ["venda do caixa", "vendas do caixa"];
    countOfDay(context, event, {
      about: one!,
      names: [documentLabel(order)],
      titleOf: (count) => `${user.name} deixou ${countText(count, one!, many!)} à espera do cliente hoje`,
      // Some pay at the till and come back for the goods.
      callsFrom: isAgain ? 1 : Infinity,
      leastOfWeek: 1,
    });
  },
});
