/** How a company comes into being: its record, its first groups, and who belongs to it. */
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import type { UserOrgJson } from "#schema/user/user_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import type { Context } from "./context.ts";

const grant = (...keys: string[]): UserGroupJson["permissions"] => Object.fromEntries(keys.map((key) => [key, {}]));

/** The groups with which every company starts. They go by the same ids everywhere. */
const groups = {
  admin: { name: "Administradores", description: "Todas as permissões", administrator: true },
  sales: {
    name: "Vendas",
    description: "Atende clientes e registra vendas",
    permissions: grant("cadastros.pessoa.consulta", "cadastros.pessoa.cria", "cadastros.pessoa.altera", "cadastros.tag.consulta"),
  },
  cashier: { name: "Caixa", description: "Recebe no caixa", permissions: grant("cadastros.pessoa.consulta", "cadastros.tag.consulta") },
} satisfies Record<string, UserGroupJson>;

export type FirstGroup = keyof typeof groups;

/** Runs in a transaction together with what makes its first user. */
export function createCompany(context: Context, { id, ...company }: OrgJson): OrgJson {
  const org = context.records(OrgSchema, "").create({ ...company, status: "STATUS_ACTIVE" }, id);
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
