/**
 * What is done with one sales document, named by its id. Each call answers with the document as it then stands, and puts
 * it nowhere: `PedidoService` takes it into the form that is open, a till issues the note of the last sale while the next
 * one is being entered.
 */
import type { ConsumptionControlJson } from "#schema/config/sales_pb.js";
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import type { CancelPedidoResponseJson, OrcamentoItemSerialJson } from "#schema/pedido/service_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, TipoMovimentacaoJson } from "#schema/pedido/pedido_pb.js";
import type { ResponseJson as ReportAnswer } from "#schema/report/report_pb.js";
import { insisting } from "@/core/dialogs/answering";
import { type ErrorRecord, errorRecord } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import type { ServiceTransport } from "@/core/services/ServiceTransport";
import type { OwnNote, SaleNote } from "@/modules/nfe/shared/noteKinds";
import { tellDebts } from "@/modules/nfe/shared/tellDebts";
import { askingForCount } from "@/modules/stock/shared/countedBefore";
import { noteOn } from "./notes";
import { dueFee, feeMembers } from "./serviceFee";

type Server = Pick<ServiceTransport, "call">;

export type OrderLine = PedidoProdutoJson | PedidoServicoJson;

interface Issuing {
  /** Another recipient than the document's customer. */
  personId?: string;
  /** The note is made, and not sent. */
  isDraft?: boolean;
  timeout?: number;
}

interface Printing {
  layout?: string;
  hasParts?: boolean;
  hasMeasures?: boolean;
  hasImages?: boolean;
}

export function orderCalls(server: Server) {
  /** Idempotency keys by action and document, so that a retry after a lost answer does nothing twice. */
  const once = new OnceKeys();
  /** What was said of a stock count before a sale's note was cancelled. */
  const counted = new Map<string, { countedBefore: boolean }>();
  const read = async (id: string): Promise<PedidoJson> =>
    (await server.call(calls.get, { id }, { skipDedup: true })).pedido ?? {};

  return {
    read,

    // --- Its notes

    /** Issues one note for these documents. */
    async issueNote(ids: string | string[], tipo: SaleNote, { personId = "", isDraft, timeout }: Issuing = {}) {
      const all = [ids].flat();
      const request = { ids: all, tipo, pessoaId: personId, apenasGerar: Boolean(isDraft) };
      try {
        const answer = await insisting("NOTA_IGUAL", { title: "Nota já emitida?", yes: "Emitir mais uma" }, (maisUma) =>
          server.call(calls.enviaNFe, { ...request, maisUma }, { skipDedup: true, ...(timeout && { timeout }) }),
        );
        tellDebts(answer.aviso ?? "");
        return answer.pedido;
      } catch (failure) {
        if (tipo === "nfse" || (failure as ErrorRecord).code !== "NO_RESPONSE") throw failure;
        // If the answer was lost, the document tells whether the note was issued.
        const order = await read(all[0]);
        if (!noteOn(order, tipo).id) throw failure;
        return order;
      }
    },
    linkNote: async (id: string, nfeId: string, nfeTipo: string): Promise<PedidoJson> =>
      (await server.call(calls.vinculoNfManual, { id, nfeId, nfeTipo })).pedido!,
    /** The printed note, as data of its layout or as a finished page. */
    printNote: async (id: string, tipo: OwnNote): Promise<ReportAnswer> =>
      (await server.call(calls.dfeDanfe, { id, tipo })).response ?? {},
    /** The PDF as base64 text. */
    async receiptPdf(id: string): Promise<string> {
      const { response } = await server.call(calls.dfeDanfe, { id, tipo: "nfce", format: "DANFE_FORMAT_PDF" });
      if (!response?.pdfBase64) throw errorRecord("A NFC-e não tem um PDF para imprimir.");
      return response.pdfBase64;
    },

    // --- On paper and to the customer

    print: async (ids: string[], { layout = "", hasParts, hasMeasures, hasImages }: Printing = {}) =>
      (
        await server.call(calls.printPedido, {
          ids,
          modelo: layout,
          mostraComposicao: Boolean(hasParts),
          mostraMedidas: Boolean(hasMeasures),
          incluirImagens: Boolean(hasImages),
        })
      ).response ?? {},
    sendReminder: (id: string) => server.call(calls.sendReminder, { id }, { once: once.ofMessage("reminder", id) }),
    askReview: (id: string) => server.call(calls.sendReviewEmail, { id }, { once: once.ofMessage("review", id) }),

    // --- What becomes of it

    /**
     * Fails where the cancellation would, before a note or a card payment is cancelled for good. A supervisor whose consent
     * is needed gives it here.
     */
    mayCancel: (id: string, reason?: string): Promise<CancelPedidoResponseJson> =>
      askingForCount((answer) => {
        if (answer) counted.set(id, answer);
        return server.call(calls.cancel, { id, reason, onlyCheck: true, ...answer });
      }),
    mayCancelPayment: (parentId: string, paymentId: string, reason: string) =>
      server.call(calls.cancelPayment, { parentId, paymentId, reason, onlyCheck: true }),
    cancel: async (id: string, reason?: string): Promise<PedidoJson> =>
      (await askingForCount((answer = counted.get(id)) => server.call(calls.cancel, { id, reason, ...answer })))
        .pedido!,
    copy: (id: string, { useCurrentPrices = false, reason = "" } = {}) =>
      server.call(calls.clone, { id, reason, useCurrentPrices }, { once: once.of("copy", id) }),
    /** Gives these lines the price that their list has now. */
    sellAsListed: async (id: string, lines: readonly OrderLine[]): Promise<PedidoJson> =>
      (await server.call(calls.sellAsListed, { id, lineIds: lines.map((line) => line.id!) })).pedido!,
    /** What was for once leaves the copy of that sale. */
    takeGifts: async (id: string, gifts: string[]): Promise<PedidoJson> =>
      (await server.call(calls.takeGifts, { id, gifts })).pedido!,
    /** The document that a quote becomes. */
    async convert(id: string, type?: TipoMovimentacaoJson, itensSerial: OrcamentoItemSerialJson[] = []) {
      const request = { id, ...(type && { type }), ...(itensSerial.length && { itensSerial }) };
      return (await server.call(calls.generateFromOrcamento, request, { once: once.of("convert", id, type) })).pedido!;
    },
    /** The document that the quote would become, at today's prices. */
    priceToday: async (id: string, type?: TipoMovimentacaoJson): Promise<PedidoJson> =>
      (await server.call(calls.generateFromOrcamento, { id, ...(type && { type }), onlyCheck: true })).pedido!,
    setStage: (id: string, acompanhamentoId: string, code = "") =>
      server.call(calls.setAcompanhamento, { id, acompanhamentoId, code }),
    /** The customer has received it; a second confirmation leaves the first as it is. */
    confirmReceipt: async (id: string): Promise<PedidoJson> =>
      (await server.call(calls.confirmOrderReceipt, { id })).pedido!,
    /** The page on which the customer confirms it himself. */
    receiptLink: async (id: string): Promise<string> => (await server.call(calls.getReceiptLink, { id })).url!,
    /** Takes the customer's data from the register anew. */
    syncCustomer: async (id: string): Promise<PedidoJson> =>
      (await server.call(calls.sincronizaPessoa, { id })).pedido!,
    /** A table's order with the service fee that is due with its payment. */
    async withFee(order: PedidoJson, consumo?: ConsumptionControlJson): Promise<PedidoJson> {
      const percent = dueFee(order, consumo);
      if (!percent) return order;
      const updateMask = { paths: ["acrescimo_percentual", "acrescimo_fixo", "acrescimo_valor"] };
      return (await server.call(calls.update, { id: order.id, pedido: feeMembers(order, percent), updateMask }))
        .pedido!;
    },
    effectuatePayments: async (parentId: string): Promise<PedidoJson> =>
      (await server.call(calls.effectuatePayments, { parentId })).pedido!,
  };
}
