/**
 * What is done with the open document, with its questions and messages: for the order form and for the point of sale,
 * which brings its own ways of finishing a sale.
 */
import { computed, reactive, watch } from "vue";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { AddPaymentResponseJson } from "#schema/pedido/service_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { formataDinheiro } from "@/core/format/numbers";
import { fromCents, round, toCents } from "@/core/money/money";
import { getErrorMessage, hasErrorCode, isRejection, messageListOf } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { tellNewPrices } from "./newPrices";
import { type NoteOn, notesOn } from "./notes";
import type { PaymentEntry, PedidoService } from "./PedidoService";
import { isCash, keptCents } from "./totals";

/** The frame of the register screen; the point of sale has none. */
export interface OrderFrame {
  find?: () => unknown;
  loadRecords?: () => unknown;
  consultaRegistros?: (page: number) => unknown;
  formDetail?: { absorb: (step: () => unknown) => Promise<void> };
}

export interface OrderFormOptions {
  service: PedidoService;
  frame: () => OrderFrame | null | undefined;
  /** Rows chosen in the list. */
  selected?: () => PedidoJson[];
  /** Whether all that was entered has arrived; false: the user was told what has not. */
  settled?: () => Promise<boolean>;
  /** Prints the open document. */
  imprimir?: () => unknown;
  /** Ends a sale that was closed outside the frame, at the point of sale. */
  finalizaPedidoComNfce?: () => unknown;
}

const DECIMALS = 3;

export function useOrderForm({
  service,
  frame,
  selected = () => [],
  settled,
  imprimir,
  finalizaPedidoComNfce,
}: OrderFormOptions) {
  const state = reactive({
    mostraPagamento: false,
    mostraCancelamento: false,
    /** Payments are taken for documents chosen in the list. */
    recebeDaListagem: false,
    skipFinancialPostings: false,
    pedidosParaReceber: [] as PedidoJson[],
    descontoP: 0,
    acrescimoP: 0,
  });
  const names = computed(() => service.getFormConfig());
  const recebimentoMultiplo = computed(() => state.recebeDaListagem && state.pedidosParaReceber.length > 1);
  const closedTitle = () => `${names.value.nomeDocumento} Fechad${names.value.documentoArtigo}!`;
  const announceClosed = () => $showMessage({ title: closedTitle(), type: "success", message: "" });
  const reload = () => frame()?.loadRecords?.();

  /** Runs a step whose answer the server already holds, so that it is no unsaved change. */
  async function stored<Result>(step: () => Promise<Result>): Promise<Result> {
    const detail = frame()?.formDetail;
    // A new document is stored by the frame itself, which then knows that it is no longer new.
    if (!detail || !service.record.id) return step();
    let result!: Result;
    await detail.absorb(async () => (result = await step()));
    return result;
  }

  function onLoadRecord() {
    const { valorSubtotal, descontoValor, acrescimoValor } = service.record;
    const percent = (value: unknown) =>
      Number(valorSubtotal) > 0 ? round((Number(value ?? 0) / Number(valorSubtotal)) * 100, DECIMALS) : 0;
    state.descontoP = percent(descontoValor);
    state.acrescimoP = percent(acrescimoValor);
  }

  // --- Customer

  async function setPessoa(person: PersonJson) {
    const before = service.record.valorSubtotal;
    try {
      await stored(() => service.setPessoa(person));
      tellNewPrices(service, before);
    } catch (failure) {
      $showMessage({
        title: "Erro ao informar cliente.",
        type: "error",
        message: `ERRO: ${getErrorMessage(failure)}`,
        messageList: messageListOf(failure),
      });
      if (service.record.id) await reload();
      else service.record.pessoa = service.getModel().pessoa;
    }
  }

  async function sincronizaPessoa() {
    try {
      await stored(() => service.sincronizaPessoa());
      $showMessage({
        title: "Sincronizar pessoa",
        type: "success",
        message: "Dados da pessoa atualizados a partir do cadastro.",
      });
    } catch (failure) {
      $showMessage({
        title: "Sincronizar pessoa",
        type: "error",
        message: getErrorMessage(failure),
        messageList: messageListOf(failure),
      });
    }
  }

  // --- Payments

  function abrirPagamento(semEfetivar = false) {
    const refuse = (text: string) => void $alert({ title: "Pagamento", text, icon: "warning" });
    if (state.recebeDaListagem && !state.pedidosParaReceber.length) {
      return refuse(
        `Selecione na listagem ${names.value.nomeDocumentoPlural.toLowerCase()} PENDENTES com saldo a receber.`,
      );
    }
    if (semEfetivar && recebimentoMultiplo.value)
      return refuse("O lançamento sem efetivação financeira só vale para um documento por vez.");
    state.skipFinancialPostings = semEfetivar;
    state.mostraPagamento = true;
  }

  /** Payment of what is chosen in the list. */
  function receberDaListagem() {
    state.recebeDaListagem = true;
    state.pedidosParaReceber = selected().filter(
      ({ situacao, divida }) => situacao === "PENDENTE" && Number(divida) > 0,
    );
    abrirPagamento();
  }

  async function receberAberto(semEfetivar = false) {
    if (settled && !(await settled())) return;
    state.recebeDaListagem = false;
    state.pedidosParaReceber = [];
    abrirPagamento(semEfetivar);
  }

  async function addPagamento(payments: PaymentEntry[], semEfetivar = false) {
    const ids = state.recebeDaListagem ? state.pedidosParaReceber.map(({ id }) => id!) : [];
    try {
      const answer = await stored(() => service.addPagamento(payments, semEfetivar, ids));
      if (ids.length) {
        const { troco = 0 } = answer as AddPaymentResponseJson;
        const change = Number(troco) > 0 ? ` Troco: ${formataDinheiro(troco)}` : "";
        $showMessage({ title: "Pagamento", type: "success", message: `Pagamento registrado.${change}` });
      } else if ((answer as PedidoJson).situacao === "FECHADO") announceClosed();
      return answer;
    } catch (failure) {
      const list = (messageListOf(failure) ?? []).map((entry) =>
        typeof entry === "string" ? entry : getErrorMessage(entry),
      );
      const text = list.length ? list.join(" • ") : getErrorMessage(failure);
      void $alert({ title: "Pagamento", text, icon: "error" });
      if (hasErrorCode(failure, "NO_RESPONSE")) unanswered = { text, ids: payments.map(({ paymentId }) => paymentId) };
      throw failure;
    }
  }

  /** Payments that got no answer in time may come with the order later: then the box must not ask for another try. */
  let unanswered: { text: string; ids: (string | undefined)[] } | undefined;
  watch(
    () => service.record.pagamentos?.map(({ id }) => id),
    (stored = []) => {
      if (!unanswered?.ids.every((id) => stored.includes(id))) return;
      const box = useAlertStore();
      if (box.message === unanswered.text) box.close();
      unanswered = undefined;
    },
  );

  async function effectuatePayments() {
    try {
      await stored(() => service.effectuatePayments());
      $showMessage({ title: "Pagamento", type: "success", message: "Pagamentos efetivados com sucesso!" });
    } catch (failure) {
      $showMessage({
        title: "Pagamento",
        type: "error",
        message: `Falha ao efetivar pagamentos: ${getErrorMessage(failure)}`,
      });
      throw failure;
    }
  }

  async function vendaFinalizada() {
    state.mostraPagamento = false;
    if (useConfigStore().config?.vendas?.perguntaImprimirPosVenda && imprimir) {
      const answer = await $confirm(
        `Imprimir ${names.value.nomeDocumento}?`,
        `Imprimir ${names.value.nomeDocumento}?`,
        { confirmButtonText: "Sim", cancelButtonText: "Não", type: "question" },
      ).catch(() => "cancel");
      if (answer === "confirm") await imprimir();
    }
    await reload();
  }

  /** The payment dialog is done. What closed the sale has been announced by then. */
  async function onPagamentoConcluido() {
    if (state.recebeDaListagem) {
      state.mostraPagamento = false;
      await frame()?.find?.();
    } else if (service.record.situacao === "FECHADO") await vendaFinalizada();
    else if (state.skipFinancialPostings) state.mostraPagamento = false;
  }

  // --- Discount and surcharge on the whole document

  async function applyAmounts(changes: PedidoJson, failed: string) {
    const before = Object.fromEntries(
      Object.keys(changes).map((name) => [name, service.record[name as keyof PedidoJson]]),
    );
    Object.assign(service.record, changes);
    try {
      await stored(() => service.save() as Promise<unknown>);
      onLoadRecord();
    } catch (failure) {
      Object.assign(service.record, before);
      onLoadRecord();
      $showMessage({
        title: failed,
        type: "error",
        message: `${failed}: ${getErrorMessage(failure)}`,
        messageList: messageListOf(failure),
      });
      throw failure;
    }
    if (service.record.situacao !== "FECHADO") return;
    state.mostraPagamento = false;
    announceClosed();
    if (!frame()) await finalizaPedidoComNfce?.();
  }

  const aplicaDesconto = (value: number) =>
    applyAmounts({ descontoValor: fromCents(toCents(value)) }, "Erro ao aplicar desconto");

  function aplicaAcrescimo(value: number) {
    const subtotal = Number(service.record.valorSubtotal ?? 0);
    const percent = subtotal > 0 ? { acrescimoPercentual: round((value / subtotal) * 100, DECIMALS) } : {};
    return applyAmounts({ acrescimoValor: fromCents(toCents(value)), ...percent }, "Erro ao aplicar acréscimo");
  }

  const aplicaFrete = (value: number) =>
    applyAmounts({ valorFrete: fromCents(toCents(value)) }, "Erro ao aplicar frete");

  /** The code that the customer brings; an empty one takes the coupon away. */
  const aplicaCupom = (code: string) =>
    applyAmounts({ cupomCodigo: code.trim().toUpperCase() }, "Erro ao aplicar cupom");

  // --- Cancelling

  /** Card transactions that the terminal has undone: a second try must not ask it again. */
  const refunded = new Set<string>();
  const hasReceipt = ({ id = "", cartaoComprovante, situacao }: PedidoPagamentoJson) =>
    Boolean(cartaoComprovante) && situacao !== "CANCELADO" && !refunded.has(id);

  async function refundAtTerminal(payments: PedidoPagamentoJson[]) {
    for (const payment of payments.filter(hasReceipt)) {
      try {
        await new CorvaneService().cancelaTransacaoTef(payment);
        refunded.add(payment.id!);
      } catch (failure) {
        const message = `Erro ao tentar cancelar a transação TEF no Corvane! ${getErrorMessage(failure)}`;
        $showMessage({ title: "Cancelamento de transação TEF", type: "error", message });
        throw failure;
      }
    }
  }

  /** A sale whose notes stand cannot be cancelled. They go first, before anybody gets money back; one question names them all. */
  async function cancelsNotes(reason: string) {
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
    await $confirm(question, {
      title: isOne ? `Cancelar venda e ${noteKinds[kind].nome}` : "Cancelar venda e notas",
      type: "warning",
      confirmButtonText: isOne ? "Cancelar as duas" : "Cancelar a venda e as notas",
      cancelButtonText: "Voltar",
    });
    for (const { kind, id } of standing) {
      if (kind === "nfse") {
        const { NfseService } = await import("@/modules/nfse/shared/NfseService");
        await new NfseService().cancelar({
          id,
          codigoCancelamento: "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO",
          motivoCancelamento: `Venda cancelada: ${reason}`,
        });
        continue;
      }
      const { noteCalls } = await import("@/modules/nfe/shared/noteCalls");
      // The authority wants 15 characters at least.
      await noteCalls(service, kind).cancel(id, `Venda cancelada: ${reason}`);
    }
  }

  async function cancelarPedido(reason: string) {
    try {
      await service.mayCancel(reason);
    } catch (failure) {
      $showMessage({
        title: "Cancelamento de pedido",
        type: "error",
        message: getErrorMessage(failure),
        messageList: messageListOf(failure),
      });
      throw failure;
    }
    try {
      await cancelsNotes(reason);
    } catch (failure) {
      if (failure !== "cancel")
        $showMessage({ title: "Nota não cancelada", type: "error", message: getErrorMessage(failure) });
      throw failure;
    }
    // The cancelled notes have renewed the record meanwhile.
    const payments = service.record.pagamentos ?? [];
    const temTransacaoTef = payments.some(({ cartaoComprovante }) => cartaoComprovante);
    await refundAtTerminal(payments);
    await cancelaPedidoSistema(reason);
    if (!temTransacaoTef) await frame()?.find?.();
  }

  async function cancelaPedidoSistema(reason: string) {
    const { record } = service;
    const cash = (record.pagamentos ?? []).filter(isCash).reduce((sum, payment) => sum + keptCents(record, payment), 0);
    const refund = cash
      ? { text: ` Devolva ${formataDinheiro(fromCents(cash))} em dinheiro ao cliente.`, time: 10_000 }
      : undefined;
    const title = names.value.tituloCancelamento;
    await orTellRefusal(title, () => {
      service.record.cancelamentoMotivo = reason;
      return service.cancelarPedido(record.id);
    });
    const { nomeDocumento, documentoArtigo } = names.value;
    $showMessage({
      title,
      type: "success",
      message: `${nomeDocumento} cancelad${documentoArtigo} com sucesso!${refund?.text ?? ""}`,
      time: refund?.time,
    });
  }

  /** After a rejection by the authority the document is shown as it stands. */
  async function orTellRefusal(title: string, step: () => Promise<unknown>) {
    try {
      await stored(step);
    } catch (failure) {
      if (isRejection(failure)) {
        state.mostraCancelamento = false;
        await reload();
      }
      $showMessage({ title, type: "error", message: getErrorMessage(failure), messageList: messageListOf(failure) });
      throw failure;
    }
    state.mostraCancelamento = false;
  }

  async function cancelarPagamentoItem({ motivo, transacao }: { motivo: string; transacao: PedidoPagamentoJson }) {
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

  // --- Copies

  /** True when the copy was made. */
  async function clonaPedido(place: "find" | "detail" = "detail"): Promise<boolean> {
    const { nomeDocumento: nome, documentoArtigo: artigo } = names.value;
    const question = `Clonar ${artigo === "a" ? "esta" : "este"} ${nome.toLowerCase()}?`;
    const answer = await $confirm(question, `Clonagem de ${nome}`, {
      confirmButtonText: "Sim",
      cancelButtonText: "Não",
      type: "info",
    }).catch(() => "cancel");
    if (answer !== "confirm") return false;
    try {
      const [row] = place === "find" ? selected() : [];
      if (row?.id) await service.orders.copy(row.id);
      else await stored(() => service.clonaPedido());
      $showMessage({ title: "Clonando pedido", type: "success", message: `${nome} clonad${artigo} com sucesso!` });
      if (place === "find") await frame()?.find?.();
      else onLoadRecord();
      return true;
    } catch (failure) {
      $showMessage({
        title: "Clonando pedido",
        type: "error",
        message: `${nome} não clonad${artigo} : ${getErrorMessage(failure)}`,
        messageList: messageListOf(failure),
      });
      return false;
    }
  }

  return {
    state,
    names,
    recebimentoMultiplo,
    stored,
    onLoadRecord,
    setPessoa,
    sincronizaPessoa,
    abrirPagamento,
    receberDaListagem,
    receberAberto,
    addPagamento,
    effectuatePayments,
    vendaFinalizada,
    onPagamentoConcluido,
    aplicaDesconto,
    aplicaAcrescimo,
    aplicaFrete,
    aplicaCupom,
    cancelarPedido,
    cancelarPagamentoItem,
    clonaPedido,
    enviarLembrete: async () => (await import("../sendReminder")).enviarLembrete(service, stored),
  };
}

export type OrderForm = ReturnType<typeof useOrderForm>;
