/** The first start: companies, their users, and sample data. */
import { randomInt } from "node:crypto";
import type { OrgJson } from "#schema/org/org_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { passwordFault } from "../src/core/session/passwordRules.ts";
import { createCompany, memberOf } from "./core/access/companies.ts";
import { Context } from "./core/context.ts";
import { MAKER } from "./core/access/companyState.ts";
import { addExamples } from "./core/samples/examples.ts";
import { startMigrated } from "./core/migration.ts";
import { completeOnboarding } from "./modules/onboarding/onboarding.rules.ts";
import { findUser, hasPassword, makeCredential, saveCredential } from "./core/access/passwords.ts";
import { loadSamples, type SampleFile } from "./core/samples/samples.ts";
import { FUEL_STATION } from "./modules/forecourt/shared/trade.ts";
import { makeClients } from "./modules/identity/shared/sampleClients.ts";
import { makeColleagues } from "./modules/identity/shared/sampleUsers.ts";
import type { Store } from "./core/store.ts";
import { openSampleCustomers } from "./modules/portal/shared/sampleCustomers.ts";
import { acceptRequiredTerms } from "./modules/privacy/shared/terms.ts";

/** Lines of business of the sample companies that have goods and sales of their own. */
const TRADES = ["Ótica", FUEL_STATION];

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
    id: "serra-azul-automacao",
    sample: "small",
    name: "Serra Azul Automação Comercial Ltda",
    name2: "Serra Azul Automação",
    orgCodinome: "Serra Azul Automação",
    cpfCnpj: "12345678000276",
    ie: "0623079040162",
    simples: false,
    identification: "serra-azul-automacao",
    endCep: "30140071",
    endEndereco: "Avenida do Contorno",
    endNumero: "6594",
    endBairro: "Savassi",
    endCidade: "Belo Horizonte",
    endCidadeCodigo: "3106200",
    endUf: "MG",
  },
  // The maker's own organisation keeps what all companies share, such as the cities.
  {
    id: MAKER,
    sample: "small",
    name: "Tavensa Sistemas Ltda",
    orgCodinome: "Tavensa",
    cpfCnpj: "54321987000175",
    identification: MAKER,
  },
];

export interface SignIn {
  email: string;
  /** The generated password; one from the settings is not shown in the terminal. */
  password?: string;
}

const letters = "abcdefghjkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789";

function makePassword(): string {
  const password = Array.from({ length: 12 }, () => letters[randomInt(letters.length)]).join("");
  return passwordFault(password) ? makePassword() : password;
}

/** Makes companies with their staff first, then their samples, which name the staff. */
function makeCompanies(store: Store, samples: SampleFile[], makeStaff: (orgId: string) => void): void {
  for (const { sample: size, ...company } of companies) {
    createCompany(new Context(store), company);
    makeStaff(company.id);
    addExamples(new Context(store, { orgId: company.id }), samples, size);
  }
}

function makeUser(store: Store, name: string, email: string, orgIds: string[]): string {
  const orgs = Object.fromEntries(orgIds.map((orgId) => [orgId, memberOf(orgId, "admin")]));
  const user = { name, email, username: email, defaultOrgId: orgIds[0], orgs };
  return new Context(store).records(UserSchema, "").create(user).id!;
}

export interface FirstUser {
  email?: string;
  password?: string;
}

/**
 * Makes companies, samples and the first user in an empty installation. Later, a new name becomes a further user, and a
 * given password replaces a forgotten one.
 */
export async function setUp(store: Store, wanted: FirstUser): Promise<SignIn | undefined> {
  // The oldest user made the installation, and gets its password; lists are sorted by name.
  const first = store.oldest(UserSchema.typeName, "");
  const known = wanted.email ? findUser(store, wanted.email) : first;
  if (known && !wanted.password) return undefined;

  const email = wanted.email || "admin@orbiva.local";
  const password = wanted.password || makePassword();
  const credential = await makeCredential(password);
  const samples = first ? [] : await loadSamples();
  store.transaction(() => {
    const userId =
      known?.id ??
      makeUser(
        store,
        "Helena Martins",
        email,
        companies.map((company) => company.id),
      );
    saveCredential(store, userId, credential);
    if (first) return;
    const user = new Context(store).users.get(userId);
    makeCompanies(
      store,
      samples,
      (orgId) => orgId === companies[0].id && makeColleagues(store, orgId, user, credential),
    );
    makeClients(store, companies[1].id, { orgId: companies[0].id, user }, credential);
    // The optician and the fuel station among the clients are open as well.
    for (const { id: orgId } of new Context(store).orgs.list({ match: { ramoAtividade: TRADES } }))
      addExamples(new Context(store, { orgId }), samples, "small");
    openSampleCustomers(store, credential);
    startMigrated(store);
    const system = new Context(store);
    for (const user of system.users.list()) {
      // Users without a password are only invited, and have not signed in yet.
      if (!hasPassword(store, user.id!)) continue;
      completeOnboarding(system, user);
      acceptRequiredTerms(system, user, "signup");
    }
  });
  return known ? undefined : { email, password: wanted.password ? undefined : password };
}
