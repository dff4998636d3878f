/** Sells fill-ups automatically that were paid at the attendant's card machine, if the company wants that. */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { VendaCartaoSchema, type VendaCartaoJson } from "#schema/vendacartao/venda_cartao_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { apart } from "../../core/once.ts";
import { followRecords, newId } from "../../core/records.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { issueFromOrders } from "../nfe/shared/fromOrders.ts";
import { numbered, productLine } from "../orders/shared/lines.ts";
import { changeOrder, createOrder } from "../orders/shared/orders.ts";
import { salesSettings } from "../orders/shared/settings.ts";
import { receivePayments } from "../orders/shared/receiving.ts";
import { fillUps, within } from "./fillUps.ts";

/** Longest time between a fill-up and its card payment. */
const SOON = 10 * 60_000;

const fillUpsOf = (context: Context, { vendedorId, valorBruto, dataHora = "" }: VendaCartaoJson): AbastecimentoJson[] =>
  fillUps(context)
    .list({
      match: { frentistaId: vendedorId, situacao: "SITUACAO_PENDENTE" },
      conditions: within("dataHora", Date.parse(dataHora) - SOON, Date.parse(dataHora)),
    })
    .filter(({ valorTotal, bloqueio }) => !bloqueio && toCents(valorTotal) === toCents(valorBruto));

const cardSalesOf = (
  context: Context,
  { frentistaId, valorTotal, dataHora = "" }: AbastecimentoJson,
): VendaCartaoJson[] =>
  context
    .records(VendaCartaoSchema)
    .list({
      match: { vendedorId: frentistaId, situacao: "SITUACAO_PENDENTE" },
      conditions: within("dataHora", Date.parse(dataHora), Date.parse(dataHora) + SOON),
    })
    .filter(({ valorBruto, pedidoId }) => !pedidoId && toCents(valorBruto) === toCents(valorTotal));

const unsold = defineEvent({
  key: "posto.abastecimento.pago_sem_venda",
  name: "Abastecimentos pagos que não foram vendidos",
  description: "O cliente pagou na maquininha do frentista, e a venda não pôde ser feita sozinha",
  group: "vendas",
  permission: "posto.abastecimento.consulta",
  hasGroups: true,
});

/** Notifies the company of a paid fill-up that could not be sold, since the customer would be asked to pay again. */
function tellUnsold(
  context: Context,
  { id = "", numBico, valorTotal, dataHora }: AbastecimentoJson,
  { vendedorNome }: VendaCartaoJson,
  reason: string,
): void {
  const paid = [`Bico ${numBico}`, formatDatetime(dataHora, "HH:mm"), vendedorNome].filter(Boolean).join(", ");
  notify(context, {
    event: unsold,
    title: `${formataDinheiro(valorTotal)} de combustível: pago na maquininha, e não vendido`,
    body: `${paid}. ${reason} Faça a venda no caixa, sem cobrar de novo.`,
    priority: "PRIORITY_HIGH",
    actionUrl: "/posto/abastecimentos",
    tag: `posto.pago.${id}`,
  });
}

/** Makes the sale of a paid fill-up. If it is refused, the fill-up waits at the till. */
function sell(context: Context, fillUp: AbastecimentoJson, card: VendaCartaoJson, withNote: boolean): void {
  const methods = context.records(PaymentMethodSchema).list({ match: { tipoPagamento: card.tipoPagamento } });
  const method =
    methods.find(({ adquirenteCnpj }) => adquirenteCnpj && adquirenteCnpj === card.adquirenteCnpj) ?? methods[0];
  if (!method)
    return tellUnsold(context, fillUp, card, "Nenhuma forma de pagamento cadastrada é do tipo deste cartão.");
  try {
    const id = context.transaction(() => {
      const base = {
        tipo: "ped",
        origin: { name: "Pista" },
        externalReference: card.id,
      };
      const line = productLine(context, base, {
        id: newId(),
        produtoId: fillUp.produtoId,
        postoAbastecimentoIds: [fillUp.id!],
      });
      const order = createOrder(context, { ...base, produtos: numbered([line]) });
      const payment = {
        formaPagamentoId: method.id,
        valorPago: card.valorBruto,
        numeroParcelas: card.parcelas || 1,
        cartaoCodigoAutorizacao: card.codigoAutorizacao,
      };
      const { numero, pagamentos = [] } = changeOrder(
        context,
        order.id!,
        (open) => receivePayments(context, open, [payment]),
        { right: null },
      );
      const pagamentoId = pagamentos[0]?.id ?? "";
      // Link the card sale to this payment, so that it pays no second fill-up of the same amount.
      const cards = context.records(VendaCartaoSchema);
      cards.update(card.id!, {
        ...cards.get(card.id!),
        situacao: "SITUACAO_CONCILIADA",
        pedidoId: order.id,
        pedidoNumero: Number(numero ?? 0),
        pagamentoId,
        movimentoCaixaId: findMovement(context, "PEDIDO", pagamentoId)?.id ?? "",
      });
      return order.id!;
    });
    if (withNote) {
      // Issue the fiscal note after the sale is stored; a refused one waits among the sales without a note.
      context.afterwards(
        () =>
          void apart(() => issueFromOrders(context, { ids: [id], tipo: "nfce" })).catch(
            (error: unknown) => error instanceof Refusal || console.error(error),
          ),
      );
    }
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    tellUnsold(context, fillUp, card, error.message);
  }
}

/** Sells a fill-up if exactly one card sale fits it. */
function settle(context: Context, fillUp: AbastecimentoJson | undefined, card: VendaCartaoJson | undefined): void {
  const choice = salesSettings(context).abastecimentoPagoNaMaquininha ?? "ABASTECIMENTO_PAGO_NA_MAQUININHA_NAO_VENDE";
  if (choice === "ABASTECIMENTO_PAGO_NA_MAQUININHA_NAO_VENDE") return;
  const [wanted, ...others] = card ? fillUpsOf(context, card) : fillUp ? [fillUp] : [];
  if (!wanted || others.length) return;
  const cards = cardSalesOf(context, wanted);
  if (cards.length !== 1 || fillUpsOf(context, cards[0]!).length !== 1) return;
  sell(context, wanted, cards[0]!, choice === "ABASTECIMENTO_PAGO_NA_MAQUININHA_FATURA_NFCE");
}

followRecords((store, { typeName }, { org, id, action }) => {
  if (action !== "CREATE" || typeName !== VendaCartaoSchema.typeName) return;
  const context = new Context(store, { orgId: org });
  const card = context.records(VendaCartaoSchema).get(id);
  if (card.vendedorId && card.situacao === "SITUACAO_PENDENTE") settle(context, undefined, card);
});

/** Sells a fill-up whose card payment was reported before it. Not for fuel that was sold by hand, whose card has paid that sale. */
export function sellIfPaid(context: Context, id: string): void {
  const fillUp = fillUps(context).get(id);
  if (fillUp.frentistaId && fillUp.situacao === "SITUACAO_PENDENTE" && !fillUp.bloqueio)
    settle(context, fillUp, undefined);
}
