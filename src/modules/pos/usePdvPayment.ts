/** From what the payment dialog sends to the sale that is paid. */
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { tell, useWork } from "@/core/dialogs/useWork";
import { type ErrorDetail, type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import type { PaymentEntry, PedidoService } from "@/modules/orders/shared/PedidoService";
import type { usePdvFinish } from "./usePdvFinish";

interface Host {
  service: PedidoService;
  /** `mostraPagamento`: the dialog is open. */
  form: { state: { mostraPagamento: boolean } };
  state: { emiteNFceAutomaticamente: boolean; faltaCliente: boolean };
  finishing: ReturnType<typeof usePdvFinish>;
  settled: () => Promise<boolean>;
}

export function usePdvPayment({ service, form, state, finishing, settled }: Host) {
  function tellRefusal(failure: unknown): void {
    const { details } = ((failure as ErrorRecord).body ?? {}) as { details?: ErrorDetail[] };
    if (details?.some(({ metadata }) => metadata?.field === "pedido.pessoa")) {
      state.faltaCliente = true;
      form.state.mostraPagamento = false;
    }
    tell("notice", "Pedido não salvo", failure);
  }

  function finish(order: PedidoJson, methods?: Promise<PaymentMethodJson[]>): void {
    form.state.mostraPagamento = false;
    void finishing.abreGavetaSeRecebeuDinheiro(order);
    void finishing.finalizaPedidoComNfce(methods);
  }

  async function aplicaTabela(table: string, isOfMethod: boolean): Promise<void> {
    const { record } = service;
    const before = record.tabelaPreco;
    record.tabelaPreco = table;
    // A new sale stores the price table with its first item.
    if (!record.id) return service.syncBaseline();
    try {
      await service.aplicaTabelaPreco(isOfMethod);
    } catch (failure) {
      record.tabelaPreco = before;
      throw Object.assign(new Error(getErrorMessage(failure, "Não foi possível aplicar a tabela de preço")), {
        cause: failure,
      });
    }
  }

  return {
    /** Has the server check the payments before a card is charged. */
    async conferePagamento(payments: PaymentEntry[]): Promise<void> {
      try {
        await service.conferePagamento(payments);
      } catch (failure) {
        tellRefusal(failure);
        throw failure;
      }
    },

    /** Answers whether the sale is still open. A refusal reaches the payment dialog as well, which keeps what was typed. */
    async addPagamento(payments: PaymentEntry[]): Promise<boolean> {
      let order: PedidoJson;
      // Load the payment methods in parallel, so that the note need not wait for them.
      const methods = state.emiteNFceAutomaticamente
        ? finishing.methodsOf(payments.flatMap(({ id }) => id ?? [])).catch(() => [])
        : undefined;
      try {
        order = (await service.addPagamento(payments)) as PedidoJson;
      } catch (failure) {
        tellRefusal(failure);
        throw failure;
      }
      if (order.situacao !== "FECHADO") return true;
      finish(order, methods);
      return false;
    },

    /** Payments that were entered before have become effective, or those whose answer was lost have arrived. */
    onPagamentoConcluido(): void {
      if (service.record.situacao === "FECHADO" && form.state.mostraPagamento) finish(service.record);
    },

    aplicaTabelaDaForma: (table: string) => aplicaTabela(table, true),

    /** Chosen by hand, and not by a payment. */
    async escolheTabela(table: string): Promise<void> {
      if (await settled()) await useWork("Tabela de preço", "notice").run(() => aplicaTabela(table, false));
    },
  };
}
