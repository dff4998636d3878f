/*
 * Carries the service catalogue between its forms and the server: listing, reading, saving,
 * copying, bulk changes, module synchronisation and import. Received records pass through
 * `setModel`, which completes them for the form, whereas list rows go through `mapRecord`, which
 * settles two spellings. `crudGet`, `crudCreate` and `crudUpdate` hand their answers to `take`, so
 * the held record follows the server. These, the list and the bulk change run inside `told`, which
 * makes failures readable; copying, synchronising and importing let theirs through unchanged.
 */
import { ServicoService as calls } from "#schema/servico/servico_calls.js";
import type {
  AlteracoesConjuntasServicoResponseJson,
  ListServicoRequestJson,
  ServicoJson,
} from "#schema/servico/servico_pb.js";
import { gridColumns } from "@/core/fields/columns";
import type { ImportAnswer, ImportPart } from "@/core/kit/records/importTable";
import { readRefusal } from "@/core/kit/records/importTable";
import { type FindFilter, type AnyRecord, BaseService, type ListParams } from "@/core/services/BaseService";
import { hasErrorCode } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { sendHeldFiles } from "@/modules/products/shared/heldFiles";
import { servicoFields } from "./fields";
import { completeServico, newServico } from "../record";
import { ServicoMediaService } from "../ServicoMediaService";

/** What the bulk change sets, as its dialog holds it. */
export interface AlteracoesServico {
  filtro?: { ids?: string[] };
  tributacao?: { id?: string | null; nome?: string | null } | null;
  codigoServico?: { id?: string | null; nome?: string | null } | null;
  /**
   * Held beside `codigoServico` and sent inside it: without an id there, this number is not sent.
   */
  codigoServicoCodigo?: string | null;
  cnaeCodigo?: string | null;
}

/**
 * Five minutes in milliseconds, for the calls that may touch many services at once: bulk change,
 * synchronisation and import.
 */
const LONG_TIMEOUT = 5 * 60_000;

/** The frame acts on these two: a call that was given up is no failure, and a record that is stored already is taken over. */
const isForFrame = (failure: unknown) => hasErrorCode(failure, "CANCELED") || hasErrorCode(failure, "ALREADY_DONE");

/** The services that a company sells: for their own register and for whoever sells, bills or agrees on them. */
export class ServicoService extends BaseService<ServicoJson> {
  override calls = calls;
  override entityKey = "servico";
  override filterModule = "servico";
  override updatesWholeRecord = true;
  override readonly fields = servicoFields;
  readonly getReportConfig = () => [{ grpcReportCategory: "servico_relatorios" }];
  /**
   * The key has to match the `name` of the filter in `findFilters`.
   */
  filtersModel = { main: "" };
  override findGridColumns = gridColumns(servicoFields, {
    nome: { width: "*", minWidth: 240 },
    codigo: { width: 100 },
    un: { width: 60 },
    valorUnitario: { width: 120 },
    especialidadeNome: { width: 150 },
    "tributacao.codigoServicoNome": { width: 240 },
    "tributacao.tributacaoNome": { width: 170 },
  });
  override findFilters: FindFilter[] = [
    { label: "Consulta por nome ou código", name: "main", width: "400px", type: "textbox" },
  ];
  override internalFilters = [{ name: "ids", type: "combobox" }];
  readonly mediaSchema: ServicoMediaService;
  private readonly once = new OnceKeys();

  constructor() {
    super();
    this.mediaSchema = new ServicoMediaService(this);
    // Field initialisers of this class run after `super()` returns, so the first record is set
    // here, once the fields and `mediaSchema` exist.
    this.setRecord();
  }

  override getModel(): ServicoJson {
    return newServico();
  }

  override setModel(record: ServicoJson): void {
    completeServico(record);
  }

  override async save(params?: Parameters<BaseService<ServicoJson>["save"]>[0]) {
    const { media = [], primaryMedia } = this.record.ecommerce ?? {};
    // Awaited before the save: if sending a file fails, the record is not saved. The cover is
    // listed apart from `media` and may be undefined.
    await sendHeldFiles([...media, primaryMedia], "servico");
    return super.save(params);
  }

  /** Callers of services read a text, whatever went wrong. */
  private async told<T>(text: string, work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (failure) {
      // Rethrown untouched, since a new Error would hide the code that the frame looks for.
      if (isForFrame(failure)) throw failure;
      // With `||`, an empty message gives way to the fallback text too; the original failure stays
      // reachable as `cause`.
      throw new Error((failure as Error | undefined)?.message || text, { cause: failure });
    }
  }

  /** Services that are named all come, inactive ones too; a list without a limit has 50 rows. */
  override crudList({ ids: named, ...given }: ListParams = {}, page?: number): Promise<ServicoJson[]> {
    // `Object.values` accepts a list as well as an object of ids.
    const ids = named && Object.values(named);
    // `{ main: "a" }` with page 2 becomes `{ main: "a", page: 2, limit: 50 }`. A limit of 0 counts
    // as none and is overwritten, because the default is spread last. Named ids suppress the
    // default, or a long selection would be cut at 50.
    const filter = { ...given, ...(page && { page }), ...(!given.limit && !ids?.length && { limit: 50 }) };
    const request = { filter, ids: ids ?? [], ignoreSituacaoPadrao: false } as ListServicoRequestJson;
    return this.told(
      "Falha ao listar serviços",
      async () => (await this.call(calls.list, request)).servicoList?.map((row) => this.mapRecord(row)) ?? [],
    );
  }

  override mapRecord(row: AnyRecord): ServicoJson {
    // The snake case members come first, and `??` keeps a price of 0 from being passed over.
    return {
      ...row,
      valorUnitario: row.valor_unitario ?? row.valorUnitario,
      codigoServicoNome: row.codigo_servico_nome ?? row.codigoServicoNome,
    } as ServicoJson;
  }

  private take({ servico }: { servico?: ServicoJson }) {
    // An answer without a service leaves the held record alone, so what was typed is not lost;
    // `record` is then undefined despite its type.
    if (servico) this.setRecord(servico);
    return { record: servico! };
  }

  override crudGet(id: string) {
    return this.told("Falha ao buscar serviço", async () => this.take(await this.call(calls.get, { id })));
  }

  override crudCreate() {
    return this.told("Falha ao criar serviço", async () =>
      this.take(await this.call(calls.create, { servico: this.record })),
    );
  }

  override crudUpdate() {
    const { record } = this;
    return this.told("Falha ao atualizar serviço", async () =>
      this.take(await this.call(calls.update, { id: record.id, servico: record })),
    );
  }

  async clona(id: string): Promise<ServicoJson> {
    // The key is asked for by the pair of "copy" and the id. The copy is returned without becoming
    // the held record, and an answer without one gives an empty object.
    return (await this.call(calls.clone, { id }, { once: this.once.of("copy", id) })).servico ?? {};
  }

  alteraServicos({
    filtro,
    tributacao,
    codigoServico,
    codigoServicoCodigo,
    cnaeCodigo,
  }: AlteracoesServico): Promise<AlteracoesConjuntasServicoResponseJson> {
    const ids = filtro?.ids ?? [];
    const named = (entry: { id?: string | null; nome?: string | null }) => ({
      id: entry.id ?? "",
      nome: entry.nome ?? "",
    });
    // A choice counts by its id: a name without one is sent as null. An empty CNAE goes out as an
    // empty text.
    const request = {
      filtro: { ids },
      tributacao: tributacao?.id ? named(tributacao) : null,
      codigoServico: codigoServico?.id ? { ...named(codigoServico), codigo: codigoServicoCodigo ?? "" } : null,
      cnaeCodigo: cnaeCodigo || "",
    };
    return this.told("Falha ao alterar serviços", async () => {
      // Thrown inside the async work, so the caller gets a rejected promise rather than a
      // synchronous throw, and no request is sent.
      if (!ids.length) throw new Error("É necessário informar ao menos um serviço para alteração.");
      return this.call(calls.alteracoesConjuntas, request as never, { timeout: LONG_TIMEOUT });
    });
  }

  /** Brings the services that stand for modules of this application in line with them. */
  async sincronizarModulos(atualizarPrecos: boolean) {
    return (await this.call(calls.sincronizarModulos, { atualizarPrecos }, { timeout: LONG_TIMEOUT })).allModules ?? [];
  }

  /** The server counts the lines of a part; people count those of their file. */
  async importPart({ lines }: ImportPart, updateIfExists: boolean): Promise<ImportAnswer> {
    // Keeps the order of `lines`, on which finding the refused lines below relies.
    const servicos = lines.map(({ record }) => record as ServicoJson);
    const { report = {} } = await this.call(calls.import, { servicos, updateIfExists }, { timeout: LONG_TIMEOUT });
    const refused = (report.validationErrors ?? [])
      .map(readRefusal)
      .map(({ line, message }) => ({ line: line && lines[line - 1]?.line, message }));
    return { created: report.createdCount, updated: report.updatedCount, unchanged: report.unchangedCount, refused };
  }
}
