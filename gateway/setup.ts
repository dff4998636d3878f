/** The first start: companies, their first user, and sample data. */
import { randomInt } from "node:crypto";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { UserSchema, type UserJson, type UserOrgJson } from "#schema/user/user_pb.js";
import { Context } from "./context.ts";
import { importAll, type Sample } from "./samples.ts";
import { findUser, setPassword } from "./session.ts";
import type { Store } from "./store.ts";

const companies: (OrgJson & { id: string; size: "full" | "small" })[] = [
  {
    id: "serra-azul",
    size: "full",
    name: "Empório Serra Azul Comércio de Alimentos Ltda",
    name2: "Empório Serra Azul",
    orgCodinome: "Empório Serra Azul",
    cpfCnpj: "12345678000195",
  },
  {
    id: "cafe-serra-azul",
    size: "small",
    name: "Café Serra Azul Ltda",
    name2: "Café Serra Azul",
    orgCodinome: "Café Serra Azul",
    cpfCnpj: "98765432000198",
  },
];

export interface SignIn {
  email: string;
  /** Only one that was made up here: the user's own is not repeated on the terminal. */
  password?: string;
}

const letters = "abcdefghjkmnpqrstuvwxyz23456789";
const makePassword = () => Array.from({ length: 12 }, () => letters[randomInt(letters.length)]).join("");

/** Makes what is missing and returns the sign-in when it is new. */
export async function setUp(store: Store): Promise<SignIn | undefined> {
  const { ORBIVA_USER, ORBIVA_PASSWORD } = process.env;
  const samples = (await importAll("samples")).map((module) => module.default as Sample);
  if (!store.isNew) return undefined;
  const email = ORBIVA_USER || "admin@orbiva.local";
  const password = ORBIVA_PASSWORD || makePassword();
  const context = new Context(store);
  context.transaction(() => {
    const orgs: Record<string, UserOrgJson> = {};
    for (const { id, size: _, ...company } of companies) {
      context.records(OrgSchema).create({ ...company, status: "STATUS_ACTIVE" }, id);
      const group = context.records(UserGroupSchema, id).create({ name: "Administradores", administrator: true });
      orgs[id] = { orgId: id, groupId: group.id, groupName: group.name, status: "USER_STATUS_ACTIVE" };
    }
    const user: UserJson = { name: "Administrador", email, username: email, orgs, defaultOrgId: companies[0].id };
    context.records(UserSchema).create(user);
    // After the user, who has records of his own among them.
    for (const { id, size } of companies) for (const sample of samples) sample(new Context(store, { orgId: id }), size);
  });
  await setPassword(store, findUser(store, email)!.id!, password);
  return { email, password: ORBIVA_PASSWORD ? undefined : password };
}
