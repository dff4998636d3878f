/*
 * Lists till closings, accepts or rejects them, corrects the amounts stated in them and fetches
 * their summaries. Accepting works on the record the service holds, so the right closing must be
 * the current record before `aceitaFechamento` runs. The other calls take what they need as
 * arguments and leave that record alone.
 */
import { FechamentoCaixaService as calls } from "#schema/fechamentocaixa/fechamento_caixa_calls.js";
import type {
  AceitaFechamentoRequestJson,
  AceitaFechamentoResponseJson,
  ApuracaoJson,
  CaixaDeixadoJson,
  FechamentoCaixaJson,
  FormasFechamentoResponseJson,
  RejeitaFechamentoResponseJson,
  ResumoGeralResponseJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { closingFields } from "./shared/closings";

type AcceptOptions = Pick<
  AceitaFechamentoRequestJson,
  "lancaFalta" | "realizarSangria" | "caixaDestinoId" | "caixaDestinoNome"
>;

export class FechamentoCaixaService extends BaseCrudService<FechamentoCaixaJson> {
  constructor() {
    // `periodoInfo` is written out by hand between two `gridColumns` calls, which places it after
    // the operator and before the amounts. It can't be sorted by.
    super({
      calls,
      entityKey: "fechamentoCaixa",
      fields: closingFields,
      filterModule: "fechamentocaixa",
      findGridColumns: [
        ...gridColumns(closingFields, {
          numero: { width: 90 },
          situacao: { width: 130 },
          operadorNome: { width: "*", minWidth: 160 },
        }),
        { name: "periodoInfo", caption: "Período", width: 170, allowSorting: false },
        ...gridColumns(closingFields, {
          apurado: { width: 125 },
          informado: { width: 125 },
          diferenca: { width: 140 },
        }),
      ],
    });
    // Has to follow `super`, since `this` can't be used before it.
    this.setRecord();
  }

  getReportConfig = () => [{ grpcReportCategory: "fechamento_caixa_relatorio" }];

  aceitaFechamento(options: AcceptOptions, once?: OnceKey): Promise<AceitaFechamentoResponseJson> {
    // `visto` carries the whole held record beside its id, so the server receives the figures that
    // the acceptance was based on. Local changes to the record go along with it.
    return this.call(calls.aceita, { id: this.record.id, ...options, visto: this.record }, { once });
  }

  rejeita(id: string, motivo: string): Promise<RejeitaFechamentoResponseJson> {
    return this.call(calls.rejeita, { id, motivo });
  }

  async atualizaApuracao(
    fechamentoCaixaId: string,
    { id, informado }: ApuracaoJson,
  ): Promise<ApuracaoJson | undefined> {
    // The mask names `informado` alone, and the other fields of the given row aren't sent, so a
    // stale copy of them can't overwrite anything. The result is undefined when the answer has no
    // `apuracao`.
    return (
      await this.call(calls.updateApuracao, {
        fechamentoCaixaId,
        id,
        apuracao: { informado },
        updateMask: { paths: ["informado"] },
      })
    ).apuracao;
  }

  async caixasDeixados(): Promise<CaixaDeixadoJson[]> {
    return (await this.call(calls.caixasDeixados, {})).caixas ?? [];
  }

  formas(id: string): Promise<FormasFechamentoResponseJson> {
    return this.call(calls.formasFechamento, { id });
  }

  async reportValeHtml(id: string): Promise<unknown> {
    // Undefined when the answer brings no document, so callers need a check before they print.
    return (await this.call(calls.valeDiferenca, { id })).response?.data;
  }

  resumoGeral(dataHoraInicial: string, dataHoraFinal: string): Promise<ResumoGeralResponseJson> {
    return this.call(calls.resumoGeral, { dataHoraInicial, dataHoraFinal }, { timeout: 60_000 });
  }
}
