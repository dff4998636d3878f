/**
 * Whoever lowers a customer's debt before it is paid, or sees to it that nobody asks for it, could keep what the customer pays: who
 * releases refunds reads once a week how much it was.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isOwnToday, type Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { isOtherCustomer } from "../people/shared/otherCustomer.ts";
import { debtOn, inReais } from "./shared/debt.ts";

const event = defineEvent({
  key: "financeiro.contas_receber.a_menos",
  name: "Dívidas de clientes que diminuíram",
  description: "Quanto cada colega tirou do que os clientes devem, sem um pagamento: só no resumo da semana",
  group: "financeiro",
  permission: "vendas.pedido.estorno",
});

/** Nobody asks for what is due in half a year. */
const LATER = 183;

/** What this customer is asked for: not what settles itself, or is somebody else's by now. */
function askedOf({ pessoaId, pessoaNome }: ContasJson, list: readonly ContasJson[]): Cents {
  const soon = startOf(addDays(today(), LATER));
  if (!list.some(({ vencimento = "" }) => vencimento < soon)) return 0;
  const isHis = (title: ContasJson) =>
    !isOtherCustomer({ id: pessoaId, nome: pessoaNome }, { id: title.pessoaId, nome: title.pessoaNome });
  return list
    .filter((title) => !title.baixaAutomatica && isHis(title))
    .reduce((sum, title) => sum + toCents(inReais(title, fromCents(debtOn(title).total))), 0);
}

/** `now`: what stands for these titles by now; nothing, if they were cancelled. */
export function tellLowered(context: Context, before: readonly ContasJson[], now: readonly ContasJson[] = []): void {
  const [first = {}] = before;
  const { id, tipo, numero, pessoaNome } = first;
  if (tipo !== "rec" || (!first.origem && isOwnToday(context, first))) return;
  tellOfDay(context, event, "a menos em dívidas de clientes", {
    what: `Conta nº ${numero}${pessoaNome ? ` de ${pessoaNome}` : ""}`,
    amount: askedOf(first, before) - askedOf(first, now),
    actionUrl: `/contas-receber?id=${id}`,
    callsNobody: true,
  });
}
