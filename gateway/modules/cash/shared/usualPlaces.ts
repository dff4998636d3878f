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

/** Those that were named, and the usual ones in place of each that was not. */
export function placesOf(named: Places, usual: Places): Places {
  const { planoContaId, planoContaNome } = named.planoContaId ? named : usual;
  const { centroCustoId, centroCustoNome } = named.centroCustoId ? named : usual;
  return { planoContaId, planoContaNome, centroCustoId, centroCustoNome };
}
