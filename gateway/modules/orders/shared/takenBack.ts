/** What whoever may release refunds reads of each colleague: once a day, or in the word of the week. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Cents } from "../../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { tellOfDay, type DayEntry } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";

const permission = "vendas.pedido.estorno";

const event = defineEvent({
  key: "vendas.retirado",
  name: "Devoluções, descontos e retiradas",
  description:
    "Quanto cada colega devolveu, deu de desconto, retirou do caixa sem destino ou tirou de contas de mesa durante o dia",
  group: "vendas",
  permission,
});

/** Everybody may hear of his own code. */
const ofOwnCode = defineEvent({
  key: "vendas.codigo",
  name: "O seu código do caixa",
  description: "O que foi devolvido, descontado ou retirado com o seu código, onde outros também trabalham",
  group: "vendas",
});

/**
 * What comes back at the till, leaves a bill that the guests have had, goes off a price or out of the drawer: all in one notice. A colleague may
 * have typed the code of whom it names, who alone knows that.
 */
export function tellTakenBack(context: Context, entry: DayEntry): void {
  const of = "em devoluções, descontos e retiradas";
  tellOfDay(context, event, of, entry);
  if (!context.can(permission)) tellOfDay(context, ofOwnCode, of, entry);
}

const ofWeek = defineEvent({
  key: "vendas.resumo",
  name: "Vendas no resumo da semana",
  description:
    "Quanto cada colega vendeu por menos do que de costume, ou recebeu mais tarde: só no resumo da semana, sem chamar ninguém",
  group: "vendas",
  permission,
});

/** What honest people do as well, and what calls nobody, however much it is. `of`: "a menos em meias porções". */
export const tellQuietly = (context: Context, of: string, entry: DayEntry): void =>
  tellOfDay(context, ofWeek, of, { callsNobody: true, ...entry });

export const tellInWeek = (
  context: Context,
  order: PedidoJson,
  of: string,
  amount: Cents,
  more: Partial<Pick<DayEntry, "by" | "what" | "words">> = {},
): void => tellQuietly(context, of, { what: documentLabel(order), amount, actionUrl: documentPath(order), ...more });
