/** What comes back at the till, or leaves a bill that the guests have had: told once a day to whoever may release refunds. */
import type { Context } from "../../../core/context.ts";
import { tellOfDay, type DayEntry } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";

const event = defineEvent({
  key: "vendas.retirado",
  name: "Devoluções e itens retirados",
  description: "Quanto cada colega recebeu em devolução, ou tirou de contas de mesa, durante o dia",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

export const tellTakenBack = (context: Context, entry: DayEntry): void =>
  tellOfDay(context, event, "em devoluções e itens retirados", entry);
