/** Receiving payments: for the open document, or for several that are chosen in the list. */
import { computed, watch } from "vue";
import type { AddPaymentResponseJson } from "#schema/pedido/service_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { formataDinheiro } from "@/core/format/numbers";
import { getErrorMessage, hasErrorCode, messageListOf } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { useConfigStore } from "@/core/stores/config";
import { unprescribed } from "@/modules/tax/shared/farmaciaOpcoes";
import { orTell } from "../shared/orTell";
import { enteredProblem } from "../shared/payments";
import type { PaymentEntry } from "../shared/PedidoService";
import type { OrderBase } from "./base";

interface Options {
  /** Rows chosen in the list. */
  selected: () => PedidoJson[];
  /** Whether all that was entered has arrived; false: the user was told what has not. */
  settled?: () => Promise<boolean>;
  /** Prints the open document. */
  imprimir?: () => unknown;
}

export function useReceiving(
  { service, frame, state, names, reload, announceClosed, stored }: OrderBase,
  { selected, settled, imprimir }: Options,
) {
  const recebimentoMultiplo = computed(() => state.recebeDaListagem && state.pedidosParaReceber.length > 1);

  /** The till has asked for its prescriptions by then; here the medicine may be paid for before somebody has seen them. */
  function goesWithoutPrescription(medicines: readonly string[]): Promise<boolean> {
    const text = `Falta a receita de ${[...new Set(medicines)].join(", ")}. Preencha-a no pedido, em Receita, antes de entregar.`;
    const options = { confirmButtonText: "Receber sem ela", cancelButtonText: "Voltar", type: "warning" as const };
    return agrees($confirm(text, "Medicamento com receita", options));
  }

  async function abrirPagamento(semEfetivar = false) {
    const refuse = (text: string) => void $alert({ title: "Pagamento", text, icon: "warning" });
    if (state.recebeDaListagem && !state.pedidosParaReceber.length) {
      return refuse(
        `Selecione na listagem ${names.value.nomeDocumentoPlural.toLowerCase()} PENDENTES com saldo a receber.`,
      );
    }
    const problem = state.recebeDaListagem && state.pedidosParaReceber.map(enteredProblem).find(Boolean);
    if (problem) return refuse(problem);
    if (semEfetivar && recebimentoMultiplo.value)
      return refuse("O lançamento sem efetivação financeira só vale para um documento por vez.");
    const medicines = (state.recebeDaListagem ? state.pedidosParaReceber : [service.record]).flatMap(unprescribed);
    if (medicines.length && !(await goesWithoutPrescription(medicines))) return;
    state.skipFinancialPostings = semEfetivar;
    state.mostraPagamento = true;
  }

  /** Payment of what is chosen in the list. */
  async function receberDaListagem() {
    const open = selected().filter(({ situacao, divida }) => situacao === "PENDENTE" && Number(divida) > 0);
    const ready = await withFees(open).catch(tellRefusal);
    if (typeof ready === "string") return;
    state.recebeDaListagem = true;
    state.pedidosParaReceber = ready;
    abrirPagamento();
  }

  /** The orders as they are paid: tables with their service fee. */
  const withFees = (orders: readonly PedidoJson[]): Promise<PedidoJson[]> =>
    Promise.all(orders.map((order) => service.orders.withFee(order, useConfigStore().config?.vendas?.consumo)));

  async function receberAberto(semEfetivar = false) {
    if (settled && !(await settled())) return;
    state.recebeDaListagem = false;
    state.pedidosParaReceber = [];
    const { record } = service;
    const [ready] = await withFees([record]).catch(() => [record]);
    // Another document may have been opened meanwhile.
    if (service.record.id !== record.id) return;
    if (ready !== record) await stored(async () => service.take(ready!));
    abrirPagamento(semEfetivar);
  }

  const chosenIds = () => (state.recebeDaListagem ? state.pedidosParaReceber.map(({ id }) => id!) : []);

  function tellRefusal(failure: unknown): string {
    const list = (messageListOf(failure) ?? []).map((entry) =>
      typeof entry === "string" ? entry : getErrorMessage(entry),
    );
    const text = list.length ? list.join(" • ") : getErrorMessage(failure);
    void $alert({ title: "Pagamento", text, icon: "error" });
    return text;
  }

  /** Has the server check the payments before a card is charged. */
  async function conferePagamento(payments: PaymentEntry[], semEfetivar = false) {
    try {
      await stored(() => service.conferePagamento(payments, semEfetivar, chosenIds()));
    } catch (failure) {
      tellRefusal(failure);
      throw failure;
    }
  }

  async function addPagamento(payments: PaymentEntry[], semEfetivar = false) {
    const ids = chosenIds();
    try {
      const answer = await stored(() => service.addPagamento(payments, semEfetivar, ids));
      if (ids.length) {
        const { troco = 0 } = answer as AddPaymentResponseJson;
        const change = Number(troco) > 0 ? ` Troco: ${formataDinheiro(troco)}` : "";
        $showMessage({ title: "Pagamento", type: "success", message: `Pagamento registrado.${change}` });
      } else if ((answer as PedidoJson).situacao === "FECHADO") announceClosed();
      return answer;
    } catch (failure) {
      const text = tellRefusal(failure);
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
    await orTell(
      "Pagamento",
      () => stored(() => service.effectuatePayments()),
      (reason) => `Falha ao efetivar pagamentos: ${reason}`,
    );
    $showMessage({ title: "Pagamento", type: "success", message: "Pagamentos efetivados com sucesso!" });
  }

  async function vendaFinalizada() {
    state.mostraPagamento = false;
    if (useConfigStore().config?.vendas?.perguntaImprimirPosVenda && imprimir) {
      const question = `Imprimir ${names.value.nomeDocumento}?`;
      const options = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "question" as const };
      if (await agrees($confirm(question, question, options))) await imprimir();
    }
    await reload();
  }

  /** The payment dialog is done. What closed the sale has been announced by then. */
  async function onPagamentoConcluido() {
    if (state.recebeDaListagem) {
      state.mostraPagamento = false;
      await frame()?.find?.();
    } else if (service.record.situacao === "FECHADO") await vendaFinalizada();
    else {
      // The window would propose the rest in cash, and whoever took a deposit would press "Finalizar" once more.
      state.mostraPagamento = false;
      if (state.skipFinancialPostings) return;
      const message = `Pagamento registrado. Falta pagar ${formataDinheiro(service.record.divida)}.`;
      $showMessage({ title: "Pagamento", type: "success", message });
    }
  }

  return {
    recebimentoMultiplo,
    abrirPagamento,
    receberDaListagem,
    receberAberto,
    conferePagamento,
    addPagamento,
    effectuatePayments,
    vendaFinalizada,
    onPagamentoConcluido,
  };
}
