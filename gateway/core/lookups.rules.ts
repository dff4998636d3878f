/**
 * Small stand-ins for the public services that the browser asks: companies by CNPJ, addresses by postal code.
 * These registers know made-up companies and a few streets, and say so for everything else.
 */
import { onlyNumber } from "../../src/core/format/text.ts";
import { Refusal } from "./errors.ts";
import { knownCompany, type Company } from "./federalRegister.ts";
import type { JsonObject } from "./protoJson.ts";
import { places } from "./samples/places.ts";
import { path } from "./rules.ts";

/**
 * Any regime makes a company small and part of the Simples, while only "MEI" also makes it an
 * individual business; without a regime, `simples` is null.
 */
function describe(company: Company): JsonObject {
  // The first part of the address is an index into `places`, and the second is the house number
  // used below.
  const place = places[company.address[0]];
  const [id, descricao] = company.cnae;
  // The first word of the street becomes its type and the rest its name: "Rua das Flores" gives
  // "Rua" and "das Flores". The postal code loses its hyphen, and the city's code becomes a
  // number.
  return {
    razao_social: company.name,
    capital_social: "50000.00",
    porte: { descricao: company.regime ? "Micro Empresa" : "Demais" },
    natureza_juridica: {
      descricao: company.regime === "MEI" ? "Empresário (Individual)" : "Sociedade Empresária Limitada",
    },
    simples: company.regime ? { simples: "Sim", mei: company.regime === "MEI" ? "Sim" : "Não" } : null,
    socios: company.partners.map((nome) => ({ nome, qualificacao_socio: { descricao: "Sócio-Administrador" } })),
    estabelecimento: {
      cnpj: company.cnpj,
      nome_fantasia: company.tradeName,
      situacao_cadastral: company.closed ? "Baixada" : "Ativa",
      data_inicio_atividade: "2012-03-19",
      tipo_logradouro: place.logradouro.split(" ")[0],
      logradouro: place.logradouro.split(" ").slice(1).join(" "),
      numero: company.address[1],
      bairro: place.bairro,
      cep: place.cep.replace("-", ""),
      cidade: { nome: place.localidade, ibge_id: Number(place.ibge) },
      estado: { sigla: place.uf },
      ddd1: company.phone[0],
      telefone1: company.phone[1],
      email: company.email,
      inscricoes_estaduais: company.ie ? [{ inscricao_estadual: company.ie, ativo: true }] : [],
      atividade_principal: { id, descricao },
      atividades_secundarias: [],
    },
  };
}

path(
  "GET",
  "/public/cnpj/{cnpj}",
  ({ cnpj }) => {
    const company = knownCompany(String(cnpj));
    if (company) return describe(company);
    const detalhes = "CNPJ não encontrado. Este servidor de demonstração conhece poucas empresas.";
    // The explanation goes along twice, as the refusal's message and beside the status in the
    // object at the end.
    throw new Refusal(404, "NOT_FOUND", detalhes, [], { status: 404, detalhes });
  },
  { public: true },
);

path(
  "GET",
  "/public/cep/{cep}",
  ({ cep }) => {
    // The stored code is compared without its hyphen, so 01000-000 is found as 01000000.
    const place = places.find((candidate) => candidate.cep.replace("-", "") === onlyNumber(String(cep)));
    // An unknown postal code is no refusal, unlike an unknown CNPJ: the caller gets an ordinary
    // answer and must look for `erro`.
    return place ? { ...place } : { erro: true };
  },
  { public: true },
);
