import type { CidadeJson } from "#schema/endereco/cidade/cidade_pb.js";
import { CidadeService as calls } from "#schema/endereco/cidade/cidade_calls.js";
import { ServiceTransport } from "@/core/services/ServiceTransport";

// Limit for a list of cities, above that of the largest state.
const ALL = 1000;
const byState = new Map<string, Promise<CidadeJson[]>>();

/** The cities of a state by name, cached. */
export function citiesOf(uf: string): Promise<CidadeJson[]> {
  const known = byState.get(uf);
  if (known) return known;
  const cities = new ServiceTransport()
    .call(calls.list, { uf, pageSize: ALL, filter: { limit: ALL } })
    .then(({ cidadeList = [] }) => cidadeList.toSorted((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR")));
  byState.set(uf, cities);
  // Do not cache a failure.
  cities.catch(() => byState.delete(uf));
  return cities;
}
