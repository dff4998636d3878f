/** Prints of sales documents and of their fiscal notes, and the emission of these. For the order form and the point of sale. */
import { reactive } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ReportJson } from "#schema/report/report_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { $alert, $showMessage, $showReport } from "@/core/dialogs";
import { isCopied } from "@/core/dialogs/copyText";
import { useWork } from "@/core/dialogs/useWork";
import type { ErrorRecord } from "@/core/services/errors";
import { errorRecord, getErrorMessage } from "@/core/services/errors";
import { during } from "@/core/services/waitText";
import { useConfigStore } from "@/core/stores/config";
import { noteKinds, type OwnNote, type SaleNote } from "@/modules/nfe/shared/noteKinds";
import { orTell } from "@/modules/orders/shared/orTell";
import { offerReturnNote } from "@/modules/nfe/shared/offerReturnNote";
import { openDfeDetail } from "@/modules/nfe/shared/openDfeDetail";
import { documentType } from "@/modules/orders/shared/documentTypes";
import { noteOn, sentNotesOn, serviceNotesOn, voidNoteText } from "@/modules/orders/shared/notes";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { nomeArquivoPorChave } from "@/modules/reports/shared/fileNames";
import { ReportService } from "@/modules/reports/shared/ReportService";
import { imprimeNaImpressoraBluetooth, readReceiptPrinter } from "./receiptPrinter";

interface OrderPrintOptions {
  service: PedidoService;
  /** The documents chosen in the list, or the open one. */
  registrosParaImprimir: () => PedidoJson[];
  /** Shows a finished paper, which may come while the user is busy with another document. */
  showPaper?: (order: PedidoJson, name: string, open: () => void) => void;
}

/** A quote is printed while it is open; it never closes. */
const printsOpen = ({ tipo, situacao }: PedidoJson) => situacao === "FECHADO" || documentType(tipo).isOffer;

const temComposicao = ({ produtos }: PedidoJson) => produtos?.some(({ composicao }) => composicao?.length);
const temMedidas = ({ produtos }: PedidoJson) =>
  produtos?.some(({ comprimento, largura }) => Number(comprimento) || Number(largura));

export function useOrderPrints({
  service,
  registrosParaImprimir,
  showPaper = (_order, _name, open) => open(),
}: OrderPrintOptions) {
  const state = reactive({
    /** The last public link, which also stands where it can be copied by hand. */
    linkDocumento: undefined as { id: string; url: string } | undefined,
    processandoMensagem: "",
    timeoutEnvioNf: 60_000,
    imprimeCupomAutomatico: false,
    impressaoDiretaLigada: true,
    /** A connector has answered at this machine. */
    impressaoDiretaVerificada: false,
    impressaoDireta: false,
  });
  const corvane = () => new CorvaneService();
  const names = () => documentType(service.tipoDocumento);

  /** Gets the data for the layout that is chosen in the print window; a failure is shown and leaves the window empty. */
  const loader =
    (ids: string[], onFailure: (failure: unknown) => void, images = false) =>
    async (layout: ReportJson) => {
      try {
        return (await service.imprimir(false, false, layout.nome, ids, images)).data ?? "";
      } catch (failure) {
        onFailure(failure);
        return "";
      }
    };

  const layoutKey = (orders: readonly PedidoJson[]) =>
    orders.some((order) => temComposicao(order) || temMedidas(order)) ? "pedido_impressao_medidas" : "pedido_impressao";

  function imprimir(): void {
    const { nome, plural, artigo } = names();
    const orders = registrosParaImprimir().filter(({ id }) => id);
    if (!orders.length) return;
    const bloqueiaImpressaoVendaAberta = useConfigStore().config?.vendas?.bloquearImpressaoVendaAberta;
    if (bloqueiaImpressaoVendaAberta && !orders.every(printsOpen)) {
      const text = `Impressão bloqueada: o ${nome.toLowerCase()} precisa estar com situação FECHADO para ser impresso.`;
      return void $alert({ title: `Impressão de ${nome}`, text, icon: "warning" });
    }
    const [{ numero = "" }] = orders as [PedidoJson];
    const several = orders.length > 1;
    const relatorioTitulo = several ? `Impressão de ${orders.length} ${plural}` : `Impressão de ${nome} Nº ${numero}`;
    const onFailure = (failure: unknown) =>
      $showMessage({
        title: "Impressão de pedido",
        type: "error",
        message: `${nome} não impress${artigo} : ${getErrorMessage(failure)}`,
      });
    $showReport(
      layoutKey(orders),
      null,
      null,
      relatorioTitulo,
      loader(
        orders.map(({ id }) => id!),
        onFailure,
      ),
      several ? plural : `${nome} ${numero}`,
    );
  }

  function imprimirDocumentoOs(key: string, title: string, images = false): void {
    const { id, numero = "" } = service.record;
    if (!id) return;
    const document = service.tipoDocumento === "os" ? "OS" : names().nome;
    const onFailure = (failure: unknown) => $showMessage({ title, type: "error", message: getErrorMessage(failure) });
    $showReport(
      key,
      null,
      null,
      `${title} — ${document} Nº ${numero}`,
      loader([id], onFailure, images),
      `${title} ${numero}`,
    );
  }

  async function imprimirCupomSorteio(order = service.record): Promise<void> {
    const raffles = new Set(order.cuponsSorteios?.map(({ id }) => id));
    const print = async () => {
      for (const raffle of raffles) {
        const { result } = await service.imprimirCupomSorteio(raffle, order);
        const content = result.dados || result.htmlContent;
        const title = "Cupons de sorteio";
        if (content) showPaper(order, title, () => $showReport("", content, null, title));
      }
    };
    await useWork("Impressão de cupons de sorteio", "notice").run(print, {
      failed: (reason) => `Cupom não impresso : ${reason}`,
    });
  }

  const linking = useWork("Link do QR code");
  async function copiarLinkDocumento(): Promise<void> {
    const title = "Link do QR code";
    const { record } = service;
    await linking.run(async () => {
      const { reportList = [] } = await new ReportService().listReports({
        modulo: layoutKey([record]),
        tipo: "REPORT",
        filter: { limit: 100 },
      });
      const layout = reportList.find(({ padrao }) => padrao) ?? reportList[0];
      if (!layout) throw new Error("Nenhum layout de impressão disponível.");
      const { data } = await service.imprimir(false, false, layout.nome, [record.id!]);
      const url = (JSON.parse(data || "{}") as { data?: { linkDocumento?: string }[] }).data?.[0]?.linkDocumento;
      if (!url)
        return void $alert({
          title,
          text: "Salve o documento com o QR code ligado para gerar o link.",
          icon: "warning",
        });
      state.linkDocumento = { id: record.id!, url };
      const copied = await isCopied(url);
      $showMessage({
        title,
        type: copied ? "success" : "info",
        message: copied ? "Link copiado. O cliente abre sem login." : "Copie o link que apareceu abaixo do botão.",
      });
    });
  }

  // --- Fiscal notes

  /** The receipt of the sale's NFC-e, for a printer with so many columns. */
  async function cupomNfceDaVenda(order: PedidoJson, colunas: number): Promise<Uint8Array> {
    const xml = await service.downloadNfceXml(order);
    if (!xml) throw errorRecord("A NFC-e ainda não tem o XML assinado para imprimir.");
    const { geraCupomNfce } = await import("./cupomEscPos");
    return geraCupomNfce(xml, colunas, voidNoteText(noteOn(order, "nfce")));
  }

  /** A connector that is opened later is found at the next note; one that stops answering is left alone until the form opens again. */
  async function verificaImpressaoDireta(connector: CorvaneService): Promise<boolean> {
    if (!state.impressaoDiretaVerificada)
      state.impressaoDireta = state.impressaoDiretaVerificada = await connector.verificaConexao();
    return state.impressaoDireta;
  }

  /** True when the NFC-e went to the printer at this machine. */
  async function impressaoDiretaDanfe(order = service.record): Promise<boolean> {
    const connector = corvane();
    if (!state.impressaoDiretaLigada || !(await verificaImpressaoDireta(connector))) return false;
    const receipts = (order.pagamentos ?? []).flatMap(({ cartaoComprovante }) => cartaoComprovante || []);
    try {
      if (connector.cupomNfcePdf) {
        await connector.imprimirPdf(await service.danfeNfcePdf(order), receipts);
        return true;
      }
      // The connector prints the document as it was signed: that of a cancelled note would pass for a valid one.
      if (voidNoteText(noteOn(order, "nfce"))) return false;
      const xml = await service.downloadNfceXml(order);
      if (!xml.includes("<")) return false;
      await connector.imprimeNfce(xml, receipts);
      return true;
    } catch (failure) {
      const message = getErrorMessage(failure);
      if ((failure as Partial<ErrorRecord>).code === "NO_RESPONSE") {
        state.impressaoDireta = false;
        console.warn("Corvane indisponível, imprimindo pelo navegador:", message);
      } else
        $showMessage({
          title: "Impressão direta",
          type: "warning",
          message: `${message}. Abrindo o cupom no navegador.`,
        });
      return false;
    }
  }

  async function imprimirDanfse(order: PedidoJson): Promise<void> {
    const sent = sentNotesOn(order).filter(({ kind }) => kind === "nfse");
    const [first] = sent.length ? sent : serviceNotesOn(order);
    if (!first)
      return $showMessage({ title: "Impressão", type: "warning", message: "NFS-e não encontrada para impressão." });
    const data = await service.danfse((sent.length ? sent : [first]).map(({ id }) => id));
    const name = nomeArquivoPorChave(first.chave, "nfse") || `NFSe ${first.numero}`;
    const title = `Impressão de DANFSE para o pedido Nº ${order.numero ?? ""}`;
    $showReport(noteKinds.nfse.report, data, null, title, null, name);
  }

  async function imprimirDanfe(kind: OwnNote, order: PedidoJson): Promise<void> {
    if (kind === "nfce" && readReceiptPrinter())
      return imprimeNaImpressoraBluetooth((colunas) => cupomNfceDaVenda(order, colunas));
    if (kind === "nfce" && (await impressaoDiretaDanfe(order))) return;
    const { data, htmlContent } = await service.danfe(order, kind);
    const name = nomeArquivoPorChave(kind === "nfce" ? order.nfceChave : order.nfeChave, kind);
    const title = `Impressão de DANFE para o pedido Nº ${order.numero ?? ""}`;
    const key = data ? noteKinds[kind].report : "";
    const content = data || htmlContent;
    if (content) showPaper(order, noteKinds[kind].nome, () => $showReport(key, content, null, title, null, name));
  }

  async function imprimirDanfeNfe(kind: SaleNote, order = service.record): Promise<void> {
    const print = () => (kind === "nfse" ? imprimirDanfse(order) : imprimirDanfe(kind, order));
    if (!(await useWork("", "notice").run(print))) state.processandoMensagem = "";
  }

  /** Tells and prints what became of a note; answers with the document as it then stands. */
  async function emiteNota(kind: OwnNote, issue: () => Promise<PedidoJson>): Promise<PedidoJson> {
    const label = noteKinds[kind].nome;
    const order = await orTell(`Emissão de ${label}`, issue, (reason) => `${label} não emitida: ${reason}`);
    const { id, chave } = noteOn(order, kind);
    if (chave) {
      $showMessage({ title: `Emissão de ${label}`, type: "success", message: `${label} AUTORIZADA com sucesso!` });
      if (kind === "nfe") void imprimirDanfeNfe("nfe", order);
      else if (state.imprimeCupomAutomatico) await imprimirDanfeNfe("nfce", order);
      void offerReturnNote(order);
    } else if (id) {
      $showMessage({ title: `Geração de ${label}`, type: "success", message: `${label} gerada com sucesso!` });
      if (kind === "nfe") void openDfeDetail("nfe", id);
    }
    return order;
  }

  /** Issues the open document's note. Of an NFC-e: true when it was authorised. */
  async function enviaNfeNfce(kind: OwnNote): Promise<boolean> {
    const issue = async () =>
      (await service.gerarNfeNfce(kind, [service.record.id!], null, false, state.timeoutEnvioNf)).record;
    const order = await emiteNota(kind, () => during(service, "Aguarde, enviando nota fiscal", issue));
    return Boolean(noteOn(order, kind).chave);
  }

  /** Issues the receipt of a sale that is over, while the next one may be open already. */
  function emiteNotaDe(order: PedidoJson): Promise<PedidoJson> {
    // Each sale finds out anew whether a printer answers.
    state.impressaoDiretaVerificada = false;
    const issue = () => service.orders.issueNote(order.id!, "nfce", { timeout: state.timeoutEnvioNf });
    return emiteNota("nfce", async () => (await issue()) ?? order);
  }

  return {
    state,
    imprimir,
    imprimirDocumentoOs,
    imprimirCupomSorteio,
    copiarLinkDocumento,
    enviaNfeNfce,
    emiteNotaDe,
    imprimirDanfeNfe,
    impressaoDiretaDanfe,
  };
}

export type OrderPrints = ReturnType<typeof useOrderPrints>;
