/** Customers to whom an inactivity rule applies. */
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { customersWithoutSale } from "./shared/inactivity.ts";

/** Number of customers listed by name; the total counts all. */
const NAMED = 500;

rule(PedidoToolsService.method.simulaClienteSemComprar, async ({ inactivityRule = {} }, context) => {
  context.demand("vendas.pedido.consulta");
  if (!(Number(inactivityRule.diasSemComprar ?? 0) >= 1))
    throw invalid("Informe há quantos dias o cliente não compra.", "inactivityRule.diasSemComprar");
  const found = await customersWithoutSale(context, inactivityRule);
  return { total: found.length, clientes: found.slice(0, NAMED) };
});
