/*
 * Fetches a company's public data by its CNPJ and turns the nested answer into one flat record.
 * The two steps are separate: lookupCnpj returns the body as it came, and the caller passes it to
 * toCompanyRecord together with the CNPJ. Reading is tolerant, so a missing branch gives an empty
 * text or list instead of an exception. A failed request is rethrown as one error type, whose
 * fields tell an explained refusal from silence.
 */
import { isAxiosError } from "axios";
import { settings } from "@/core/settings";
import { onlyCpfCnpj } from "@/core/format/text";
import { httpClient, serverUrl } from "@/core/services/http";

interface Named {
  codigo: string;
  nome: string;
}

/** What a public company lookup knows, in the names of the system's own records. Missing texts are empty. */
export interface CompanyLookupRecord {
  cnpj: string;
  razaoSocial: string;
  nomeFantasia: string;
  nome: string;
  nome2: string;
  situacaoCadastral: string;
  porte: string;
  naturezaJuridica: string;
  capitalSocial: unknown;
  dataAbertura: string;
  /** "MEI", "Simples Nacional" or empty. */
  regime: string;
  simples: boolean;
  ie: string;
  rua: string;
  endereco: string;
  cep: string;
  numero: string;
  bairro: string;
  cidade: string;
  cidadeCodigo: string;
  uf: string;
  telefone1: string;
  telefone2: string;
  email: string;
  cnaePrincipal: Named;
  cnaeSecundarios: Named[];
  socios: { nome: string; qualificacao: string }[];
}

/**
 * Each member may be missing at every depth, which forces the optional chaining below. Leaves are
 * typed like branches, so they have to go through text() or list() before use.
 */
type Answer = { [member: string]: Answer } | undefined;

const text = (value: unknown) => (value == null ? "" : String(value));
const list = (value: unknown): Answer[] => (Array.isArray(value) ? value : []);
const named = (activity: Answer): Named => ({ codigo: text(activity?.id), nome: text(activity?.descricao) });
/**
 * Takes a real true as well as texts that begin with "s" in either case: "Sim" is a yes, "Não" and
 * a missing value are a no.
 */
const isYes = (value: unknown) => value === true || /^s/i.test(text(value));

/**
 * MEI is tested first, so a company marked as both is reported as "MEI". The record's simples flag
 * is true for either.
 */
function regimeOf(simples: Answer): string {
  if (isYes(simples?.mei)) return "MEI";
  return isYes(simples?.simples) ? "Simples Nacional" : "";
}

/** The service's answer as a company record. */
export function toCompanyRecord(answer: unknown, cnpj: string): CompanyLookupRecord {
  const company = answer as Answer;
  const place = company?.estabelecimento;
  const razaoSocial = text(company?.razao_social);
  const nomeFantasia = text(place?.nome_fantasia);
  const regime = regimeOf(company?.simples);
  const rua = `${text(place?.tipo_logradouro)} ${text(place?.logradouro)}`.trim();
  // Without a number the area code is dropped too: "19" and "32215500" give "1932215500", but "19"
  // alone gives an empty text.
  const phone = (ddd: unknown, number: unknown) => (number ? text(ddd) + text(number) : "");
  return {
    cnpj: text(place?.cnpj) || cnpj,
    razaoSocial,
    nomeFantasia,
    nome: razaoSocial,
    nome2: nomeFantasia,
    situacaoCadastral: text(place?.situacao_cadastral),
    porte: text(company?.porte?.descricao),
    naturezaJuridica: text(company?.natureza_juridica?.descricao),
    capitalSocial: company?.capital_social ?? "",
    dataAbertura: text(place?.data_inicio_atividade),
    regime,
    simples: regime !== "",
    ie: text(list(place?.inscricoes_estaduais)[0]?.inscricao_estadual),
    rua,
    endereco: rua,
    cep: text(place?.cep),
    numero: text(place?.numero),
    bairro: text(place?.bairro),
    cidade: text(place?.cidade?.nome),
    cidadeCodigo: text(place?.cidade?.ibge_id),
    uf: text(place?.estado?.sigla),
    telefone1: phone(place?.ddd1, place?.telefone1),
    telefone2: phone(place?.ddd2, place?.telefone2),
    email: text(place?.email),
    cnaePrincipal: named(place?.atividade_principal),
    cnaeSecundarios: list(place?.atividades_secundarias).map(named),
    socios: list(company?.socios).map((partner) => ({
      nome: text(partner?.nome),
      qualificacao: text(partner?.qualificacao_socio?.descricao),
    })),
  };
}

/** A failed lookup, with the service's message and status; both are missing if there was no answer. */
export class CompanyLookupError extends Error {
  readonly detalhes?: string;
  readonly status?: number;

  constructor(detalhes?: string, status?: number) {
    // The error always has a message to show, while detalhes stays undefined when the service gave
    // none, so callers can tell the two apart.
    super(detalhes || "A consulta de CNPJ não respondeu. Preencha os dados da empresa.");
    this.detalhes = detalhes;
    this.status = status;
  }
}

/** Asks the public lookup for a company; `toCompanyRecord` reads the answer. Rejects with a `CompanyLookupError`. */
export async function lookupCnpj(cnpj: string): Promise<unknown> {
  const address = settings.cnpjLookupUrl.replace("{cnpj}", encodeURIComponent(onlyCpfCnpj(cnpj)));
  try {
    // An address that begins with "/" belongs to the system's own server and is completed by
    // serverUrl; others are used as configured. After 20 seconds the request fails like any other.
    const { data } = await httpClient.get(address.startsWith("/") ? serverUrl(address) : address, { timeout: 20_000 });
    return data;
  } catch (error) {
    const body = isAxiosError(error) ? error.response?.data : undefined;
    // A missing or unreadable status becomes NaN, which the fallback turns into undefined.
    throw new CompanyLookupError(body?.detalhes, Number(body?.status) || undefined);
  }
}
