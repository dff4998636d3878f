/*
 * Keeps bills of lading and their two inner lists in step with the server, and carries out what is
 * done with them at the authority. Records hold codes as numbers: `getModel` starts an empty one,
 * `setModel` completes a loaded one, and `prepareRecord` leaves out what is not to be sent. List
 * rows are stored by calls of their own and need a CT-e that already has an id. When issuing or
 * cancelling loses its answer, the CT-e is read again and its `situacao` decides whether the work
 * succeeded.
 */
import { CteService as calls } from "#schema/cte/service_calls.js";
import type { ComponenteVprestJson, CteJson, DocReferenciadoJson, ParteJson, TomadorJson } from "#schema/cte/cte_pb.js";
import type {
  CancelarCteResponseJson,
  EmitirCteResponseJson,
  ExplainRejectionResponseJson,
  GetWsStatusResponseJson,
  ListCteRequestJson,
} from "#schema/cte/service_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { insisting } from "@/core/dialogs/answering";
import { keptBound } from "@/core/format/dates";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import {
  type AnyRecord,
  BaseService,
  type CallOptions,
  type GridColumn,
  type ListParams,
} from "@/core/services/BaseService";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import {
  normalizaEnum,
  normalizaTipoComponente,
  optionsModal,
  optionsTipoAmbiente,
  optionsTipoComponente,
  optionsTipoCte,
  optionsTipoServico,
  optionsTomadorServico,
  STATE,
} from "../shared/ladingCodes";
import { ladingFields } from "../shared/ladingFields";

/** Codes are numbers here, as their option lists have them. */
export type ShownTomador = Omit<TomadorJson, "servico"> & { servico?: number };
type ShownComponente = Omit<ComponenteVprestJson, "tipo"> & { tipo?: number };
export type ShownCte = Omit<CteJson, "tomador" | "componentesPrestacao"> & {
  tomador?: ShownTomador;
  componentesPrestacao?: ShownComponente[];
};

/**
 * Asked when an equal CT-e seems to exist already; the user may then insist on another.
 */
const sameFreight = { title: "CT-e já emitido?", yes: "Emitir mais um" };

/** Longer than the authority takes, on a busy day too. */
const LONG = 60_000;
/** Two equal rows entered quickly are two, not one call that is shared. */
const EACH: CallOptions = { skipDedup: true };

/**
 * Builds a new object at each call, so the four parties of a CT-e never share one and typing into
 * one leaves the others alone.
 */
export const getParteModel = (): ParteJson => ({
  id: "",
  nome: "",
  documento: "",
  ie: "",
  fone: "",
  email: "",
  endereco: "",
  numero: "",
  complemento: "",
  bairro: "",
  cidade: "",
  cidadeCodigo: 0,
  uf: "",
  cep: "",
});

/** A list inside a CT-e. Its rows are stored one by one; each answer is the whole CT-e, in which the row is found by its id. */
abstract class CteListService<Row extends AnyRecord> extends BaseService<Row> {
  /**
   * Gives the rows the id of their CT-e, and takes the changed list back after a removal.
   */
  protected readonly cte: CteService;

  constructor(cte: CteService, parentField: string) {
    super({ parent: cte, parentField });
    this.cte = cte;
  }

  /**
   * Read while the request is being put together, so a CT-e that was never saved stops here and no
   * call goes out.
   */
  protected get cteId(): string {
    const { id } = this.cte.record;
    if (!id) throw errorRecord("Salve o CT-e antes.");
    return id;
  }

  /**
   * For additions only. An update names its row by id and goes without the key of a creation.
   */
  protected get once(): CallOptions {
    return { ...EACH, once: this.creation };
  }

  /** The answered CT-e finds its row by itself. */
  protected async told(work: Promise<{ cte?: CteJson }>): Promise<{ record: Row }> {
    const { cte } = await work;
    // An answer without the CT-e cannot show what became of the row, so it counts as a failure.
    if (!cte) throw errorRecord("Resposta inválida do servidor");
    return { record: cte as unknown as Row };
  }

  /** After a removal the whole list has changed: merge the answer into the CT-e. */
  protected async removed(work: Promise<{ cte?: CteJson }>): Promise<true> {
    const { record } = await this.told(work);
    // Names only the field of this list, so that the merge is about the list and not the rest of
    // the CT-e.
    this.cte.mergeRecord(this.cte.mapRecord(record), this.parentField);
    return true;
  }
}

/**
 * The documents that a CT-e refers to, each with its key and model.
 */
export class CteDocumentoReferenciadoService extends CteListService<DocReferenciadoJson> {
  override findGridColumns: GridColumn[] = [{ name: "chave", caption: "Chave", width: "*", minWidth: 330 }];

  constructor(cte: CteService) {
    super(cte, "documentosReferenciados");
  }

  /**
   * The id stays null until the server has stored the row and given it one.
   */
  override getModel(): DocReferenciadoJson {
    return { id: null, chave: "", modelo: "" } as unknown as DocReferenciadoJson;
  }

  /**
   * Sends a copy of the row as typed, with the options of a creation, so that the row can be told
   * from an equal one.
   */
  override crudCreate() {
    return this.told(
      this.call(calls.addDocumentoReferenciado, { cteId: this.cteId, documento: { ...this.record } }, this.once),
    );
  }

  override crudUpdate() {
    return this.told(
      this.call(
        calls.updateDocumentoReferenciado,
        { cteId: this.cteId, id: this.record.id, documento: { ...this.record } },
        EACH,
      ),
    );
  }

  /**
   * Removes the current row unless another id is given.
   */
  override crudDelete(id = this.record.id) {
    return this.removed(this.call(calls.deleteDocumentoReferenciado, { cteId: this.cteId, id }));
  }
}

/**
 * The parts that make up the price of the carriage. It works like the list of documents, but its
 * rows carry a numeric `tipo`.
 */
export class CteComponentePrestacaoService extends CteListService<ShownComponente> {
  override findGridColumns: GridColumn[] = [
    { name: "nome", caption: "Componente", width: "*", minWidth: 160 },
    { name: "valor", caption: "Valor", type: "currency", width: 130 },
  ];

  constructor(cte: CteService) {
    super(cte, "componentesPrestacao");
  }

  override getModel(): ShownComponente {
    return { id: null, tipo: 0, nome: "", valor: 0 } as unknown as ShownComponente;
  }

  /**
   * The cast changes only the type: `tipo` goes out as the number it is here.
   */
  private get componente(): ComponenteVprestJson {
    return { ...this.record } as unknown as ComponenteVprestJson;
  }

  override crudCreate() {
    return this.told(
      this.call(calls.addComponentePrestacao, { cteId: this.cteId, componente: this.componente }, this.once),
    );
  }

  override crudUpdate() {
    return this.told(
      this.call(
        calls.updateComponentePrestacao,
        { cteId: this.cteId, id: this.record.id, componente: this.componente },
        EACH,
      ),
    );
  }

  override crudDelete(id = this.record.id) {
    return this.removed(this.call(calls.deleteComponentePrestacao, { cteId: this.cteId, id }));
  }
}

/** Bills of lading. */
export class CteService extends BaseCrudService<ShownCte> {
  readonly referenciasSchema: CteDocumentoReferenciadoService;
  readonly componentesSchema: CteComponentePrestacaoService;
  readonly optionsTipoCte = optionsTipoCte;
  readonly optionsTipoServico = optionsTipoServico;
  readonly optionsModal = optionsModal;
  readonly optionsTipoAmbiente = optionsTipoAmbiente;
  readonly optionsTomadorServico = optionsTomadorServico;
  readonly optionsTipoComponente = optionsTipoComponente;

  constructor() {
    super({
      calls,
      entityKey: "cte",
      filterModule: "cte",
      fields: ladingFields,
      findGridColumns: gridColumns(ladingFields, {
        situacao: { width: 134, minWidth: 128 },
        numero: { width: 150, minWidth: 130, alignment: "left" },
        dataEmissao: { width: 150, minWidth: 148 },
        "tomador.nome": { width: 150, minWidth: 130 },
        "remetente.nome": { width: "*", minWidth: 130 },
        "destinatario.nome": { width: "*", minWidth: 130, onCard: true },
        valorPrestacao: { width: 104 },
        protocolo: { width: 136 },
      }),
    });
    // The lists take this service as their parent, so they can be made only after super. The first
    // record is set when both are there.
    this.referenciasSchema = new CteDocumentoReferenciadoService(this);
    this.componentesSchema = new CteComponentePrestacaoService(this);
    this.setRecord();
  }

  /**
   * Every field gets a value, texts an empty one and numbers zero, so forms have something to bind
   * to. Parties and lists are made anew at each call and are not shared between records.
   */
  override getModel(): ShownCte {
    const texts = [
      "id",
      "chave",
      "protocolo",
      "operacao",
      "cfop",
      "naturezaOperacao",
      "rntrc",
      "municipioInicioNome",
      "ufInicio",
      "municipioFimNome",
      "ufFim",
      "produtoPredominante",
      "produtoPredominanteId",
      "icmsCst",
      "observacao",
      "xml",
    ];
    const numbers = [
      "numero",
      "municipioInicioCodigo",
      "municipioFimCodigo",
      "valorPrestacao",
      "valorReceber",
      "valorPedagio",
      "valorTributos",
      "valorCarga",
      "pesoTotal",
      "quantidadeCarga",
      "icmsVBc",
      "icmsPIcms",
      "icmsVIcms",
      "icmsPRedBc",
    ];
    return {
      ...Object.fromEntries(texts.map((name) => [name, ""])),
      ...Object.fromEntries(numbers.map((name) => [name, 0])),
      ambiente: 1,
      serie: 1,
      situacao: 1,
      tipoCte: 1,
      tipoServico: 1,
      modal: 1,
      cteGlobalizado: false,
      tomador: { servico: 1, documento: "", nome: "", ie: "", id: "" },
      remetente: getParteModel(),
      destinatario: getParteModel(),
      expedidor: getParteModel(),
      recebedor: getParteModel(),
      documentosReferenciados: [],
      componentesPrestacao: [],
      dataEmissao: null,
    } as unknown as ShownCte;
  }

  /**
   * Completes a loaded CT-e in place. The nested objects come first, because the lines after them
   * write into these.
   */
  override setModel(cte: ShownCte): void {
    cte.tomador ??= { servico: 1, documento: "", nome: "" };
    cte.tomador.ie ??= "";
    // Unlike the lines around it, this also replaces a 0 and not just a missing value, so the code
    // is 1 before it is normalized below.
    cte.tomador.servico ||= 1;
    for (const name of ["remetente", "destinatario", "expedidor", "recebedor"] as const) cte[name] ??= getParteModel();
    cte.documentosReferenciados ??= [];
    cte.componentesPrestacao ??= [];
    // Rows that came with the CT-e need the same numeric codes as the CT-e itself.
    for (const component of cte.componentesPrestacao) component.tipo = normalizaTipoComponente(component.tipo);
    cte.tipoCte = normalizaEnum(cte.tipoCte, optionsTipoCte);
    cte.tipoServico = normalizaEnum(cte.tipoServico, optionsTipoServico);
    cte.modal = normalizaEnum(cte.modal, optionsModal);
    cte.ambiente = normalizaEnum(cte.ambiente, optionsTipoAmbiente);
    cte.tomador.servico = normalizaEnum(cte.tomador.servico, optionsTomadorServico);
  }

  /** What only the server writes stays here. */
  override prepareRecord(cte: ShownCte): AnyRecord {
    // The rest pattern makes a new object, so the record on the screen keeps these five fields.
    // `emitir` sends what the user has seen through here too.
    const { xml: _1, xmlAutorizacao: _2, rejeicoes: _3, cancelamento: _4, correcoes: _5, ...sent } = cte;
    return sent;
  }

  // --- Lists

  override buildListRequest(params: ListParams & AnyRecord): ListCteRequestJson {
    // What is not named here counts as a filter condition: `{ situacao: 2, numero: 5 }` becomes
    // the filter `{ numero: 5 }` and `situacao: [2]`. A `filter` that is given outright wins, and
    // the loose conditions are then dropped. Blank values are left out of the request, but an
    // empty `ids` array is still sent.
    const { filter: given, situacao, createdAtGte, createdAtLte, ids, main, ...plain } = params as AnyRecord;
    const filter = given ?? (Object.keys(plain).length ? plain : undefined);
    return {
      ...(filter && { filter }),
      main: String(main ?? ""),
      ...(situacao && { situacao: [situacao] }),
      ...(createdAtGte && { createdAtGte: keptBound(createdAtGte, "from") }),
      ...(createdAtLte && { createdAtLte: keptBound(createdAtLte, "to") }),
      ...(ids && { ids }),
    } as ListCteRequestJson;
  }

  override async crudList(params: ListParams = {}): Promise<ShownCte[]> {
    // An answer without a list counts as an empty one.
    return ((await this.call(calls.list, this.buildListRequest(params))).cteList ?? []) as ShownCte[];
  }

  /** One comes with its XML, which lists leave out. */
  override async crudListByIds(ids: string[]): Promise<ShownCte[]> {
    // None or several go through the list. A single id is fetched by itself, past the sharing of
    // equal calls, and gives an empty array when no CT-e comes back.
    if (ids.length !== 1) return this.crudList({ ids });
    const { cte } = await this.call(calls.get, { id: ids[0] }, EACH);
    return cte ? [cte as ShownCte] : [];
  }

  // --- At the authority

  private get id(): string {
    return this.record.id ?? "";
  }

  /** Takes what an operation answered; what was typed and not saved stays on top. */
  private take<Answer extends { cte?: CteJson }>(answer: Answer): Answer {
    // The user may have opened another CT-e while the call was under way; its record must not take
    // over this answer.
    if (answer.cte?.id === this.record.id) this.mergeRecord(answer.cte as ShownCte);
    return answer;
  }

  /** Where the answer was lost, the record tells how it stands. */
  private surely<Answer extends { cte?: CteJson }>(work: () => Promise<Answer>): Promise<Answer | { cte?: CteJson }> {
    // Kept before the work starts, so that the second look is at the same CT-e even if another one
    // is open by then.
    const { id } = this;
    return orAsItStands<Answer | { cte?: CteJson }>(work, () => this.call(calls.get, { id }, EACH));
  }

  /** Sends the stored CT-e, if it says what the user has `seen`. Nothing was typed since: the screen sees to that. */
  async emitir(seen = this.record): Promise<EmitirCteResponseJson> {
    // `visto` carries the user's view of the CT-e along with the id, so the server can compare it
    // with what is stored.
    const request = { id: this.id, visto: this.prepareRecord(seen) as CteJson };
    // Each attempt has its own second look at the CT-e, and `maisUm` is sent as true only when the
    // user insists.
    const send = (maisUm?: true) =>
      this.surely(() => this.call(calls.emitir, { ...request, maisUm }, { timeout: LONG, ...EACH }));
    // Merged before the state is judged, so the screen shows how the CT-e stands even where an
    // error follows.
    const answer = this.take(await insisting("NOTA_IGUAL", sameFreight, send));
    const { situacao } = answer.cte ?? {};
    // Comes before the general check, which would otherwise blame a slow server for what somebody
    // else has done.
    if (situacao === STATE.cancelled) throw errorRecord("Outra pessoa já cancelou este CT-e. Nada foi emitido.");
    // Authorised and pending both mean that the CT-e has gone out. With any other state, as when
    // the second look finds it unchanged, issuing has not been confirmed.
    if (situacao !== STATE.authorised && situacao !== STATE.pending)
      throw errorRecord("O servidor não respondeu a tempo. Emita de novo para saber: o CT-e não é emitido duas vezes.");
    return answer;
  }

  async cancelar(motivo: string): Promise<CancelarCteResponseJson> {
    // The answer is handed back without being merged into the record; that is left to the caller.
    const answer = await this.surely(() => this.call(calls.cancelar, { id: this.id, motivo }, { timeout: LONG }));
    // Only the cancelled state proves success, whether it came from the call itself or from the
    // second look.
    if (answer.cte?.situacao !== STATE.cancelled)
      throw errorRecord("O servidor não respondeu a tempo. Tente novamente: o cancelamento não é feito duas vezes.");
    return answer;
  }

  async corrigir(correcao: string) {
    // There is no second look here: a lost answer reaches the caller as an error, and the record
    // stays as it was.
    return this.take(await this.call(calls.corrigir, { id: this.id, correcao }, { timeout: LONG }));
  }

  consultaProtocolo() {
    return this.call(calls.consultaProtocolo, { id: this.id, chave: this.record.chave }, { timeout: LONG, ...EACH });
  }

  getWsStatus(uf: string, ambiente: number | string): Promise<GetWsStatusResponseJson> {
    return this.call(calls.getWsStatus, { uf, ambiente: String(ambiente) }, EACH);
  }

  async imprimir(id = this.id): Promise<string> {
    // Gives an empty text when the answer holds no document, so callers must check before they
    // show it.
    return (await this.call(calls.imprimir, { id }, EACH)).response?.data ?? "";
  }

  /**
   * Hands the CT-e back without putting it into the record.
   */
  async importaXml(xml: string): Promise<CteJson> {
    const { cte } = await this.call(calls.importarXml, { xml }, { timeout: LONG });
    if (!cte) throw errorRecord("Resposta inválida do servidor");
    return cte;
  }

  /**
   * The default is looked up at each call, so a newly selected integration counts from the next
   * question on.
   */
  explicaRejeicao(aiIntegrationId = getSelectedAiIntegrationId()): Promise<ExplainRejectionResponseJson> {
    return this.call(calls.explainRejection, { id: this.id, aiIntegrationId }, { timeout: LONG });
  }
}
