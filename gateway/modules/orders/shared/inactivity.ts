/** Finds customers who have stopped buying, by an inactivity rule. */
import type { InactivityRuleJson } from "#schema/inactivityrule/inactivityrule_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { SimulaClienteSemComprarItemJson } from "#schema/pedido/tools_pb.js";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { addDays, daysBetween, type Day } from "../../../../src/core/money/dueDates.ts";
import { hasRole } from "../../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "./orders.ts";

const sales = ["ped", "os", "TIPO_CONTRACT", "TIPO_AUTHORIZATION", "TIPO_RENT_CAR"];

/** Whether the customer has an open order since then, or a running contract. */
function isServed(context: Context, personId: string, { conditions = [], orConditions }: FilterJson, since: Day) {
  const own = { "pessoa.id": personId };
  return (
    orders(context).exists({
      match: { ...own, tipo: sales, situacao: "PENDENTE" },
      conditions: [...conditions, { fieldName: "createdAt", fieldType: "DATE", operator: "GT", value: since }],
      orConditions,
    }) ||
    orders(context).exists({
      match: { ...own, tipo: "TIPO_CONTRACT", situacao: ["PENDENTE", "FECHADO"] },
      conditions: [
        ...conditions,
        { fieldName: "contract.recurrenceDueDate", fieldType: "DATE", operator: "GT", value: today() },
      ],
      orConditions,
    })
  );
}

/** Whether one of these people has bought anything since that day, or is being served. */
export const hasDealtSince = (context: Context, personIds: readonly string[], since: Day): boolean =>
  personIds.some(
    (id) =>
      isServed(context, id, {}, since) ||
      orders(context).exists({
        match: { "pessoa.id": id, tipo: sales, situacao: "FECHADO" },
        conditions: [{ fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "GT", value: since }],
      }),
  );

/** Whether the customer has bought since then what may be this offer, or has accepted another one like it: any sale of at least half its worth. */
export const hasBoughtLike = (
  context: Context,
  personId = "",
  worth: unknown,
  since = "",
  isLike: (order: PedidoJson) => boolean = () => true,
): boolean =>
  Boolean(personId && Number(worth)) &&
  orders(context)
    .list({
      match: { "pessoa.id": personId, situacao: "FECHADO" },
      conditions: [
        { fieldName: "dataHoraFechamento", operator: "GTE", value: since },
        { fieldName: "valorTotal", operator: "GTE", value: String(Number(worth) / 2) },
      ],
    })
    .some(isLike);

/** All customers of the rule, the longest inactive first. Those who never bought are left out. */
export async function customersWithoutSale(
  context: Context,
  { diasSemComprar: days = 0, filtroCliente, filtroVenda }: InactivityRuleJson,
): Promise<SimulaClienteSemComprarItemJson[]> {
  const now = today();
  const found: SimulaClienteSemComprarItemJson[] = [];
  let looked = 0;
  for (const person of context.records(PersonSchema).iterate({ ...filtroCliente, limit: 0, page: 0, skip: 0 })) {
    if (person.status === "PERSON_STATUS_INACTIVE" || !hasRole(person, "customer")) continue;
    const sale = orders(context).first({
      ...filtroVenda,
      page: 0,
      skip: 0,
      match: { "pessoa.id": person.id, tipo: sales, situacao: "FECHADO" },
      orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" }],
    });
    // Let other requests run while many customers are checked.
    if (++looked % 500 === 0) await new Promise((resolve) => setImmediate(resolve));
    if (!sale) continue;
    const ultimaVenda = sale.dataHoraFechamento ?? sale.createdAt!;
    const diasSemComprar = daysBetween(dayOf(ultimaVenda), now);
    if (diasSemComprar >= days && !isServed(context, person.id!, filtroVenda ?? {}, addDays(now, -days)))
      found.push({
        pessoaId: person.id,
        nome: person.name,
        pedidoId: sale.id,
        tipo: sale.tipo,
        numero: sale.numero,
        ultimaVenda,
        diasSemComprar,
      });
  }
  return found.sort((a, b) => b.diasSemComprar! - a.diasSemComprar!);
}
