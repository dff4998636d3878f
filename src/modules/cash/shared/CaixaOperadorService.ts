import { CaixaOperadorService as calls } from "#schema/fechamentocaixa/fechamento_caixa_calls.js";
import type {
  FechamentoCaixaRapidoRequestJson,
  FechamentoCaixaRapidoResponseJson,
  OperacaoCaixaRequestJson,
  OperacaoCaixaResponseJson,
  SituacaoCaixaResponseJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { BaseService } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";

export type TillOperation = "abertura" | "suprimento" | "sangria";

/** The operator's own till: whether it is open, and what he does with its money. */
export class CaixaOperadorService extends BaseService {
  /** `turnoId`: the turn of somebody else, whose till the user counts. */
  situacao(turnoId?: string): Promise<SituacaoCaixaResponseJson> {
    return this.call(calls.situacao, { turnoId });
  }

  /** With the idempotency key a retry after a lost answer does not move the money twice. */
  operate(
    operation: TillOperation,
    request: OperacaoCaixaRequestJson,
    once: OnceKey,
  ): Promise<OperacaoCaixaResponseJson> {
    return this.call(calls[operation], request, { once });
  }

  fechamentoRapido(
    counted: FechamentoCaixaRapidoRequestJson,
    once: OnceKey,
  ): Promise<FechamentoCaixaRapidoResponseJson> {
    return this.call(calls.rapido, counted, { once });
  }
}
