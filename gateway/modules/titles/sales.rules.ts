/** What a sale earns its customer: credited when it closes, taken back when it opens again or is cancelled. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { cancelCashback, creditCashback, findAccount } from "./shared/cashback.ts";

const holderOf = ({ pessoa }: PedidoJson) => ({
  personId: pessoa?.id ?? "",
  personName: pessoa?.nome,
  personCpfCnpj: pessoa?.cpfCnpj,
});

joinSales("cashback", {
  changed: (context, order, before) => {
    const holder = holderOf(order);
    const originId = order.id!;
    if (!holder.personId) return;
    // A quote closes when it becomes an order, which earns the cashback.
    if (order.situacao === "FECHADO" && toCents(order.cashbackValor) > 0 && !documentType(order.tipo).isOffer) {
      creditCashback(context, holder, {
        originId,
        amount: toCents(order.cashbackValor),
        description: documentLabel(order),
      });
    } else if (before?.situacao === "FECHADO" && order.situacao !== "FECHADO") {
      const credits = findAccount(context, holder.personId)?.credits ?? [];
      if (credits.some((credit) => credit.originId === originId && credit.status !== "CANCELADO"))
        cancelCashback(context, holder, originId);
    }
  },
});
