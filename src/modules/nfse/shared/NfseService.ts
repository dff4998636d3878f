/*
 * Holds the open note and its lines and exchanges them with the server. Records go out through
 * `input` and come back through `output`, so screens work with the shown form only. The lines live
 * in a child service that merges each answer into the parent's record, which keeps the note and
 * its lines in step. While `isDraft` is set, changes to lines stay in memory. Issuing, querying
 * and cancelling return the server's note without touching the open one; `take` puts it there.
 */
import { moneySum } from "@/core/crud/summary";
import type { SituacaoJson, NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import { NfseService as calls } from "#schema/nfse/service_calls.js";
import type {
  CancelarNfseRequestJson,
  CidadeSuportadaJson,
  ConsultarLoteResponseJson,
  DownloadXmlCompetenciaResponseJson,
  EnviaXmlCompetenciaResponseJson,
  EnviaXmlNfseResponseJson,
  ExplainRejectionResponseJson,
  FormatoXmlCompetenciaJson,
  ImportaXmlRequestJson,
  ImportaXmlResponseJson,
  ListNfseRequestJson,
  SubstituirNfseRequestJson,
  SubstituirNfseResponseJson,
} from "#schema/nfse/service_pb.js";
import { insisting } from "@/core/dialogs/answering";
import { onlyNumber } from "@/core/format/text";
import {
  type AnyRecord,
  BaseService,
  type CallOptions,
  type FindFilter,
  type GridColumn,
  type ListParams,
} from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { type OnceKey, OnceKeys } from "@/core/services/once";
import { daysText, rpsHtml, situationHtml } from "../cells";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { changedMembers, nextLocalId } from "@/core/services/records";
import { input, newItem, newNfse, output, type ShownNfse, withGroups } from "./display";
import { nfseFields } from "./fields";
import { NfseServicoService } from "./NfseServicoService";

/** Two equal services entered quickly are two, not one call that is shared. */
const EACH: CallOptions = { skipDedup: true };
/** A month of notes, each with its page, takes a while. */
const LONG = 300_000;

const sameNote = { title: "Nota já emitida?", yes: "Emitir mais uma" };

/**
 * What `addServico` and `updateServico` accept. `tributacao` is read on adding only; an update
 * works with the flat fields.
 */
interface ChosenService {
  id?: string;
  nome?: string;
  quantidade?: number;
  valorUnitario?: number;
  un?: string;
  tributacao?: {
    cnaeCodigo?: string;
    codigoServicoCodigo?: string;
    codigoServicoNome?: string;
    codigoServicoId?: string;
    codigoNbs?: string;
  };
}

const situations: [text: string, value: string][] = [
  ["Todos", ""],
  ["Digitada", "SITUACAO_DIGITADA"],
  ["Rejeitada", "SITUACAO_REJEITADA"],
  ["Processando", "SITUACAO_PROCESSANDO"],
  ["Autorizadas", "SITUACAO_AUTORIZADA"],
  ["Canceladas", "SITUACAO_CANCELADA"],
  ["Inconsistente", "SITUACAO_INCONSISTENTE"],
  ["Substituída", "SITUACAO_SUBSTITUIDA"],
];

/**
 * Gives just the `cellTemplate` member, to be spread into a column beside its name and width. The
 * whole row reaches `html`, not the value of the cell, so one cell can combine several members.
 */
const drawn = (html: (note: ShownNfse) => string): Pick<GridColumn, "cellTemplate"> => ({
  cellTemplate: (_cell, { data }) => html(data as ShownNfse),
});

/** Codes that follow from a row of the table of service codes; empty where it has none. */
export async function codesOf(
  codigoServicoId: string,
  codigoNbs = "",
): Promise<Pick<ServicoItemJson, "codigoTributacaoNacional" | "codigoTributacaoMunicipal" | "codigoNbs"> | undefined> {
  // An unknown id leaves `entry` undefined, and so the answer; callers then keep the codes they
  // had, since `Object.assign` ignores undefined.
  const [entry] = await new NfseServicoService().crudListByIds([codigoServicoId]);
  // The NBS given by the caller goes before that of the row, which counts only when the first
  // yields nothing.
  return (
    entry && {
      codigoTributacaoNacional: entry.listaNacional?.codigoTributacaoNacional ?? "",
      codigoTributacaoMunicipal: entry.codigoTributacaoMunicipal ?? "",
      codigoNbs: onlyNumber(codigoNbs) || onlyNumber(entry.nbs?.codigo),
    }
  );
}

/** The services of a note. Each has calls of its own, which answer with the whole note as it then stands. */
export class NfseServicoItemService extends BaseService<ServicoItemJson> {
  /**
   * The parent under its own type, for access to `isDraft` and the whole record.
   */
  private readonly note: NfseService;
  override findGridColumns: GridColumn[] = [
    { name: "codigoServico", caption: "Código Serviço", width: 110 },
    { name: "servicoNome", caption: "Serviço", width: "*", minWidth: 200 },
    { name: "cnae", caption: "CNAE", width: 90 },
    { name: "un", caption: "UN", width: 60 },
    { name: "valorUnitario", caption: "Valor Unitário", type: "unit-price", width: 110 },
    { name: "quantidade", caption: "Quantidade", type: "number", decimals: 4, width: 100 },
    { name: "total", caption: "Total", type: "currency", width: 110 },
    { name: "impostos.valorIss", caption: "ISS", type: "currency", width: 100 },
    { name: "impostos.valorIbs", caption: "IBS", type: "currency", width: 100 },
    { name: "impostos.valorCbs", caption: "CBS", type: "currency", width: 100 },
  ];

  constructor(note: NfseService) {
    super({ parent: note, parentField: "servicos" });
    this.note = note;
  }

  override getModel(): ServicoItemJson {
    return newItem();
  }

  /**
   * Only a line without `impostos` gets the object with zero deductions; one that has it is left
   * as it is.
   */
  override setModel(item: ServicoItemJson): void {
    item.impostos ??= { valorDeducoes: 0 };
  }

  /**
   * Read while a request is being built, so a note without an id throws before anything is sent.
   * Drafts do not get here: their branch returns earlier or skips the call.
   */
  private get nfseId(): string {
    const { id } = this.note.record;
    if (!id) throw errorRecord("Salve a nota antes.");
    return id;
  }

  /**
   * Merges instead of replacing, so unsaved typing in the header survives a change to a line. An
   * answer without a note leaves the parent as it was.
   */
  private take(nfse?: NfseJson): void {
    if (nfse) this.note.mergeRecord(output(nfse));
  }

  /** Changes the services of a draft that is not stored. */
  private draft(rows: ServicoItemJson[]): void {
    // The new array is assigned first, so that the children are selected from the new rows and not
    // from the old ones.
    this.note.record.servicos = rows;
    this.note.selectChildrenData();
  }

  /**
   * In a draft the line gets a local id, worked out from the rows already there, so that later
   * edits and deletions can find it. Otherwise the server stores it and the note it answers
   * replaces what the parent knew.
   */
  override async crudCreate() {
    // A copy, so that further typing in the form does not reach the row just added.
    const servico = { ...this.record };
    if (this.note.isDraft) {
      this.draft([
        ...(this.note.record.servicos ?? []),
        { ...servico, id: nextLocalId(this.note.record.servicos ?? []) },
      ]);
      return { record: servico };
    }
    // The two options do different work: `EACH` keeps two equal lines from sharing one call, while
    // the `creation` key marks one entry, so that repeating it after a lost answer does not add it
    // twice.
    const { nfse } = await this.call(
      calls.addServico,
      { nfseId: this.nfseId, servico },
      { ...EACH, once: this.creation },
    );
    this.take(nfse);
    // Takes the last line of the answered note as the new one, which relies on the server
    // appending. Without lines in the answer, what was sent is returned.
    return { record: nfse?.servicos?.at(-1) ?? servico };
  }

  override async crudUpdate() {
    const { record } = this;
    if (this.note.isDraft) {
      // Swaps the row with the same id for a copy and keeps the order; if no row has that id,
      // nothing changes.
      this.draft((this.note.record.servicos ?? []).map((row) => (row.id === record.id ? { ...record } : row)));
      return { record };
    }
    // The line as the parent still holds it, before this edit. It travels beside the edited one,
    // so the server receives both states; it is undefined when the parent has no such row.
    const seen = this.note.record.servicos?.find((row) => row.id === record.id);
    const { servico, nfse } = await this.call(
      calls.updateServico,
      { nfseId: this.nfseId, id: record.id!, servico: { ...record }, seen },
      EACH,
    );
    this.take(nfse);
    return { record: servico ?? record };
  }

  override async crudDelete(id = this.record.id) {
    // A draft just drops the row; a stored note has it deleted by the server and then merges the
    // answer.
    if (this.note.isDraft) this.draft((this.note.record.servicos ?? []).filter((row) => row.id !== id));
    else this.take((await this.call(calls.deleteServico, { nfseId: this.nfseId, id: id! }, EACH)).nfse);
    return true as const;
  }
}

/** Notes of services. */
export class NfseService extends BaseService<ShownNfse> {
  summaryItems = [moneySum("total")];
  override updatesWholeRecord = true;
  override filterModule = "nfse";
  override fields = nfseFields;
  override calls = calls;
  override entityKey = "nfse";
  readonly servicos: NfseServicoItemService;
  /** Nothing is stored: the note is to take the place of another one. */
  isDraft = false;
  /**
   * Keys for cloning and sending. They live as long as this service, so a second attempt through
   * the same instance finds the key of the first.
   */
  private readonly once = new OnceKeys();

  override findGridColumns: GridColumn[] = [
    { name: "situacao", caption: "Situação", width: 180, minWidth: 178, ...drawn((note) => situationHtml(note)) },
    { name: "numero", caption: "Número", width: 70 },
    { name: "rpsInfo", caption: "RPS", width: 104, minWidth: 100, allowSorting: false, ...drawn(rpsHtml) },
    {
      name: "datasInfo",
      caption: "Datas",
      width: 138,
      minWidth: 132,
      allowSorting: false,
      calculateCellValue: (note) => daysText(note as ShownNfse),
    },
    { name: "tomador.nome", caption: "Tomador", width: "*", minWidth: 130, onCard: true },
    { name: "quantidadeServicos", caption: "Serviços/Itens", width: 74, type: "text", allowSorting: false },
    { name: "issValor", caption: "ISS", width: 80, type: "currency", allowSorting: false },
    { name: "subtotal", caption: "Subtotal", width: 94, type: "currency" },
    { name: "descontoIncondicional", caption: "Desconto", width: 84, type: "currency" },
    { name: "total", caption: "Total", width: 94, type: "currency" },
  ];

  override findFilters: FindFilter[] = [
    {
      name: "main",
      label: "Consulta por Número, Nome, Cpf/Cnpj, IM, Email ou Serviço",
      type: "textbox",
      width: "400px",
    },
    {
      name: "situacao",
      label: "Situação",
      type: "combobox",
      default: "",
      options: situations.map(([text, value]) => ({ text, value })),
    },
    { name: "dataHoraEmissaoGte", label: "Emissão (A partir)", type: "date" },
    { name: "dataHoraEmissaoLte", label: "Emissão (Até)", type: "date" },
    { name: "dataCompetenciaGte", label: "Competência (A partir)", type: "date" },
    { name: "dataCompetenciaLte", label: "Competência (Até)", type: "date" },
    { name: "totalGte", label: "Valor Total (Mínimo)", type: "number" },
    { name: "totalLte", label: "Valor Total (Máximo)", type: "number" },
  ];

  /**
   * Fields of a subclass are set once `super()` returns, so the first `setRecord` comes last, when
   * the columns, the calls and the child service are all in place.
   */
  constructor() {
    super();
    this.servicos = new NfseServicoItemService(this);
    this.setRecord();
  }

  override getModel(): ShownNfse {
    return newNfse();
  }

  /**
   * Fills in the groups of a note that came without them, so that the form can bind to their
   * members.
   */
  override setModel(note: ShownNfse): void {
    withGroups(note);
  }

  output = output;

  override mapRecord(note: NfseJson): ShownNfse {
    return output(note);
  }

  getReportConfig() {
    return [{ grpcReportCategory: "nfse_relatorio" }];
  }

  // --- Lists

  override buildListRequest(query: ListParams & AnyRecord): ListNfseRequestJson {
    // Splits the flat query of the grid: paging, order and conditions go into `filter`, the fields
    // special to notes stand beside it. A new filter has to be named here and below, or it is not
    // sent.
    const {
      main,
      conditions = [],
      orConditions = [],
      limit,
      page,
      ids,
      orderBy,
      situacao,
      dataHoraEmissaoGte,
      dataHoraEmissaoLte,
      dataCompetenciaGte,
      dataCompetenciaLte,
      totalGte,
      totalLte,
    } = query as AnyRecord;
    // The situation is a list for the server: "SITUACAO_REJEITADA" becomes a list of one, "" an
    // empty list. The condition arrays are copied, so the request does not share them with the
    // query.
    return {
      filter: {
        main: String(main ?? ""),
        conditions: [...(conditions as [])],
        orConditions: [...(orConditions as [])],
        limit,
        page,
        ids,
        orderBy,
      },
      situacao: situacao ? [situacao as SituacaoJson] : [],
      dataHoraEmissaoGte,
      dataHoraEmissaoLte,
      dataCompetenciaGte,
      dataCompetenciaLte,
      totalGte,
      totalLte,
    } as ListNfseRequestJson;
  }

  override async crudList(query: ListParams = {}): Promise<ShownNfse[]> {
    return ((await this.call(calls.list, this.buildListRequest(query))).nfseList ?? []).map(output);
  }

  /** One note comes with its XML, which lists leave out. */
  override async crudListByIds(ids: string[]): Promise<ShownNfse[]> {
    // No ids at all also take the list path. A single id that the server answers without a note
    // gives an empty list, not an error.
    if (ids.length !== 1) return this.crudList({ ids });
    const { nfse } = await this.call(calls.get, { id: ids[0]! }, EACH);
    return nfse ? [output(nfse)] : [];
  }

  // --- The open note

  override async crudCreate(record = this.record): Promise<{ record: ShownNfse }> {
    // The `creation` key lets a repeated save after a lost answer count as the same note. An
    // answer without a note throws, so the form is not filled with an empty record.
    const { nfse } = await this.call(calls.create, { nfse: input(record) }, { once: this.creation });
    if (!nfse) throw errorRecord("Resposta inválida do servidor");
    return { record: output(nfse) };
  }

  override async crudUpdate(): Promise<{ record: ShownNfse }> {
    // Both sides pass through `input` before they are compared, so what exists only for display
    // does not count as a change.
    const { record, receivedRecord } = this;
    // What a colleague has changed in the header meanwhile stands.
    const paths = receivedRecord.id === record.id && changedMembers(input(record), input(receivedRecord));
    // If only `tomador` changed, the mask is `["tomador"]`. With no change it is `["id"]`, because
    // an empty mask is commonly read as no mask, which means all members. When the received record
    // belongs to another note there is nothing to compare with, so no mask goes along and the
    // whole record counts.
    const updateMask = paths ? { paths: paths.length ? paths : ["id"] } : undefined;
    const { nfse } = await this.call(calls.update, { id: record.id!, nfse: input(record), updateMask }, EACH);
    if (!nfse) throw errorRecord("Resposta inválida do servidor");
    return { record: output(nfse) };
  }

  override async crudDelete(id = this.record.id) {
    await this.call(calls.delete, { id: id! });
    return {};
  }

  /**
   * The key belongs to this note's id and is renewed only after success. A failed attempt that is
   * repeated uses the same key, while cloning the note again later makes another copy.
   */
  async clonar(id: string): Promise<ShownNfse | undefined> {
    const once = this.once.of("clone", id);
    const { nfse } = await this.call(calls.clone, { id }, { once });
    once.renew();
    return nfse && output(nfse);
  }

  /** Takes what an operation answered; what was typed and not saved stays on top. */
  take(nfse?: NfseJson): ShownNfse {
    // Without an answer the open note stays. An answer with the same id is merged; one with
    // another id, as after a substitution, or with none, replaces the record.
    if (!nfse) return this.record;
    const shown = output({ ...nfse });
    if (shown.id && shown.id === this.record.id) this.mergeRecord(shown);
    else this.setRecord(shown);
    return this.record;
  }

  /**
   * A line needs a stored note, so a new one is created first and its id set, which `nfseId` reads
   * later. If adding the line then fails, the note stays stored, and another try goes on with that
   * id instead of creating a second note.
   */
  async addServico(service: ChosenService): Promise<{ record: ShownNfse }> {
    if (!this.record.id && !this.isDraft) {
      const { record } = await this.crudCreate();
      this.setRecord(record);
    }
    const { id, nome, quantidade, valorUnitario, un, tributacao } = service;
    const rows = this.servicos;
    rows.newRecord();
    Object.assign(rows.record, { servicoId: id, servicoNome: nome, quantidade, valorUnitario, un });
    if (tributacao) {
      const {
        cnaeCodigo: cnae,
        codigoServicoCodigo: codigoServico,
        codigoServicoNome: descricaoServico,
        codigoServicoId,
        codigoNbs,
      } = tributacao;
      // The codes known from the service are set before the look-up, so they stay on the line if
      // it finds nothing or fails.
      Object.assign(rows.record, { cnae, codigoServico, descricaoServico, codigoServicoId });
      if (codigoServicoId) {
        // A failed look-up is logged and not passed on: the line is saved all the same, without
        // the codes that the table would have given.
        try {
          Object.assign(rows.record, await codesOf(codigoServicoId, codigoNbs));
        } catch (error) {
          console.error("Erro ao buscar dados do NfseServico:", error);
        }
      }
    }
    await rows.crudCreate();
    // By now the child has merged the answer, or the draft row, into this record, so it already
    // includes the new line.
    return { record: this.record };
  }

  /**
   * Three layers, the later ones winning: the defaults of a new line, the row as known, the chosen
   * service. Tax codes of the known row therefore remain. An undefined member of the choice
   * overwrites as well, so callers should pass all five.
   */
  async updateServico(
    { id, nome, quantidade, valorUnitario, un }: ChosenService,
    itemId = this.servicos.record.id,
  ): Promise<ServicoItemJson> {
    const known = this.record.servicos?.find((row) => row.id === itemId);
    this.servicos.setRecord({
      ...newItem(),
      ...known,
      id: itemId,
      servicoId: id,
      servicoNome: nome,
      quantidade,
      valorUnitario,
      un,
    });
    return (await this.servicos.crudUpdate()).record;
  }

  // --- At the city hall

  /** `shown` is the note as the user had it before him when he asked for it. */
  async emitir(shown = this.record): Promise<NfseJson | undefined> {
    // Converted once, ahead of the question, so that the repeated call with `maisUma` sends the
    // very note the user was asked about.
    const nfse = input(shown);
    const answer = await insisting("NOTA_IGUAL", sameNote, (maisUma) => this.call(calls.emitir, { nfse, maisUma }));
    return answer.nfse;
  }

  /**
   * `EACH` makes every query a call of its own, since the city hall may have answered between two
   * of them.
   */
  async consultar(id = this.record.id!): Promise<NfseJson | undefined> {
    return (await this.call(calls.consulta, { id }, EACH)).nfse;
  }

  /**
   * Sends the protocol kept in the note's `rps`, or "" when there is none; the id goes along in
   * both cases.
   */
  consultarLote(): Promise<ConsultarLoteResponseJson> {
    return this.call(calls.consultarLote, { id: this.record.id, protocolo: this.record.rps?.protocolo ?? "" }, EACH);
  }

  async cancelar(request: CancelarNfseRequestJson): Promise<NfseJson | undefined> {
    return (await this.call(calls.cancelar, request)).nfse;
  }

  substituir(request: SubstituirNfseRequestJson): Promise<SubstituirNfseResponseJson> {
    return this.call(calls.substituir, request);
  }

  /**
   * The default is worked out at each call, so it follows the AI integration selected at that
   * moment.
   */
  explicaRejeicao(aiIntegrationId = getSelectedAiIntegrationId()): Promise<ExplainRejectionResponseJson> {
    return this.call(calls.explainRejection, { id: this.record.id, aiIntegrationId });
  }

  // --- To people

  async imprimir(ids: string[]): Promise<string> {
    return (await this.call(calls.imprimeDanfse, { ids })).data ?? "";
  }

  /** Idempotency key: a retry after a lost answer sends nothing twice; sending again later does. */
  private async sent<Answer>(what: string, send: (once: OnceKey) => Promise<Answer>): Promise<Answer> {
    // The key hangs on the text of the request. The same message after a failure finds the same
    // key, a changed address or format gets another. When `send` throws, `renew` is not reached
    // and the key remains for the next try.
    const once = this.once.ofMessage("send", what);
    const answer = await send(once);
    once.renew();
    return answer;
  }

  /** Sends notes to their customer; empty arguments are left out. */
  enviarXml(
    ids: string[],
    email = "",
    whatsappNumero = "",
    whatsappNomeDestinatario = "",
    whatsappIntegrationId = "",
    emailIntegrationId = "",
    canal = "",
    whatsappTemplateName = "",
    whatsappTemplateLanguage = "",
    messageTemplateId = "",
  ): Promise<EnviaXmlNfseResponseJson> {
    const given = {
      email,
      whatsappNumero,
      whatsappNomeDestinatario,
      whatsappIntegrationId,
      emailIntegrationId,
      canal,
      whatsappTemplateName,
      whatsappTemplateLanguage,
      messageTemplateId,
    };
    // With an `email` and a `canal` of "", only `ids` and `email` are left. The members keep a
    // fixed order, so equal arguments give equal text and thus the same key; the same ids in
    // another order count as another message.
    const request = { ids, ...Object.fromEntries(Object.entries(given).filter(([, value]) => value)) };
    return this.sent(JSON.stringify(request), (once) => this.call(calls.enviaXml, request, { timeout: LONG, once }));
  }

  enviarXmlCompetencia(
    mes: number,
    ano: number,
    options: {
      formato?: FormatoXmlCompetenciaJson;
      incluirPdf?: boolean;
      email?: string;
      whatsappNumero?: string;
      nomeDestinatario?: string;
    } = {},
  ): Promise<EnviaXmlCompetenciaResponseJson> {
    const { formato, incluirPdf = true, email, whatsappNumero, nomeDestinatario } = options;
    // The format is settled before the text for the key is made, so leaving it out and asking for
    // the ZIP are one and the same message. Empty recipients are left out here too.
    const request = {
      mes,
      ano,
      formato: formOf(formato),
      incluirPdf,
      ...(email && { email }),
      ...(whatsappNumero && { whatsappNumero }),
      ...(nomeDestinatario && { nomeDestinatario }),
    };
    return this.sent(JSON.stringify(request), (once) =>
      this.call(calls.enviaXmlCompetencia, request, { timeout: LONG, once }),
    );
  }

  downloadXmlCompetencia(
    mes: number,
    ano: number,
    formato: FormatoXmlCompetenciaJson = "FORMATO_XML_COMPETENCIA_ZIP",
    incluirPdf = true,
  ): Promise<DownloadXmlCompetenciaResponseJson> {
    return this.call(
      calls.downloadXmlCompetencia,
      { mes, ano, formato: formOf(formato), incluirPdf },
      { timeout: LONG },
    );
  }

  /**
   * Unless asked otherwise, both flags are off and the mode is the merging one. `extensao` and
   * `nomeArquivo` are left out when empty instead of being sent as "".
   */
  importaXml({
    arquivoBase64,
    extensao,
    nomeArquivo,
    importaTomador = false,
    importaServicos = false,
    modoAtualizacao = "IMPORTA_XML_MODO_MESCLAR",
  }: ImportaXmlRequestJson): Promise<ImportaXmlResponseJson> {
    return this.call(
      calls.importaXml,
      {
        arquivoBase64,
        ...(extensao && { extensao }),
        ...(nomeArquivo && { nomeArquivo }),
        importaTomador,
        importaServicos,
        modoAtualizacao,
      },
      { timeout: LONG },
    );
  }

  /**
   * An answer without a link gives an empty `url`, which callers must check before opening it.
   */
  async downloadLinkXml(id: string): Promise<{ url: string }> {
    return { url: (await this.call(calls.getDownloadLinkXml, { id })).link ?? "" };
  }

  async verificaCidadeSuportada(codigoMunicipio?: string): Promise<CidadeSuportadaJson | null> {
    // Without a city code there is nothing to ask, so no call is made. The null looks the same as
    // that for a city the server does not list.
    if (!codigoMunicipio) return null;
    return (await this.call(calls.getCidadesSuportadas, { codigoMunicipio })).cidades?.[0] ?? null;
  }
}

/**
 * Whatever is not the consolidated format, undefined included, becomes the ZIP. Standing below the
 * class is fine, since its methods read the constant only when they are called.
 */
const formOf = (formato?: FormatoXmlCompetenciaJson): FormatoXmlCompetenciaJson =>
  formato === "FORMATO_XML_COMPETENCIA_CONSOLIDADO" ? formato : "FORMATO_XML_COMPETENCIA_ZIP";
