/** The first start: companies, their users, and sample data. */
import { randomInt } from "node:crypto";
import type { OrgJson } from "#schema/org/org_pb.js";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import { passwordFault } from "../src/core/identity/passwordRules.ts";
import { collect } from "./collect.ts";
import { createCompany, memberOf, type FirstGroup } from "./companies.ts";
import { Context, MAKER } from "./context.ts";
import { findUser, makeCredential, saveCredential } from "./passwords.ts";
import type { Sample } from "./samples.ts";
import type { Store } from "./store.ts";

interface Company extends OrgJson {
  id: string;
  sample: "full" | "small";
}

const companies: Company[] = [
  {
    id: "serra-azul",
    sample: "full",
    name: "Empório Serra Azul Comércio de Alimentos Ltda",
    name2: "Empório Serra Azul",
    orgCodinome: "Empório Serra Azul",
    cpfCnpj: "12345678000195",
    ie: "0623079040081",
    simples: true,
    identification: "serra-azul",
    endCep: "30112010",
    endEndereco: "Rua Pernambuco",
    endNumero: "850",
    endBairro: "Savassi",
    endCidade: "Belo Horizonte",
    endCidadeCodigo: "3106200",
    endUf: "MG",
    telefone: "3132215500",
    email: "contato@serraazul.example",
  },
  {
    id: "cafe-serra-azul",
    sample: "small",
    name: "Café Serra Azul Ltda",
    name2: "Café Serra Azul",
    orgCodinome: "Café Serra Azul",
    cpfCnpj: "12345678000276",
    simples: true,
    identification: "cafe-serra-azul",
    endCidade: "Belo Horizonte",
    endCidadeCodigo: "3106200",
    endUf: "MG",
  },
  // The maker's own organisation keeps what all companies share, such as the cities.
  { id: MAKER, sample: "small", name: "Tavensa Sistemas Ltda", orgCodinome: "Tavensa", cpfCnpj: "54321987000153", identification: MAKER },
];

/** Colleagues of the first user in the first company. They share the first password. */
const colleagues: { name: string; email: string; group: FirstGroup }[] = [
  { name: "Bruno Cardoso", email: "bruno@serraazul.example", group: "sales" },
  { name: "Camila Nogueira", email: "camila@serraazul.example", group: "cashier" },
];

export interface SignIn {
  email: string;
  /** Only one that was made up here: a password from the settings is not repeated on the terminal. */
  password?: string;
}

const letters = "abcdefghjkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789";

function makePassword(): string {
  const password = Array.from({ length: 12 }, () => letters[randomInt(letters.length)]).join("");
  return passwordFault(password) ? makePassword() : password;
}

function makeCompanies(store: Store, samples: Sample[]): void {
  for (const { sample: size, ...company } of companies) {
    createCompany(new Context(store), company);
    for (const sample of samples) sample(new Context(store, { orgId: company.id }), size);
  }
}

function makeUser(store: Store, name: string, email: string, group: FirstGroup, orgIds: string[]): string {
  const orgs = Object.fromEntries(orgIds.map((orgId) => [orgId, memberOf(orgId, group)]));
  const user = { name, email, username: email, defaultOrgId: orgIds[0], orgs };
  return new Context(store).records(UserSchema, "").create(user).id!;
}

export interface FirstUser {
  email?: string;
  password?: string;
}

/**
 * Makes companies, samples and the first user in an empty installation. Later a name that is not there yet becomes
 * a further user, and a password that is given replaces the old one: forgetting it is no dead end.
 */
export async function setUp(store: Store, wanted: FirstUser): Promise<SignIn | undefined> {
  const [first] = store.live(UserSchema.typeName, "") as readonly UserJson[];
  const known = wanted.email ? findUser(store, wanted.email) : first;
  if (known && !wanted.password) return undefined;

  const email = wanted.email || "admin@orbiva.local";
  const password = wanted.password || makePassword();
  const credential = await makeCredential(password);
  const samples = first ? [] : (await collect("samples")).map((module) => module.default as Sample);
  store.transaction(() => {
    const userId = known?.id ?? makeUser(store, "Helena Martins", email, "admin", companies.map((company) => company.id));
    saveCredential(store, userId, credential);
    if (first) return;
    makeCompanies(store, samples);
    for (const { name, email: own, group } of colleagues) {
      saveCredential(store, makeUser(store, name, own, group, [companies[0].id]), credential);
    }
  });
  return known ? undefined : { email, password: wanted.password ? undefined : password };
}
