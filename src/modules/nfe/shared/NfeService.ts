/*
 * Reads, saves, issues, returns and imports fiscal notes of one family through the server's calls.
 * The constructor fixes the family, and the method set, filter module, columns and list requests
 * follow from it. Many operations take their id from `record`, the open note; some put the answer
 * in its place, others only hand it back, and the caller can merge that with `take`. Copies,
 * returns, reprints and messages carry a key from `once` against doubling after a lost answer.
 * Status changes of incoming notes go through `notes.reaching`, which is told the status to arrive
 * at.
 */
import { moneySum } from "@/core/crud/summary";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfceService as nfce, NfeEntradaService as entrada, NfeService as nfe } from "#schema/nfe/service_calls.js";
import type {
  AceitaNotaEntradaRequestJson,
  ConsultaSituacaoResponseJson,
  DanfeResponseJson,
  ExplainRejectionResponseJson,
  ItemDevolucaoJson,
  ListNfeRequestJson,
  NfeEnviaXmlRequestJson,
  NfeEnviaXmlResponseJson,
  TributacaoItensJson,
} from "#schema/nfe/service_pb.js";
import { keptBound } from "@/core/format/dates";
import {
  type AnyRecord,
  BaseService,
  type FindFilter,
  type GridColumn,
  type ListParams,
} from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { changedMembers } from "@/core/services/records";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { LONG, methodsOf, noteCalls } from "./noteCalls";
import { noteKinds, type TipoDocumento, tipoDocumentoOf } from "./noteKinds";
import {
  NfeDuplicataService,
  NfePagamentoService,
  NfeProdutoService,
  NfeReferenciaService,
  NfeVolumeService,
} from "../noteChildren";
import { recipientKey } from "./recipient";
import { noteFields } from "./fields";
import { foreignSituations, noteColumns, situationsOf } from "../noteLists";
import { headerOf, initializeImpostosSubcampos, newNote } from "../noteModel";

/**
 * `segment` is the family of the notes that go back, and falls back to that of the service.
 * Missing texts are sent as "", a missing `tributacao` as an empty object.
 */
interface ReturnRequest {
  force?: boolean;
  ids: string[];
  itensADevolver: ItemDevolucaoJson[];
  destinatarioId?: string;
  devolucaoId?: string;
  segment?: string;
  tributacao?: TributacaoItensJson;
}

/** Fiscal notes of one family: "nfe", "nfce" or "nfeentrada". Without one it looks notes up. */
export class NfeService extends BaseService<NfeJson> {
  readonly tipoDocumento: TipoDocumento;
  summaryItems = [moneySum("total")];
  /** Calls for any note by its id; the open record stays as it is. */
  readonly notes: ReturnType<typeof noteCalls>;
  override updatesWholeRecord = true;
  override findFilters: FindFilter[] = [];
  override findGridColumns: GridColumn[];
  readonly produtosSchema: NfeProdutoService;
  readonly pagamentosSchema: NfePagamentoService;
  readonly referenciasSchema: NfeReferenciaService;
  readonly duplicatasSchema: NfeDuplicataService;
  readonly volumesSchema: NfeVolumeService;
  /** Fixed origins of an embedded list. */
  origens: string[] = [];
  /**
   * Idempotency keys, asked for by the name of an operation and the ids it concerns, so that
   * copying one note is kept apart from copying another.
   */
  private readonly once = new OnceKeys();

  /**
   * The family must be set before the rest: `noteCalls`, the filter module and `getGridColumns`
   * all read it. An empty argument becomes "nfe". The services for items, payments, references,
   * instalments and volumes each get this service as their parent.
   */
  constructor(tipoDocumento: TipoDocumento | "" = "") {
    super({ listCloneStrategy: "shallow" });
    this.tipoDocumento = tipoDocumento || "nfe";
    this.notes = noteCalls(this, this.tipoDocumento);
    this.filterModule = noteKinds[this.tipoDocumento].filterModule;
    this.fields = noteFields;
    this.findGridColumns = this.getGridColumns();
    this.produtosSchema = new NfeProdutoService(this);
    this.pagamentosSchema = new NfePagamentoService(this);
    this.referenciasSchema = new NfeReferenciaService(this);
    this.duplicatasSchema = new NfeDuplicataService(this);
    this.volumesSchema = new NfeVolumeService(this);
    this.setRecord();
  }

  get methods() {
    return this.notes.methods;
  }

  /**
   * The methods behind cancel-or-return, copying and the explanation of a rejection. They are
   * fetched at each use through `notes`.
   */
  private get own() {
    return this.notes.own();
  }

  override getModel(): NfeJson {
    return newNote();
  }

  /**
   * The result of the call is dropped, so the function has to fill in the tax members on the note
   * itself. Lists do the same by mapping over their notes.
   */
  override setModel(note: NfeJson): void {
    initializeImpostosSubcampos(note);
  }

  getGridColumns(): GridColumn[] {
    return noteColumns(this.tipoDocumento);
  }

  /**
   * Copies only `text` and `value`, so a selection box gets nothing else that the situations may
   * carry.
   */
  getOptionsSituacao() {
    return situationsOf(this.tipoDocumento).map(({ text, value }) => ({ text, value }));
  }

  getTipo(): string {
    return this.tipoDocumento;
  }

  getMutationParams(note: NfeJson): NfeJson {
    return headerOf(note, this.tipoDocumento);
  }

  initializeImpostosSubcampos = initializeImpostosSubcampos;

  // --- Lists

  /** Removes filters on the kind of note, and situations that only other kinds have. */
  customizeFilterConditions(conditions: FilterConditionJson[]): FilterConditionJson[] {
    const others = foreignSituations(this.tipoDocumento);
    // The given conditions are not changed; a narrowed one is a copy. A condition on `situacao`
    // without values passes untouched, and one whose values all belong to other kinds stays with
    // an empty list.
    return conditions
      .filter(({ fieldName }) => fieldName !== "tipo")
      .map((condition) =>
        condition.fieldName === "situacao" && condition.values?.length
          ? { ...condition, values: condition.values.filter(({ value = "" }) => !others.includes(value)) }
          : condition,
      );
  }

  /**
   * An arrow function, so it can be handed over as a callback and still find this service.
   */
  onFilterConditions = (conditions: FilterConditionJson[]) => this.customizeFilterConditions(conditions);

  /**
   * Accepts two shapes of query. With a `filter` member, that is used; otherwise the plain members
   * become the filter. `limit` is laid over either one when it is set.
   */
  override buildListRequest(query: ListParams & AnyRecord): ListNfeRequestJson {
    const { filter: given, limit } = query as AnyRecord;
    // These members must not end up in the filter: most travel beside it in the request,
    // `situacao` is turned into a list first, and `tipoDocumento` gives way to the family of this
    // service.
    const {
      ids: _1,
      inNfeOrigens: _2,
      page_size: _3,
      situacao: _4,
      situacoes: _5,
      tipoDocumento: _6,
      ...plain
    } = query as AnyRecord;
    const filter = { ...(given ?? plain), ...(limit && { limit }) };
    // The list wins over the single status: `situacao: "DIGITADA"` alone becomes `["DIGITADA"]`.
    const situacoes = query.situacoes ?? (query.situacao ? [query.situacao] : undefined);
    // Origins in the query win over the fixed ones of an embedded list. With neither, the member
    // is left out and the list is not narrowed by origin.
    const origens = query.inNfeOrigens ?? (this.origens.length ? this.origens : undefined);
    return {
      filter,
      formaEmissao: query.formaEmissao,
      dataHoraEmissaoGte: keptBound(query.dataHoraEmissaoGte, "from"),
      dataHoraEmissaoLte: keptBound(query.dataHoraEmissaoLte, "to"),
      ...(situacoes && { situacoes }),
      ...(origens && { inNfeOrigens: origens }),
      ...(query.ids && { ids: query.ids }),
      ...(query.page_size && { page_size: query.page_size }),
      tipo: this.getTipo(),
    } as ListNfeRequestJson;
  }

  override async crudList(query: ListParams = {}): Promise<NfeJson[]> {
    // An answer without a list counts as an empty one, so callers can map over the result.
    const { nfeList = [] } = await this.call(this.methods.list, this.buildListRequest(query));
    return nfeList.map(initializeImpostosSubcampos);
  }

  /** One note comes with its XML, which lists leave out. */
  override async crudListByIds(ids: string[]): Promise<NfeJson[]> {
    // No ids at all also take this way. An empty array is truthy, so `ids: []` is still sent and
    // not dropped from the request.
    if (ids.length !== 1) return this.crudList({ ids });
    const { nfe: note } = await this.call(this.methods.get, { id: ids[0] }, { skipDedup: true });
    return note ? [initializeImpostosSubcampos(note)] : [];
  }

  /**
   * Asks the list method of any family, not only that of this service. The notes come back as
   * received, without the tax members that `crudList` fills in.
   */
  private async listOf(tipo: TipoDocumento, request: ListNfeRequestJson): Promise<NfeJson[]> {
    return (await this.call(methodsOf[tipo].list, request)).nfeList ?? [];
  }

  /** `tipoOperacao`: "s" for goods that go back to a supplier, "e" for those that customers give back. */
  async listDevolucoesEmDigitacao(cpfCnpj?: string, tipoOperacao = ""): Promise<NfeJson[]> {
    // Without the number of a person or company there is nothing to match, so no request is made.
    if (!cpfCnpj) return [];
    const conditions = [
      { fieldName: "finalidadeEmissao", operator: "EQUALS", value: "dev" } as const,
      { fieldName: "pessoa.cpfCnpj", operator: "EQUALS", value: cpfCnpj } as const,
    ];
    // An empty `tipoOperacao` is left out, which gives returns in both directions. The limit of 50
    // newest belongs to the request and the filter below runs on its answer, so fewer may remain.
    const open = await this.listOf("nfe", {
      situacoes: ["DIGITADA"],
      ...(tipoOperacao && { tipoOperacao }),
      filter: { conditions, orderBy: [{ fieldName: "createdAt", direction: "DESC" }], limit: 50 },
    });
    // The note of a sale's return says what that has taken back, and nothing else.
    return open.filter(({ estoquePeloPedido }) => !estoquePeloPedido);
  }

  /**
   * Notes of a person or company that can be the source of a return, newest issue first and at
   * most 100. `segment` picks the family, and with it the status that a finished note has: ACEITA
   * for incoming ones, AUTORIZADA for the company's own.
   */
  async listNotasParaDevolver(segment: string, cpfCnpj?: string): Promise<NfeJson[]> {
    if (!cpfCnpj) return [];
    const tipo = tipoDocumentoOf(segment);
    const conditions = [{ fieldName: "pessoa.cpfCnpj", operator: "EQUALS", value: cpfCnpj } as const];
    const situacoes = [noteKinds[tipo].isIncoming ? "ACEITA" : "AUTORIZADA"];
    return this.listOf(tipo, {
      situacoes,
      filter: { conditions, orderBy: [{ fieldName: "dataHoraEmissao", direction: "DESC" }], limit: 100 },
    });
  }

  listByChaves(kind: string, chaves: string[]): Promise<NfeJson[]> {
    return this.listOf(tipoDocumentoOf(kind), { chaves });
  }

  // --- The open note

  override async crudCreate(record = this.record): Promise<{ record: NfeJson }> {
    // `creation` stays the same while one new note is saved repeatedly and changes with
    // `newRecord`. A second try after a lost answer is thus known as the same creation.
    const { nfe: stored } = await this.call(this.methods.create, { nfe: record }, { once: this.creation });
    return { record: stored! };
  }

  override async crudUpdate(): Promise<{ record: NfeJson }> {
    try {
      // The XML is neither sent in the body nor named in the mask, where the filter below removes
      // it.
      const { xmlAutorizacao: _1, ...record } = this.record;
      // What a colleague has changed in the header meanwhile stands.
      const known = this.receivedRecord.id === record.id ? this.receivedRecord : undefined;
      // The mask lists what differs from the note as received: if only `obs` was typed over, it is
      // `["obs"]`. When the received record belongs to another id there is nothing to compare
      // with, and the request goes without a mask.
      const paths = known && changedMembers(record, known).filter((name) => name !== "xmlAutorizacao");
      // A "no" says more than nothing.
      if (record.entradaAplicaCalculoVendaCusto === false) paths?.push("entradaAplicaCalculoVendaCusto");
      // An unchanged header still names `id`, because a Protocol Buffers mask without paths can
      // count as no mask at all, which would mean all fields.
      const updateMask = paths && { paths: paths.length ? paths : ["id"] };
      const request = { id: record.id, nfe: record, updateMask };
      const { nfe: stored } = await this.call(this.methods.update, request, { skipDedup: true });
      // An answer without a note must fail here; otherwise the caller would get undefined as the
      // saved record.
      if (!stored) throw errorRecord("Resposta inválida do servidor");
      return { record: stored };
    } catch (failure) {
      console.error("Erro ao atualizar NFe:", failure);
      throw failure;
    }
  }

  /**
   * Success is the plain `true`; a failure reaches the caller as an exception.
   */
  override async crudDelete(id = this.record.id) {
    await this.call(this.methods.delete, { id });
    return true as const;
  }

  /** Takes what an operation answered, unless another note is open by now; what was typed and not saved stays on top. */
  take(note?: NfeJson): void {
    // The first test matters for unsaved notes: without it, an answer with no id would match an
    // open note with no id, as undefined equals undefined.
    if (note?.id && note.id === this.record.id) this.mergeRecord(note);
  }

  /**
   * Adds a chosen product as a new item and saves it at once. `newRecord` has to come first, since
   * the values are written into the record it opens.
   */
  async addProduto(product: AnyRecord) {
    this.produtosSchema.newRecord();
    const { id, nome, variationProductId, quantidade, valorUnitario, descontoValor, un, cfop, obs, lineId } = product;
    // The product's `id` goes into `produtoId`, not into the id of the item. A discount is set
    // only if it is a number other than zero.
    Object.assign(this.produtosSchema.record, {
      produtoId: id,
      produtoNome: nome,
      variationProductId: variationProductId || "",
      quantidade,
      valorUnitario,
      un,
      cfop,
      obs: obs ?? null,
      ...(Number(descontoValor) && { descontoValor }),
    });
    // Kept beside the record, not in it. A product without a line also overwrites the one left by
    // the item before.
    this.produtosSchema.lineId = lineId as string | undefined;
    return this.produtosSchema.save();
  }

  // --- Issuing and what follows

  async envia(_tipoDocumento: string = this.tipoDocumento) {
    const { id = "", total, pessoa } = this.record;
    // Sends the total and the recipient as the open record has them, so the request tells which
    // state of the note was issued. A missing total goes as 0.
    const seen = { totalVisto: Number(total ?? 0), destinatarioVisto: recipientKey(pessoa) };
    return { data: { nfe: await this.notes.issue(id, seen) } };
  }

  /**
   * After a lost answer the note is read again: CANCELADA counts as success, while a note that is
   * still AUTORIZADA gives an error that says so.
   */
  cancelar(motivoCancelamento: string): Promise<NfeJson> {
    return this.notes.cancel(this.record.id ?? "", motivoCancelamento);
  }

  /** Cancels, or makes a return where the time for cancelling is over. */
  async cancelaOuDevolve(motivo: string): Promise<NfeJson> {
    const { id } = this.record;
    // The answer is handed back and the open record stays as it is.
    return (await this.call(this.own.cancelaOuGeraDevolucao, { id, motivo }, { timeout: LONG })).nfe!;
  }

  async recuperaProtocolo(): Promise<NfeJson> {
    const { id, numero, chave } = this.record;
    return (await this.call(this.methods.consultaProtocoloByChave, { id, numero, chave }, { timeout: LONG })).nfe!;
  }

  async clona(): Promise<NfeJson> {
    // The key is asked for with the id of the source, so trying again after a lost answer does not
    // ask for a second copy.
    return (await this.call(this.own.duplica, { id: this.record.id }, { once: this.once.of("copy", this.record.id) }))
      .nfe!;
  }

  async imprimir(): Promise<DanfeResponseJson> {
    const { id } = this.record;
    // A note that was never saved has no id, and fails here before any request.
    if (!id) throw errorRecord("ID da NFe não informado");
    try {
      return await this.notes.print(id);
    } catch (failure) {
      console.error("Erro ao gerar DANFE:", failure);
      throw failure;
    }
  }

  async imprimirAlteracoesPreco() {
    // Goes to the `nfe` service whatever the family, with the open note as the only id. A report
    // without data gives "".
    const { response } = await this.call(nfe.report, {
      tipoRelatorio: "NfeAlteracaoPreco",
      listRequest: { ids: [this.record.id!] },
    });
    return { result: { data: response?.data ?? "" } };
  }

  async gerarDevolucao({
    force = false,
    ids,
    itensADevolver,
    destinatarioId = "",
    devolucaoId = "",
    segment,
    tributacao = {},
  }: ReturnRequest) {
    // Copies the items, so the rows of the caller keep what was typed; an empty or missing
    // quantity is sent as 0.
    const items = itensADevolver.map((item) => ({ ...item, quantidadeDevolver: item.quantidadeDevolver || 0 }));
    const request = { force, ids, itensADevolver: items, destinatarioId, devolucaoId, tributacaoItens: tributacao };
    // The method belongs to the family of the notes that go back, which may differ from that of
    // this service. The key is asked for with the ids of all of them.
    return {
      data: await this.call(methodsOf[tipoDocumentoOf(segment ?? this.tipoDocumento)].gerarDevolucao, request, {
        once: this.once.of("return", ...ids),
      }),
    };
  }

  /** What has not gone back yet of the items of notes, by their ids and in the unit of the note. */
  async restaDevolver(ids: string[], segment: string = this.tipoDocumento): Promise<Map<string, number>> {
    const { itens = [] } = await this.call(methodsOf[tipoDocumentoOf(segment)].itensParaDevolver, { ids });
    // An item that is listed without a quantity gets 0. One that the server does not list is
    // absent from the map, so a lookup gives undefined and not 0.
    return new Map(itens.map(({ id = "", quantidadeDevolver = 0 }) => [id, quantidadeDevolver]));
  }

  /**
   * Uses the service of consumer notes whatever the family of this one. Without a `pessoaCpfCnpj`
   * an empty text is sent.
   */
  async geraNfReimpressao(ids: string[], pessoaCpfCnpj?: string): Promise<NfeJson> {
    return (
      await this.call(
        nfce.gerarReimpressao,
        { ids, pessoaCpfCnpj: pessoaCpfCnpj ?? "" },
        { once: this.once.of("replace", ...ids) },
      )
    ).nfe!;
  }

  /**
   * Applies one set of tax data to several items and tells how many were changed. The items in the
   * open record are not refreshed here.
   */
  async alteraItens(itemIds: string[], tributacao: TributacaoItensJson): Promise<number> {
    return (
      (await this.call(this.methods.alteracaoConjuntaItens, { nfeId: this.record.id, itemIds, tributacao }))
        .itensAlterados ?? 0
    );
  }

  /**
   * The default is evaluated at each call, so the integration that is selected at that moment
   * counts.
   */
  explicaRejeicao(aiIntegrationId = getSelectedAiIntegrationId()): Promise<ExplainRejectionResponseJson> {
    return this.call(this.own.explainRejection, { id: this.record.id, aiIntegrationId }, { timeout: LONG });
  }

  // --- XML

  async importaXml(file: {
    arquivoBase64: string;
    extensao?: string;
    nomeArquivo?: string;
    importaCliente?: boolean;
    importaTransportador?: boolean;
    importaProdutos?: boolean;
    geraPedidos?: boolean;
  }) {
    try {
      const {
        arquivoBase64,
        extensao = "",
        nomeArquivo = "",
        importaCliente,
        importaTransportador,
        importaProdutos,
        geraPedidos,
      } = file;
      // Options that were left out are sent as a clear false.
      const flags = {
        importaCliente: Boolean(importaCliente),
        importaTransportador: Boolean(importaTransportador),
        importaProdutos: Boolean(importaProdutos),
        geraPedidos: Boolean(geraPedidos),
      };
      const { nfe: notes } = await this.call(
        this.methods.importaXml,
        { file: arquivoBase64, extensao, nomeArquivo, ...flags },
        { timeout: LONG },
      );
      // The answer may hold a list or a single note. Of a list only the first is opened; an empty
      // one leaves the open record alone, and the returned `record` is undefined.
      const record = Array.isArray(notes) ? notes[0] : (notes as NfeJson | undefined);
      if (record) this.setRecord(record);
      return { record };
    } catch (failure) {
      // The new error carries only the message; its code and other details are to be found in
      // `cause`.
      throw new Error((failure as Error).message, { cause: failure });
    }
  }

  async enviarXml(request: NfeEnviaXmlRequestJson): Promise<NfeEnviaXmlResponseJson> {
    const texts = [
      "email",
      "whatsappNumero",
      "whatsappNomeDestinatario",
      "whatsappIntegrationId",
      "emailIntegrationId",
      "whatsappTemplateName",
      "whatsappTemplateLanguage",
      "messageTemplateId",
    ] as const;
    try {
      // Missing texts become "" before the key is made, so a request without `email` and one with
      // an empty `email` ask for the same key. The ids of the notes belong to it as well.
      const full = Object.fromEntries(texts.map((name) => [name, request[name] ?? ""]));
      // Idempotency key: a retry after a lost answer must not send the message twice.
      const once = this.once.ofMessage("send", ...Object.values(full), ...(request.ids ?? []));
      return await this.call(
        this.methods.enviaXml,
        { ids: request.ids, tipoDocumento: this.tipoDocumento, ...full },
        { timeout: LONG, once },
      );
    } catch (failure) {
      // The fallback text is used when the failure brings an empty message.
      throw new Error((failure as Error).message || "Falha ao enviar XML", { cause: failure });
    }
  }

  /**
   * Gives "" when the answer has no link, so the caller has to test for that.
   */
  async linkDoXml(): Promise<string> {
    return (await this.call(this.methods.getDownloadLinkXml, { id: this.record.id })).url ?? "";
  }

  // --- Incoming notes

  async importacaoChave(chave: string) {
    // Id and reason come from the open record; on an unsaved note both are sent as "".
    const { id, motivoCancelamento } = this.record;
    const data = await this.call(
      entrada.importaPelaChave,
      { chave, id: id ?? "", motivoCancelamento: motivoCancelamento ?? "" },
      { timeout: LONG },
    );
    // Must come before `setRecord`, so that an answer without a note leaves the open one in place.
    if (!data.nfe) throw errorRecord("Nota não encontrada ou não disponível. Tente novamente em alguns instantes.");
    this.setRecord(data.nfe);
    return { data };
  }

  consultaNotas() {
    return this.call(entrada.consultaNotas, {}, { timeout: LONG });
  }

  async consultaSituacaoNotaEntrada(id: string, manual: boolean): Promise<ConsultaSituacaoResponseJson> {
    return this.call(entrada.consultaSituacao, { id, manual }, { timeout: LONG });
  }

  /**
   * Accepts the open note. Inactive products stay inactive unless the request says otherwise,
   * since its members are spread after that default.
   */
  async aceitaNotaEntrada(request: Omit<AceitaNotaEntradaRequestJson, "id">) {
    const { id = "" } = this.record;
    const note = await this.notes.reaching("ACEITA", id, () =>
      this.call(
        entrada.aceitar,
        { id, reativaProdutosInativos: false, ...request },
        { timeout: LONG, skipDedup: true },
      ),
    );
    // Acceptance replaces the open record, whereas undoing and rejecting only hand the note back.
    this.setRecord(note);
    return { data: { nfe: note } };
  }

  /**
   * Takes an id, so it also works for a note that is not open. Undoing leads back to PENDENTE, the
   * status in which the recipient's events are offered again.
   */
  desfazAceiteNotaEntrada(id: string) {
    return this.notes.reaching("PENDENTE", id, () => this.call(entrada.desfazAceite, { id }, { timeout: LONG }));
  }

  /**
   * Both flags go with the reason in one request, and the note is expected to end as REJEITADA
   * whichever is set.
   */
  async rejeitaNotaEntrada(motivo: string, desconhecimento: boolean, naoRealizada: boolean) {
    const { id = "" } = this.record;
    return {
      data: {
        nfe: await this.notes.reaching("REJEITADA", id, () =>
          this.call(entrada.rejeitar, { id, motivo, desconhecimento, naoRealizada }, { timeout: LONG }),
        ),
      },
    };
  }

  /**
   * Like the next one, this event does not go through `reaching`: the caller gets the plain answer
   * and no status is awaited.
   */
  confirmarOperacao(id: string) {
    return this.call(entrada.confirmaOperacao, { id }, { timeout: LONG });
  }

  cienciaOperacao(id: string) {
    return this.call(entrada.cienciaOperacao, { id }, { timeout: LONG });
  }

  /**
   * This and `operacaoNaoRealizada` both lead to MANIFESTADA; only the latter sends a reason.
   */
  async desconhecimentoOperacao(id: string) {
    return {
      nfe: await this.notes.reaching("MANIFESTADA", id, () =>
        this.call(entrada.desconheceOperacao, { id }, { timeout: LONG }),
      ),
    };
  }

  async operacaoNaoRealizada(id: string, motivo: string) {
    return {
      nfe: await this.notes.reaching("MANIFESTADA", id, () =>
        this.call(entrada.operacaoNaoRealizada, { id, motivo }, { timeout: LONG }),
      ),
    };
  }

  /**
   * Returns the answer without opening a note from it.
   */
  async importaImagemComIa(imagem: string, aiIntegrationId = getSelectedAiIntegrationId()) {
    return this.call(entrada.importaImagem, { imagem, aiIntegrationId }, { timeout: LONG });
  }

  vinculaItensComIa(manual: boolean, aiIntegrationId = getSelectedAiIntegrationId()) {
    return this.call(entrada.vinculaItensIa, { id: this.record.id, aiIntegrationId, manual }, { timeout: LONG });
  }

  /**
   * Gives an empty list when there are no suggestions; nothing is written into the open note.
   */
  async sugerePrecosComIa(aiIntegrationId = getSelectedAiIntegrationId()) {
    return (
      (await this.call(entrada.sugerePrecosIa, { id: this.record.id, aiIntegrationId }, { timeout: LONG })).itens ?? []
    );
  }
}
