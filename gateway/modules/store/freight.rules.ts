/** The courier brings back what the customer was told. What the sale leaves out of it in cash stands in the word of the week. */
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, isFromStore } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isCash } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { orders } from "../orders/shared/orders.ts";
import { isPast } from "../orders/shared/stock.ts";
import { tellInWeek } from "../orders/shared/takenBack.ts";
import { delivers, shippingOptions } from "./shipping.ts";

const MONTH = 30 * 86_400_000;
/** So many deliveries show whether the company charges for those that are ordered by phone. From cards nobody keeps a fee. */
const [FEW, MANY] = [5, 50];

function chargesFreight(context: Context, userId: string): boolean {
  const conditions = [
    { fieldName: "createdAt", operator: "GTE", value: new Date(Date.now() - MONTH).toISOString() },
    { fieldName: "delivery.address.address", operator: "NOT_NULL" },
  ] as const;
  const match = { tipo: "ped", situacao: "FECHADO" } as const;
  const others = orders(context)
    .list({ match, conditions: [...conditions], limit: MANY, orderBy: [{ fieldName: "createdAt", direction: "DESC" }] })
    .filter((order) => !isFromStore(order) && (order.userId !== userId || !order.pagamentos?.some(isCash)));
  return others.length < FEW || others.filter(({ valorFrete }) => toCents(valorFrete) > 0).length * 2 >= others.length;
}

/** What the cheapest delivery to this address costs more, in the store that asks least for it. */
function missingFreight(context: Context, order: PedidoJson): Cents {
  const cep = onlyNumber(order.delivery?.address?.zipCode);
  const stores = context
    .records(EcommerceSchema)
    .list({ match: { enabled: true } })
    .filter(delivers);
  const fees = stores.flatMap((store) => {
    // Who orders by phone says his street, and no CEP: any zone may be his.
    const ceps = cep ? [cep] : (store.delivery?.zones ?? []).map(({ cepFrom }) => onlyNumber(cepFrom).padEnd(8, "0"));
    return ceps.flatMap((one) => shippingOptions(store, order, one)).map(({ fee }) => toCents(fee));
  });
  return fees.length ? Math.min(...fees) - toCents(order.valorFrete) : 0;
}

joinSales("freight", {
  of: ["ped"],
  changed: (context, order) => {
    const { user } = context.caller;
    const isBrought = order.situacao === "FECHADO" && order.delivery?.address?.address && !isPast(order);
    if (!user || !isBrought || isFromStore(order) || !order.pagamentos?.some(isCash)) return;
    const amount = missingFreight(context, order);
    if (amount <= 0 || !chargesFreight(context, user.id!)) return;
    const what = `${documentLabel(order)}: taxa de entrega`;
    tellInWeek(context, order, "em taxas de entrega que ficaram fora de vendas em dinheiro", amount, { what });
  },
});
