/** One sale at a time: what is done with it, from the first item to the next sale. */
import { computed, onScopeDispose, reactive, ref, toRefs, watch } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CorvaneService, corvaneErrorMessage } from "@/core/connector/CorvaneService";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { useLoad } from "@/core/dialogs/useLoad";
import { tell, useWork } from "@/core/dialogs/useWork";
import { formataDinheiro } from "@/core/format/numbers";
import { sum } from "@/core/money/money";
import { type ErrorDetail, type ErrorRecord, errorRecord, getErrorMessage } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { type ItemModel, type PaymentEntry, PedidoService } from "@/modules/orders/shared/PedidoService";
import { changeText, isEffective } from "@/modules/orders/shared/totals";
import { useOrderForm } from "@/modules/orders/shared/useOrderForm";
import { useOrderNews } from "@/modules/orders/shared/useOrderNews";
import { useOrderPrints } from "@/modules/pos/shared/useOrderPrints";
import { allEntered, type Arrivals } from "@/modules/pos/shared/entryQueue";
import { readCharges, settleCharges } from "@/modules/pos/charges";
import {
  keepLastSale,
  keepOpenSale,
  printsReceipt,
  readLastSale,
  readOpenSale,
  readReceiptChoice,
  usesForecourtDialog,
  usesTableDialog,
} from "./devicePrefs";
import type { NozzleSale } from "./itemEntry";
import type { TrackedItem, TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { isControlled } from "@/modules/tax/shared/farmaciaOpcoes";
import { isOnCredit } from "@/modules/titles/shared/paymentTypes";
import { usePdvCustomer } from "./usePdvCustomer";
import { usePdvFinish } from "./usePdvFinish";
import { usePdvItems } from "./usePdvItems";
import { usePista } from "./usePista";
import { usePrescription } from "./usePrescription";

/** The entry widget that is shown. */
export interface EntryWidget extends Arrivals {
  reset: () => void;
  focus: () => void;
  vendaPorBico: (bico: NozzleSale) => Promise<void>;
  /** Asks which units an item takes; nothing when the user has cancelled. */
  choose: (item: TrackedItem) => Promise<TrackedResult | undefined>;
}

const SETTLE_MS = 20_000;

export function usePdv(entry: () => EntryWidget | null | undefined, modoPista = false) {
  const app = useAppStore();
  const service = new PedidoService("ped");
  // Its goods are handed over at once: boards of what is to be delivered leave it out.
  const { getModel } = service;
  service.getModel = () => ({ ...getModel.call(service), deviceInfo: { appType: "APP_TYPE_PDV" } });
  service.setRecord();
  const corvane = new CorvaneService();
  const sale = computed(() => service.record);
  const vendaAberta = computed(() => !sale.value.situacao || sale.value.situacao === "PENDENTE");
  const items = usePdvItems({ service, entry, vendaAberta: () => vendaAberta.value });
  const { currentSelectedRow } = items;
  const customer = usePdvCustomer(service);
  const state = reactive({
    emiteNFceAutomaticamente: true,
    /** Without what the NFC-e asks of the company, sales end with the receipt. */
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
    ultimaVendaId: readLastSale(app.currentOrg.id),
    ...toRefs(items.state),
    /** The chosen payment needs a customer: he is asked for next. */
    faltaCliente: false,
  });
  /** The sale before this one, for as long as the customer may still ask about it. */
  const ultimaVenda = ref<PedidoJson>();
  const sales = computed(() => useConfigStore().config?.vendas);
  const hasItems = computed(() => Boolean(sale.value.produtos?.length || sale.value.servicos?.length));
  const focusEntry = () => entry()?.focus();

  const prints = useOrderPrints({ service, registrosParaImprimir: () => [service.record] });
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
    pista,
    corvane,
    printsReceipt: () => imprimeCupomAutomatico.value,
    lastSale: () => ultimaVenda.value,
    rememberSale,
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

  // Charges of cards that a broken line or page has left open.
  const settle = () => void settleCharges(corvane, app.currentOrg.id);
  const rounds = setInterval(() => readCharges().length && settle(), SETTLE_MS);
  onScopeDispose(() => clearInterval(rounds));
  settle();

  /** What was scanned last belongs to this sale. A later scan may wait itself, for the sale that comes next. */
  const settled = (upToNow = false) => allEntered(entry(), upToNow);

  function rememberSale(order: PedidoJson) {
    if (order.situacao !== "FECHADO" || !order.id) return;
    ultimaVenda.value = order;
    state.ultimaVendaId = order.id;
    keepLastSale(app.currentOrg.id, order.id);
  }

  function startSale() {
    rememberSale(service.record);
    service.newRecord();
    pista.placaSugeridaFrota.value = "";
    currentSelectedRow.value = null;
    state.mostraDescontoItem = false;
    state.mostraVendaDialog = false;
    entry()?.reset();
  }

  const tellLeftOpen = ({ numero }: PedidoJson) =>
    void $showMessage({
      title: "Nova venda",
      type: "info",
      message: `A venda Nº ${numero} ficou aberta. Para voltar a ela, use "Abrir venda".`,
    });

  async function novaVenda() {
    if (!(await settled())) return;
    const { id, numero, situacao } = service.record;
    if (id && situacao === "PENDENTE" && hasItems.value) {
      tellLeftOpen({ numero });
    }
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
        service.setRecord(order);
        form.onLoadRecord();
        // What the screen says of the sale before would be read as this one's.
        if (ultimaVenda.value?.id !== order.id) ultimaVenda.value = undefined;
        entry()?.reset();
      },
    );
  }

  /** The page was loaded anew in the middle of a sale. What was scanned meanwhile goes into it as well. */
  async function retomaVenda(id: string): Promise<void> {
    if (!id) return;
    await loadOrTell(
      "a venda que estava aberta",
      () => service.crudListByIds([id]),
      ([order]) => {
        if (order?.situacao !== "PENDENTE" || order.id === service.record.id) return;
        // A table may have been chosen by now, or the next sale begun.
        if (service.record.id || service.record.consumptionControl?.number) return tellLeftOpen(order);
        service.setRecord(order);
        form.onLoadRecord();
        $showMessage({
          title: "Venda retomada",
          type: "info",
          message: `A venda Nº ${order.numero} continua de onde parou.`,
        });
      },
    );
  }
  const org = app.currentOrg.id;
  const resuming = retomaVenda(readOpenSale(org));
  watch(
    () => (!vendaAberta.value || sale.value.consumptionControl?.number ? "" : (sale.value.id ?? "")),
    (open) => keepOpenSale(org, open),
  );

  // --- Items

  let scans = 0;
  let lastShown = 0;
  async function addProduto(item: ItemModel) {
    const scan = ++scans;
    await resuming;
    // Whoever goes on scanning after the change was given back starts the next sale.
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

  async function lePesoBalanca(): Promise<number | null> {
    if (!corvane.balancaLigada || !(await corvane.verificaConexao())) return null;
    for (;;) {
      let text = "A balança marcou peso zero. Coloque o produto na balança.";
      try {
        const weight = await corvane.lePeso();
        if (weight > 0) return weight;
      } catch (failure) {
        text = corvaneErrorMessage(failure);
      }
      const options = {
        confirmButtonText: "Ler de novo",
        cancelButtonText: "Digitar a quantidade",
        type: "warning",
      } as const;
      if (!(await agrees($confirm(text, "Balança", options)))) return null;
    }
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

  function tellRefusal(failure: unknown): void {
    const { details } = ((failure as ErrorRecord).body ?? {}) as { details?: ErrorDetail[] };
    if (details?.some(({ metadata }) => metadata?.field === "pedido.pessoa")) {
      state.faltaCliente = true;
      form.state.mostraPagamento = false;
    }
    tell("notice", "Pedido não salvo", failure);
  }

  /** Before a card is charged for it. */
  async function conferePagamento(payments: PaymentEntry[]): Promise<void> {
    try {
      await service.conferePagamento(payments);
    } catch (failure) {
      tellRefusal(failure);
      throw failure;
    }
  }

  /** Answers whether the sale is still open. A refusal reaches the payment dialog as well, which keeps what was typed. */
  async function addPagamento(payments: PaymentEntry[]): Promise<boolean> {
    let order: PedidoJson;
    // Asked beside the payment, so that the note need not wait for it.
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
    form.state.mostraPagamento = false;
    void finishing.abreGavetaSeRecebeuDinheiro(order);
    void finishing.finalizaPedidoComNfce(methods);
    return false;
  }

  /** Payments that were entered before have become effective, or those whose answer was lost have arrived. */
  function onPagamentoConcluido() {
    if (service.record.situacao !== "FECHADO" || !form.state.mostraPagamento) return;
    form.state.mostraPagamento = false;
    void finishing.abreGavetaSeRecebeuDinheiro(service.record);
    void finishing.finalizaPedidoComNfce();
  }

  async function aplicaTabelaDaForma(table: string) {
    const before = service.record.tabelaPreco;
    service.record.tabelaPreco = table;
    // A sale that has not begun takes it along with its first item.
    if (!service.record.id) return service.syncBaseline();
    try {
      await service.aplicaTabelaPreco(true);
    } catch (failure) {
      service.record.tabelaPreco = before;
      throw Object.assign(new Error(getErrorMessage(failure, "Não foi possível aplicar a tabela de preço")), {
        cause: failure,
      });
    }
  }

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

  const troco = computed(() => (ultimaVenda.value ? changeText(ultimaVenda.value) : ""));
  /** "recebido R$ 50,00 · a receber R$ 30,00": what was sold on credit is not in the drawer. */
  const ultimaPaga = computed(() => {
    const paid = ultimaVenda.value?.pagamentos?.filter(isEffective) ?? [];
    const [later, now] = [true, false].map((isLater) =>
      sum(paid.filter(({ tipoPagamento }) => isOnCredit(tipoPagamento) === isLater).map(({ valorPago }) => valorPago)),
    );
    return [(now || !later) && `recebido ${formataDinheiro(now)}`, later && `a receber ${formataDinheiro(later)}`]
      .filter(Boolean)
      .join(" · ");
  });

  /** Chosen by hand, and not by a payment. */
  async function escolheTabela(table: string) {
    if (await settled()) await useWork("Tabela de preço", "notice").run(() => aplicaTabelaDaForma(table));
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
    corvane,
    currentSelectedRow,
    ultimaVenda,
    fechadaPorColega,
    troco,
    ultimaPaga,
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
    lePesoBalanca,
    ...customer,
    fecharVenda,
    conferePagamento,
    addPagamento,
    onPagamentoConcluido,
    aplicaTabelaDaForma,
    escolheTabela,
    finalizaPedidoComNfce: finishing.finalizaPedidoComNfce,
    imprimeVenda: finishing.imprimeVenda,
    abreGaveta: finishing.abreGaveta,
    cancelarVenda,
    focusEntry,
  };
}

export type Pdv = ReturnType<typeof usePdv>;
