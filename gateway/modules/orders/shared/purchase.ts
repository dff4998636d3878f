import type { CustomerPurchaseJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { invalid } from "../../../core/errors.ts";

/** Maximum length of the joined texts, as in their fields. */
const MOST = 60;

/**
 * The customer's purchase numbers for several sales together. Sales of different commitments are refused: a public body pays each by a note of
 * its own.
 */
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
