/** A supplier's note brings what was ordered from him, whatever he calls it: without this, a second product at cost price would be made of it. */
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { AWAITED, openQuantity } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { linkOrdered } from "../nfe/shared/incoming.ts";
import { orderLabel } from "./shared/orders.ts";

linkOrdered((context, cpfCnpj) =>
  context
    .records(PurchaseOrderSchema)
    .list({ match: { status: AWAITED } })
    .filter(({ vendorTaxId }) => onlyCpfCnpj(vendorTaxId) === cpfCnpj)
    .flatMap((order) =>
      (order.items ?? []).map((item) => ({
        order: orderLabel(order),
        produtoId: item.productId ?? "",
        variationProductId: item.variationProductId,
        quantidade: openQuantity(item),
        valorUnitario: item.unitPrice ?? 0,
      })),
    ),
);
