import { NfceService } from "#schema/nfe/service_calls.js";
import { NfseService } from "#schema/nfse/service_calls.js";
import { SorteioService } from "#schema/sorteio/sorteio_calls.js";
import { moneySum } from "@/core/crud/summary";
import { defineAsyncComponent, markRaw } from "vue";
import { OnceKeys } from "@/core/services/once";
import type { Call } from "#schema/call.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import { PedidoToolsService as tools } from "#schema/pedido/tools_calls.js";
import type { PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type {
  AddPaymentResponseJson,
  ListPedidoRequestJson,
  OrcamentoItemSerialJson,
  SendByEmailResponseJson,
} from "#schema/pedido/service_pb.js";
import type {
  OrderAcompanhamentoJson,
  PedidoJson,
  PedidoPessoaJson,
  TipoMovimentacaoJson,
  TransactionsOnlineJson,
} from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type { ResponseJson as ReportAnswer } from "#schema/report/report_pb.js";
import type { FindView } from "@/core/crud/service";
import { dayEdge, formatDatetime, keptBound, toTimestamp } from "@/core/format/dates";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, CallOptions, FindFilter, ListParams } from "@/core/services/BaseService";
import { errorRecord, hasErrorCode, logged } from "@/core/services/errors";
import { cloneDeep, newUuid } from "@/core/services/records";
import { useConfigStore } from "@/core/stores/config";
import type { OwnNote, SaleNote } from "@/modules/nfe/shared/noteKinds";
import { normalizaOtica } from "@/modules/optics/shared/block";
import { historyTexts } from "../historyTexts";
import { customerOf } from "./customer";
import { documentType, documentTypes } from "./documentTypes";
import { orderCalls } from "./orderCalls";
import { isHeaderMember } from "./header";
import {
  PedidoAlteracaoService,
  PedidoPagamentoService,
  PedidoProdutoService,
  PedidoServicoService,
  PedidoVinculadoService,
} from "../lineServices";
import { changedParts, withParts } from "./parts";
import { documentFields } from "./fields";
import { authorizationFilters, defaultFilters, orderColumns, osFilters } from "./orderLists";

export { tempoEmAberto } from "../timeOpen";

const PedidoKanban = markRaw(defineAsyncComponent(() => import("../PedidoKanban.vue")));

/** A line on a card of the board. */
export interface CardLine {
  texto: string;
  tom: "" | "warn" | "danger";
}

/** Files with thousands of documents take their time. */
const IMPORT_TIMEOUT = 5 * 60_000;
const BASE = "/pedidos";
/** Blocks that several people edit at once: glasses, service order and car rental. They are merged member by member. */
const sharedBlocks = ["otica", "os", "rentCar"] as const;
const dates = [
  "createdAtGte",
  "createdAtLte",
  "dueDateGte",
  "dueDateLte",
  "closeDateGte",
  "closeDateLte",
  "previsaoEntregaGte",
  "previsaoEntregaLte",
] as const;

type Typed<Line> = { [Member in keyof Line]?: Line[Member] | null };

/** What the item entry hands over: the order's own line, under the id of its product, with what only the entry needs. */
export interface ItemModel extends Typed<Omit<PedidoProdutoJson, "composicao">> {
  composicao?: PedidoProdutoJson["composicao"];
  /** Idempotency key: the line's id, which a retry keeps. */
  lineId?: string;
  /** The whole record, for the questions that it asks before it can be sold. */
  produto?: ProdutoJson;
  estoque?: number;
  composto?: boolean;
  composicaoFixa?: boolean;
  descricaoAdicionalVenda?: boolean;
  /** Who does a service. */
  pessoaId?: string | null;
  pessoaNome?: string | null;
  recompraDias?: number | null;
}

/** One payment method in the payment dialog, with what is paid by it. */
export interface PaymentEntry {
  id?: string;
  nome?: string;
  tipoPagamento?: string;
  valor?: number | null;
  transacaoTef?: string;
  codigoTransacao?: string;
  redeAdquirente?: string;
  quantidadeParcelas?: number;
  cartaCreditoId?: string;
  vencimentos?: (string | Date)[];
  paymentId?: string;
  /** The rate at which another currency was counted, and how much of it was given. */
  cotacao?: number;
  valorMoeda?: number | null;
}

/** The address of the payment page, if it is one: nothing else becomes a link. */
export const normalizeCheckoutUrl = (url: unknown): string =>
  /^https?:\/\//i.test(String(url ?? "")) ? String(url) : "";

/** Members under which older documents carry their online payment. */
interface OlderOrder extends PedidoJson {
  checkoutUrl?: string;
  paymentLinkExpirationDate?: string;
  pagamentosOnlineVencimento?: string;
  pagamentosOnlineMaximoParcela?: number;
  pagamentosOnlineFormasPagamentos?: AnyRecord[];
}

const methodsOf = (methods: AnyRecord[] = []) =>
  methods.map((method) => ({
    paymentMethodId: method.formaPagamentoId || method.paymentMethodId || "",
    paymentMethodName: method.formaPagamentoNome || method.paymentMethodName || "",
  }));

/** The sales document of one type: its list, the open document, and everything that is done with it. */
export class PedidoService extends BaseCrudService<PedidoJson> {
  tipoDocumento = "";
  summaryItems = [moneySum("valorTotal"), moneySum("divida")];
  ownConditions?: FilterConditionJson[];
  reportConfig = null;
  reportHelpMessage = "Abre a tela de relatórios de vendas, pedidos e ordem de serviços";
  /** Reports are made of orders; the other documents have none of their own. */
  getReportConfig = () => (this.tipoDocumento === "ped" ? [{ grpcReportCategory: "pedido_relatorios" }] : []);
  extraFindViewModes: FindView[] = [
    { id: "kanban", icon: "ri-kanban-view", hint: "Kanban por etapa", keepToolbar: true, component: PedidoKanban },
  ];
  defaultFindViewMode = "list";
  /** Codes of the stages that the board shows as its columns; missing: all of the chosen pipeline. */
  kanbanEtapas?: string[];
  /** What the board says when it has no such stage. */
  kanbanVazio = "Nenhum pipeline ativo para estes documentos. Crie ou reative um em Cadastros Gerais › Etapas.";
  /** Services that the service lookup may offer; empty: all. */
  servicosIdsFilter: string[] = [];
  tipoPeriodicidadeopcoes = [
    { value: "", text: "" },
    { value: "DIA", text: "Por dia" },
    { value: "SEMANA", text: "Por semana" },
    { value: "MES", text: "Por mês" },
    { value: "ANO", text: "Por ano" },
  ];
  readonly historyTexts = historyTexts;
  readonly produtosSchema: PedidoProdutoService;
  readonly servicosSchema: PedidoServicoService;
  readonly pagamentosSchema: PedidoPagamentoService;
  readonly pedidosVinculadosSchema: PedidoVinculadoService;
  readonly alteracoesSchema: PedidoAlteracaoService;
  /** Calls for any document by its id; the open record stays as it is. */
  readonly orders = orderCalls(this);
  /** A form stores a new document its own way, with its checks. */
  createThrough?: () => Promise<unknown>;
  private creating?: Promise<unknown>;
  /** The product with which the new document is being stored; nothing once it is. */
  private firstProduct?: PedidoProdutoJson;
  /** Services are entered one after the other. */
  private lastService: Promise<unknown> = Promise.resolve();

  constructor(tipoDocumento = "") {
    super({ calls, entityKey: "pedido", fields: documentFields, findGridColumns: orderColumns(tipoDocumento) });
    this.tipoDocumento = tipoDocumento;
    this.filterModule = documentTypes.find(({ tipo }) => tipo === tipoDocumento)?.filterModule ?? "pedido";
    this.findFilters = this.getFilters();
    if (tipoDocumento) this.ownConditions = [{ fieldName: "tipo", value: tipoDocumento }];
    this.produtosSchema = new PedidoProdutoService(this);
    this.servicosSchema = new PedidoServicoService(this);
    this.pagamentosSchema = new PedidoPagamentoService(this);
    this.pedidosVinculadosSchema = new PedidoVinculadoService(this);
    this.alteracoesSchema = new PedidoAlteracaoService(this);
    const base = this.getApiBaseUrl();
    if (base !== BASE)
      this.calls = Object.fromEntries(
        Object.entries(calls).map(([name, call]) => [name, this.routed(call as Call<object, object>)]),
      );
    this.setRecord();
  }

  // --- Where the calls go

  /** Path of the documents; authorizations have one of their own. */
  getApiBaseUrl(): string {
    return BASE;
  }

  routed<Request, Answer>(method: Call<Request, Answer>): Call<Request, Answer> {
    const base = this.getApiBaseUrl();
    return base === BASE || !method.path.startsWith(BASE)
      ? method
      : { ...method, path: base + method.path.slice(BASE.length) };
  }

  override call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ) {
    return super.call(this.routed(method), request, options);
  }

  // --- Lists

  getFilters(showDelivery = false, segment = ""): FindFilter[] {
    if (this.tipoDocumento === "os") return this.getFiltersOs(segment);
    if (this.tipoDocumento === "TIPO_AUTHORIZATION") return this.getFiltersAutorizacao();
    if (this.tipoDocumento === "TIPO_CONTRACT") return this.getFiltersContract();
    return defaultFilters(showDelivery);
  }

  getFiltersOs(segment = ""): FindFilter[] {
    return osFilters(segment);
  }

  getFiltersAutorizacao(): FindFilter[] {
    return authorizationFilters();
  }

  /** Overridden by contracts, which have filters of their own. */
  getFiltersContract(): FindFilter[] {
    return defaultFilters(false);
  }

  getFormConfig() {
    const { nome, plural, artigo, permission } = documentType(this.tipoDocumento);
    return {
      nomeDocumento: nome,
      nomeDocumentoPlural: plural,
      documentoArtigo: artigo,
      permissao: permission,
      tituloCancelamento: "Cancelamento de pedido",
    };
  }

  customizeFilterConditions(conditions: FilterConditionJson[]): FilterConditionJson[] {
    return conditions;
  }

  onFilterConditions = (conditions: FilterConditionJson[]) => this.customizeFilterConditions(conditions);

  /** The find filters have members of their own in the request, so none of them becomes a condition twice. */
  override buildListRequest(params: ListParams): ListPedidoRequestJson {
    const conditions = [...((params.conditions as FilterConditionJson[] | undefined) ?? [])];
    const request: ListPedidoRequestJson = {};
    if (params.situacao) request.status = [String(params.situacao)];
    if (this.tipoDocumento) request.types = [this.tipoDocumento];
    if (params.osNumeroSerie) request.contractNumber = String(params.osNumeroSerie);
    if (params.vendedorId) request.sellerId = String(params.vendedorId);
    if (params.profissionalId)
      conditions.push({
        fieldName: "partnership.professionalId",
        operator: "EQUALS",
        value: String(params.profissionalId),
      });
    // Orders that can go onto this truck, the ones that wait longest first.
    if (params.paraCarregar) {
      request.forShipmentId = String(params.paraCarregar);
      params = { ...params, orderBy: params.orderBy ?? [{ fieldName: "createdAt", direction: "ASC" }] };
    }
    const tag = String(params.tags ?? "")
      .trim()
      .toUpperCase();
    if (tag) conditions.push({ fieldName: "tags[*].value", operator: "EQUALS", value: tag });
    for (const name of dates) {
      const bound = keptBound(params[name], name.endsWith("Gte") ? "from" : "to");
      if (bound) request[name] = bound;
    }
    if (params.ids?.length) request.ids = params.ids;
    if (params.source) request.source = String(params.source);
    if (params.sourceId) request.sourceId = String(params.sourceId);
    // The caller's own filter stays as it is: a second search must not add to the first one's conditions.
    const { ids: _1, ...filter } = params;
    return {
      ...request,
      filter: { ...filter, ...(conditions.length && { conditions }) } as ListPedidoRequestJson["filter"],
    };
  }

  override async crudList(params: ListParams = {}): Promise<PedidoJson[]> {
    const { pedidoList = [] } = await logged(
      "Erro ao listar pedidos:",
      this.call(calls.list, this.buildListRequest(params)),
    );
    return pedidoList;
  }

  /** Lists leave out what grows without end, so one document is read on its own. */
  override async crudListByIds(ids: string[]): Promise<PedidoJson[]> {
    if (ids.length !== 1) return super.crudListByIds(ids);
    const { pedido } = await this.call(calls.get, { id: ids[0] }, { skipDedup: true });
    return pedido ? [pedido] : [];
  }

  async getByNumero(numero = this.record.numero): Promise<PedidoJson[]> {
    const request = { filter: { main: String(numero ?? "") }, ...(this.tipoDocumento && { tipo: this.tipoDocumento }) };
    const { pedidoList = [] } = await logged("Erro ao buscar pedido por número:", this.call(calls.list, request));
    if (pedidoList.length) this.setList(pedidoList);
    return pedidoList;
  }

  /** Open documents that are promised for these days; the last one counts to its end. */
  async pedidosParaEntrega(from?: Date | string, to?: Date | string): Promise<PedidoJson[]> {
    const request: ListPedidoRequestJson = {
      situacao: "PENDENTE",
      excludeDataEntrega: true,
      onlyPrevisaoEntrega: true,
      ...(from && { previsaoEntregaGte: toTimestamp(dayEdge(from, "from")) }),
      ...(to && { previsaoEntregaLte: toTimestamp(dayEdge(to, "to")) }),
    };
    return (await logged("Erro ao buscar pedidos para entrega:", this.call(calls.list, request))).pedidoList ?? [];
  }

  /** The person's last cycle of a document that comes back, of this service's own type. */
  async getLastContract(personId: string): Promise<PedidoJson | undefined> {
    const request = {
      personId,
      types: [this.tipoDocumento || "TIPO_CONTRACT"],
      filter: { limit: 1, orderBy: [{ fieldName: "createdAt", direction: "DESC" as const }] },
    };
    return (await this.call(calls.list, request)).pedidoList?.[0];
  }

  /** What a card of the board says besides number, customer, total and age. */
  kanbanCardInfo({ previsaoEntrega, dataHoraEntrega, situacao }: PedidoJson): CardLine[] {
    if (!previsaoEntrega || dataHoraEntrega) return [];
    const isLate = situacao === "PENDENTE" && Date.parse(previsaoEntrega) < Date.now();
    return [
      {
        texto: `${isLate ? "Entrega atrasada" : "Entrega"}: ${formatDatetime(previsaoEntrega, "DD/MM")}`,
        tom: isLate ? "danger" : "",
      },
    ];
  }

  // --- The open document

  override getModel(): PedidoJson {
    const lembreteCliente =
      this.tipoDocumento === "orc" && Boolean(useConfigStore().config?.vendas?.orcamentoLembreteCliente);
    const contract: PedidoJson["contract"] = {
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      recurrenceIncrement: 1,
    };
    return {
      tipo: this.tipoDocumento,
      situacao: "",
      pessoa: {},
      vendedor: {},
      produtos: [],
      servicos: [],
      pagamentos: [],
      ...(lembreteCliente && { lembreteCliente }),
      ...(this.tipoDocumento === "TIPO_CONTRACT" && { contract }),
    };
  }

  override setModel(order: OlderOrder): void {
    order.billing = { ...order.billing, history: order.billing?.history ?? [] };
    const online = order.transactionsOnline;
    const none = null as unknown as undefined;
    order.transactionsOnline = {
      checkoutUrl: normalizeCheckoutUrl(online?.checkoutUrl || order.checkoutUrl),
      paymentLinkExpirationDate: online?.paymentLinkExpirationDate ?? order.paymentLinkExpirationDate ?? none,
      preferredDueDate: online?.preferredDueDate ?? order.pagamentosOnlineVencimento ?? none,
      maxInstallments: online ? (online.maxInstallments ?? 0) : (order.pagamentosOnlineMaximoParcela ?? 0),
      paymentMethods: methodsOf(online ? online.paymentMethods : order.pagamentosOnlineFormasPagamentos),
      links: online?.links ?? [],
    } satisfies TransactionsOnlineJson;
    for (const block of ["pessoa", "os", "vendedor", "customerPurchase", "contract", "origin", "delivery"] as const)
      order[block] ??= {};
    for (const list of ["produtos", "servicos", "pagamentos", "pedidosVinculados"] as const) order[list] ??= [];
    // Before the baseline is taken, so that a document just opened counts as unchanged.
    if (order.otica) normalizaOtica(order.otica);
    const sales = useConfigStore().config?.vendas;
    if (!order.qrCodeDocumento && sales) {
      order.qrCodeDocumento = {
        ativo: Boolean(sales.qrCodeDocumento),
        diasValidade: Number(sales.qrCodeDocumentoDiasValidade ?? 0),
      };
    }
  }

  override prepareRecord(order: PedidoJson): PedidoJson {
    const first = !order.id && this.firstProduct;
    return { ...order, ...(this.tipoDocumento && { tipo: this.tipoDocumento }), ...(first && { produtos: [first] }) };
  }

  /** An answer that was overtaken by a later one says nothing new. */
  private isOutdated({ id, revisao = 0 }: PedidoJson): boolean {
    return Boolean(id) && id === this.record.id && revisao < Number(this.record.revisao ?? 0);
  }

  override setRecord(order?: PedidoJson | null): void {
    if (!order || !this.isOutdated(order)) super.setRecord(order);
  }

  override mergeRecord(order: PedidoJson, savedList?: string): void {
    if (this.isOutdated(order)) return;
    // Forms change only the header: take over the server's lines, so that no old list of them is saved.
    const { record, oldRecord }: { record: AnyRecord; oldRecord: AnyRecord } = this;
    for (const name of Object.keys(record)) if (!isHeaderMember(name)) record[name] = oldRecord[name];
    const typed = sharedBlocks.map((name) => ({
      name,
      block: record[name],
      paths: changedParts(oldRecord[name], record[name]),
    }));
    super.mergeRecord(order, savedList);
    // Merge by member: a colleague's changes to the same block are kept beside those typed here.
    const stored: AnyRecord = this.oldRecord;
    for (const { name, block, paths } of typed) {
      (this.record as AnyRecord)[name] = cloneDeep(
        paths.length ? withParts(stored[name], block, paths, () => undefined) : stored[name],
      );
    }
    if (this.record.otica) normalizaOtica(this.record.otica);
  }

  override changedParts(member: string, record: PedidoJson, stored: PedidoJson): string[] | undefined {
    const name = sharedBlocks.find((block) => block === member);
    return name && changedParts(stored[name], record[name]).map((path) => `${name}.${path}`);
  }

  /**
   * Takes what an operation on the open document answered. Only what the server changed is replaced: what was typed and
   * not saved yet stays on top. If another document is open by now, that one stays, and the answer is handed on alone.
   */
  take(order: PedidoJson): PedidoJson {
    if (!order.id || order.id !== this.record.id) return order;
    // Answers may arrive out of order: ignore an older state.
    const known = this.record.updatedAt;
    if (!known || !order.updatedAt || order.updatedAt >= known) this.mergeRecord(order);
    return this.record;
  }

  /** Makes an answered document the open one, unless the user has gone on to another one than `asked` meanwhile. */
  private show(order: PedidoJson, asked: string | undefined): PedidoJson {
    if (order.id && order.id === this.record.id) return this.take(order);
    if (this.record.id !== asked) return order;
    this.isNewRecord = false;
    this.setRecord(order);
    return this.record;
  }

  /** Resolves once the open document is on the server; several who ask at once make one document. */
  async ensureCreated(): Promise<void> {
    if (this.record.id) return;
    this.creating ??= (this.createThrough?.() ?? this.save()).finally(() => (this.creating = undefined));
    await this.creating;
    if (!this.record.id) throw errorRecord(`${documentType(this.tipoDocumento).nome} ainda não foi gravado.`);
  }

  /** Saves what the user changed in the header, and nothing else. */
  private async saveHeader(): Promise<void> {
    if (!this.record.id) await this.ensureCreated();
    if (this.recordChanged()) await this.save({ isTypedOn: true });
  }

  async setPessoa(person: PersonJson): Promise<void> {
    this.record.pessoa = customerOf(person);
    // Who looks after the customer has the sale, unless somebody else was named or it is closed already.
    const { vendedorId, vendedorNome } = person.cliente ?? {};
    const { situacao, vendedor } = this.record;
    if (vendedorId && !vendedor?.id && situacao !== "FECHADO")
      this.record.vendedor = { id: vendedorId, nome: vendedorNome ?? "" };
    await this.saveHeader();
  }

  async clearPessoa(): Promise<void> {
    this.record.pessoa = {};
    await this.saveHeader();
  }

  async setVendedor(person: PersonJson | null): Promise<void> {
    const before = this.record.vendedor;
    this.record.vendedor = { id: person?.id ?? "", nome: person?.name ?? "" };
    await this.saveHeader().catch((failure: unknown) => {
      this.record.vendedor = before;
      throw failure;
    });
  }

  /** Another address of the customer, in the members that address pickers hand over. */
  async setEndereco(address: AnyRecord): Promise<void> {
    const before = cloneDeep(this.record.pessoa);
    const {
      id = "",
      cep = "",
      endereco = "",
      numero = "",
      complemento = "",
      bairro = "",
      cidade = "",
      cidadeCodigo = "",
      uf = "",
      ie,
    } = address;
    const block: PedidoPessoaJson = {
      endId: id,
      endCep: cep,
      endEndereco: endereco,
      endNumero: numero,
      endComplemento: complemento,
      endBairro: bairro,
      endCidade: cidade,
      endCidadeCodigo: cidadeCodigo,
      endUf: uf,
    };
    this.record.pessoa = { ...this.record.pessoa, ...block, ...(ie && { ie }) };
    await this.saveHeader().catch((failure: unknown) => {
      this.record.pessoa = before;
      throw failure;
    });
  }

  async sincronizaPessoa(id = this.record.id): Promise<{ record: PedidoJson }> {
    if (!id) throw errorRecord("Salve o registro antes de sincronizar os dados da pessoa");
    return { record: this.take(await this.orders.syncCustomer(id)) };
  }

  // --- Lines

  /** A sale that begins with a product needs one trip to the server for both. Nothing: the product is still to be sent. */
  private async createWith(product: PedidoProdutoJson): Promise<PedidoProdutoJson | undefined> {
    this.firstProduct = product;
    // A page that is loaded anew sends the same line, and finds the sale that it began.
    if (!this.tries.length) this.creation.id = product.id!;
    try {
      await this.ensureCreated();
      // The order was created by an earlier try, maybe with another quantity of this product.
      return this.firstProduct ? undefined : this.record.produtos?.find(({ id }) => id === product.id);
    } finally {
      this.firstProduct = undefined;
    }
  }

  override async crudCreate(record?: PedidoJson): Promise<{ record: PedidoJson }> {
    const answer = await super.crudCreate(record);
    this.firstProduct = undefined;
    return answer;
  }

  async addProduto(item: ItemModel): Promise<PedidoProdutoJson | undefined> {
    item.lineId ??= newUuid();
    const product = lineOf(item);
    // A typed price may need somebody's approval, and that is given for a sale that is stored.
    const isTyped = !!product.valorUnitario || !!product.descontoValor;
    const isFirst = !this.record.id && !this.creating && !this.createThrough && !isTyped;
    const first = isFirst ? await this.createWith(product) : await this.ensureCreated();
    if (first) return first;
    const type = this.getTipoMovimentacaoByTipo(this.tipoDocumento);
    const answer = await this.call(
      calls.addProduct,
      { parentId: this.record.id, type, productId: item.lineId, product },
      { skipDedup: true },
    );
    this.take(answer.pedido!);
    return answer.product;
  }

  /** Waits for the service that is being stored, so that none is lost. */
  addServico(item: ItemModel): Promise<unknown> {
    const enter = async () => {
      await this.ensureCreated();
      item.lineId ??= newUuid();
      const { id, nome, quantidade, valorUnitario, descontoValor, pessoaId, pessoaNome, un, recompraDias, codigo } =
        item;
      const service = {
        id: item.lineId,
        servicoId: id ?? "",
        servicoNome: nome ?? "",
        codigo: codigo ?? "",
        quantidade: quantidade ?? 1,
        valorUnitario: valorUnitario ?? 0,
        descontoValor: descontoValor ?? 0,
        tecnicoId: pessoaId ?? "",
        tecnicoNome: pessoaNome ?? "",
        un: un ?? "",
        ...(recompraDias && { recompraDias }),
      };
      const type = this.getTipoMovimentacaoByTipo(this.tipoDocumento);
      const answer = await this.call(
        calls.addService,
        { parentId: this.record.id, type, serviceId: item.lineId, service },
        { skipDedup: true },
      );
      this.take(answer.pedido!);
      return answer.service;
    };
    const entered = this.lastService.then(enter, enter);
    this.lastService = entered;
    return entered;
  }

  /** The lines in a new order; each list names all of its lines. */
  async reordenarItens(order: { produtoIds?: string[]; servicoIds?: string[] }): Promise<void> {
    this.take((await this.call(calls.reorderItems, { id: this.record.id, ...order })).pedido!);
  }

  /** `porForma`: a payment method asks for the table. */
  async aplicaTabelaPreco(porForma = false) {
    const { id: pedidoId, tabelaPreco } = this.record;
    const answer = await logged(
      "Erro ao aplicar tabela de preço:",
      this.call(calls.aplicaTabelaPreco, { pedidoId, tabelaPreco, porForma }),
    );
    this.take(answer.pedido!);
    return answer;
  }

  // --- Payments

  /** Refuses what `addPagamento` would refuse, and records nothing. */
  async conferePagamento(
    entries: PaymentEntry[],
    skipFinancialPostings = false,
    parentIds: string[] = [],
  ): Promise<void> {
    const request = { payments: entries.map(paymentOf), skipFinancialPostings, onlyCheck: true };
    if (parentIds.length) await this.call(calls.addSharedPayment, { ...request, parentIds });
    else {
      await this.ensureCreated();
      await this.call(calls.addPayment, { ...request, parentId: this.record.id });
    }
  }

  async addPagamento(
    entries: PaymentEntry[] | Record<string, PaymentEntry>,
    skipFinancialPostings = false,
    parentIds: string[] = [],
  ) {
    const payments = Object.values(entries).map(paymentOf);
    const work = async () => {
      if (parentIds.length)
        return this.call(calls.addSharedPayment, { payments, skipFinancialPostings, parentIds }, { skipDedup: true });
      await this.ensureCreated();
      return this.call(
        calls.addPayment,
        { parentId: this.record.id, payments, skipFinancialPostings },
        { skipDedup: true },
      );
    };
    try {
      const answer: AddPaymentResponseJson = await logged("Erro ao adicionar pagamento ao pedido:", work());
      return parentIds.length ? answer : this.take(answer.pedido!);
    } catch (failure) {
      if (parentIds.length || !hasErrorCode(failure, "NO_RESPONSE") || !(await this.hasPayments(payments)))
        throw failure;
      return this.record;
    }
  }

  /** Payments whose answer was lost may be stored all the same: then nobody has to hear of it. */
  private async hasPayments(payments: readonly PedidoPagamentoJson[]): Promise<boolean> {
    await this.atualizaEtapaEHistorico().catch(() => undefined);
    const stored = new Set(this.record.pagamentos?.map(({ id }) => id));
    return payments.every(({ id }) => id && stored.has(id));
  }

  async effectuatePayments(): Promise<PedidoJson> {
    return this.take(await this.orders.effectuatePayments(this.record.id!));
  }

  // --- The document as a whole

  /** Lets a supervisor agree first, where that is needed, before a note or a card payment is cancelled for good. */
  async cancelarPedido(id = this.record.id): Promise<PedidoJson> {
    const order = await this.orders.cancel(id!, this.record.cancelamentoMotivo);
    return this.take(order);
  }

  async clonaPedido(options: { useCurrentPrices?: boolean; reason?: string } = {}) {
    const { id } = this.record;
    const answer = await this.orders.copy(id!, options);
    this.show(answer.pedido!, id);
    return answer;
  }

  /** Idempotency keys by action and document, so that a retry after a lost answer does nothing twice. */
  private readonly once = new OnceKeys();

  async criarRegistroByOrcamento(id: string, tipo?: string, itensSerial: OrcamentoItemSerialJson[] = []) {
    const type = tipo ? this.getTipoMovimentacaoByTipo(tipo) : undefined;
    const asked = this.record.id;
    const order = await logged("Erro ao converter orçamento para pedido:", this.orders.convert(id, type, itensSerial));
    return { record: this.show(order, asked) };
  }

  getTipoMovimentacaoByTipo(tipo: string): TipoMovimentacaoJson {
    return documentType(tipo).movimentacao;
  }

  async setAcompanhamento(acompanhamentoId = "", code = ""): Promise<OrderAcompanhamentoJson | null> {
    const answer = await this.orders.setStage(this.record.id!, acompanhamentoId, code);
    const none = null as unknown as undefined;
    const stage = {
      acompanhamento: answer.acompanhamento ?? none,
      dataHoraEntrega: answer.dataHoraEntrega ?? none,
      ...(answer.situacao && { situacao: answer.situacao }),
    };
    // Stored on the server already: not an unsaved change.
    Object.assign(this.record, stage);
    Object.assign(this.oldRecord, cloneDeep(stage));
    return this.record.acompanhamento ?? null;
  }

  async setAcompanhamentoDe(id: string, acompanhamentoId: string): Promise<void> {
    await this.orders.setStage(id, acompanhamentoId);
  }

  /** The customer has received it; a second confirmation leaves the first as it is. */
  async confirmaRecebimento(): Promise<PedidoJson> {
    return this.take(await this.orders.confirmReceipt(this.record.id!));
  }

  linkRecebimento = (): Promise<string> => this.orders.receiptLink(this.record.id!);

  /** Brings the open document up to date; what was typed stays. */
  async atualizaEtapaEHistorico(): Promise<void> {
    const { id } = this.record;
    const { pedido } = await this.call(calls.get, { id }, { skipDedup: true });
    if (pedido) this.take(pedido);
  }

  /** Takes the kind and the id of a note as one object or as two texts. */
  async vincularNfManualmente(note: string | { nfeId?: string; nfeTipo?: string }, tipo = "") {
    const { nfeId, nfeTipo } = typeof note === "string" ? { nfeId: note, nfeTipo: tipo } : note;
    if (!this.record.id) throw errorRecord("Salve o pedido antes de vincular uma NF");
    const order = await logged(
      "Erro ao vincular NF manualmente:",
      this.orders.linkNote(this.record.id, nfeId ?? "", nfeTipo ?? ""),
    );
    return { record: this.take(order) };
  }

  async recalcularComissao(
    ids: string | (string | null | undefined)[],
    sobrescreverManuais = false,
    incluirFechados = false,
  ) {
    const wanted = [ids].flat().filter((id): id is string => Boolean(id));
    if (!wanted.length) throw errorRecord("Nenhum pedido informado para recalcular");
    const answer = await logged(
      "Erro ao recalcular comissão:",
      this.call(tools.recalcularComissao, { ids: wanted, sobrescreverManuais, incluirFechados }),
    );
    const own = answer.pedidos?.find(({ id }) => id === this.record.id);
    if (own) this.take(own);
    return answer;
  }

  importaPedido(data: string, fileName: string, options: AnyRecord = {}) {
    const unlessRefused = ["importPedido", "importCliente", "importVendedor", "importProduto", "importServico"];
    const whenAsked = [
      "validateOnly",
      "updateIfExists",
      "importFormasPagamento",
      "importConta",
      "baixaEstoque",
      "lancaCaixa",
      "overwriteExistingFields",
    ];
    const flags = Object.fromEntries([
      ...unlessRefused.map((name) => [name, options[name] !== false]),
      ...whenAsked.map((name) => [name, options[name] === true]),
    ]);
    const once = this.once.of("import", fileName, String(data.length), Object.values(flags).join());
    return logged(
      "Erro ao importar pedido:",
      this.call(
        tools.import,
        { data, fileName, tipo: this.tipoDocumento, ...flags },
        { timeout: IMPORT_TIMEOUT, once },
      ),
    );
  }

  // --- Notes and prints

  async gerarNfeNfce(
    tipo: SaleNote,
    ids: string[],
    pessoaId: string | null = null,
    apenasGerar = false,
    timeout?: number,
  ) {
    const asked = this.record.id;
    const order = await this.orders.issueNote(ids, tipo, {
      personId: pessoaId ?? "",
      isDraft: apenasGerar,
      timeout,
    });
    return { record: order ? this.show(order, asked) : this.record };
  }

  async imprimir(
    mostraComposicao = false,
    mostraMedidas = false,
    modelo = "",
    ids: string[] = [this.record.id!],
    incluirImagens = false,
  ) {
    return this.orders.print(ids, {
      layout: modelo,
      hasParts: mostraComposicao,
      hasMeasures: mostraMedidas,
      hasImages: incluirImagens,
    });
  }

  /** The printed note, as data of its layout or as a finished page. */
  danfe({ id }: PedidoJson, tipo: OwnNote): Promise<ReportAnswer> {
    return this.orders.printNote(id!, tipo);
  }

  /** The PDF as base64 text. */
  danfeNfcePdf({ id }: PedidoJson): Promise<string> {
    return this.orders.receiptPdf(id!);
  }

  /** XML of the authorised note; empty before that. */
  async downloadNfceXml({ nfceId = "" }: PedidoJson): Promise<string> {
    if (!nfceId) throw errorRecord("A venda não tem NFC-e para imprimir.");
    return (await this.call(NfceService.get, { id: nfceId })).nfe?.xmlAutorizacao ?? "";
  }

  async danfse(ids: string[]): Promise<string> {
    return (await this.call(NfseService.imprimeDanfse, { ids })).data ?? "";
  }

  /** The coupons of one raffle that the sale earned. */
  async imprimirCupomSorteio(raffleId = this.record.cuponsSorteios?.[0]?.id ?? "", order = this.record) {
    const cuponsIds = (order.cuponsSorteios ?? []).flatMap(({ id, cupomId }) => (id === raffleId && cupomId) || []);
    const { response } = await logged(
      "Erro ao imprimir sorteio:",
      this.call(SorteioService.imprimir, { id: raffleId, cuponsIds }),
    );
    const { data: dados = "", htmlContent = "" } = (response ?? {}) as ReportAnswer;
    return { result: { dados, htmlContent } };
  }

  // --- Messages

  async enviaPorEmail(to: {
    email?: string;
    emailIntegrationId?: string;
    whatsappNumero?: string;
    whatsappNomeDestinatario?: string;
    whatsappIntegrationId?: string;
    messageTemplateId?: string;
    eventType?: string;
  }): Promise<SendByEmailResponseJson> {
    const {
      email = "",
      emailIntegrationId = "",
      whatsappNumero = "",
      whatsappNomeDestinatario = "",
      whatsappIntegrationId = "",
      messageTemplateId = "",
      eventType = "",
    } = to;
    const request = {
      id: this.record.id,
      destEmail: email,
      emailIntegrationId,
      whatsappNumero,
      whatsappNomeDestinatario,
      whatsappIntegrationId,
      messageTemplateId,
      eventType,
    };
    return logged(
      "Erro ao enviar pedido por email:",
      this.call(calls.sendByEmail, request, { once: this.once.ofMessage("send", JSON.stringify(request)) }),
    );
  }

  async enviaLembrete() {
    return this.orders.sendReminder(this.record.id!);
  }

  async pedeAvaliacao() {
    return this.orders.askReview(this.record.id!);
  }

  async sendPaymentLink(
    orders: (string | PedidoJson)[] = [],
    email = "",
    channel = "",
    emailIntegrationId = "",
    options: AnyRecord = {},
    messageTemplateId = "",
  ) {
    const isRecords = typeof orders[0] === "object";
    const request = {
      ...(isRecords
        ? { pedidos: orders as PedidoJson[] }
        : { ids: orders.length ? (orders as string[]) : [this.record.id!] }),
      ...(email && { email }),
      ...(channel && { channel }),
      ...(emailIntegrationId && { emailIntegrationId }),
      ...(options.integrationId && { whatsappIntegrationId: options.integrationId }),
      ...(options.templateName && {
        whatsappTemplateName: options.templateName,
        whatsappTemplateLanguage: options.templateLanguage || "",
      }),
      ...((options.messageTemplateId || messageTemplateId) && {
        messageTemplateId: options.messageTemplateId || messageTemplateId,
      }),
      ...(options.smsIntegrationId && { smsIntegrationId: options.smsIntegrationId }),
    };
    const {
      pedidos = [],
      whatsappWeb = [],
      falhas = [],
      aviso,
    } = await logged(
      "Erro ao enviar link de pagamento:",
      this.call(calls.sendPaymentLink, request, { once: this.once.ofMessage("charge", JSON.stringify(request)) }),
    );
    // The answer holds all charged documents: update the open one if it is among them.
    const own = pedidos.find(({ id }) => id === this.record.id);
    if (own) this.take(own);
    return { records: pedidos, whatsappWeb, falhas, aviso };
  }
}

/** The order's line for what was entered. */
function lineOf(item: ItemModel): PedidoProdutoJson {
  const {
    id,
    lineId,
    nome,
    batch,
    serial,
    produto: _1,
    estoque: _2,
    composicaoFixa: _3,
    descricaoAdicionalVenda: _4,
    pessoaId: _5,
    pessoaNome: _6,
    ...members
  } = item;
  return {
    ...(members as PedidoProdutoJson),
    id: lineId,
    produtoId: id ?? "",
    nome: nome ?? "",
    // Leave an unchanged price out: the server works it out by the customer's price table.
    valorUnitario: id && item.valorUnitario === item.valorUnitarioOriginal ? 0 : (item.valorUnitario ?? 0),
    variationProductId: item.variationProductId ?? "",
    // Pumps name their nozzles by numbers.
    postoNumBico: String(item.postoNumBico ?? ""),
    postoNumBomba: String(item.postoNumBomba ?? ""),
    ...(batch ? { batch } : {}),
    ...(serial ? { serial } : {}),
  };
}

function paymentOf(entry: PaymentEntry): PedidoPagamentoJson {
  const isLetter = entry.tipoPagamento === "CARTA CREDITO";
  entry.paymentId ??= newUuid();
  return {
    id: entry.paymentId,
    formaPagamentoId: entry.id,
    formaPagamentoNome: entry.nome,
    tipoPagamento: entry.tipoPagamento,
    valorPago: entry.valor ?? 0,
    cartaoComprovante: entry.transacaoTef || "",
    cartaoCodigoAutorizacao: isLetter ? "" : entry.codigoTransacao || "",
    cartaoRedeAdquirente: entry.redeAdquirente || "",
    numeroParcelas: entry.quantidadeParcelas || 1,
    cartaCreditoId: String(entry.cartaCreditoId || (isLetter && entry.codigoTransacao) || "").trim(),
    ...(entry.cotacao && { moedaCotacao: entry.cotacao, valorTipoMoeda: entry.valorMoeda ?? 0 }),
    parcelas: (entry.vencimentos ?? []).map((due) => ({ vencimento: new Date(due).toISOString() })),
  };
}

export class OrcamentoService extends PedidoService {
  constructor() {
    super("orc");
  }
}
