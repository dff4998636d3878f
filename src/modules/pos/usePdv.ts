/** One sale at a time: what is done with it, from the first item to the next sale. */
import { computed, onScopeDispose, reactive, ref, watch } from "vue";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { CorvaneService, corvaneErrorMessage } from "@/core/connector/CorvaneService";
import { $confirm, $showMessage } from "@/core/dialogs";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { formataDinheiro } from "@/core/format/numbers";
import { fromCents, lineTotal, toCents } from "@/core/money/money";
import { type ErrorDetail, type ErrorRecord, getErrorMessage, messageListOf } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { PRICE_RIGHT } from "@/modules/orders/shared/limits";
import { isPumped } from "@/modules/orders/shared/pumped";
import { tellNewPrices } from "@/modules/orders/shared/newPrices";
import { type ItemModel, type PaymentEntry, PedidoService } from "@/modules/orders/shared/PedidoService";
import { changeText, isEffective } from "@/modules/orders/shared/totals";
import { useOrderForm } from "@/modules/orders/shared/useOrderForm";
import { useOrderNews } from "@/modules/orders/shared/useOrderNews";
import { useOrderPrints } from "@/modules/pos/shared/useOrderPrints";
import { allEntered, type Arrivals } from "@/modules/pos/shared/entryQueue";
import { printRoll } from "@/modules/pos/printRoll";
import { imprimeNaImpressoraBluetooth, readReceiptPrinter } from "@/modules/pos/shared/receiptPrinter";
import { readCharges, settleCharges } from "@/modules/pos/charges";
import { PersonService } from "@/modules/people/shared/PersonService";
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

const LONG = 4500;
const SETTLE_MS = 20_000;
const NOTE_TIMEOUT = 60_000;

export function usePdv(entry: () => EntryWidget | null | undefined, modoPista = false) {
  const app = useAppStore();
  const service = new PedidoService("ped");
  // Its goods are handed over at once: boards of what is to be delivered leave it out.
  const { getModel } = service;
  service.getModel = () => ({ ...getModel.call(service), deviceInfo: { appType: "APP_TYPE_PDV" } });
  service.setRecord();
  const corvane = new CorvaneService();
  const people = new PersonService();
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
    mostraDescontoItem: false,
    salvandoDescontoItem: false,
    /** The chosen payment needs a customer: he is asked for next. */
    faltaCliente: false,
    quantidadeItemEdicao: 0,
    valorUnitarioItemEdicao: 0,
    descontoItemValor: 0,
    obsItemEdicao: "",
    /** What the kitchen has to know of the dish, such as "sem cebola". */
    observacaoItemEdicao: "",
  });
  const currentSelectedRow = ref<PedidoProdutoJson | null>(null);
  /** The sale before this one, for as long as the customer may still ask about it. */
  const ultimaVenda = ref<PedidoJson>();
  const sale = computed(() => service.record);
  const sales = computed(() => useConfigStore().config?.vendas);
  const vendaAberta = computed(() => !sale.value.situacao || sale.value.situacao === "PENDENTE");
  const hasItems = computed(() => Boolean(sale.value.produtos?.length || sale.value.servicos?.length));
  const focusEntry = () => entry()?.focus();

  const prints = useOrderPrints({ service, registrosParaImprimir: () => [service.record] });
  const form = useOrderForm({ service, frame: () => undefined, finalizaPedidoComNfce });
  const prescription = usePrescription(service);
  const pista = usePista({ service, vendaAberta: () => vendaAberta.value, startSale, entry, modoPista, state });
  const imprimeCupomAutomatico = computed(() => printsReceipt(state.imprimeCupomLocal, sales.value?.impressaoPadrao));
  watch(imprimeCupomAutomatico, (prints_) => (prints.state.imprimeCupomAutomatico = prints_), { immediate: true });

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

  async function selecionaVendaLookup(chosen: { id?: string } | null) {
    if (!chosen?.id || chosen.id === service.record.id || !(await settled())) return;
    try {
      const [order] = await service.crudListByIds([chosen.id]);
      if (!order) throw new Error("A venda não existe mais.");
      service.setRecord(order);
      form.onLoadRecord();
      entry()?.reset();
    } catch (failure) {
      $showMessage({ title: "Carrega venda", type: "error", message: getErrorMessage(failure), time: LONG });
    }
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
      const answer = await $confirm(text, "Balança", options).catch(() => "cancel");
      if (answer !== "confirm") return null;
    }
  }

  const podeAlterarValorUnitarioItem = computed(() => app.hasPermission(PRICE_RIGHT));
  const podeEditarItem = computed(() => vendaAberta.value && app.hasPermission("vendas.pedido.altera"));
  const subtotalDescontoItem = computed(() =>
    fromCents(lineTotal(state.valorUnitarioItemEdicao, state.quantidadeItemEdicao)),
  );

  /** Products and services, as they stand in one list on the screen. */
  const itens = computed((): PedidoProdutoJson[] => [
    ...(sale.value.produtos ?? []),
    ...(sale.value.servicos ?? []).map(
      (line) => ({ ...line, nome: line.servicoNome, valorTotal: line.total }) as PedidoProdutoJson,
    ),
  ]);
  /** Each kind has calls of its own. */
  const linesOf = (row: { id?: string }) =>
    (sale.value.servicos?.some(({ id }) => id === row.id)
      ? service.servicosSchema
      : service.produtosSchema) as typeof service.produtosSchema;

  function abrirDescontoItem(row = currentSelectedRow.value) {
    if (!podeEditarItem.value || !row?.id) return;
    if (isPumped(row))
      return $showMessage({
        title: "Editar item",
        type: "info",
        message: "Este item veio da bomba: litros e valor são os que ela mediu. Para tirá-lo da venda, cancele o item.",
      });
    currentSelectedRow.value = row;
    Object.assign(state, {
      descontoItemValor: row.descontoValor || 0,
      quantidadeItemEdicao: row.quantidade || 0,
      valorUnitarioItemEdicao: row.valorUnitario || 0,
      obsItemEdicao: row.obs || "",
      observacaoItemEdicao: row.observacao || "",
      mostraDescontoItem: true,
    });
  }

  function itemFault(row: PedidoProdutoJson): [title: string, message: string, duration: number] | undefined {
    if (!(Number(state.quantidadeItemEdicao) > 0))
      return ["Editar item", "Informe uma quantidade maior que zero.", 3000];
    if (row.obs && !state.obsItemEdicao.trim()) return ["Editar item", "Informe a descrição adicional do item.", 3000];
    if (Number(state.descontoItemValor) < 0)
      return ["Desconto do item", "Informe um desconto maior ou igual a zero.", 3000];
    const isMore = toCents(state.descontoItemValor) > toCents(subtotalDescontoItem.value);
    return isMore ? ["Desconto do item", "O desconto não pode ser maior que o subtotal do item.", 3500] : undefined;
  }

  /** Another quantity of units that are named needs other names. */
  async function unitsFor(row: PedidoProdutoJson, quantity: number): Promise<TrackedResult | undefined> {
    const named = row.serial?.serialNumbers?.length ?? 0;
    if (!named || named === quantity) return {};
    return entry()?.choose({
      productId: row.variationProductId || row.produtoId!,
      productName: row.nome,
      un: row.un,
      quantity,
      stockId: sale.value.estoqueId,
      serial: row.serial,
      hasSerialControl: true,
      isNamed: true,
    });
  }

  async function salvarDescontoItem() {
    const row = currentSelectedRow.value;
    if (state.salvandoDescontoItem) return;
    if (!row?.id) return void (state.mostraDescontoItem = false);
    const fault = itemFault(row);
    if (fault) return $showMessage({ title: fault[0], type: "warning", message: fault[1], time: fault[2] });
    const items = linesOf(row);
    state.salvandoDescontoItem = true;
    try {
      const units = await unitsFor(row, Number(state.quantidadeItemEdicao ?? 0));
      if (!units) return;
      items.select(items.getIndexByRecord(row));
      Object.assign(items.record, {
        descontoValor: state.descontoItemValor ?? 0,
        quantidade: state.quantidadeItemEdicao,
        valorUnitario: state.valorUnitarioItemEdicao,
        observacao: state.observacaoItemEdicao.trim(),
        ...units,
        ...(row.obs && { obs: state.obsItemEdicao.trim() }),
      });
      await items.save();
      currentSelectedRow.value = itens.value.find(({ id }) => id === row.id) ?? null;
      state.mostraDescontoItem = false;
      $showMessage({ title: "Editar item", type: "success", message: "Item atualizado.", time: 2500 });
    } catch (failure) {
      $showMessage({ title: "Desconto do item", type: "error", message: getErrorMessage(failure), time: LONG });
    } finally {
      state.salvandoDescontoItem = false;
    }
  }

  async function cancelaItem(row = currentSelectedRow.value ?? itens.value.at(-1) ?? null) {
    await entry()?.idle();
    if (!row?.id || !vendaAberta.value) return;
    try {
      if (!(await linesOf(row).crudDelete(row.id))) return;
      currentSelectedRow.value = null;
      $showMessage({
        title: "Cancelamento de Item",
        type: "success",
        message: `Item cancelado! ${row.nome ?? ""}`.trim(),
        time: 2500,
      });
    } catch (failure) {
      $showMessage({ title: "Cancelamento de Item", type: "error", message: getErrorMessage(failure), time: LONG });
    }
    focusEntry();
  }

  // --- Customer

  async function setPessoa(person: PersonJson | null) {
    if (person?.id && person.id === sale.value.pessoa?.id) return;
    const before = service.record.valorSubtotal;
    try {
      await (person?.id ? service.setPessoa(person) : service.clearPessoa());
      tellNewPrices(service, before);
    } catch (failure) {
      $showMessage({
        title: "Pedido não salvo",
        type: "error",
        message: getErrorMessage(failure),
        messageList: messageListOf(failure),
        time: LONG,
      });
    }
  }

  async function setVendedor(person: PersonJson | null) {
    if ((person?.id ?? "") === (sale.value.vendedor?.id ?? "")) return;
    await service
      .setVendedor(person)
      .catch((failure: unknown) =>
        $showMessage({ title: "Vendedor", type: "error", message: getErrorMessage(failure), time: LONG }),
      );
  }

  const salvarPedido = (): Promise<unknown> => (service.record.id ? service.save() : service.ensureCreated());

  async function informaDocumento(document: string) {
    let found: PersonJson[] | undefined;
    try {
      found = await people.listaAtivosPorDocumento(document);
    } catch (failure) {
      $showMessage({ title: "Consulta do cliente pelo documento", type: "error", message: getErrorMessage(failure) });
    }
    if (found?.length === 1) return setPessoa(found[0]!);
    const customer: PedidoJson["pessoa"] = { cpfCnpj: document };
    if (found?.length === 0 && document.length === 14) {
      try {
        const { lookupCnpj, toCompanyRecord } = await import("@/core/kit/company/lookup");
        const {
          razaoSocial,
          nomeFantasia,
          ie,
          cep,
          endereco,
          numero,
          bairro,
          cidade,
          cidadeCodigo,
          uf,
          telefone1,
          email,
        } = toCompanyRecord(await lookupCnpj(document), document);
        Object.assign(customer, {
          nome: razaoSocial || nomeFantasia,
          nome2: nomeFantasia,
          ie,
          telefone: telefone1,
          email,
          endCep: cep,
          endEndereco: endereco,
          endNumero: numero,
          endBairro: bairro,
          endCidade: cidade,
          endCidadeCodigo: cidadeCodigo,
          endUf: uf,
        });
      } catch (failure) {
        $showMessage({
          title: "Consulta do CNPJ",
          type: "warning",
          message: `${getErrorMessage(failure)}. A venda segue só com o CNPJ.`.replace("..", "."),
        });
      }
    }
    const before = service.record.pessoa;
    service.record.pessoa = customer;
    try {
      await salvarPedido();
    } catch (failure) {
      service.record.pessoa = before;
      $showMessage({
        title: "Pedido não salvo",
        type: "error",
        message: getErrorMessage(failure),
        messageList: messageListOf(failure),
        time: LONG,
      });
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

  async function abreGavetaSeRecebeuDinheiro(order: PedidoJson) {
    const hasCash = order.pagamentos?.some(
      ({ tipoPagamento, situacao }) => tipoPagamento === "DINHEIRO" && situacao !== "CANCELADO" && situacao !== "FALHA",
    );
    if (!hasCash || !corvane.gavetaDinheiroLigada || !corvane.suportado) return;
    try {
      await corvane.abreGaveta();
    } catch (failure) {
      $showMessage({
        title: "Gaveta",
        type: "warning",
        message: `Venda concluída, mas a gaveta não abriu: ${corvaneErrorMessage(failure)}`,
      });
    }
  }

  async function abreGaveta() {
    await corvane
      .abreGaveta()
      .catch((failure: unknown) =>
        $showMessage({ title: "Gaveta", type: "warning", message: corvaneErrorMessage(failure) }),
      );
  }

  /** Answers whether the sale is still open. A refusal reaches the payment dialog as well, which keeps what was typed. */
  async function addPagamento(payments: PaymentEntry[]): Promise<boolean> {
    let order: PedidoJson;
    // Asked beside the payment, so that the note need not wait for it.
    const methods = state.emiteNFceAutomaticamente
      ? methodsOf(payments.flatMap(({ id }) => id ?? [])).catch(() => [])
      : undefined;
    try {
      order = (await service.addPagamento(payments)) as PedidoJson;
    } catch (failure) {
      const { details } = ((failure as ErrorRecord).body ?? {}) as { details?: ErrorDetail[] };
      if (details?.some(({ metadata }) => metadata?.field === "pedido.pessoa")) {
        state.faltaCliente = true;
        form.state.mostraPagamento = false;
      }
      $showMessage({
        title: "Pedido não salvo",
        type: "error",
        message: getErrorMessage(failure),
        messageList: messageListOf(failure),
        time: LONG,
      });
      throw failure;
    }
    if (order.situacao !== "FECHADO") return true;
    form.state.mostraPagamento = false;
    void abreGavetaSeRecebeuDinheiro(order);
    void finalizaPedidoComNfce(methods);
    return false;
  }

  /** Payments that were entered before have become effective, or those whose answer was lost have arrived. */
  function onPagamentoConcluido() {
    if (service.record.situacao !== "FECHADO" || !form.state.mostraPagamento) return;
    form.state.mostraPagamento = false;
    void abreGavetaSeRecebeuDinheiro(service.record);
    void finalizaPedidoComNfce();
  }

  async function aplicaTabelaDaForma(table: string) {
    const before = service.record.tabelaPreco;
    service.record.tabelaPreco = table;
    // A sale that has not begun takes it along with its first item.
    if (!service.record.id) return service.syncBaseline();
    try {
      await service.aplicaTabelaPreco();
    } catch (failure) {
      service.record.tabelaPreco = before;
      throw Object.assign(new Error(getErrorMessage(failure, "Não foi possível aplicar a tabela de preço")), {
        cause: failure,
      });
    }
  }

  const finishing = new Set<string>();
  /** Each sale once; the next one need not wait for the note of this one. */
  async function finalizaPedidoComNfce(methods?: Promise<PaymentMethodJson[]>): Promise<void> {
    const order = service.record;
    if (finishing.has(order.id!)) return;
    finishing.add(order.id!);
    state.finalizando = !state.caixaSemSerie && state.emiteNFceAutomaticamente;
    await finish(order, methods).finally(() => {
      finishing.delete(order.id!);
      state.finalizando = finishing.size > 0;
    });
  }

  async function methodsOf(ids: string[]): Promise<PaymentMethodJson[]> {
    if (!ids.length) return [];
    const { FormaPagamentoService } = await import("@/modules/pos/shared/FormaPagamentoService");
    return new FormaPagamentoService().crudList({ ids });
  }

  /** Payment methods may say that their sales need none. `asked`: those of the last payments. */
  async function pagamentosDispensamNfce(order: PedidoJson, asked?: Promise<PaymentMethodJson[]>): Promise<boolean> {
    const ids = [
      ...new Set((order.pagamentos ?? []).filter(isEffective).map(({ formaPagamentoId }) => formaPagamentoId!)),
    ];
    const known = (await asked) ?? [];
    const others = await methodsOf(ids.filter((id) => !known.some((method) => method.id === id)));
    const methods = [...known, ...others];
    return ids.length > 0 && ids.every((id) => methods.find((method) => method.id === id)?.naoEmiteNfce);
  }

  /** For the next sale, unless the cashier is about to cancel this one. */
  const makeRoom = ({ id }: PedidoJson) =>
    void (service.record.id === id && !form.state.mostraCancelamento && startSale());

  async function finish(order: PedidoJson, methods?: Promise<PaymentMethodJson[]>) {
    rememberSale(order);
    const agreement = await pista.regraDoConvenio(order);
    if (!agreement) return;
    if (agreement.nfeNaFatura) {
      $showMessage({
        title: "Venda do convênio",
        type: "success",
        message: "Venda a prazo sem nota no caixa: ela entra na NF-e da fatura do convênio.",
      });
      makeRoom(order);
      return;
    }
    if (agreement.emiteNfe) return emiteNfeDoConvenio(order);
    // Services have a note of their own, and what is lent or hired is not sold.
    const hasGoods = order.produtos?.some(({ comodato, locacao }) => !comodato && !locacao);
    let isNoteDue = state.emiteNFceAutomaticamente && !state.caixaSemSerie && Boolean(hasGoods);
    if (isNoteDue) {
      try {
        isNoteDue = !(await pagamentosDispensamNfce(order, methods));
      } catch (failure) {
        const message = `Não foi possível consultar as formas de pagamento da venda: ${getErrorMessage(failure)}`;
        return $showMessage({ title: "Emissão de NFC-e", type: "error", message });
      }
    }
    if (isNoteDue) {
      try {
        const noted = await prints.emiteNotaDe(order);
        // With its note, which the one on screen does not know.
        if (service.record.id === order.id) service.setRecord(noted);
        if (ultimaVenda.value?.id === order.id) rememberSale(noted);
        if (!noted.nfceChave && imprimeCupomAutomatico.value) imprimeVenda(noted);
        void prints.imprimirCupomSorteio(noted);
      } catch {
        // It was told; the sale stays, to be sent again or left.
        if (service.record.id !== order.id)
          $showMessage({
            title: "Emissão de NFC-e",
            type: "warning",
            message: `A venda Nº ${order.numero} ficou sem nota. Envie de novo em Pedidos.`,
            time: 10_000,
          });
        return;
      }
    } else if (imprimeCupomAutomatico.value) imprimeVenda(order);
    makeRoom(order);
  }

  async function emiteNfeDoConvenio(order: PedidoJson): Promise<void> {
    service.loadingMessage = "Aguarde, enviando a NF-e do convênio";
    try {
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
    } catch (failure) {
      $showMessage({
        title: "NF-e do convênio não emitida",
        type: "error",
        message: getErrorMessage(failure, String(failure)),
        time: 10_000,
      });
    } finally {
      service.loadingMessage = "";
    }
  }

  function imprimeVenda(order: PedidoJson | undefined = service.record.id ? service.record : ultimaVenda.value): void {
    if (!order?.id)
      return $showMessage({
        title: "Impressão de Pedido",
        type: "warning",
        message: "Não há venda para imprimir.",
        time: 2500,
      });
    if (order.nfceUrlDanfe) return void prints.imprimirDanfeNfe("nfce", order);
    if (readReceiptPrinter()) {
      const org = { ...app.currentOrg };
      void imprimeNaImpressoraBluetooth(async (colunas) =>
        (await import("@/modules/pos/shared/cupomEscPos")).geraComprovanteVenda(order, org, colunas),
      ).catch((failure: unknown) =>
        $showMessage({ title: "Impressora Bluetooth", type: "error", message: getErrorMessage(failure), time: LONG }),
      );
      return;
    }
    printRoll(service, order, "Impressão de Pedido", "Pedido", (text) =>
      $showMessage({ title: "Impressão de pedido", type: "error", message: `Pedido não impresso : ${text}` }),
    );
  }

  async function cancelarVenda(reason: string) {
    try {
      await form.cancelarPedido(reason);
    } catch {
      return;
    }
    ultimaVenda.value = undefined;
    startSale();
  }

  const troco = computed(() => (ultimaVenda.value ? changeText(ultimaVenda.value) : ""));
  const ultimaPaga = computed(() =>
    formataDinheiro(
      ultimaVenda.value?.pagamentos
        ?.filter(isEffective)
        .reduce((sum, { valorPago }) => sum + Number(valorPago ?? 0), 0) ?? 0,
    ),
  );

  /** Chosen by hand, and not by a payment. */
  async function escolheTabela(table: string) {
    if (!(await settled())) return;
    await aplicaTabelaDaForma(table).catch((failure: unknown) =>
      $showMessage({ title: "Tabela de preço", type: "error", message: getErrorMessage(failure), time: LONG }),
    );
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
    itens,
    ultimaVenda,
    fechadaPorColega,
    troco,
    ultimaPaga,
    vendaAberta,
    hasItems,
    podeEditarItem,
    podeAlterarValorUnitarioItem,
    subtotalDescontoItem,
    imprimeCupomAutomatico,
    novaVenda,
    startSale,
    settled,
    selecionaVendaLookup,
    addProduto,
    lePesoBalanca,
    abrirDescontoItem,
    salvarDescontoItem,
    cancelaItem,
    setPessoa,
    setVendedor,
    informaDocumento,
    fecharVenda,
    addPagamento,
    onPagamentoConcluido,
    aplicaTabelaDaForma,
    escolheTabela,
    salvarPedido,
    finalizaPedidoComNfce,
    imprimeVenda,
    abreGaveta,
    cancelarVenda,
    focusEntry,
  };
}

export type Pdv = ReturnType<typeof usePdv>;
