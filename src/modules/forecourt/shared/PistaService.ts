import { AbastecimentoService } from "#schema/abastecimento/abastecimento_calls.js";
import type { AbastecimentoJson, ResumoPorBicoResponseJson } from "#schema/abastecimento/abastecimento_pb.js";
import { PistaService as calls } from "#schema/pista/pista_calls.js";
import type { DespareiaResponseJson, GetResponseJson, IniciaPareamentoResponseJson } from "#schema/pista/pista_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { worded } from "./failures";

/** The forecourt as the server knows it through the program at the station. */
export class PistaService {
  /** A member instead of a base class, since `get` means something else there. */
  private readonly server = new BaseService();

  get(): Promise<GetResponseJson> {
    return worded("Falha ao consultar a pista", () => this.server.call(calls.get, {}));
  }

  iniciaPareamento(): Promise<IniciaPareamentoResponseJson> {
    return worded("Falha ao gerar o código de pareamento", () => this.server.call(calls.iniciaPareamento, {}));
  }

  despareia(): Promise<DespareiaResponseJson> {
    return worded("Falha ao desparear o agente", () => this.server.call(calls.despareia, {}));
  }

  /** Reserves a fill-up for the user's sale, and answers it. */
  reserva(id: string, frentistaId = ""): Promise<AbastecimentoJson> {
    return worded(
      "Falha ao levar o abastecimento para a venda",
      async () => (await this.server.call(AbastecimentoService.reserva, { id, frentistaId })).abastecimento!,
    );
  }

  afericao(id: string): Promise<AbastecimentoJson> {
    return worded(
      "Falha ao registrar a aferição",
      async () => (await this.server.call(AbastecimentoService.afericao, { id })).abastecimento!,
    );
  }

  /** Undoes a fill-up noted as a test by mistake: it waits for its sale again. */
  desfazAfericao(id: string): Promise<AbastecimentoJson> {
    return worded(
      "Falha ao desfazer a aferição",
      async () => (await this.server.call(AbastecimentoService.afericao, { id, desfaz: true })).abastecimento!,
    );
  }

  resumoPorBico(inicio: string | number | Date, fim: string | number | Date): Promise<ResumoPorBicoResponseJson> {
    return worded("Falha ao montar o quadro por bico", () =>
      this.server.call(AbastecimentoService.resumoPorBico, {
        dataHoraInicial: new Date(inicio).toISOString(),
        dataHoraFinal: new Date(fim).toISOString(),
      }),
    );
  }

  /** Whether a program at the station is paired, for the till. */
  async temAutomacaoPista(): Promise<boolean> {
    return Boolean((await this.get()).pareado);
  }
}
