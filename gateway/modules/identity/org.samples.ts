import { OrgGroupSchema } from "#schema/org/org_group_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import type { SignupAttemptJson } from "#schema/org/signup_pb.js";
import { cnpjDigit } from "../../../src/core/format/text.ts";
import { createCompany, memberOf } from "../../core/access/companies.ts";
import { type Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { noteAttempt } from "./shared/signupTraces.ts";

const HOUR = 60 * 60 * 1000;

interface Signup {
  hoursAgo: number;
  person: string;
  email: string;
  company: string;
  /** The CNPJ without its check digits. */
  root: string;
  ip: string;
  /** Reason for which the sign-up was refused. */
  refused?: string;
  held?: string;
  /** Later changes of the company. */
  later?: OrgJson;
  accountBlocked?: string;
}

const signups: Signup[] = [
  {
    hoursAgo: 1,
    person: "Rafael Moura",
    email: "rafael@mercadoboavista.example",
    company: "Mercado Boa Vista Ltda",
    root: "123456780001",
    ip: "177.84.20.9",
    held: "CNPJ ou CPF já usado por outra empresa",
  },
  {
    hoursAgo: 5,
    person: "Rafael Moura",
    email: "contato@serraazul.example",
    company: "Mercado Boa Vista",
    root: "123456780001",
    ip: "177.84.20.9",
    refused: "E-mail já cadastrado",
  },
  {
    hoursAgo: 26,
    person: "Tânia Brito",
    email: "tania@papelariacentral.example",
    company: "Papelaria Central Ltda",
    root: "318420770001",
    ip: "189.6.113.40",
  },
  {
    hoursAgo: 71,
    person: "Otávio Lemos",
    email: "otavio@lemosdistribuidora.example",
    company: "Lemos Distribuidora Ltda",
    root: "276019340001",
    ip: "45.164.2.77",
    later: {
      status: "STATUS_BLOCKED",
      blockedReason: "Cadastro feito com documentos de outra pessoa",
      blockedBy: "Helena Martins",
    },
  },
  {
    hoursAgo: 120,
    person: "Sônia Werneck",
    email: "sonia@oticavisao.example",
    company: "Ótica Visão Ltda",
    root: "409157620001",
    ip: "200.98.14.3",
    accountBlocked: "Entradas de dois países na mesma hora",
  },
  {
    hoursAgo: 190,
    person: "Ivo Campos",
    email: "ivo@camposautopecas.example",
    company: "Campos Autopeças Ltda",
    root: "152803960001",
    ip: "187.32.9.150",
  },
];

function makeSignup(
  context: Context,
  { root, person, email, company, ip, refused, held, later, accountBlocked, hoursAgo }: Signup,
): void {
  const tenth = root + cnpjDigit(root);
  const cpfCnpj = tenth + cnpjDigit(tenth);
  const attempt: SignupAttemptJson = {
    operation: "signup",
    createdAt: new Date(Date.now() - hoursAgo * HOUR).toISOString(),
    companyName: company,
    cpfCnpj,
    email,
    ip,
    reasons: [refused ?? held ?? []].flat(),
  };
  if (refused) return noteAttempt(context, { ...attempt, result: "SIGNUP_ATTEMPT_RESULT_REFUSED" });
  const org = createCompany(context, {
    name: company,
    cpfCnpj,
    email,
    ...(held && { signupReview: { reasons: [held] } }),
  });
  if (later) context.orgs.update(org.id!, { ...org, ...later });
  const account = { name: person, email, username: email, defaultOrgId: org.id, blockedReason: accountBlocked };
  const user = context.users.create({ ...account, orgs: { [org.id!]: memberOf(org.id!, "admin") } });
  noteAttempt(context, { ...attempt, orgId: org.id, userId: user.id });
}

/** A group of two companies with one owner, whose earlier records still differ. */
function makeGroup(context: Context, orgIds: string[]): void {
  const group = context
    .records(OrgGroupSchema, "")
    .create({ name: "Grupo Serra Azul", orgIds, sync: [{ collection: "ORG_GROUP_COLLECTION_PESSOA" }] });
  for (const id of orgIds) context.orgs.update(id, { ...context.orgs.get(id), groupId: group.id });
}

export const demoOnly = true;

/** Runs for the maker's organisation, which is made after all other companies. */
const sample: Sample = (context) => {
  if (context.orgId !== MAKER) return;
  makeGroup(context, ["serra-azul", "serra-azul-automacao"]);
  for (const signup of signups) makeSignup(context, signup);
};
export default sample;
