/** The company's data for fiscal documents. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { registrationFault } from "../../../../src/core/brazil/stateRegistration.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../../src/core/format/text.ts";
import type { Context } from "../../../core/context.ts";
import { unseal } from "../../../core/vault.ts";
import { at, readXml, textAt } from "../../../core/xml.ts";

export interface Issuer {
  cnpj: string;
  nome: string;
  fantasia: string;
  ie: string;
  im: string;
  cnae: string;
  /** "SIMPLES", "NORMAL" or "INDIVIDUAL". */
  regime: string;
  cep: string;
  endereco: string;
  numero: string;
  bairro: string;
  cidade: string;
  /** IBGE code. */
  cidadeCodigo: string;
  uf: string;
  telefone: string;
  config: ConfigJson;
  /** Security code for the QR code of consumer notes, with its number. */
  csc: string;
  cscId: string;
}

export function issuerOf(context: Context): Issuer {
  const org = context.orgs.get(context.orgId);
  const config = context.records(ConfigSchema).find(context.orgId) ?? {};
  const { dfe } = config;
  const csc = dfe?.nfceConfig?.csc;
  return {
    cnpj: onlyCpfCnpj(org.cpfCnpj),
    nome: org.name ?? "",
    fantasia: org.name2 || org.orgCodinome || "",
    ie: onlyNumber(org.ie),
    im: config.im ?? "",
    cnae: dfe?.cnaePrincipal?.codigo ?? "",
    regime: dfe?.regimeTributario || (org.simples ? "SIMPLES" : "NORMAL"),
    cep: org.endCep ?? "",
    endereco: org.endEndereco ?? "",
    numero: org.endNumero ?? "",
    bairro: org.endBairro ?? "",
    cidade: org.endCidade ?? "",
    cidadeCodigo: org.endCidadeCodigo ?? "",
    uf: org.endUf ?? "",
    telefone: onlyNumber(org.telefone),
    config,
    csc: csc ? unseal(context.store, "settings", csc) : "",
    cscId: dfe?.nfceConfig?.cscId ?? "",
  };
}

/** The company as a signed document names it, which keeps the address of its day. `role` is its element there. */
export function issuerOn(xml: string, issuer: Issuer, role: "emit" | "dest" = "emit"): Issuer {
  const element = new RegExp(`<${role}>[^]*?</${role}>`).exec(xml)?.[0];
  const party = element ? at(readXml(element), role) : undefined;
  const place = at(party, "enderEmit") ?? at(party, "enderDest");
  if (!place) return issuer;
  return {
    ...issuer,
    nome: textAt(party, "xNome"),
    ie: textAt(party, "IE"),
    endereco: textAt(place, "xLgr"),
    numero: textAt(place, "nro"),
    bairro: textAt(place, "xBairro"),
    cidade: textAt(place, "xMun"),
    uf: textAt(place, "UF"),
    cep: textAt(place, "CEP"),
    telefone: textAt(place, "fone"),
  };
}

/** Error in the company's own state registration. */
export const ownRegistrationFault = ({ ie, uf }: Issuer): string | false =>
  ie ? registrationFault("da empresa", uf, ie) : "A inscrição estadual da empresa não está no cadastro dela.";

/** Code of the tax regime in the layout. */
export const crtOf = (regime: string): string => ({ SIMPLES: "1", INDIVIDUAL: "4" })[regime] ?? "3";
