/**
 * What waits here for a customer, and comes to stand in another name: whoever shows the paper takes it home. Insurers and firms often
 * pay in a customer's place, so nobody has to agree, but whoever releases refunds hears of it.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { formerBuyer, isNamesake } from "./shared/orders.ts";

const RIGHT = "vendas.pedido.estorno";

const event = defineEvent({
  key: "vendas.os.cliente",
  name: "Compras e equipamentos em nome de outros",
  description:
    "Um colega trocou o cliente de uma compra paga ou de um equipamento que ainda está na empresa, ou pôs o equipamento em outra ordem de serviço",
  group: "vendas",
  permission: RIGHT,
});

/** `what`: "Pedido Nº 12, de Marta para Carlos". */
export function tellOtherName(context: Context, what: string): void {
  if (context.can(RIGHT)) return;
  countOfDay(context, event, {
    about: "nomes",
    names: [what],
    titleOf: (count) =>
      `${countText(count, "compra ou equipamento de cliente", "compras ou equipamentos de clientes")} com outro nome`,
    callsFrom: 1,
  });
}

/** Of what has only another surname the word of the week tells: most are one person. */
export function tellNamesake(context: Context, order: PedidoJson, before: PedidoJson, moment = ""): void {
  const was = formerBuyer(context, order, before, moment, isNamesake);
  if (!was || context.can(RIGHT)) return;
  const what = `${documentLabel(order)}, de ${was.nome} para ${order.pessoa?.nome}`;
  const titleOf = (count: number) => (count === 1 ? what : `${count} compras ou equipamentos com outro sobrenome`);
  const entry = { about: "sobrenomes", names: [what], titleOf, callsFrom: Infinity, leastOfWeek: 1 };
  countOfDay(context, event, entry);
}
