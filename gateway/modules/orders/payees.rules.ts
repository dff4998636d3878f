/** What customers read in a sales document may lead their money elsewhere. */
import { pick } from "../../core/pick.ts";
import { joinSales } from "./shared/joining.ts";
import { tellWhereToPay } from "./shared/payees.ts";

/** What has texts that customers read. */
const members = [
  "obs",
  "previsaoEntregaDescricao",
  "customerPurchase",
  "os",
  "delivery",
  "produtos",
  "servicos",
  "vendedor",
  "pessoa",
] as const;

joinSales("payees", {
  // A file's new document was not there before, though it is stored as if its header had been.
  stored: (context, order, before) =>
    tellWhereToPay(context, order, pick(order, members), before?.revisao ? pick(before, members) : undefined),
});
