import { RdoService as calls } from "#schema/rdo/rdo_calls.js";
import type {
  DashboardRequestJson,
  DashboardResponseJson,
  HorasSugeridasJson,
  LancamentoJson,
  RdoEquipeJson,
  RdoFotoJson,
  RdoJson,
} from "#schema/rdo/rdo_pb.js";
import { $alert } from "@/core/dialogs";
import { gridColumns } from "@/core/fields/columns";
import { FileManagerService } from "@/core/files/FileManagerService";
import { fromBase64 } from "@/core/format/files";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams, UpdateParams } from "@/core/services/BaseService";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { type OnceKey, OnceKeys } from "@/core/services/once";
import { digest } from "@/core/services/unanswered";
import { rdoFields } from "./shared/rdoFields";

export const waitingPhotos = ({ fotos = [] }: RdoJson): RdoFotoJson[] =>
  fotos.filter(({ url = "" }) => url.startsWith("data:"));

/** Daily work reports of service orders. */
export class RdoService extends BaseCrudService<RdoJson> {
  /** New reports belong to this order. */
  pedidoId = "";
  /** Grows with each set of photos that was stored, so that the list of files is read anew. */
  photosStored = 0;
  private readonly photoKeys = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "rdo",
      filterModule: "rdo",
      fields: rdoFields,
      findGridColumns: gridColumns(rdoFields, {
        codigo: { width: 100, openRecordLink: true },
        dataExecucao: { width: 100 },
        "pessoa.nome": { width: "*", minWidth: 180 },
        servicoRealizado: { width: "*", minWidth: 200 },
        situacaoServico: { width: 130 },
        equipe: { width: 90, alignment: "right" },
        status: { width: 110 },
      }),
      findFilters: [{ name: "main", label: "Buscar código, ordem ou serviço realizado", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): RdoJson {
    const today = new Date();
    today.setHours(12, 0, 0, 0);
    return {
      codigo: "",
      pedidoId: this.pedidoId,
      dataExecucao: today.toISOString(),
      situacaoServico: "SITUACAO_SERVICO_EM_ANDAMENTO",
      servicoRealizado: "",
      impedimentos: "",
      equipe: [],
    };
  }

  override buildListRequest({ pedidoId, ...params }: ListParams): AnyRecord {
    return { ...super.buildListRequest(params), ...(pedidoId ? { pedidoId } : {}) };
  }

  /** How far the report is by now. What is being typed into it stays, and with it the moment since when. */
  takeStatus({ status, lancamentoId, finalizadoEm }: RdoJson): void {
    Object.assign(this.record, { status, lancamentoId, finalizadoEm });
  }

  /** Photos are files of the report. Those that a draft brought wait in the page until it is stored. */
  override prepareRecord({ fotos: _photos, ...record }: RdoJson): AnyRecord {
    return record;
  }

  private async storePhotos(fotos: RdoFotoJson[], report: RdoJson): Promise<void> {
    const { id = "" } = report;
    if (!fotos.length || !id) return;
    const files = new FileManagerService();
    const left: RdoFotoJson[] = [];
    let reason = "";
    for (const foto of fotos) {
      const { url = "", displayName = "foto.jpg" } = foto;
      try {
        const photo = new File([fromBase64(url.split(",")[1] ?? "")], displayName, { type: "image/jpeg" });
        await files.uploadToOwner({ parentResource: "rdo", id }, [photo], this.photoKeys.of(id, digest(url)));
      } catch (failure) {
        left.push(foto);
        reason = getErrorMessage(failure);
      }
    }
    if (left.length < fotos.length) this.photosStored++;
    if (!left.length) return;
    // Photos that failed are sent with the next save.
    report.fotos = [...(report.fotos ?? []), ...left];
    const text = `O relatório foi salvo, mas ${left.length === fotos.length ? "as fotos dele não" : "nem todas as fotos dele"}. Salve de novo. ${reason}`;
    void $alert({ title: "Fotos", text, icon: "warning" });
  }

  override async crudCreate(record?: RdoJson) {
    const photos = waitingPhotos(record ?? this.record);
    const stored = await super.crudCreate(record);
    await this.storePhotos(photos, stored.record);
    return stored;
  }

  /** A colleague has finished the report meanwhile: the screen shows it, and offers to reopen it. */
  override async crudUpdate(params?: UpdateParams) {
    const photos = waitingPhotos(this.record);
    try {
      const stored = await super.crudUpdate(params);
      await this.storePhotos(photos, stored.record);
      return stored;
    } catch (failure) {
      const now =
        hasErrorCode(failure, "RELATORIO_TRAVADO") && (await this.crudGet(this.record.id!).catch(() => undefined));
      if (now && now.id === this.record.id) this.takeStatus(now);
      throw failure;
    }
  }

  /** The reports of a service order, the oldest first. */
  async listarPorOs(pedidoId: string): Promise<RdoJson[]> {
    return (await this.call(calls.list, { pedidoId })).rdoList ?? [];
  }

  async sugerirHoras(equipe: RdoEquipeJson[]): Promise<HorasSugeridasJson[]> {
    return (await this.call(calls.sugereHoras, { equipe })).itens ?? [];
  }

  async finaliza(id: string): Promise<RdoJson> {
    return (await this.call(calls.finaliza, { id })).rdo ?? {};
  }

  async reabre(id: string): Promise<RdoJson> {
    return (await this.call(calls.reabre, { id })).rdo ?? {};
  }

  /**
   * Puts the hours that are free into the order as service items; with the flag, those of drafts too. `alemDoCombinado`: also where the price of
   * the work was agreed on.
   */
  async lancarHoras(
    pedidoId: string,
    incluiRascunhos: boolean,
    once?: OnceKey,
    alemDoCombinado = false,
  ): Promise<LancamentoJson> {
    const request = { pedidoId, incluiRascunhos, alemDoCombinado };
    return (await this.call(calls.lancaHoras, request, { once })).lancamento ?? {};
  }

  async desfazerLancamento(lancamentoId: string): Promise<void> {
    await this.call(calls.desfazLancamento, { id: lancamentoId });
  }

  async listarLancamentos(pedidoId: string): Promise<LancamentoJson[]> {
    return (await this.call(calls.listLancamentos, { pedidoId })).lancamentos ?? [];
  }

  dashboard(request: DashboardRequestJson): Promise<DashboardResponseJson> {
    return this.call(calls.dashboard, request);
  }
}
