/** Whoever lowers a customer's debt before it is paid could keep the rest: who releases refunds reads once a week how much it was. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { debtOn, inReais } from "./shared/debt.ts";

const event = defineEvent({
  key: "financeiro.contas_receber.a_menos",
  name: "Dívidas de clientes que diminuíram",
  description: "Quanto cada colega tirou do que os clientes devem, sem um pagamento: só no resumo da semana",
  group: "financeiro",
  permission: "vendas.pedido.estorno",
});

const owedIn = (list: readonly ContasJson[]): Cents =>
  list.reduce((sum, title) => sum + toCents(inReais(title, fromCents(debtOn(title).total))), 0);

/** `now`: what stands for these titles by now; nothing, if they were cancelled. */
export function tellLowered(context: Context, before: readonly ContasJson[], now: readonly ContasJson[] = []): void {
  const [{ id, tipo, numero, pessoaNome } = {}] = before;
  if (tipo !== "rec") return;
  tellOfDay(context, event, "a menos em dívidas de clientes", {
    what: `Conta nº ${numero}${pessoaNome ? ` de ${pessoaNome}` : ""}`,
    amount: owedIn(before) - owedIn(now),
    actionUrl: `/contas-receber?id=${id}`,
    callsNobody: true,
  });
}
