/** Creates companies, with their first user groups and members. */
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import type { UserOrgJson } from "#schema/user/user_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import type { Context } from "../context.ts";
import { invalid } from "../errors.ts";
import { registeredFacts } from "../federalRegister.ts";
import { fold } from "../filter.ts";

/** "vendas.pedido: consulta cria" grants two keys. */
const grant = (...resources: string[]): UserGroupJson["permissions"] =>
  Object.fromEntries(
    resources.flatMap((resource) => {
      const [prefix, actions] = resource.split(": ");
      return actions.split(" ").map((action) => [`${prefix}.${action}`, {}]);
    }),
  );

/** Permissions needed for selling at the counter. */
const selling = [
  "cadastros.tag: consulta",
  "estoque.produto: consulta",
  "estoque.categoria: consulta",
  "estoque.tabela_preco: consulta",
  "cadastros.servico: consulta",
  "vendas.pedido: consulta cria altera",
  // Whoever receives money is told of what the customer has paid already.
  "financeiro.carta_credito: consulta",
  "financeiro.cashback: consulta",
];

/** The groups with which every company starts. They go by the same ids everywhere. */
const groups = {
  admin: { name: "Administradores", description: "Todas as permissões", administrator: true },
  sales: {
    name: "Vendas",
    description: "Atende clientes e registra vendas",
    permissions: grant(
      ...selling,
      // Who negotiates sets prices, within the limits of the settings; at the till they are those of the register.
      "vendas.pedido: preco",
      "cadastros.pessoa: consulta cria altera",
      "vendas.orcamento: consulta cria altera",
      "vendas.os: consulta cria altera",
      "vendas.otica: consulta altera",
      "vendas.os.marca: consulta cria",
      "vendas.os.tipoobjeto: consulta cria",
      "vendas.os.rdo: consulta cria altera lanca",
      "comunicacao.mensagem: consulta cria",
      "comunicacao.modelo: consulta",
      "vendas.devolucao: consulta cria altera",
      "vendas.recompra: consulta altera",
      "vendas.meta: consulta",
      // Cashiers receive payments, and who pays gets the note.
      "fiscal.nfce: consulta cria emite",
    ),
  },
  cashier: {
    name: "Caixa",
    description: "Recebe no caixa",
    permissions: grant(
      ...selling,
      "cadastros.pessoa: consulta cria",
      // A repair is paid at the counter, as it was agreed.
      "vendas.os: consulta",
      "vendas.pdv: consulta",
      "vendas.otica: consulta",
      "vendas.mesa: consulta cria altera",
      // At a fuel station: what the pumps gave in a shift, and whose vehicle fills up on account.
      "posto.abastecimento: consulta",
      "posto.veiculo: consulta",
      "fiscal.nfce: consulta cria emite cancela",
      // Instalments are paid at the counter, too, and goods come back there.
      "vendas.devolucao: consulta cria altera finaliza",
      "financeiro.contas_receber: consulta baixa",
      "financeiro.recibo: consulta cria",
    ),
  },
} satisfies Record<string, UserGroupJson>;

type FirstGroup = keyof typeof groups;

/** A company's CPF or CNPJ without punctuation; refuses one that is not valid. */
export function companyDocument(text: string | undefined, member: string): string {
  const document = onlyCpfCnpj(text);
  if (!isValidCnpj(document) && !isValidCpf(document)) throw invalid("Informe um CNPJ ou CPF válido.", member);
  return document;
}

/** A free short code for links, such as "emporio-serra-azul"; with a number if another company has it. */
function freeCode(context: Context, name: string): string {
  const base =
    fold(name)
      .replace(/[^a-z0-9]+/g, "-")
      .slice(0, 40)
      .replace(/^-|-$/g, "") || "empresa";
  let code = base;
  for (let number = 2; context.orgs.exists({ match: { identification: code } }); number++) code = `${base}-${number}`;
  return code;
}

/** Makes a company. Call it in one transaction with what makes its first user. */
export function createCompany(context: Context, { id, ...company }: OrgJson): OrgJson {
  const identification = company.identification || freeCode(context, company.name2 || company.name || "");
  const org = context
    .records(OrgSchema, "")
    .create({ ...company, ...registeredFacts(company.cpfCnpj), identification, status: "STATUS_ACTIVE" }, id);
  for (const [key, group] of Object.entries(groups)) context.records(UserGroupSchema, org.id!).create(group, key);
  return org;
}

export const memberOf = (orgId: string, group: FirstGroup): UserOrgJson => ({
  orgId,
  groupId: group,
  groupName: groups[group].name,
  status: "USER_STATUS_ACTIVE",
  joinTime: new Date().toISOString(),
});
