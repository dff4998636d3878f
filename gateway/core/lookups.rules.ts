/**
 * Small stand-ins for the public services that the browser asks: companies by CNPJ, addresses by postal code.
 * They know made-up companies and a few streets, and say so for everything else.
 */
import { Refusal } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { places } from "./samples/places.ts";
import { path } from "./rules.ts";

interface Company {
  cnpj: string;
  name: string;
  tradeName: string;
  /** Place in the list of addresses, and the number there. */
  address: [place: number, number: string];
  ie: string;
  cnae: [id: string, name: string];
  phone: [ddd: string, number: string];
  email: string;
  regime: "MEI" | "Simples" | "";
  partners: string[];
  closed?: true;
}

const companies: Company[] = [
  {
    cnpj: "12345678000195",
    name: "EMPORIO SERRA AZUL COMERCIO DE ALIMENTOS LTDA",
    tradeName: "EMPORIO SERRA AZUL",
    address: [10, "850"],
    ie: "0623079040081",
    cnae: ["4712100", "Comércio varejista de mercadorias em geral, com predominância de produtos alimentícios"],
    phone: ["31", "32215500"],
    email: "contato@serraazul.example",
    regime: "Simples",
    partners: ["HELENA MARTINS ROCHA", "PAULO ROCHA"],
  },
  {
    cnpj: "11222333000181",
    name: "OFICINA DOIS IRMAOS LTDA",
    tradeName: "OFICINA DOIS IRMAOS",
    address: [13, "1200"],
    ie: "9012345670",
    cnae: ["4520001", "Serviços de manutenção e reparação mecânica de veículos automotores"],
    phone: ["41", "33224400"],
    email: "oficina@doisirmaos.example",
    regime: "",
    partners: ["CARLOS EDUARDO LIMA", "ROBERTO LIMA"],
  },
  {
    cnpj: "45723174000110",
    name: "MARIA DAS DORES SILVA 12345678909",
    tradeName: "DORINHA BOLOS",
    address: [20, "77"],
    ie: "",
    cnae: ["1091102", "Fabricação de produtos de padaria e confeitaria com predominância de produção própria"],
    phone: ["81", "988771234"],
    email: "dorinha@bolos.example",
    regime: "MEI",
    partners: [],
  },
  {
    cnpj: "98765432000198",
    name: "PAPELARIA PONTO FINAL LTDA",
    tradeName: "PAPELARIA PONTO FINAL",
    address: [17, "310"],
    ie: "0963254187",
    cnae: ["4761003", "Comércio varejista de artigos de papelaria"],
    phone: ["51", "32250099"],
    email: "",
    regime: "",
    partners: ["ANA LUCIA PRATES"],
    closed: true,
  },
];

function describe(company: Company): JsonObject {
  const place = places[company.address[0]];
  const [id, descricao] = company.cnae;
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
    const company = companies.find((candidate) => candidate.cnpj === cnpj);
    if (company) return describe(company);
    const detalhes = "CNPJ não encontrado. Este servidor de demonstração conhece poucas empresas.";
    throw new Refusal(404, "NOT_FOUND", detalhes, [], { status: 404, detalhes });
  },
  { public: true },
);

path(
  "GET",
  "/public/cep/{cep}",
  ({ cep }) => {
    const place = places.find((candidate) => candidate.cep.replace("-", "") === String(cep).replace(/\D/g, ""));
    return place ? { ...place } : { erro: true };
  },
  { public: true },
);
