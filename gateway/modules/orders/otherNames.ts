/**
 * What waits here for a customer, and comes to stand in another name: whoever shows the paper takes it home. Insurers and firms often
 * pay in a customer's place, so nobody has to agree, but whoever releases refunds hears of it.
 */
import { countText } from "../../../src/core/format/numbers.ts";
import type { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";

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
    isUsual: true,
    callsFrom: 1,
  });
}
