/** What a customer pays for a sale that was cancelled meanwhile: he waits for his goods, and nobody would know if it were new income. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { orders } from "../../orders/shared/orders.ts";
import { onDay, type Recogniser } from "./asked.ts";
import { letterFor } from "./paying.ts";
import { maybeIn, ofSender } from "./people.ts";
import { AGAIN_DAYS, dayNumber } from "./reach.ts";

/** What he was asked for: the whole, or an instalment. */
const askedFor = ({ valorTotal, pagamentos = [] }: PedidoJson): number[] => [
  valorTotal ?? 0,
  ...pagamentos.flatMap(({ parcelas = [] }) => parcelas.map(({ valor }) => valor ?? 0)),
];

export const paidInVain: Recogniser = (asked) => {
  const { context, line, told, sender, paid } = asked;
  const names = maybeIn(context, sender);
  // Whoever has ordered the same anew pays for that.
  if (!names.length || asked.invoices.some(({ owed }) => owed === paid)) return undefined;
  const cancelled = orders(context)
    .list({ match: { situacao: "CANCELADO", "pessoa.nome": names } })
    .filter(
      (one) =>
        one.pessoa?.id &&
        !documentType(one.tipo).isOffer &&
        Math.abs(dayNumber(line.data) - dayNumber(one.dataHoraCancelamento)) <= AGAIN_DAYS &&
        askedFor(one).some((valor) => toCents(valor) === paid),
    );
  const [sale] = ofSender(context, told, cancelled, ({ pessoa }) => pessoa!.nome);
  return (
    sale && {
      question:
        `${asked.money()} são o valor de ${documentLabel(sale)}, de ${sale.pessoa!.nome}. O cancelamento foi em` +
        ` ${onDay(sale.dataHoraCancelamento)}, e o dinheiro fica como crédito do cliente.`,
      about: [sale.id],
      agree: () =>
        asked.match({ contaId: letterFor(context, sale.pessoa!.id!, line.valor!, "Pago depois do cancelamento") }),
    }
  );
};
