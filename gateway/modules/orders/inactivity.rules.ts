/** Customers who stopped buying, as an inactivity rule finds them. */
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService, type SimulaClienteSemComprarItemJson } from "#schema/pedido/tools_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { orders } from "./shared/orders.ts";

/** So many customers are named; the total counts all. */
const NAMED = 500;
const sales = ["ped", "os", "TIPO_CONTRACT", "TIPO_AUTHORIZATION", "TIPO_RENT_CAR"];

/** Who never bought is no customer who stopped. */
rule(PedidoToolsService.method.simulaClienteSemComprar, ({ inactivityRule: inactivity = {} }, context) => {
  context.demand("vendas.pedido.consulta");
  const { diasSemComprar: days = 0, filtroCliente, filtroVenda } = inactivity;
  if (days < 1) throw invalid("Informe há quantos dias o cliente não compra.", "inactivityRule.diasSemComprar");
  const last = new Map<string, PedidoJson>();
  const query = { ...filtroVenda, limit: 0, page: 0, skip: 0, match: { tipo: sales, situacao: "FECHADO" }, orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" as const }] };
  for (const order of orders(context).iterate(query)) {
    const id = order.pessoa?.id;
    if (id && !last.has(id)) last.set(id, order);
  }
  const now = today();
  const found = context
    .records(PersonSchema)
    .list({ ...filtroCliente, limit: 0, page: 0, skip: 0 })
    .flatMap((person): SimulaClienteSemComprarItemJson[] => {
      const sale = last.get(person.id!);
      if (!sale || person.status === "PERSON_STATUS_INACTIVE" || !hasRole(person, "customer")) return [];
      const ultimaVenda = sale.dataHoraFechamento ?? sale.createdAt!;
      const diasSemComprar = daysBetween(dayOf(ultimaVenda), now);
      return diasSemComprar < days ? [] : [{ pessoaId: person.id, nome: person.name, pedidoId: sale.id, tipo: sale.tipo, numero: sale.numero, ultimaVenda, diasSemComprar }];
    })
    .sort((a, b) => b.diasSemComprar! - a.diasSemComprar!);
  return { total: found.length, clientes: found.slice(0, NAMED) };
});
