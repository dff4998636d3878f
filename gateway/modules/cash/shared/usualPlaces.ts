import { ConfigSchema } from "#schema/config/config_pb.js";
import type { Context } from "../../../core/context.ts";

export interface Places {
  planoContaId?: string;
  planoContaNome?: string;
  centroCustoId?: string;
  centroCustoNome?: string;
}

/** Account of the chart and cost centre that the company's settings name for postings without any of their own. */
export function usualPlaces(context: Context, isIncome: boolean): Places {
  const { vendas = {} } = context.records(ConfigSchema).find(context.orgId) ?? {};
  const [planoContaId, planoContaNome] =
    isIncome ? [vendas.planoContaEntradaId, vendas.planoContaEntradaNome] : [vendas.planoContaSaidaId, vendas.planoContaSaidaNome];
  return {
    ...(planoContaId && { planoContaId, planoContaNome }),
    ...(vendas.centroCustoId && { centroCustoId: vendas.centroCustoId, centroCustoNome: vendas.centroCustoNome }),
  };
}
