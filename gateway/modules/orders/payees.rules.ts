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
] as const;

joinSales("payees", {
  stored: (context, order, before) =>
    tellWhereToPay(context, order, pick(order, members), before && pick(before, members)),
});
