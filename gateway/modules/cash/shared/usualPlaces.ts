import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import type { Context } from "../../../core/context.ts";
import { groupsOthers } from "./chart.ts";
import { ASSETS, GOODS, MATERIALS } from "./standardChart.ts";

export interface Places {
  planoContaId?: string;
  planoContaNome?: string;
  centroCustoId?: string;
  centroCustoNome?: string;
}

/** The account of the chart named in the settings; none if it groups others by now. */
export const accountNamed = (context: Context, id = "", nome?: string): Places =>
  id && !groupsOthers(context, id)
    ? { planoContaId: id, planoContaNome: context.records(PlanoContaSchema).find(id)?.nome ?? nome }
    : {};

/** The account of the chart with this name, if it takes postings. */
export function accountCalled(context: Context, nome: string): Places {
  const plan = context.records(PlanoContaSchema);
  const account = plan.first({ match: { nome } });
  return account && !groupsOthers(context, account.id)
    ? { planoContaId: account.id, planoContaNome: account.nome }
    : {};
}

/** The account for purchases: materials for production are booked apart from goods for resale. */
export function purchasePlaces(context: Context, isMaterial: boolean): Places {
  const materials = isMaterial ? accountCalled(context, MATERIALS) : {};
  return materials.planoContaId ? materials : accountCalled(context, GOODS);
}

/** The account for fixed assets, or the default one in a chart without it. */
export function assetPlaces(context: Context): Places {
  const assets = accountCalled(context, ASSETS);
  return assets.planoContaId ? assets : usualPlaces(context, false);
}

/** The default account of the chart and cost centre from the settings. */
export function usualPlaces(context: Context, isIncome: boolean): Places {
  const { vendas = {} } = context.records(ConfigSchema).find(context.orgId) ?? {};
  const centre = vendas.centroCustoId ? context.records(CentroCustoSchema).find(vendas.centroCustoId) : undefined;
  return {
    ...(isIncome
      ? accountNamed(context, vendas.planoContaEntradaId, vendas.planoContaEntradaNome)
      : accountNamed(context, vendas.planoContaSaidaId, vendas.planoContaSaidaNome)),
    ...(centre && { centroCustoId: centre.id, centroCustoNome: centre.nome }),
  };
}

/** The given account and cost centre; the default where one is missing. */
export function placesOf(named: Places, usual: Places): Places {
  const { planoContaId, planoContaNome } = named.planoContaId ? named : usual;
  const { centroCustoId, centroCustoNome } = named.centroCustoId ? named : usual;
  return { planoContaId, planoContaNome, centroCustoId, centroCustoNome };
}
