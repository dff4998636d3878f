/** Customers who stopped buying, as an inactivity rule finds them. */
import { PersonSchema } from "#schema/person/person_pb.js";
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
rule(PedidoToolsService.method.simulaClienteSemComprar, async ({ inactivityRule: inactivity = {} }, context) => {
  context.demand("vendas.pedido.consulta");
  const { diasSemComprar: days = 0, filtroCliente, filtroVenda } = inactivity;
  if (days < 1) throw invalid("Informe há quantos dias o cliente não compra.", "inactivityRule.diasSemComprar");
  const now = today();
  const found: SimulaClienteSemComprarItemJson[] = [];
  let looked = 0;
  for (const person of context.records(PersonSchema).iterate({ ...filtroCliente, limit: 0, page: 0, skip: 0 })) {
    if (person.status === "PERSON_STATUS_INACTIVE" || !hasRole(person, "customer")) continue;
    const sale = orders(context).first({
      ...filtroVenda, page: 0, skip: 0, match: { "pessoa.id": person.id, tipo: sales, situacao: "FECHADO" }, orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" }],
    });
    // Others work on while many customers are looked at.
    if (++looked % 500 === 0) await new Promise((resolve) => setImmediate(resolve));
    if (!sale) continue;
    const ultimaVenda = sale.dataHoraFechamento ?? sale.createdAt!;
    const diasSemComprar = daysBetween(dayOf(ultimaVenda), now);
    if (diasSemComprar >= days) found.push({ pessoaId: person.id, nome: person.name, pedidoId: sale.id, tipo: sale.tipo, numero: sale.numero, ultimaVenda, diasSemComprar });
  }
  found.sort((a, b) => b.diasSemComprar! - a.diasSemComprar!);
  return { total: found.length, clientes: found.slice(0, NAMED) };
});
