/** What all parts of the order form share: the document, its frame, and what its dialogs show. */
import { computed, reactive } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $showMessage } from "@/core/dialogs";
import { round } from "@/core/money/money";
import type { PedidoService } from "../shared/PedidoService";

/** The frame of the register screen; the point of sale has none. */
export interface OrderFrame {
  find?: () => unknown;
  loadRecords?: () => unknown;
  consultaRegistros?: (page: number) => unknown;
  formDetail?: { absorb: (step: () => unknown) => Promise<void> };
}

export const DECIMALS = 3;

export function useOrderBase(service: PedidoService, frame: () => OrderFrame | null | undefined) {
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
  const reload = () => frame()?.loadRecords?.();

  function announceClosed() {
    const { nomeDocumento, documentoArtigo } = names.value;
    $showMessage({ title: `${nomeDocumento} Fechad${documentoArtigo}!`, type: "success", message: "" });
  }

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

  return { service, frame, state, names, reload, announceClosed, stored, onLoadRecord };
}

export type OrderBase = ReturnType<typeof useOrderBase>;
