/**
 * What comes back at the till, leaves a bill that the guests have had, goes off a price or out of the drawer: told once a day to
 * whoever may release refunds, all in one notice.
 */
import type { Context } from "../../../core/context.ts";
import { tellOfDay, type DayEntry } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";

const event = defineEvent({
  key: "vendas.retirado",
  name: "Devoluções, descontos e retiradas",
  description:
    "Quanto cada colega devolveu, deu de desconto, retirou do caixa sem destino ou tirou de contas de mesa durante o dia",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

export const tellTakenBack = (context: Context, entry: DayEntry): void =>
  tellOfDay(context, event, "em devoluções, descontos e retiradas", entry);
