/** Stand-in for the federal register of companies: a few made-up ones, with those of the samples among them. */
import type { OrgJson } from "#schema/org/org_pb.js";
import { onlyCpfCnpj } from "../../src/core/format/text.ts";

export interface Company {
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
    ie: "9012345744",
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
    ie: "0963254189",
    cnae: ["4761003", "Comércio varejista de artigos de papelaria"],
    phone: ["51", "32250099"],
    email: "",
    regime: "",
    partners: ["ANA LUCIA PRATES"],
    closed: true,
  },
];

export const knownCompany = (cnpj: string): Company | undefined =>
  companies.find((candidate) => candidate.cnpj === onlyCpfCnpj(cnpj));

export const isMei = (cnpj = ""): boolean => knownCompany(cnpj)?.regime === "MEI";

/** What a company's record takes over from the register: its activities and partners. */
export function registeredFacts(cnpj = ""): Pick<OrgJson, "atividades" | "socios"> {
  const company = knownCompany(cnpj);
  return {
    atividades: company && [{ codigo: company.cnae[0], descricao: company.cnae[1], principal: true }],
    socios: company?.partners.map((nome) => ({ nome, qualificacao: "Sócio-Administrador" })),
  };
}
