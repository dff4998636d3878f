import type { ConfigJson } from "#schema/config/config_pb.js";
import type { CompanyLookupRecord } from "@/core/kit/company/lookup";

/** Members of the configuration, and where a company lookup has them. */
const sources = {
  nome: "nome",
  nome2: "nome2",
  ie: "ie",
  endCep: "cep",
  endEndereco: "endereco",
  endNumero: "numero",
  endBairro: "bairro",
  endCidade: "cidade",
  endCidadeCodigo: "cidadeCodigo",
  endUf: "uf",
  email: "email",
  telefone: "telefone1",
} as const;

function regimeOf({ regime, simples }: Partial<CompanyLookupRecord>): string {
  if (regime === "MEI") return "INDIVIDUAL";
  return simples ? "SIMPLES" : "NORMAL";
}

/** Fills empty fields from the lookup; typed values stay. */
export function fillIdentity(record: ConfigJson, lookup: Partial<CompanyLookupRecord>): void {
  for (const [member, source] of Object.entries(sources) as [
    keyof typeof sources,
    (typeof sources)[keyof typeof sources],
  ][]) {
    if (!record[member] && lookup[source]) record[member] = lookup[source];
  }
}

/** As `fillIdentity`, with the tax regime and the activities. */
export function fillFromLookup(record: ConfigJson, lookup: Partial<CompanyLookupRecord>): void {
  fillIdentity(record, lookup);
  const dfe = (record.dfe ??= {});
  dfe.regimeTributario ||= regimeOf(lookup);
  const only = ({ codigo, nome }: { codigo: string; nome: string }) => ({ codigo, nome });
  if (!dfe.cnaePrincipal?.codigo && lookup.cnaePrincipal?.codigo) dfe.cnaePrincipal = only(lookup.cnaePrincipal);
  if (!dfe.cnaeSecundarios?.length && lookup.cnaeSecundarios?.length)
    dfe.cnaeSecundarios = lookup.cnaeSecundarios.map(only);
}
