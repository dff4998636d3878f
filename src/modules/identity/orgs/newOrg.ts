/** How a company lookup fills in a new company. */
import type { OrgJson } from "#schema/org/org_pb.js";
import { withoutBrought } from "@/core/kit/company/brought";
import type { CompanyLookupRecord } from "@/core/kit/company/lookup";
import type { OrgRecord } from "@/core/stores/app";
import { onlyCpfCnpj, onlyNumber } from "@/core/format/text";

/** What a lookup may bring; one that does not know the CNPJ brings nothing else. */
export type FoundCompany = { [Member in keyof CompanyLookupRecord]?: CompanyLookupRecord[Member] | number | null };

const text = (value: unknown) => String(value ?? "");

/** What the last look-up has filled in. */
const brought = new WeakMap<OrgJson, OrgJson>();

/** Clears what the look-up filled in for the company before, once another CNPJ or CPF is typed. */
export function leaveCompany(org: OrgJson, document: string): void {
  const earlier = brought.get(org);
  if (!earlier || onlyCpfCnpj(earlier.cpfCnpj) === onlyCpfCnpj(document)) return;
  const { cpfCnpj: _, ...data } = earlier;
  Object.assign(org, withoutBrought(org, data));
  brought.delete(org);
}

/** Takes over what was found. Only the names give way to nothing: those of another company must not stay. */
export function takeCompany(org: OrgJson, found: FoundCompany): void {
  const cpfCnpj = onlyCpfCnpj(text(found.cnpj));
  leaveCompany(org, cpfCnpj);
  const filled = {
    cpfCnpj,
    ie: found.ie,
    email: found.email,
    telefone: found.telefone1,
    endCep: onlyNumber(text(found.cep)),
    endEndereco: found.rua,
    endNumero: text(found.numero),
    endBairro: found.bairro,
    endCidade: found.cidade,
    endCidadeCodigo: text(found.cidadeCodigo),
    endUf: found.uf,
  };
  Object.assign(org, Object.fromEntries(Object.entries(filled).filter(([, value]) => value)), {
    name: (found.razaoSocial ?? found.nome) || null,
    name2: (found.nomeFantasia ?? found.nome2) || null,
  });
  if (typeof found.simples === "boolean") org.simples = found.simples;
  brought.set(
    org,
    Object.fromEntries(Object.entries({ ...filled, name: org.name, name2: org.name2 }).filter(([, value]) => value)),
  );
}

/** The user's company with the same CNPJ or CPF. */
export function findSameCompany({ cpfCnpj }: OrgJson, own: readonly OrgRecord[]): OrgRecord | undefined {
  const document = onlyCpfCnpj(cpfCnpj);
  return document ? own.find((org) => onlyCpfCnpj(org.cpfCnpj) === document) : undefined;
}
