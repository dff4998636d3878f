import { withoutBrought } from "@/core/kit/company/brought";
import type { SignupOrganizationJson } from "#schema/user/auth_pb.js";
import { documentKind } from "@/core/kit/company/document";
import type { CompanyLookupRecord } from "@/core/kit/company/lookup";

export const CLOSED_COMPANY =
  "Esta empresa consta como baixada na Receita Federal. Confira o CNPJ ou informe outra empresa.";
const GOAL_LENGTH = 10;

export const employeeRanges = ["Só eu", "2 a 5", "6 a 20", "21 a 50", "Mais de 50"];
export const currentSystems = ["Nenhum, é tudo no papel", "Planilhas", "Outro sistema de gestão"];

export const isClosed = (company: Pick<CompanyLookupRecord, "situacaoCadastral">): boolean =>
  company.situacaoCadastral === "Baixada";

/** The company's record with the data of the public lookup; nothing is taken from a closed company. */
export function fillCompanyFromCnpj(
  organization: SignupOrganizationJson,
  company: CompanyLookupRecord,
): SignupOrganizationJson {
  if (isClosed(company)) return organization;
  const {
    cnpj,
    ie,
    simples,
    razaoSocial,
    nomeFantasia,
    endereco,
    cep,
    numero,
    cidade,
    cidadeCodigo,
    bairro,
    uf,
    email,
    telefone1,
  } = company;
  const found = { ie, simples, razaoSocial, nomeFantasia, cep, numero, cidade, cidadeCodigo, bairro, uf, email };
  return { ...organization, ...found, cpfCnpj: cnpj, rua: endereco, telefone: telefone1 };
}

/**
 * The company's record under another document: what the look-up brought for the earlier one goes, and comes back with
 * it. What the person typed stays.
 */
export function changeDocument(
  organization: SignupOrganizationJson,
  cpfCnpj: string,
  brought: SignupOrganizationJson | undefined,
): SignupOrganizationJson {
  if (!brought || !documentKind(cpfCnpj)) return { ...organization, cpfCnpj };
  const { cpfCnpj: earlier, ramoAtividade: _chosen, ...found } = brought;
  if (cpfCnpj !== earlier) return { ...withoutBrought(organization, found), cpfCnpj };
  const typed = Object.fromEntries(Object.entries(organization).filter(([, value]) => value));
  return { ...organization, ...found, ...typed, cpfCnpj };
}

/** "Rua Pernambuco, 850, Savassi, Belo Horizonte - MG" */
export function addressLine({ rua, numero, bairro, cidade, uf }: SignupOrganizationJson): string {
  return [rua, numero, bairro, [cidade, uf].filter(Boolean).join(" - ")].filter(Boolean).join(", ");
}

export interface SignupForm {
  name: string;
  email: string;
  password: string;
  whatsapp: string;
  employees: string;
  currentSystem: string;
  goal: string;
  terms: boolean;
  seedData: boolean;
}

export const newSignup = (email = ""): SignupForm => ({
  name: "",
  email,
  password: "",
  whatsapp: "",
  employees: "",
  currentSystem: "",
  goal: "",
  terms: false,
  seedData: true,
});

/** What still keeps the sign-up from being sent, besides what the fields say themselves. */
export function signupFault({ goal, terms }: Pick<SignupForm, "goal" | "terms">): string | undefined {
  if (goal.trim().length < GOAL_LENGTH) return "Conte em poucas palavras o que você espera resolver com o sistema";
  return terms ? undefined : "Os termos e condições devem ser aceitos";
}
