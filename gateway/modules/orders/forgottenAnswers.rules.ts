/** Customers who have answered a quote and hear nothing: its seller was told, but may be ill or on holiday. */
import type { PedidoJson, RespostaClienteJson } from "#schema/pedido/pedido_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay, lastDayOfWork } from "../../core/starting.ts";
import { orders } from "./shared/orders.ts";

const forgotten = defineEvent({
  key: "vendas.orcamento.sem_retorno",
  name: "Clientes sem retorno a um orçamento",
  description: "O cliente respondeu um orçamento há dias, e ninguém mexeu nele desde então",
  group: "vendas",
});

/** Over a weekend nobody is late. */
const DAYS = 3;
const waiting: Partial<Record<RespostaClienteJson, string>> = {
  RESPOSTA_CLIENTE_APROVADO: "aprovou",
  RESPOSTA_CLIENTE_AJUSTE: "pede um ajuste",
  RESPOSTA_CLIENTE_CONVERSA: "quer conversar",
  RESPOSTA_CLIENTE_MAIS_PRAZO: "pede mais prazo",
};

const isTouched = (context: Context, { id = "", respostaClienteInfo }: PedidoJson): boolean =>
  orders(context)
    .versions(id)
    .some(({ userId, at }) => userId && at > String(respostaClienteInfo?.respondidoEm));

/** Tells everybody who may see quotes, once for each answer. */
export function tellForgotten(context: Context): void {
  const until = addDays(today(), -DAYS);
  const last = lastDayOfWork(context);
  const from = last ? addDays(last, -DAYS) : addDays(until, -1);
  const found = orders(context)
    .list({
      match: { tipo: "orc", situacao: "PENDENTE", respostaCliente: Object.keys(waiting) as RespostaClienteJson[] },
      conditions: [
        { fieldName: "respostaClienteInfo.respondidoEm", operator: "GTE", value: startOf(from) },
        { fieldName: "respostaClienteInfo.respondidoEm", operator: "LT", value: startOf(until) },
      ],
    })
    .filter((quote) => !isTouched(context, quote));
  const [first] = found;
  if (!first) return;
  const told = found.map((quote) => {
    const who = quote.pessoa?.nome || quote.respostaClienteInfo?.nome || "O cliente";
    return `${who} ${waiting[quote.respostaCliente!]} (${documentLabel(quote)})`;
  });
  const { path, permission } = documentType("orc");
  notify(context, {
    event: forgotten,
    title:
      found.length === 1 ? "Um cliente espera retorno há dias" : `${found.length} clientes esperam retorno há dias`,
    body: someOf(told),
    actionUrl: found.length === 1 ? documentPath(first) : path,
    permission: `${permission}.consulta`,
  });
}
everyDay(tellForgotten);
