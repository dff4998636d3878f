/** Suppliers and products, whose names are copied to what is being bought. What has ended keeps the names that it was made with. */
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { QuotationSchema } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { bearsName } from "../../core/names.ts";

/**
 * Gives one negated condition per status, so two statuses yield "not A" and "not B". They must
 * hold together: if either were enough, every status would pass.
 */
const without = (...ended: string[]) => ended.map((value) => ({ fieldName: "status", value, not: true }));
/**
 * Any status not listed counts as still open, so a new final status must be added here too.
 */
const orders = {
  by: PurchaseOrderSchema,
  only: without("PURCHASE_ORDER_STATUS_RECEIVED", "PURCHASE_ORDER_STATUS_CLOSED", "PURCHASE_ORDER_STATUS_CANCELED"),
};
const quotations = {
  by: QuotationSchema,
  only: without("QUOTATION_STATUS_CLOSED", "QUOTATION_STATUS_APPROVED", "QUOTATION_STATUS_CANCELED"),
};

bearsName({ of: PersonSchema, ...orders, at: "vendorId", name: "vendorName" });
bearsName({ of: PersonSchema, ...quotations, at: "proposals[*].vendorId", name: "vendorName" });
for (const open of [orders, quotations]) {
  const name = "productName";
  // Both rules write the same productName. An item with productId P and variationProductId V takes
  // its name from V, so `unless` keeps a renaming of P from overwriting it.
  bearsName({ of: ProdutoSchema, ...open, at: "items[*].productId", name, unless: "variationProductId" });
  bearsName({ of: ProdutoSchema, ...open, at: "items[*].variationProductId", name });
}
