/** What follows a sale that was paid at the counter: its drawer, its note and its paper, while the next one may begin. */
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { type CorvaneService, corvaneErrorMessage } from "@/core/connector/CorvaneService";
import { $showMessage } from "@/core/dialogs";
import { tell, useWork } from "@/core/dialogs/useWork";
import { during } from "@/core/services/waitText";
import { useAppStore } from "@/core/stores/app";
import { isLent } from "@/modules/orders/shared/lent";
import { goodsNoteOn } from "@/modules/orders/shared/notes";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { isEffective } from "@/modules/orders/shared/totals";
import { printRoll } from "@/modules/pos/printRoll";
import { imprimeNaImpressoraBluetooth, readReceiptPrinter } from "@/modules/pos/shared/receiptPrinter";
import type { OrderPrints } from "@/modules/pos/shared/useOrderPrints";
import { isOffline } from "@/modules/pos/shared/entryQueue";
// Loaded with the till: a part of the page that is fetched after a payment may meet a broken line.
import { FormaPagamentoService } from "@/modules/pos/shared/FormaPagamentoService";
import { awaitNote, forgetNote, type LateNote, sendLateNotes } from "./lateNotes";
import type { usePista } from "./usePista";

/**
 * In milliseconds, so one minute for a note to be issued.
 */
const NOTE_TIMEOUT = 60_000;

/**
 * What changes while a note is on its way comes as a function, so that printsReceipt and lastSale
 * answer for the moment of the call and not for the start.
 */
interface Host {
  service: PedidoService;
  state: { emiteNFceAutomaticamente: boolean; caixaSemSerie: boolean; finalizando: boolean };
  prints: OrderPrints;
  showPaper: (order: PedidoJson, name: string, open: () => void) => void;
  pista: Pick<ReturnType<typeof usePista>, "regraDoConvenio">;
  corvane: CorvaneService;
  /** A receipt comes out by itself. */
  printsReceipt: () => boolean;
  lastSale: () => PedidoJson | undefined;
  rememberSale: (order: PedidoJson) => void;
  /** Clears the screen for the next sale, unless the cashier is about to cancel this one. */
  makeRoom: (order: PedidoJson) => void;
}

/**
 * Two ways lead to a note. finalizaPedidoComNfce runs finish for the sale on screen, and
 * emiteNotasAtrasadas later hands the queued ones to issueLateNote. Both may end while another
 * sale is on screen, so they work on an order of their own and compare ids before they touch the
 * record or the last sale.
 */
export function usePdvFinish({
  service,
  state,
  prints,
  showPaper,
  pista,
  corvane,
  printsReceipt,
  lastSale,
  rememberSale,
  makeRoom,
}: Host) {
  const orgId = useAppStore().currentOrg.id;

  // Cancelled and failed payments do not count: a cancelled cash payment followed by a card leaves
  // the drawer shut.
  async function abreGavetaSeRecebeuDinheiro(order: PedidoJson) {
    const hasCash = order.pagamentos?.some(
      ({ tipoPagamento, situacao }) => tipoPagamento === "DINHEIRO" && situacao !== "CANCELADO" && situacao !== "FALHA",
    );
    if (hasCash && corvane.gavetaDinheiroLigada && corvane.suportado)
      await openDrawer("Venda concluída, mas a gaveta não abriu: ");
  }

  const abreGaveta = () => openDrawer("");
  // A drawer that does not open ends in a warning, not in a rejection, so the caller can go on
  // with the sale. The text in `before` tells that the sale itself went through.
  async function openDrawer(before: string) {
    await corvane
      .abreGaveta()
      .catch((failure: unknown) =>
        $showMessage({ title: "Gaveta", type: "warning", message: before + corvaneErrorMessage(failure) }),
      );
  }

  // Ids of the sales being finished. issueLateNote looks here too, so that a round for late notes
  // does not issue one for a sale that finish still has in hand.
  const finishing = new Set<string>();
  /** Finishes each sale once, without making the next one wait for this one's note. */
  async function finalizaPedidoComNfce(methods?: Promise<PaymentMethodJson[]>): Promise<void> {
    // Taken once, because service.record may be the next sale by the time the answers come.
    const order = service.record;
    if (finishing.has(order.id!)) return;
    finishing.add(order.id!);
    state.finalizando = !state.caixaSemSerie && state.emiteNFceAutomaticamente;
    // Cleans up after a failure as well, or the sale could not be finished again. With sales A and
    // B under way, the end of A leaves B in the set and finalizando stays true.
    await finish(order, methods).finally(() => {
      finishing.delete(order.id!);
      state.finalizando = finishing.size > 0;
    });
  }

  async function methodsOf(ids: string[]): Promise<PaymentMethodJson[]> {
    if (!ids.length) return [];
    return new FormaPagamentoService().crudList({ ids });
  }

  /** Payment methods may say that their sales need none. `asked`: those of the last payments. */
  async function pagamentosDispensamNfce(order: PedidoJson, asked?: Promise<PaymentMethodJson[]>): Promise<boolean> {
    // Two payments by method X and one by Y give the ids X and Y once each.
    const ids = [
      ...new Set((order.pagamentos ?? []).filter(isEffective).map(({ formaPagamentoId }) => formaPagamentoId!)),
    ];
    // Only methods that the caller has not already asked for are fetched: with X known and ids X
    // and Y, the call asks for Y.
    const known = (await asked) ?? [];
    const others = await methodsOf(ids.filter((id) => !known.some((method) => method.id === id)));
    const methods = [...known, ...others];
    // The sale goes without a note only if all its methods say so; X exempt and Y not means a
    // note, and a method that was not found counts as not exempt. The length check matters because
    // `every` is true for an empty list.
    return ids.length > 0 && ids.every((id) => methods.find((method) => method.id === id)?.naoEmiteNfce);
  }

  /** Services have a note of their own, what is lent or hired is not sold, and an NF-e stands for the same goods. */
  const isNoteDue = async (order: PedidoJson, methods?: Promise<PaymentMethodJson[]>): Promise<boolean> =>
    !state.caixaSemSerie &&
    goodsNoteOn(order)?.kind !== "nfe" &&
    !order.semMercadoria &&
    Boolean(order.produtos?.some((line) => !isLent(line))) &&
    !(await pagamentosDispensamNfce(order, methods));

  /** The line broke: the note goes out once it is there again. */
  function postpone({ id = "", numero }: PedidoJson, tipo?: LateNote["tipo"]): void {
    awaitNote({ id, numero, org: orgId, tipo });
    const message = `A nota da venda Nº ${numero} sai sozinha assim que a conexão voltar.`;
    $showMessage({ title: "Nota fiscal", type: "warning", message, time: 10_000 });
  }

  /** Issues the sale's note. False if that failed; the user was told why. */
  async function issueNote(order: PedidoJson): Promise<boolean> {
    let isLate = false;
    // The catch yields undefined, so a failure leaves `noted` empty, and isLate tells a broken
    // line from a refusal.
    const noted = await prints.emiteNotaDe(order).catch((failure: unknown) => void (isLate = isOffline(failure)));
    // Only a broken line keeps the note in the queue. After a success or a refusal it is taken
    // out, and a refused note has to be sent again by hand.
    if (isLate) postpone(order);
    else forgetNote(order.id);
    if (!noted) {
      const message = `A venda Nº ${order.numero} ficou sem nota. Envie de novo em Pedidos.`;
      // Names the sale only when the screen has moved on to another one; for a late note postpone
      // has already spoken.
      if (!isLate && service.record.id !== order.id)
        $showMessage({ title: "Emissão de NFC-e", type: "warning", message, time: 10_000 });
      return false;
    }
    // Show the sale with its note.
    if (service.record.id === order.id) service.setRecord(noted);
    // A newer sale may be the last one by now and must not be overwritten.
    if (lastSale()?.id === order.id) rememberSale(noted);
    // With an NFC-e key no receipt is printed here; without one the customer still gets a paper.
    if (!noted.nfceChave && printsReceipt()) imprimeVenda(noted);
    void prints.imprimirCupomSorteio(noted);
    return true;
  }

  // The agreement decides first: its goods go on the NF-e of the invoice, or get an NF-e now, or
  // the sale takes the usual way to an NFC-e. The screen is cleared only at the end of a way that
  // succeeded, so a sale with trouble stays in view.
  async function finish(order: PedidoJson, methods?: Promise<PaymentMethodJson[]>) {
    rememberSale(order);
    const agreement = await pista.regraDoConvenio(order);
    // Without an answer about the agreement it is not known which note applies, so nothing is
    // queued or issued.
    if (!agreement) return;
    if (agreement.nfeNaFatura) {
      const message = "Venda a prazo sem nota no caixa: ela entra na NF-e da fatura do convênio.";
      // Paid otherwise at first, it has its own.
      if (!order.nfceId) $showMessage({ title: "Venda do convênio", type: "success", message });
      makeRoom(order);
      return;
    }
    if (agreement.emiteNfe) return emiteNfeDoConvenio(order);
    let needsNote = false;
    // Queued before the first question to the server, so that a page closed in between leaves a
    // trace of the note. It is taken out again once no note is due or issueNote has its answer.
    if (state.emiteNFceAutomaticamente)
      awaitNote({ id: order.id!, numero: order.numero, org: orgId, since: Date.now() });
    const isKnown = await useWork("Emissão de NFC-e", "notice").run(
      async () => void (needsNote = state.emiteNFceAutomaticamente && (await isNoteDue(order, methods))),
      {
        failed: (reason) => `Não foi possível consultar as formas de pagamento da venda: ${reason}`,
        lost: () => postpone(order),
      },
    );
    if (isKnown && !needsNote) forgetNote(order.id);
    // When the payment methods could not be read, the queued entry stays and a later round asks
    // again.
    if (!isKnown || (needsNote && !(await issueNote(order)))) return;
    // A sale with a note was already printed for in issueNote.
    if (!needsNote && printsReceipt()) imprimeVenda(order);
    makeRoom(order);
  }

  /** The note of a sale that a broken line, or a page that was closed, has left without one. */
  async function issueLateNote({ id, numero, tipo = "nfce" }: LateNote): Promise<boolean> {
    // False while finish still works on the sale; true once nothing is left to issue. A failure is
    // thrown on to sendLateNotes.
    if (finishing.has(id)) return false;
    const title = `Nota da venda Nº ${numero}`;
    try {
      let order = await service.orders.read(id);
      // The first try may have arrived, and only its answer was lost.
      if (!goodsNoteOn(order)) {
        // A sale that is not closed, or whose methods exempt it, needs no late note. The exemption
        // is asked for an NFC-e alone, since an NF-e was queued because of the agreement.
        if (order.situacao !== "FECHADO" || (tipo === "nfce" && !(await isNoteDue(order)))) return true;
        order = (await service.orders.issueNote(id, tipo, { timeout: NOTE_TIMEOUT })) ?? order;
      }
      if (lastSale()?.id === id) rememberSale(order);
      if (service.record.id === id) {
        service.setRecord(order);
        // Its customer may still be waiting for the paper.
        if (printsReceipt()) imprimeVenda(order);
      }
      // Checked again on the newest order, because issuing may have answered without a valid note.
      const message = goodsNoteOn(order)
        ? "A nota saiu agora que a conexão voltou."
        : "A nota ainda não está autorizada. Confira-a em DF-e.";
      $showMessage({ title, type: goodsNoteOn(order) ? "success" : "warning", message, time: 10_000 });
      return true;
    } catch (failure) {
      // A broken line is passed over in silence, or the rounds would repeat the notice while it
      // lasts.
      if (!isOffline(failure)) tell("notice", title, failure, (reason) => `Ficou sem nota: ${reason}`);
      throw failure;
    }
  }

  // Clears the screen only after the NF-e is authorised and its DANFE was handed to the printer.
  // Without a key the sale stays in view with a warning, and the note leaves the queue because the
  // line was not at fault.
  async function emiteNfeDoConvenio(order: PedidoJson): Promise<void> {
    const issue = async () => {
      const noted = await service.orders.issueNote(order.id!, "nfe", { timeout: NOTE_TIMEOUT });
      if (!noted?.nfeChave) {
        return $showMessage({
          title: "NF-e do convênio não autorizada",
          type: "warning",
          message:
            "A NF-e foi gerada, mas ainda não está autorizada. Confira a nota da venda em DF-e › NF-e antes de liberar o cliente.",
          time: 10_000,
        });
      }
      $showMessage({ title: "Emissão de NF-e", type: "success", message: "NF-e AUTORIZADA com sucesso!" });
      await prints.imprimirDanfeNfe("nfe", noted);
      makeRoom(order);
    };
    let isLate = false;
    awaitNote({ id: order.id!, numero: order.numero, org: orgId, tipo: "nfe", since: Date.now() });
    await useWork("NF-e do convênio não emitida", "notice").run(
      () => during(service, "Aguarde, enviando a NF-e do convênio", issue),
      { lost: (failure) => (isLate = isOffline(failure)) },
    );
    if (isLate) postpone(order, "nfe");
    else forgetNote(order.id);
  }

  // Without an argument it prints the sale on screen if that is stored, otherwise the last one, so
  // the button still works after the screen was cleared.
  function imprimeVenda(order: PedidoJson | undefined = service.record.id ? service.record : lastSale()): void {
    if (!order?.id)
      return $showMessage({
        title: "Impressão de Pedido",
        type: "warning",
        message: "Não há venda para imprimir.",
        time: 2500,
      });
    // The DANFE of an NFC-e goes before the plain receipt; after that a Bluetooth printer goes
    // before the roll.
    if (order.nfceUrlDanfe) return void prints.imprimirDanfeNfe("nfce", order);
    if (readReceiptPrinter()) {
      const org = { ...useAppStore().currentOrg };
      const write = async (columns: number) =>
        (await import("@/modules/pos/shared/cupomEscPos")).geraComprovanteVenda(order, org, columns);
      void useWork("Impressora Bluetooth", "notice").run(() => imprimeNaImpressoraBluetooth(write));
      return;
    }
    const tellFailure = (text: string) =>
      $showMessage({ title: "Impressão de pedido", type: "error", message: `Pedido não impresso : ${text}` });
    // showPaper may hold this back behind a notice when the next sale has begun, so that the print
    // does not take its scans.
    showPaper(order, "Comprovante", () => printRoll(service, order, "Impressão de Pedido", "Pedido", tellFailure));
  }

  // The till calls this when it opens, when the connection returns, and every 20 seconds while
  // charges or notes are waiting.
  const emiteNotasAtrasadas = () => sendLateNotes(orgId, issueLateNote);

  return {
    emiteNotasAtrasadas,
    abreGaveta,
    abreGavetaSeRecebeuDinheiro,
    methodsOf,
    finalizaPedidoComNfce,
    imprimeVenda,
  };
}
