/** A product that somebody has ordered is needed when it arrives. */
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { AWAITED } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { livesOn } from "../../core/uses.ts";

for (const at of ["items[*].productId", "items[*].variationProductId"])
  livesOn({
    of: ProdutoSchema,
    by: PurchaseOrderSchema,
    at,
    words: ["o pedido de compra", "pedidos de compra"],
    only: [{ fieldName: "status", operator: "IN", value: AWAITED.join() }],
  });
