/** Customers who have answered a quote, or asked for a service in the portal, and hear nothing: who was told may be ill, or count on a colleague. */
import type { PedidoJson, RespostaClienteJson } from "#schema/pedido/pedido_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { everyDay, lastDayOfWork } from "../../core/starting.ts";
import { orders } from "./shared/orders.ts";

const forgotten = defineEvent({
  key: "vendas.orcamento.sem_retorno",
  name: "Clientes sem retorno",
  description:
    "O cliente respondeu um orçamento ou pediu um serviço pelo portal há dias, e ninguém mexeu nele desde então",
  group: "vendas",
});

/** Over a weekend nobody is late. */
const DAYS = 3;
/**
 * Serves twice: the keys choose which answers are searched for, and the values are the words that
 * follow the customer's name in the notice. An answer without an entry here is never reported.
 */
const waiting: Partial<Record<RespostaClienteJson, string>> = {
  RESPOSTA_CLIENTE_APROVADO: "aprovou",
  RESPOSTA_CLIENTE_AJUSTE: "pede um ajuste",
  RESPOSTA_CLIENTE_CONVERSA: "quer conversar",
  RESPOSTA_CLIENTE_MAIS_PRAZO: "pede mais prazo",
};

/**
 * Describes one way a customer can be left waiting, so that tellForgotten can treat quotes and
 * portal requests in the same loop.
 */
interface Wish {
  tipo: string;
  /**
   * Spread after the type and the pending status, so a key given here would win over those.
   */
  match: JsonObject;
  /** The member that says when the customer has written. */
  at: string;
  /**
   * True takes the document off the list, as somebody has dealt with it.
   */
  isTouched: (context: Context, order: PedidoJson) => boolean;
  text: (order: PedidoJson) => string;
}
const wishes: Wish[] = [
  {
    tipo: "orc",
    match: { respostaCliente: Object.keys(waiting) },
    at: "respostaClienteInfo.respondidoEm",
    // Only a version saved by a user after the answer counts; one without a userId doesn't. The
    // times are compared as text, which needs both in the same sortable format.
    isTouched: (context, { id = "", respostaClienteInfo }) =>
      orders(context)
        .versions(id)
        .some(({ userId, at }) => userId && at > String(respostaClienteInfo?.respondidoEm)),
    // The lookup can't miss, since the match above lets through only answers that have an entry in
    // waiting.
    text: ({ respostaCliente }) => waiting[respostaCliente!]!,
  },
  {
    tipo: "os",
    match: { origem: "portal", valorTotal: 0 },
    at: "createdAt",
    // Any change after creation counts here, whoever made it.
    isTouched: (_, { createdAt, updatedAt }) => updatedAt! > createdAt!,
    text: () => "pediu um serviço",
  },
];

/** Tells everybody who may see them, once for each wish. */
export function tellForgotten(context: Context): void {
  // The window moves on with each run, so no wish is told twice or left out. With today the 10th
  // and the last day of work the 7th, it runs from the 4th up to, but not including, the 7th; the
  // next run then starts at the 7th. Without a last day it covers a single day.
  const until = addDays(today(), -DAYS);
  const last = lastDayOfWork(context);
  const from = last ? addDays(last, -DAYS) : addDays(until, -1);
  for (const { tipo, match, at, isTouched, text } of wishes) {
    const found = orders(context)
      .list({
        match: { tipo, situacao: "PENDENTE", ...match },
        conditions: [
          { fieldName: at, operator: "GTE", value: startOf(from) },
          { fieldName: at, operator: "LT", value: startOf(until) },
        ],
      })
      .filter((order) => !isTouched(context, order));
    // With nobody waiting there is no notice. Otherwise the first document also serves as the link
    // when it is the only one.
    const [first] = found;
    if (!first) continue;
    const told = found.map((order) => {
      // An empty name is passed over like a missing one, down to the general wording.
      const who = order.pessoa?.nome || order.respostaClienteInfo?.nome || "O cliente";
      return `${who} ${text(order)} (${documentLabel(order)})`;
    });
    // The type supplies both the list to open when several wait and the permission that limits who
    // is told.
    const { path, permission } = documentType(tipo);
    notify(context, {
      event: forgotten,
      title:
        found.length === 1 ? "Um cliente espera retorno há dias" : `${found.length} clientes esperam retorno há dias`,
      body: someOf(told),
      actionUrl: found.length === 1 ? documentPath(first) : path,
      permission: `${permission}.consulta`,
    });
  }
}
everyDay(tellForgotten);
