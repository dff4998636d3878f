/*
 * Keeps the open manifest and carries it through storing, sending, cancelling and closing.
 * getModel and setModel see to it that each group and list exists, so other methods write into
 * them without checks. Sending, cancelling and closing share one path: surely makes the call with
 * the stored manifest as a second source, the state in the answer decides between success and
 * error, and take merges the answer if that manifest is still open. Vehicle data follow a path of
 * their own, in which taken remembers what a plate brought in.
 */
import { MdfeService as calls } from "#schema/mdfe/service_calls.js";
import type { MdfeJson, RodoviarioJson } from "#schema/mdfe/mdfe_pb.js";
import type {
  EncerrarRequestJson,
  EnviaEmailWhatsappRequestJson,
  EnviaEmailWhatsappResponseJson,
  ExplainRejectionResponseJson,
  GetDefaultValuesResponseJson,
  ListMdfeRequestJson,
} from "#schema/mdfe/service_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { keptBound } from "@/core/format/dates";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, CallOptions, ListParams } from "@/core/services/BaseService";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import {
  CONTINGENCY_EMISSION,
  optionsTipoCarroceria,
  optionsTipoProprietario,
  optionsTipoRodado,
} from "../shared/manifestCodes";
import { manifestFields } from "../shared/manifestFields";

/** Longer than the authority takes, on a busy day too. */
const LONG = 60_000;
const EACH: CallOptions = { skipDedup: true };

/** The authority has it and has not answered yet: no failure, and no success either. */
export const WAITING = "AGUARDA_SEFAZ";

/**
 * Turns "cean ncm" into { cean: null, ncm: null }. The names are mere text to the compiler, so a
 * mistyped one goes unnoticed, and a string joined from several pieces needs a space at each join
 * or two names fuse into one.
 */
const nothing = <Name extends string>(names: string): Record<Name, null> =>
  Object.fromEntries(names.split(" ").map((name) => [name, null])) as Record<Name, null>;

/**
 * Builds new objects on each call, so manifests never share a group. setModel walks over the keys
 * found here: a group added to this function appears in new manifests and in loaded ones alike.
 */
const parts = () => ({
  seguro: nothing("responsavelTipo responsavelCnpj seguradora seguradoraCnpj numApolice averbacoes"),
  produtoPredominante: nothing("cean tipoCarga ncm nome cepCarrega cepDescarrega"),
  rodoviario: nothing(
    "rntrc codigoAgendamentoPorto ciot ciotCpfCnpj tracaoCodInternoVeiculo tracaoPlaca tracaoRenavam tracaoUf tracaoTipoRodado tracaoTipoCarroceria tracaoTara tracaoCapacidadeKg tracaoCapacidadeM3 " +
      "tracaoProprietarioNome tracaoProprietarioCpfCnpj tracaoProprietarioIe tracaoProprietarioUf tracaoProprietarioTipo tracaoProprietarioRntrc",
  ),
  pagamento: {
    responsavelPagamentoId: null,
    responsavelPagamentoNome: "",
    responsavelPagamentoCpfCnpj: "",
    formaPagamento: "",
    numeroBanco: "",
    numeroAgencia: "",
    cnpjInstituicaoPagamentoEletronico: "",
    chavePix: "",
    valorContrato: 0,
    valorAdiantamento: 0,
    parcelamentos: [],
    componentesPagamento: [],
  },
});

/**
 * Both getModel and setModel read these names, so a list added here starts as an empty array in
 * new and loaded manifests.
 */
const lists = ["condutores", "percursos", "carregamentos", "descarregamentos", "rodoviarioReboques"] as const;

/** Manifests of trips. */
export class MdfeService extends BaseCrudService<MdfeJson> {
  override updatesWholeRecord = true;
  readonly optionsTipoRodado = optionsTipoRodado;
  readonly optionsTipoCarroceria = optionsTipoCarroceria;
  readonly optionsTipoProprietario = optionsTipoProprietario;
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "mdfe",
      filterModule: "mdfe",
      fields: manifestFields,
      findGridColumns: [
        ...gridColumns(manifestFields, {
          situacao: { width: 168, minWidth: 150 },
          numero: { width: 74, alignment: "left" },
          dataHoraEmissao: { width: 150, minWidth: 148 },
        }),
        { name: "veiculo", caption: "Veículo", width: 176, minWidth: 150, allowSorting: false, onCard: true },
        { name: "condutores", caption: "Condutores", width: "*", minWidth: 140, allowSorting: false },
        {
          name: "trajeto",
          caption: "Trajeto",
          width: 90,
          allowSorting: false,
          // A missing end leaves no arrow behind: MG and SP give "MG → SP", MG alone gives "MG".
          calculateCellValue: (row) => [row.ufCarregamento, row.ufDescarregamento].filter(Boolean).join(" → "),
        },
        { name: "documentos", caption: "Documentos", width: 108, allowSorting: false },
        ...gridColumns(manifestFields, { valorCarga: { width: 104 } }),
        {
          name: "formaEmissaoDescricao",
          caption: "Forma",
          width: 84,
          allowSorting: false,
          // Anything but the contingency code reads as normal, a missing form of emission
          // included.
          calculateCellValue: (row) => (row.formaEmissao === CONTINGENCY_EMISSION ? "Contingência" : "Normal"),
        },
      ],
    });
    this.setRecord();
  }

  override getModel(): MdfeJson {
    return {
      numero: 0,
      ...nothing(
        "id situacao createdAt tipoAmbiente formaEmissao serie chave protocolo dataHoraEmissao dataHoraAutorizacao protocoloEncerramento dataHoraEncerramento protocoloCancelamento motivoCancelamento " +
          "dataHoraCancelamento ufCarregamento ufDescarregamento tipoEmitente tipoTransportador modalidade calculaTotalBaseadoNotas valorCarga codigoUnidade pesoBrutoTotal infAdicionalFisco " +
          "infAdicionalContibuinte historico",
      ),
      ...Object.fromEntries(lists.map((name) => [name, []])),
      ...parts(),
    } as unknown as MdfeJson;
  }

  /** Every group and list is there, whatever the server left out. */
  override setModel(mdfe: MdfeJson): void {
    // Groups are replaced by new objects, not filled in place, so a reference to a group taken
    // before this call no longer belongs to the manifest.
    for (const [name, model] of Object.entries(parts()) as [keyof ReturnType<typeof parts>, object][]) {
      // The model lies underneath: a payment that came with just chavePix gains valorContrato 0
      // and empty lists. A null group becomes the whole model, but a null inside a group that did
      // come overrides the default.
      (mdfe as AnyRecord)[name] = { ...model, ...(mdfe[name] as object | null | undefined) };
    }
    for (const name of lists) (mdfe as AnyRecord)[name] ??= [];
  }

  // --- Lists

  override buildListRequest(params: ListParams & AnyRecord): ListMdfeRequestJson {
    // These names are members of the request itself, or need treatment of their own, and must not
    // end up among the plain filters.
    const {
      placa,
      chave,
      situacao,
      createdAtGte,
      createdAtLte,
      ids,
      limit,
      filter: given,
      ...plain
    } = params as AnyRecord;
    // A ready filter wins over loose parameters, which are then dropped, and just the limit is
    // added: filter { main: "x" } with limit 20 gives { main: "x", limit: 20 }. A limit of 0 adds
    // nothing.
    const filter = { ...((given ?? plain) as object), ...(limit && { limit }) };
    return {
      filter,
      placa: placa || "",
      chave: chave || "",
      ...(situacao && { situacao: [situacao] }),
      ...(createdAtGte && { createdAtGte: keptBound(createdAtGte, "from") }),
      ...(createdAtLte && { createdAtLte: keptBound(createdAtLte, "to") }),
      ...(ids && { ids }),
    } as ListMdfeRequestJson;
  }

  override async crudList(params: ListParams = {}): Promise<MdfeJson[]> {
    return (await this.call(calls.list, this.buildListRequest(params))).mdfeList ?? [];
  }

  /** One comes with its XML, which lists leave out. */
  override async crudListByIds(ids: string[]): Promise<MdfeJson[]> {
    // No ids at all takes this way too, and the request still carries ids as an empty array, since
    // an empty array is truthy.
    if (ids.length !== 1) return this.crudList({ ids });
    const { mdfe } = await this.call(calls.get, { id: ids[0] }, EACH);
    return mdfe ? [mdfe] : [];
  }

  // --- The open manifest

  /** Fields leave texts in what is a number. */
  normalizeNumero(): void {
    // Changes the record itself: "12" becomes 12, while empty, null or unreadable text becomes 0.
    this.record.numero = Number(this.record.numero) || 0;
    this.record.serie = Number(this.record.serie) || 0;
  }

  /** What is sent; the server says the rest itself. */
  override prepareRecord(mdfe: MdfeJson): AnyRecord {
    // Works on a copy, so the open record keeps its XML and rejections for the screen after a
    // save.
    const { xmlAutorizacao: _1, xmlCancelamento: _2, rejeicoes: _3, documentosSemCadastro: _4, ...sent } = mdfe;
    return sent;
  }

  override async crudUpdate(): Promise<{ record: MdfeJson }> {
    // Must come before the call, because prepareRecord copies the numbers as they stand in the
    // record.
    this.normalizeNumero();
    try {
      const answer = await this.call(calls.update, { id: this.record.id, mdfe: this.prepareRecord(this.record) }, EACH);
      if (!answer?.mdfe) throw errorRecord("Resposta inválida do servidor");
      // Here the answer replaces the open record, unlike in take, which merges. The record is
      // therefore read again for the result.
      this.setRecord(answer.mdfe);
      return { record: this.record };
    } catch (failure) {
      // Logged and thrown on, so the caller still learns that nothing was confirmed.
      console.error("Erro ao atualizar MDFe:", failure);
      throw failure;
    }
  }

  setResponsavelPagamento(person?: PersonJson | null): void {
    // The three members change together, so no name stays beside another person's document. No
    // person clears them all. The payment group is there because setModel creates it.
    Object.assign(this.record.pagamento!, {
      responsavelPagamentoId: person?.id ?? null,
      responsavelPagamentoNome: person?.name ?? "",
      responsavelPagamentoCpfCnpj: person?.cpfCnpj ?? "",
    });
  }

  getDefaultValues(): Promise<GetDefaultValuesResponseJson> {
    return this.call(calls.getDefaultValues, {}, EACH);
  }

  // --- Vehicles of earlier trips

  /** What stands there because of a vehicle, not because somebody typed it: it leaves with that vehicle. */
  private taken: RodoviarioJson = {};

  /** What the road data says now came with the vehicle: from the last trip, or chosen from the list. */
  noteVehicle(): void {
    // Has to be a copy: consultaPorPlaca writes into the road data in place, and with a shared
    // object each typed value would look as if the vehicle had brought it.
    this.taken = { ...this.record.rodoviario };
  }

  /**
   * What is known of the typed plate fills what is empty, or was another vehicle's. By the time of the answer another plate
   * may stand there.
   */
  async consultaPorPlaca(): Promise<void> {
    // The record and the plate are held before the wait, to be compared with what is open when the
    // answer arrives.
    const { record } = this;
    const placa = record.rodoviario!.tracaoPlaca!;
    const { veiculo = {}, rntrc, proprietario: owner = {} } = await this.call(calls.consultaVeiculo, { placa });
    // Read anew after the wait, as a merge meanwhile may have put another object in the place of
    // the group.
    const road = this.record.rodoviario!;
    if (this.record !== record || road.tracaoPlaca !== placa) return;
    // Members without a value are listed on purpose. The internal code is not taken from the
    // answer, but its name must be here so that the code of the previous vehicle gets cleared.
    const known: RodoviarioJson = {
      tracaoCodInternoVeiculo: undefined,
      tracaoRenavam: veiculo.renavam,
      tracaoUf: veiculo.uf,
      tracaoTipoRodado: veiculo.tipoRodado,
      tracaoTipoCarroceria: veiculo.tipoCarroceria,
      tracaoTara: Number(veiculo.tara),
      tracaoCapacidadeKg: Number(veiculo.capacidadeKg),
      tracaoCapacidadeM3: Number(veiculo.capacidadeM3),
      rntrc,
      tracaoProprietarioNome: owner.nome,
      tracaoProprietarioCpfCnpj: owner.cnpj,
      tracaoProprietarioIe: owner.ie,
      tracaoProprietarioUf: owner.uf,
      tracaoProprietarioRntrc: owner.rntrc,
      tracaoProprietarioTipo: owner.tracaoProprietarioTipo,
    };
    const [fields, before] = [road as AnyRecord, this.taken as AnyRecord];
    // A field is free when it is empty or still holds what the last vehicle brought. With a tare
    // of 8000 noted, 8000 gives way to the new vehicle's, while 8500 typed by hand stays.
    const free = Object.entries(known).filter(([name]) => !fields[name] || fields[name] === before[name]);
    // Notes just the fields filled this time. A typed value falls out of the note, so the next
    // plate does not overwrite it either.
    this.taken = Object.fromEntries(free);
    // Undefined, 0 and the NaN that Number makes of a missing weight all end as null, an empty
    // field.
    for (const [name, value] of free) fields[name] = value || null;
  }

  async listaVeiculosDoHistorico(): Promise<RodoviarioJson[]> {
    return (await this.call(calls.listVeiculos, {}, EACH)).veiculos ?? [];
  }

  // --- At the authority

  /** Takes what an operation answered; what was typed and not saved stays on top. */
  private take(mdfe: MdfeJson): MdfeJson {
    // An answer about another manifest, or one without an id, is returned but not merged, so
    // closing by key or switching manifests during the wait leaves the open one alone.
    if (mdfe.id && mdfe.id === this.record.id) this.mergeRecord(mdfe);
    return mdfe;
  }

  /**
   * Without an id there is nothing to look up, and the work runs alone. With one, the result may
   * be the stored manifest as it stood, so callers have to check its state before they report
   * success.
   */
  private surely(id: string, work: () => Promise<{ mdfe?: MdfeJson }>): Promise<{ mdfe?: MdfeJson }> {
    return id ? orAsItStands(work, () => this.call(calls.get, { id }, EACH)) : work();
  }

  /**
   * Resolves once the authority has authorised the manifest, or once it may travel under contingency. Asked again, an
   * unanswered one is not sent a second time.
   */
  async enviar(): Promise<MdfeJson> {
    const { id = "" } = this.record;
    // A manifest not stored yet has no id to be found by, so the creation key goes with the call
    // in its place. A stored one goes without that key.
    const { mdfe } = await this.surely(id, () =>
      this.call(
        calls.emitir,
        { mdfe: this.prepareRecord(this.record) },
        { timeout: LONG, once: id ? undefined : this.creation, ...EACH },
      ),
    );
    if (!mdfe) throw errorRecord("Resposta inválida do servidor");
    // Taken before the state is judged, so that an open manifest shows its new state even when
    // this method goes on to throw.
    this.take(mdfe);
    const { situacao, formaEmissao } = mdfe;
    // Pending is a success under contingency alone. The same state with normal emission falls
    // through to the error below.
    if (situacao === "AUTORIZADO" || (situacao === "PENDENTE" && formaEmissao === CONTINGENCY_EMISSION)) return mdfe;
    // The code lets callers tell this wait from a real failure without comparing messages.
    if (situacao === "PENDENTE")
      throw errorRecord(
        "A SEFAZ ainda não respondeu. O sistema consulta sozinho, e o MDF-e não é emitido duas vezes.",
        { code: WAITING },
      );
    if (situacao === "CANCELADO" || situacao === "ENCERRADO")
      throw errorRecord(`Outra pessoa já marcou este MDF-e como ${situacao.toLowerCase()}. Nada foi transmitido.`);
    throw errorRecord(
      "O servidor não respondeu a tempo. Transmita de novo para saber: o MDF-e não é emitido duas vezes.",
    );
  }

  async cancelar(motivoCancelamento: string): Promise<void> {
    const { id = "" } = this.record;
    const { mdfe } = await this.surely(id, () =>
      this.call(calls.cancelar, { id, motivoCancelamento }, { timeout: LONG }),
    );
    // The state decides, not the mere arrival of an answer: a manifest read back as still
    // authorised means the cancellation is not confirmed. It is then not merged, as take comes
    // after this check.
    if (mdfe?.situacao !== "CANCELADO")
      throw errorRecord("O servidor não respondeu a tempo. Tente novamente: o cancelamento não é feito duas vezes.");
    this.take(mdfe);
  }

  /** Closes the open manifest, or one without a record here by its key and protocol. `end` says where the trip ended if not at its destination. */
  async encerrar(
    other?: { chave: string; protocolo: string },
    end: Pick<EncerrarRequestJson, "voltou" | "municipioCodigo" | "uf"> = {},
  ): Promise<MdfeJson> {
    // For a manifest given by key the id stays empty, so surely has no second source to ask. In
    // that case end is not sent either, just the key and protocol.
    const { id = "" } = other ? {} : this.record;
    const { mdfe } = await this.surely(id, () => this.call(calls.encerrar, other ?? { id, ...end }, { timeout: LONG }));
    if (mdfe?.situacao !== "ENCERRADO")
      throw errorRecord("O servidor não respondeu a tempo. Tente novamente: o encerramento não é feito duas vezes.");
    return this.take(mdfe);
  }

  async recuperaProtocolo(chave: string): Promise<MdfeJson> {
    // No manifest in the answer becomes an empty object. Having no id, it passes through take
    // without touching the record.
    return this.take((await this.call(calls.recuperaProtocolo, { chave }, { timeout: LONG, ...EACH })).mdfe ?? {});
  }

  /**
   * Hands the imported manifest to the caller and leaves the open record as it is.
   */
  async importaXml(arquivoBase64: string): Promise<MdfeJson> {
    return (await this.call(calls.importaXml, { arquivoBase64 }, { timeout: LONG })).mdfe ?? {};
  }

  /**
   * The default is read at each call, so without an argument the manifest open at that moment is
   * printed. An answer without data gives an empty text.
   */
  async imprimir(id = this.record.id): Promise<string> {
    return (await this.call(calls.imprimir, { id }, EACH)).response?.data ?? "";
  }

  /** Idempotency key: a retry after a lost answer sends nothing twice; sending again later does. */
  async enviaEmailWhatsapp(to: Omit<EnviaEmailWhatsappRequestJson, "id">): Promise<EnviaEmailWhatsappResponseJson> {
    const { id } = this.record;
    // The key is drawn from the manifest and each value of the message, so a changed recipient or
    // text counts as another message.
    const once = this.once.ofMessage("send", id, ...Object.values(to).map(String));
    const answer = await this.call(calls.enviaEmailWhatsapp, { id, ...to }, { timeout: LONG, once });
    // Reached after an answer and skipped when the call throws, which is how a retry keeps its key
    // and a later sending gets a new one.
    once.renew();
    return answer;
  }

  /**
   * The chosen integration is looked up at each call, so a change of selection counts from the
   * next question on.
   */
  explicaRejeicao(aiIntegrationId = getSelectedAiIntegrationId()): Promise<ExplainRejectionResponseJson> {
    return this.call(calls.explainRejection, { id: this.record.id, aiIntegrationId }, { timeout: LONG });
  }
}
