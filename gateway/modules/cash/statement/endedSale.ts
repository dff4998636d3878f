/** What a customer pays for a sale that was cancelled or deleted meanwhile: he waits for his goods, and nobody would know if it were new income. */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { orders } from "../../orders/shared/orders.ts";
import { FOUND } from "../../titles/shared/soldLetters.ts";
import { around } from "../shared/balances.ts";
import { lines } from "../shared/statementLines.ts";
import { onDay, type Recogniser } from "./asked.ts";
import { letterFor } from "./paying.ts";
import { maybeIn, ofSender } from "./people.ts";
import { AGAIN_DAYS, dayNumber } from "./reach.ts";

/** What he was asked for: the whole, or an instalment. */
const askedFor = ({ valorTotal, pagamentos = [] }: PedidoJson): number[] => [
  valorTotal ?? 0,
  ...pagamentos.flatMap(({ parcelas = [] }) => parcelas.map(({ valor }) => valor ?? 0)),
];

export const ofEndedSale: Recogniser = (asked) => {
  const { context, line, told, sender, paid } = asked;
  const names = maybeIn(context, sender);
  // Whoever has ordered the same anew pays for that.
  if (!names.length || asked.invoices.some(({ owed }) => owed === paid)) return undefined;
  const people = context.records(PersonSchema).list({ match: { name: names } });
  const theirs = { "pessoa.id": people.map((person) => person.id!) };
  const ended = [
    ...orders(context)
      .list({ match: { ...theirs, situacao: "CANCELADO" } })
      .map((order) => ({ order, how: "cancelad", at: order.dataHoraCancelamento })),
    ...orders(context)
      .hidden({ match: { ...theirs, situacao: "PENDENTE" } })
      .map(({ data, deletedAt }) => ({ order: data, how: "excluíd", at: deletedAt })),
  ].filter(
    ({ order, at }) =>
      !documentType(order.tipo).isOffer &&
      Math.abs(dayNumber(line.data) - dayNumber(at)) <= AGAIN_DAYS &&
      askedFor(order).some((valor) => toCents(valor) === paid),
  );
  const [sale] = ofSender(context, told, ended, ({ order }) => order.pessoa!.nome);
  if (!sale) return undefined;
  const { order, how, at } = sale;
  const { id, nome } = order.pessoa!;
  const { artigo } = documentType(order.tipo);
  const obs = `Pago pel${artigo} ${documentLabel(order)}, ${how}${artigo} antes`;
  const letters = context.records(CartaCreditoSchema).list({ match: { "pessoa.id": id!, origem: FOUND, obs } });
  // What comes once more is for something else.
  if (letters.some(({ situacao }) => situacao !== "CANCELADA")) return undefined;
  // Who was sent money since has got back what he was to have, though somebody has typed that as an expense.
  const sent = lines(context).list({
    match: { caixaId: line.caixaId },
    conditions: [
      ...around([line.data!], 0, 2 * AGAIN_DAYS, "data"),
      { fieldName: "valor", operator: "LT", value: "0" },
    ],
  });
  if (sent.some((one) => ofSender(context, one, [nome], (name) => name).length)) return undefined;
  return {
    question: `${asked.money()} são o valor d${artigo} ${documentLabel(order)}, de ${nome}, ${how}${artigo} em ${onDay(at)}, e ficam como crédito do cliente.`,
    about: [order.id],
    agree: () => asked.match({ contaId: letterFor(context, id!, line.valor!, obs) }),
  };
};
