/*
 * Imports account statements, lists their lines by state and period, and sends the requests that
 * reconcile, ignore or launch those lines or undo that. Each method makes one server call and
 * keeps nothing in the service. Lists missing from an answer come back as empty arrays, so callers
 * can loop over them without a check.
 */
import { ConciliacaoService as calls } from "#schema/conciliacao/conciliacao_calls.js";
import type {
  ConciliarRequestJson,
  ConciliarResponseJson,
  ConferirResponseJson,
  ExtratoLancamentoJson,
  ImportacaoExtratoJson,
  ImportarExtratoResponseJson,
  LancarRequestJson,
  LancarResponseJson,
  ResumoResponseJson,
  SugestaoJson,
} from "#schema/conciliacao/conciliacao_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";

/**
 * The dates go to the server as they are given, both as filter values in `lista` and as the whole
 * request of `resumo`.
 */
export interface Period {
  caixaId: string;
  dataInicial: string;
  dataFinal: string;
}

export type LineState = "PENDENTE" | "CONCILIADO" | "IGNORADO";

export class ConciliacaoService extends BaseCrudService<ExtratoLancamentoJson> {
  constructor() {
    super({ calls, entityKey: "extratoLancamento" });
  }

  importar(caixaId: string, arquivo: string, arquivoNome: string): Promise<ImportarExtratoResponseJson> {
    // Has the longest time limit in this class, since the whole statement travels in the request.
    return this.call(calls.importarExtrato, { caixaId, arquivo, arquivoNome }, { timeout: 120_000 });
  }

  async importacoes(caixaId: string): Promise<ImportacaoExtratoJson[]> {
    // Passes `skipDedup`, as `conferir` does, while `lista` and `resumo` keep the default.
    return (await this.call(calls.listImportacoes, { caixaId }, { skipDedup: true })).importacoes ?? [];
  }

  async desfazImportacao(id: string): Promise<number> {
    // Protobuf's JSON form commonly leaves out zeros, so a missing count is read as 0 removed
    // lines.
    return (await this.call(calls.desfazerImportacao, { id })).excluidos ?? 0;
  }

  async exclui(id: string): Promise<void> {
    await this.call(calls.delete, { id });
  }

  resumo(period: Period): Promise<ResumoResponseJson> {
    return this.call(calls.resumo, period);
  }

  async lista({
    caixaId,
    dataInicial,
    dataFinal,
    situacao,
  }: Period & { situacao: LineState }): Promise<ExtratoLancamentoJson[]> {
    // `as const` keeps the operators as literal types, which the request needs. Both ends of the
    // period belong to it: GTE takes in `dataInicial` and LTE takes in `dataFinal`.
    const conditions = [
      { fieldName: "caixaId", operator: "EQUALS", value: caixaId },
      { fieldName: "situacao", operator: "EQUALS", value: situacao },
      { fieldName: "data", fieldType: "DATE_TIME", operator: "GTE", value: dataInicial },
      { fieldName: "data", fieldType: "DATE_TIME", operator: "LTE", value: dataFinal },
    ] as const;
    // The spread makes a mutable array out of the readonly tuple. The newest lines come first.
    const filter = { conditions: [...conditions], orderBy: [{ fieldName: "data", direction: "DESC" as const }] };
    return (await this.call(calls.list, { filter })).extratoLancamentoList ?? [];
  }

  async sugerir(caixaId: string, lancamentoIds: string[]): Promise<SugestaoJson[]> {
    return (await this.call(calls.sugerir, { caixaId, lancamentoIds })).sugestoes ?? [];
  }

  async candidatos(lancamentoId: string): Promise<SugestaoJson[]> {
    return (await this.call(calls.candidatos, { lancamentoId })).candidatos ?? [];
  }

  conciliar(request: ConciliarRequestJson, once?: OnceKey): Promise<ConciliarResponseJson> {
    // The key comes from the caller and is only handed on, as in `lancar`; without one the option
    // is undefined.
    return this.call(calls.conciliar, request, { once, timeout: 60_000 });
  }

  async desconciliar(lancamentoIds: string[]): Promise<void> {
    await this.call(calls.desconciliar, { lancamentoIds });
  }

  async ignorar(lancamentoIds: string[], motivo: string): Promise<void> {
    await this.call(calls.ignorar, { lancamentoIds, motivo });
  }

  /** What the line's money may be that is there or owed already, and as what the same words were launched last. */
  conferir(lancamentoId: string): Promise<ConferirResponseJson> {
    return this.call(calls.conferir, { lancamentoId }, { skipDedup: true });
  }

  lancar(request: LancarRequestJson, once?: OnceKey): Promise<LancarResponseJson> {
    return this.call(calls.lancar, request, { once });
  }
}
