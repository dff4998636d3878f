/** Cancels a sale: returns its goods to stock and cancels its payments, in one transaction. */
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import type { CancelPedidoResponseJson } from "#schema/pedido/service_pb.js";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { fromCents } from "../../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { broughtPayments } from "../../../../src/modules/orders/shared/merge.ts";
import { noteName, sentNotesOn, standingNotesOn, waitingText } from "../../../../src/modules/orders/shared/notes.ts";
import { isEffective, isStanding, sellersDiscount } from "../../../../src/modules/orders/shared/totals.ts";
import { paymentTypeFacts } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { demandLeast } from "../../stock/shared/whereabouts.ts";
import { changeOrder, type DocumentRight, readOrder, withEvent } from "./orders.ts";
import { stepsOf } from "./joining.ts";
import { paidBySameCard } from "./sameCard.ts";

/** Names of the document's valid fiscal notes. */
export const validNotes = (order: PedidoJson): string[] => standingNotesOn(order).map(noteName);

/**
 * Names of notes that the authority has, or may have. Unsent notes need no cancelling: they follow the sale's customer, and can no longer be
 * issued once the sale is gone.
 */
export const sentNotes = (order: PedidoJson): string[] => sentNotesOn(order).map(noteName);

/** Whom notes name. Where his goods go, and how he is reached, may change as long as he waits for them. */
const namedOnNotes = ({ id, nome, cpfCnpj, ie, revenda }: PedidoPessoaJson = {}): string =>
  JSON.stringify([id || "", nome || "", onlyCpfCnpj(cpfCnpj), ie || "", Boolean(revenda)]);

/**
 * Those that a changed customer contradicts. A note that names the new one already is none of them: whoever had one with a wrong customer
 * replaced corrects the sale after it.
 */
export const notesAgainst = (context: Context, order: PedidoJson, customer: PedidoJson["pessoa"]): string[] =>
  sentNotesOn(order)
    .filter(({ kind, id }) => {
      if (namedOnNotes(order.pessoa) === namedOnNotes(customer)) return false;
      const named =
        kind === "nfse" ? context.records(NfseSchema).find(id)?.tomador : context.records(NfeSchema).find(id)?.pessoa;
      const [noted, next, before] = [named, customer, order.pessoa].map((one) => onlyCpfCnpj(one?.cpfCnpj));
      return !noted || noted !== next || noted === before;
    })
    .map(noteName);

const isOnCredit = (payment: PedidoPagamentoJson): boolean =>
  isEffective(payment) && paymentTypeFacts(payment.tipoPagamento ?? "").countedAs === "DUPLICATA";

/** Refuses another customer for a sale on which these notes stand. The authority cancels them for a short time only; who owes can always change. */
export function demandNoNoteOfCustomer(order: PedidoJson, [note]: readonly string[]): void {
  if (!note) return;
  const credit = order.pagamentos?.find(isOnCredit);
  const way = credit
    ? `Cancele antes a nota e o pagamento em ${credit.formaPagamentoNome}, ou só troque quem deve em Contas a receber.`
    : "Cancele a nota antes.";
  throw new Refusal(
    409,
    "NOTA_VALIDA",
    `O cliente não pode mais mudar: ${documentLabel(order)} tem a ${note} emitida. ${way}`,
  );
}

/** Refuses while the authority's answer on a note is awaited: there may be a note to cancel. */
function demandAnswered(order: PedidoJson): void {
  const waiting = waitingText(order);
  if (waiting) throw new Refusal(409, "NOTA_AGUARDA", waiting);
}

/** Dry run of a cancellation, with its notes: shows every refusal before a note or a card payment is really cancelled. */
export function rehearseCancellation(
  context: Context,
  id: string,
  reason: string,
  cancel: (reason: string) => void,
): CancelPedidoResponseJson {
  const pedido = readOrder(context, id, "altera");
  demandAnswered(pedido);
  let others: PedidoJson[] = [];
  context.rehearse(() => {
    others = stepsOf("rehearse", pedido).flatMap((rehearse) => rehearse(context, pedido, reason));
    cancel(reason || "Conferência");
  });
  const sameCard = (pedido.pagamentos ?? [])
    .filter((payment) => isEffective(payment) && !broughtPayments(pedido).has(payment.id))
    .flatMap((payment) => paidBySameCard(context, pedido, payment).map((order) => documentLabel(order)));
  return { pedido, otherSales: others.map((order) => documentLabel(order)), sameCard: [...new Set(sameCard)] };
}

/** `on`: when its money went back, if that was before somebody has told it here. */
export function cancelledPayment(
  context: Context,
  payment: PedidoPagamentoJson,
  motivo: string,
  on?: string,
): PedidoPagamentoJson {
  const { user } = context.caller;
  const now = new Date().toISOString();
  return {
    ...payment,
    situacao: "CANCELADO",
    motivoCancelamento: motivo,
    dataHoraCancelamento: on || now,
    updatedAt: now,
    userUpdateId: user?.id,
    userUpdateNome: user?.name,
  };
}

/** Cancels a document. With the right `null` no permission is needed, for automatic cancellations of unpaid documents. */
export function cancelOrder(
  context: Context,
  id: string,
  reason: string,
  right: DocumentRight | null = "altera",
): PedidoJson {
  const { user } = context.caller;
  const motivo = reason.trim();
  if (!motivo) throw invalid("Informe o motivo do cancelamento.", "reason");
  return changeOrder(
    context,
    id,
    (stored) => {
      // Cancelled already, by an earlier call.
      if (stored.situacao === "CANCELADO") return stored;
      const label = documentLabel(stored);
      if (stored.situacao === "USADO EM MESCLAGEM")
        throw invalid(`${label} foi usado em uma mesclagem. Cancele o documento que resultou dela.`);
      demandLeast(context, { ...stored, situacao: "CANCELADO" }, stored);
      demandAnswered(stored);
      const brought = broughtPayments(stored);
      const own: PedidoJson = {
        ...stored,
        pagamentos: stored.pagamentos?.filter((payment) => !brought.has(payment.id)),
      };
      const order = stepsOf("cancel", stored).reduce((result, prepare) => prepare(context, result, motivo), own);
      const [note] = sentNotes(order);
      if (note) throw new Refusal(409, "NOTA_VALIDA", `${label} tem a ${note} emitida. Cancele a nota antes.`);
      const now = new Date().toISOString();
      const cancelled: PedidoJson = {
        ...order,
        situacao: "CANCELADO",
        cancelamentoMotivo: motivo,
        cancelamentoUsuarioId: user?.id,
        cancelamentoUsuarioNome: user?.name,
        dataHoraCancelamento: now,
        // What payment methods gave off goes with their payments: a copy, or a contract's next month, is paid anew.
        descontoValor: fromCents(sellersDiscount(order)),
        pagamentos: order.pagamentos?.map((payment) =>
          isStanding(payment) ? cancelledPayment(context, payment, motivo) : payment,
        ),
      };
      const { nome, artigo } = documentType(order.tipo);
      return withEvent(context, cancelled, "PEDIDO_EVENT_TYPE_CANCELED", `${nome} cancelad${artigo}: ${motivo}`);
    },
    { action: "UPDATE", right },
  );
}
