import type { CustomerPurchaseJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { invalid } from "../../../core/errors.ts";

/** As long as its fields. */
const MOST = 60;

/** What the customer calls these purchases, for what stands for all of them. A public body pays each commitment by a note of its own. */
export function purchaseOf(sales: readonly PedidoJson[]): CustomerPurchaseJson | undefined {
  const known = (name: keyof CustomerPurchaseJson) => [
    ...new Set(sales.map(({ customerPurchase }) => customerPurchase?.[name]?.trim() ?? "").filter(Boolean)),
  ];
  const [commitmentNumber, other] = known("commitmentNumber");
  if (other)
    throw invalid(
      `Os documentos escolhidos são de empenhos diferentes: ${commitmentNumber} e ${other}. Cada empenho tem a sua nota.`,
      "ids",
    );
  const [orderNumber, contractNumber] = (["orderNumber", "contractNumber"] as const).map((name) =>
    known(name).join(", ").slice(0, MOST),
  );
  const purchase = { commitmentNumber, orderNumber, contractNumber };
  return Object.values(purchase).some(Boolean) ? purchase : undefined;
}
