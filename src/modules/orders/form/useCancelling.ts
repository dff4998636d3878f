/** Cancelling a sale with its notes and payments, or one of its payments. */
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { $confirm, $showMessage } from "@/core/dialogs";
import { tell } from "@/core/dialogs/useWork";
import { formataDinheiro } from "@/core/format/numbers";
import { fromCents } from "@/core/money/money";
import { getErrorMessage, isRefusal, isRejection, saying } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { broughtPayments } from "../shared/merge";
import { goodsNoteOn, type NoteOn, notesOn } from "../shared/notes";
import { wantsReturn } from "../shared/wantsReturn";
import { orTell } from "../shared/orTell";
import { isCash, keptCents } from "../shared/totals";
import type { OrderBase } from "./base";

export function useCancelling({ service, frame, state, names, reload, stored }: OrderBase, openReturn?: () => unknown) {
  /** Card transactions that the terminal has undone: a second try must not ask it again. */
  const refunded = new Set<string>();
  const hasReceipt = ({ cartaoComprovante, situacao }: PedidoPagamentoJson) =>
    Boolean(cartaoComprovante) && situacao !== "CANCELADO" && !refunded.has(cartaoComprovante!);

  /** The terminal gave the money back in an earlier try, of which the sale never heard. */
  function unlessDone(failure: unknown) {
    if (!getErrorMessage(failure).includes("já foi cancelada")) throw failure;
  }

  async function refundAtTerminal(payments: PedidoPagamentoJson[]) {
    for (const payment of payments) {
      if (!hasReceipt(payment)) continue;
      await orTell(
        "Cancelamento de transação TEF",
        () => new CorvaneService().cancelaTransacaoTef(payment).catch(unlessDone),
        (reason) => `Erro ao tentar cancelar a transação TEF no Corvane! ${reason}`,
      );
      refunded.add(payment.cartaoComprovante!);
    }
  }

  /** The terminal gives back the whole amount, also what it paid of other sales. */
  async function agreesForAll(sales: readonly string[]) {
    if (!sales.length) return;
    const isOne = sales.length === 1;
    await $confirm(
      `O mesmo cartão pagou também ${sales.join(", ")}. A maquininha devolve o valor inteiro, e ${isOne ? "esse documento volta" : "esses documentos voltam"} a ficar em aberto.`,
      {
        title: "Cartão de várias vendas",
        type: "warning",
        confirmButtonText: "Cancelar o cartão inteiro",
        cancelButtonText: "Voltar",
      },
    );
  }

  async function cancelNote({ kind, id }: NoteOn, reason: string) {
    // The authority wants 15 characters at least.
    const motivoCancelamento = `Venda cancelada: ${reason}`;
    if (kind === "nfse") {
      const { NfseService } = await import("@/modules/nfse/shared/NfseService");
      const codigoCancelamento = "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO";
      await new NfseService().cancelar({ id, codigoCancelamento, motivoCancelamento });
    } else {
      const { noteCalls } = await import("@/modules/nfe/shared/noteCalls");
      await noteCalls(service, kind).cancel(id, motivoCancelamento);
    }
  }

  /**
   * A sale whose notes stand cannot be cancelled. They go first, before anybody gets money back; one question names them all,
   * with the other sales that stand on them.
   */
  async function cancelsNotes(reason: string, otherSales: readonly string[]) {
    const standing = notesOn(service.record).filter(
      ({ kind, situacao }) =>
        situacao === "AUTORIZADA" && useAppStore().hasPermission(`${noteKinds[kind].permission}.cancela`),
    );
    if (!standing.length) return;
    const named = standing.map(
      ({ kind, numero }) => `a ${noteKinds[kind].nome} ${numero} (${kind === "nfse" ? "prefeitura" : "SEFAZ"})`,
    );
    const [{ kind, numero }] = standing as [NoteOn];
    const isOne = standing.length === 1;
    const question = isOne
      ? `A ${noteKinds[kind].nome} ${numero} desta venda também é cancelada na ${kind === "nfse" ? "prefeitura" : "SEFAZ"}, o que não pode ser desfeito.`
      : `Com a venda também são canceladas ${named.join(" e ")}, o que não pode ser desfeito.`;
    const left = otherSales.length
      ? ` ${isOne ? "Ela" : "Uma delas"} também é a nota de ${otherSales.join(", ")}, que ${otherSales.length === 1 ? "fica" : "ficam"} sem nota.`
      : "";
    await $confirm(question + left, {
      title: isOne ? `Cancelar venda e ${noteKinds[kind].nome}` : "Cancelar venda e notas",
      type: "warning",
      confirmButtonText: isOne ? "Cancelar as duas" : "Cancelar a venda e as notas",
      cancelButtonText: "Voltar",
    });
    for (const note of standing) await orTell("Nota não cancelada", () => cancelNote(note, reason));
  }

  async function mayCancel(reason?: string) {
    try {
      return await orTell(names.value.tituloCancelamento, () => service.orders.mayCancel(service.record.id!, reason));
    } catch (failure) {
      if (isRefusal(failure, "DONE_BY_OTHER")) await showAsItStands();
      throw failure;
    }
  }

  /** Nobody is asked for a reason, nor told what goes back to the customer, where the sale can't be cancelled. */
  async function abrirCancelamento() {
    const isAllowed = await mayCancel().then(
      () => true,
      () => false,
    );
    if (isAllowed) state.mostraCancelamento = true;
  }

  async function cancelarPedido(reason: string) {
    const { otherSales = [], sameCard = [] } = await mayCancel(reason);
    await agreesForAll(sameCard);
    await cancelsNotes(reason, otherSales);
    // The cancelled notes have renewed the record meanwhile.
    const payments = ownPayments();
    const temTransacaoTef = payments.some(({ cartaoComprovante }) => cartaoComprovante);
    await refundAtTerminal(payments);
    await cancelaPedidoSistema(reason);
    if (!temTransacaoTef) await frame()?.find?.();
  }

  const ownPayments = () => {
    const brought = broughtPayments(service.record);
    return (service.record.pagamentos ?? []).filter((payment) => !brought.has(payment.id));
  };

  /** Cash of sales whose cancellation was asked for. */
  const owed = new Map<string, number>();
  /** After a lost answer the sale comes back as cancelled, with no payment on it: its customer gets his money all the same. */
  function cashToReturn(): number {
    const { record } = service;
    const { id = "", situacao } = record;
    const cash = ownPayments()
      .filter(isCash)
      .reduce((sum, payment) => sum + keptCents(record, payment), 0);
    if (situacao !== "CANCELADO") owed.set(id, cash);
    return owed.get(id) ?? cash;
  }

  async function cancelaPedidoSistema(reason: string) {
    const { record } = service;
    const cash = cashToReturn();
    const refund = cash
      ? { text: ` Devolva ${formataDinheiro(fromCents(cash))} em dinheiro ao cliente.`, time: 10_000 }
      : undefined;
    const title = names.value.tituloCancelamento;
    await orTellRefusal(title, () =>
      saying(service.record, { cancelamentoMotivo: reason }, () => service.cancelarPedido(record.id)),
    );
    const { nomeDocumento, documentoArtigo } = names.value;
    const what = record.tipo === "TIPO_CONTRACT" ? "Ciclo cancelado" : `${nomeDocumento} cancelad${documentoArtigo}`;
    $showMessage({
      title,
      type: "success",
      message: `${what} com sucesso!${refund?.text ?? ""}`,
      time: refund?.time,
    });
  }

  async function showAsItStands() {
    state.mostraCancelamento = false;
    await reload();
  }

  /** After a rejection by the authority, or the work of a colleague, the document is shown as it stands. */
  async function orTellRefusal(title: string, step: () => Promise<unknown>) {
    try {
      await stored(step);
    } catch (failure) {
      if (isRejection(failure) || isRefusal(failure, "DONE_BY_OTHER")) await showAsItStands();
      tell("notice", title, failure);
      throw failure;
    }
    state.mostraCancelamento = false;
  }

  async function cancelarPagamentoItem({ motivo, transacao }: { motivo: string; transacao: PedidoPagamentoJson }) {
    const hasNote = openReturn && goodsNoteOn(service.record)?.situacao === "AUTORIZADA";
    if ((hasReceipt(transacao) || hasNote) && transacao.situacao !== "LANCADO") {
      const { sameCard = [], devolucaoAntes } = await orTell("Cancelamento de pagamento", () =>
        service.orders.mayCancelPayment(service.record.id!, transacao.id!, motivo),
      );
      if (openReturn && devolucaoAntes && (await wantsReturn(devolucaoAntes))) return void openReturn();
      if (hasReceipt(transacao)) await agreesForAll(sameCard);
    }
    await refundAtTerminal([transacao]);
    await cancelaPagamentoSistema(motivo, transacao);
  }

  /** A payment that is not effective yet goes without a trace. */
  async function cancelaPagamentoSistema(motivo: string, transacao: PedidoPagamentoJson) {
    const payments = service.pagamentosSchema;
    payments.setRecord(transacao);
    if (transacao.situacao === "LANCADO") {
      await orTellRefusal("Exclusão de pagamento", () => payments.deletarPagamento());
      $showMessage({ title: "Exclusão de pagamento", type: "success", message: "Pagamento excluído com sucesso!" });
    } else {
      await orTellRefusal("Cancelamento de pagamento", () => payments.cancelarPagamento(motivo));
      $showMessage({
        title: "Cancelamento de pagamento",
        type: "success",
        message: "Pagamento cancelado com sucesso!",
      });
    }
  }

  return { abrirCancelamento, cancelarPedido, cancelarPagamentoItem };
}
