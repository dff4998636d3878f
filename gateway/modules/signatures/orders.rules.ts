/** Cancels open signatures of a sale that was changed, cancelled or deleted. */
import { LegalDocumentSchema, type LegalDocumentJson } from "#schema/legaldocs/documents_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { RdoSchema } from "#schema/rdo/rdo_pb.js";
import { round, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { sellersDiscount } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { cyclesOf } from "../contracts/shared/cycles.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { withEvent } from "../orders/shared/orders.ts";
import { cancelEnvelopesOf } from "./envelopes.ts";
import { isOutdated } from "./texts.ts";

/** How a contract goes on after a cycle that was paid, where something else was agreed on since. */
const goesOn = ({ contract }: PedidoJson) => {
  const { newTotal, recurrenceType = "", recurrenceIncrement = 0 } = contract?.servicesChange ?? {};
  return [toCents(newTotal), recurrenceType, recurrenceIncrement];
};

/** The terms that a customer signs, without the payment and what its method takes off. */
const agreed = (order: PedidoJson): string => {
  const { produtos = [], servicos = [], valorFrete, acrescimoValor, contract } = order;
  return JSON.stringify([
    contract && [contract.type ?? "", contract.recurrenceType ?? "", contract.recurrenceIncrement || 1],
    [...produtos, ...servicos].map((line) => [
      line.id,
      "produtoId" in line ? line.produtoId : "",
      Number(line.quantidade ?? 0),
      round(line.valorUnitario, 4),
      toCents(line.descontoValor),
    ]),
    toCents(valorFrete),
    toCents(acrescimoValor),
    sellersDiscount(order),
    goesOn(order),
  ]);
};

const ends: Record<string, string> = {
  CANCELADO: "O documento foi cancelado",
  "USADO EM MESCLAGEM": "O documento foi mesclado em outro",
  CONTRACT_STATUS_CANCELED: "O contrato foi cancelado",
};
/** Why nobody signs it any more, if that is new. */
const endOf = (order: PedidoJson, before: PedidoJson): string | undefined =>
  [
    [order.situacao, before.situacao],
    [order.contract?.status, before.contract?.status],
  ].flatMap(([now = "", was]) => (now === was ? [] : (ends[now] ?? [])))[0];

/** The document, and with a contract that is cancelled all of its cycles: what is to be signed names the first one. */
function endedWith(context: Context, order: PedidoJson, before: PedidoJson): string[] {
  const isLeft =
    order.contract?.status === "CONTRACT_STATUS_CANCELED" && before.contract?.status !== order.contract.status;
  return [...new Set([order.id!, ...(isLeft ? cyclesOf(context, order) : []).map(({ id }) => id!)])];
}

/** Linking a typed customer to the register does not count as a change. */
const isSameCustomer = ({ pessoa: one = {} }: PedidoJson, { pessoa: other = {} }: PedidoJson): boolean =>
  one.id && other.id ? one.id === other.id : (one.nome ?? "") === (other.nome ?? "");

const changed = defineEvent({
  key: "assinaturas.cancelada",
  name: "Pedido de assinatura cancelado",
  description: "Uma venda mudou enquanto esperava a assinatura do cliente",
  group: "vendas",
  permission: "vendas.pedido.consulta",
  hasGroups: true,
});

const reportsOf = (context: Context, pedidoId: string): string[] =>
  context
    .records(RdoSchema)
    .list({ match: { pedidoId } })
    .map(({ id }) => id!);

const amountsOf = (order: PedidoJson): string =>
  [...[order.valorTotal, order.contract?.fullPeriodTotal].map(toCents), ...goesOn(order)].join();

const textsOf = (context: Context, orderId = ""): LegalDocumentJson[] =>
  context.records(LegalDocumentSchema).list({ match: { "source.id": orderId, status: "DOCUMENT_STATUS_APPROVED" } });

/** What nobody has to sign any more once the sale is off. What ends a contract is signed afterwards. */
const uselessTexts = (context: Context, orderId: string): string[] =>
  textsOf(context, orderId).flatMap(({ id, kind }) => (kind === "DOCUMENT_KIND_TERMINATION" ? [] : id!));

/** Cancels what customers are to sign of texts that name the sale, and no longer say what was agreed on. */
function endOutdatedTexts(context: Context, order: PedidoJson): void {
  for (const text of textsOf(context, order.id)) {
    const { id = "", number } = text;
    if (!isOutdated(context, text) || !cancelEnvelopesOf(context, id, `${documentLabel(order)} mudou depois do envio`))
      continue;
    notify(context, {
      event: changed,
      title: `${documentLabel(order)} mudou enquanto o contrato gerado nº ${number} esperava a assinatura`,
      body: "O link que o cliente recebeu não vale mais. Reabra o contrato gerado, aprove os valores de agora e envie de novo.",
      actionUrl: documentPath(order),
    });
  }
}

/** What texts name beside the terms: since when it holds, and its number. */
const namedOf = ({ contract }: PedidoJson): string => [contract?.startDate, contract?.number].join();

joinSales("signatures", {
  stored: (context, order, before) => {
    if (!before) return;
    const hasChanged = [amountsOf, agreed, namedOf].some((of) => of(order) !== of(before));
    if (hasChanged || !isSameCustomer(order, before)) endOutdatedTexts(context, order);
  },
  complete: (context, order, before) => {
    if (!before) return order;
    const ended = endOf(order, before);
    const reason =
      ended ??
      (agreed(order) === agreed(before) && isSameCustomer(order, before)
        ? ""
        : "O documento mudou depois de ser enviado");
    if (!reason) return order;
    const ids = endedWith(context, order, before);
    // Daily reports stay valid, but need a new signature if the customer changes.
    const sent = [
      ...ids,
      ...(isSameCustomer(order, before) ? [] : reportsOf(context, order.id!)),
      ...(ended ? ids.flatMap((id) => uselessTexts(context, id)) : []),
    ];
    if (!sent.filter((id) => cancelEnvelopesOf(context, id, reason)).length) return order;
    if (!ended)
      notify(context, {
        event: changed,
        title: `${documentLabel(order)} mudou enquanto esperava a assinatura`,
        body: "O link que o cliente recebeu não vale mais. Envie o documento de novo para ele assinar.",
        actionUrl: documentPath(order),
      });
    return withEvent(
      context,
      order,
      "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
      `O pedido de assinatura não vale mais: ${reason.toLowerCase()}`,
    );
  },
});

followRecords((store, { typeName }, { org, id, action }) => {
  if (action !== "DELETE" || (typeName !== PedidoSchema.typeName && typeName !== RdoSchema.typeName)) return;
  const context = new Context(store, { orgId: org });
  const named = typeName === PedidoSchema.typeName ? [...reportsOf(context, id), ...uselessTexts(context, id)] : [];
  for (const gone of [id, ...named]) cancelEnvelopesOf(context, gone, "O documento foi excluído");
});
