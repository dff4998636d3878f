/** One sale at a time: what is done with it, from the first item to the next sale. */
import { computed, onScopeDispose, reactive, ref, toRefs, watch } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { errorRecord } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { type ItemModel, PedidoService } from "@/modules/orders/shared/PedidoService";
import { useOrderForm } from "@/modules/orders/shared/useOrderForm";
import { useOrderNews } from "@/modules/orders/shared/useOrderNews";
import { useOrderPrints } from "@/modules/pos/shared/useOrderPrints";
import { allEntered, type Arrivals } from "@/modules/pos/shared/entryQueue";
import { readCharges, settleCharges } from "@/modules/pos/charges";
import { printsReceipt, readReceiptChoice, usesForecourtDialog, usesTableDialog } from "./devicePrefs";
import type { NozzleSale } from "./itemEntry";
import type { TrackedItem, TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { isControlled } from "@/modules/tax/shared/farmaciaOpcoes";
import { readLateNotes } from "./lateNotes";
import { readWeight } from "./scale";
import { useLastSale } from "./useLastSale";
import { usePdvCustomer } from "./usePdvCustomer";
import { usePdvFinish } from "./usePdvFinish";
import { usePdvItems } from "./usePdvItems";
import { usePdvPayment } from "./usePdvPayment";
import { usePista } from "./usePista";
import { usePrescription } from "./usePrescription";
import { tellLeftOpen, useSaleResume } from "./useSaleResume";

/** The entry widget that is shown. */
export interface EntryWidget extends Arrivals {
  reset: () => void;
  focus: () => void;
  /** Somebody is typing or scanning. */
  isBusy: () => boolean;
  /** Goes on with what was typed while something else had the focus. */
  type: (key: string) => void;
  vendaPorBico: (bico: NozzleSale) => Promise<void>;
  /** Asks which units an item takes; nothing when the user has cancelled. */
  choose: (item: TrackedItem) => Promise<TrackedResult | undefined>;
}

const SETTLE_MS = 20_000;

export function usePdv(entry: () => EntryWidget | null | undefined, modoPista = false) {
  const app = useAppStore();
  const service = new PedidoService("ped");
  // Marks sales of the till: their goods are handed over at once, so delivery boards leave them out.
  const { getModel } = service;
  service.getModel = () => ({ ...getModel.call(service), deviceInfo: { appType: "APP_TYPE_PDV" } });
  service.setRecord();
  const corvane = new CorvaneService();
  const sale = computed(() => service.record);
  const vendaAberta = computed(() => !sale.value.situacao || sale.value.situacao === "PENDENTE");
  const items = usePdvItems({ service, entry, vendaAberta: () => vendaAberta.value });
  const { currentSelectedRow } = items;
  const customer = usePdvCustomer(service);
  const lastSale = useLastSale(app.currentOrg.id);
  const { ultimaVenda } = lastSale;
  const state = reactive({
    emiteNFceAutomaticamente: true,
    /** The company is not set up for NFC-e, or the user may not issue it: sales end with a receipt. */
    caixaSemSerie: computed(
      () => !useConfigStore().config?.dfe?.nfceConfig?.cscId || !app.hasPermission("fiscal.nfce.emite"),
    ),
    /** The note of the last sale is on its way. */
    finalizando: false,
    imprimeCupomLocal: readReceiptChoice(),
    sempreUsarDialogMesas: usesTableDialog(),
    sempreUsarDialogPista: usesForecourtDialog(),
    /** The sale stands over the nozzles. */
    mostraVendaDialog: false,
    ultimaVendaId: lastSale.ultimaVendaId,
    ...toRefs(items.state),
    /** The chosen payment needs a customer: he is asked for next. */
    faltaCliente: false,
  });
  const sales = computed(() => useConfigStore().config?.vendas);
  const hasItems = computed(() => Boolean(sale.value.produtos?.length || sale.value.servicos?.length));
  const focusEntry = () => entry()?.focus();

  const offerPaper = (title: string, message: string, open: () => void) =>
    $showMessage({ title, message, time: 30_000, action: { text: "Imprimir", run: open } });
  /** What a sale has left to print does not cover the next one, whose scans it would swallow: it waits on a notice. */
  function showPaper({ id, numero }: PedidoJson, name: string, open: () => void) {
    const isNextBegun = hasItems.value || form.state.mostraPagamento || Boolean(entry()?.isBusy());
    if (id === sale.value.id || !isNextBegun) return open();
    offerPaper(`Venda Nº ${numero}`, `${name} para imprimir.`, open);
  }
  const prints = useOrderPrints({ service, registrosParaImprimir: () => [service.record], showPaper });
  const form = useOrderForm({
    service,
    frame: () => undefined,
    finalizaPedidoComNfce: () => finishing.finalizaPedidoComNfce(),
  });
  const prescription = usePrescription(service);
  const pista = usePista({ service, vendaAberta: () => vendaAberta.value, startSale, entry, modoPista, state });
  const imprimeCupomAutomatico = computed(() => printsReceipt(state.imprimeCupomLocal, sales.value?.impressaoPadrao));
  watch(imprimeCupomAutomatico, (prints_) => (prints.state.imprimeCupomAutomatico = prints_), { immediate: true });

  const finishing = usePdvFinish({
    service,
    state,
    prints,
    showPaper,
    pista,
    corvane,
    printsReceipt: () => imprimeCupomAutomatico.value,
    lastSale: () => ultimaVenda.value,
    rememberSale: lastSale.remember,
    makeRoom: ({ id }) => void (service.record.id === id && !form.state.mostraCancelamento && startSale()),
  });

  /** The sale on this screen was closed at another till. */
  const fechadaPorColega = ref("");
  // Waiters add to the sale that stands on this screen.
  useOrderNews(service, async () => {
    await entry()?.idle();
    const { id } = service.record;
    if (!id) return;
    const wasOpen = vendaAberta.value;
    await service.atualizaEtapaEHistorico();
    if (wasOpen && !vendaAberta.value && service.record.id === id) fechadaPorColega.value = id;
  });

  // --- From one sale to the next

  // Charges of cards and notes that a broken line or page has left open.
  const settle = () => {
    void settleCharges(corvane, app.currentOrg.id);
    void finishing.emiteNotasAtrasadas();
  };
  const rounds = setInterval(() => (readCharges().length || readLateNotes().length) && settle(), SETTLE_MS);
  addEventListener("online", settle);
  onScopeDispose(() => {
    clearInterval(rounds);
    removeEventListener("online", settle);
  });
  settle();

  /** What was scanned last belongs to this sale. A later scan may wait itself, for the sale that comes next. */
  const settled = (upToNow = false) => allEntered(entry(), upToNow);

  function startSale() {
    lastSale.remember(service.record);
    service.newRecord();
    pista.placaSugeridaFrota.value = "";
    currentSelectedRow.value = null;
    state.mostraDescontoItem = false;
    state.mostraVendaDialog = false;
    entry()?.reset();
  }

  async function novaVenda() {
    if (!(await settled())) return;
    const { id, numero, situacao } = service.record;
    if (id && situacao === "PENDENTE" && hasItems.value) tellLeftOpen({ numero });
    startSale();
  }

  const loading = useLoad("Carrega venda", "notice");
  async function selecionaVendaLookup(chosen: { id?: string } | null) {
    const { id } = chosen ?? {};
    if (!id || id === service.record.id || !(await settled())) return;
    await loading.run(
      async () => {
        const [order] = await service.crudListByIds([id]);
        if (!order) throw errorRecord("A venda não existe mais.");
        return order;
      },
      (order) => {
        show(order);
        // What the screen says of the sale before would be read as this one's.
        if (ultimaVenda.value?.id !== order.id) ultimaVenda.value = undefined;
        entry()?.reset();
      },
    );
  }

  function show(order: PedidoJson): void {
    service.setRecord(order);
    form.onLoadRecord();
  }

  const resumed = useSaleResume({ service, orgId: app.currentOrg.id, vendaAberta: () => vendaAberta.value, show });

  // --- Items

  let scans = 0;
  let lastShown = 0;
  async function addProduto(item: ItemModel) {
    const scan = ++scans;
    await resumed;
    // Scanning after a sale is closed starts the next one.
    if (!vendaAberta.value) {
      const { mostraVendaDialog } = state;
      startSale();
      state.mostraVendaDialog = mostraVendaDialog;
    }
    const line = await service.addProduto(await pista.comFrentista(item));
    if (scan > lastShown) {
      lastShown = scan;
      currentSelectedRow.value = line ?? null;
    }
    ultimaVenda.value = undefined;
    if (isControlled(line)) prescription.validaFarmacia();
  }

  // --- Paying and finishing

  async function fecharVenda() {
    if (form.state.mostraPagamento || !(await settled())) return;
    if (!vendaAberta.value) return novaVenda();
    if (!hasItems.value)
      return $showMessage({
        title: "Fechar venda",
        type: "warning",
        message: "A venda ainda não tem itens.",
        time: 2500,
      });
    if (prescription.validaFarmacia() && (await pista.autorizaFrota())) form.receberAberto();
  }

  const payment = usePdvPayment({ service, form, state, finishing, settled });

  async function cancelarVenda(reason: string) {
    // The form tells why it failed.
    const isCancelled = await form.cancelarPedido(reason).then(
      () => true,
      () => false,
    );
    if (!isCancelled) return;
    ultimaVenda.value = undefined;
    startSale();
  }

  return {
    state,
    service,
    sale,
    sales,
    form,
    prescription,
    pista,
    prints,
    offerPaper,
    corvane,
    currentSelectedRow,
    ultimaVenda,
    fechadaPorColega,
    troco: lastSale.troco,
    ultimaPaga: lastSale.ultimaPaga,
    notaDaUltima: lastSale.notaDaUltima,
    vendaAberta,
    hasItems,
    podeEditarItem: items.podeEditarItem,
    podeAlterarValorUnitarioItem: items.podeAlterarValorUnitarioItem,
    subtotalDescontoItem: items.subtotalDescontoItem,
    itens: items.itens,
    abrirDescontoItem: items.abrirDescontoItem,
    salvarDescontoItem: items.salvarDescontoItem,
    cancelaItem: items.cancelaItem,
    imprimeCupomAutomatico,
    novaVenda,
    startSale,
    settled,
    selecionaVendaLookup,
    addProduto,
    lePesoBalanca: () => readWeight(corvane),
    ...customer,
    fecharVenda,
    ...payment,
    finalizaPedidoComNfce: finishing.finalizaPedidoComNfce,
    imprimeVenda: finishing.imprimeVenda,
    abreGaveta: finishing.abreGaveta,
    cancelarVenda,
    focusEntry,
  };
}

export type Pdv = ReturnType<typeof usePdv>;
