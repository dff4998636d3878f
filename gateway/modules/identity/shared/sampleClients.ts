/** The clients of the sample reseller: every state that a client can be in, and the support that they had. */
import type { OrgJson } from "#schema/org/org_pb.js";
import { SupportAccessSchema, type SupportAccessJson } from "#schema/org/support_access_pb.js";
import type { WhiteLabelJson } from "#schema/org/white_label_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { cnpjDigit } from "../../../../src/core/format/text.ts";
import { createCompany, memberOf } from "../../../core/access/companies.ts";
import { Context } from "../../../core/context.ts";
import { MAKER } from "../../../core/access/companyState.ts";
import { noteSignIn } from "../../../core/access/devices.ts";
import { saveCredential, type Credential } from "../../../core/access/passwords.ts";
import type { Store } from "../../../core/store.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

interface Client {
  name: string;
  /**
   * The names of both companies and of the supporter are copied into the record beside their ids.
   * `access` is spread last, so its members win over these.
   */
  codinome: string;
  /** The CNPJ without its check digits. */
  root: string;
  /**
   * Becomes `endCidade` and `endUf` of the company.
   */
  city: [name: string, uf: string];
  owner: string;
  /**
   * Serves as the company's address and also as the owner's email and username.
   */
  email: string;
  /** Days since the last visit; missing: there was none. */
  lastVisit?: number;
  /** Line of business, for clients with goods and sales; the others have no data. */
  ramoAtividade?: string;
  /**
   * Laid over the company once it exists and its owner's visit is noted, for states such as
   * blocked or inactive.
   */
  later?: OrgJson;
}

/**
 * The position in this list decides a client's age, so inserting one makes those after it older.
 * Keep `lastVisit` below that age, or the visit would precede the company. `codinome` is the key
 * by which `supportClients` finds its two clients, so it must be unique.
 */
const clients: Client[] = [
  {
    name: "Padaria Pão da Serra Ltda",
    codinome: "Pão da Serra",
    root: "214508630001",
    city: ["Nova Lima", "MG"],
    owner: "Marina Lopes",
    email: "marina@paodaserra.example",
    lastVisit: 0,
  },
  {
    name: "Mercearia Dona Zica Ltda",
    codinome: "Dona Zica",
    root: "308174520001",
    city: ["Sabará", "MG"],
    owner: "Zilda Ferreira",
    email: "zilda@donazica.example",
    lastVisit: 3,
  },
  {
    name: "Ótica Horizonte Ltda",
    codinome: "Ótica Horizonte",
    root: "179630480001",
    city: ["Belo Horizonte", "MG"],
    owner: "Paulo Arantes",
    email: "paulo@oticahorizonte.example",
    lastVisit: 12,
    ramoAtividade: "Ótica",
  },
  {
    name: "Posto Serra Azul Combustíveis Ltda",
    codinome: "Posto Serra Azul",
    root: "285610940001",
    city: ["Nova Lima", "MG"],
    owner: "Tereza Fontes",
    email: "tereza@postoserraazul.example",
    lastVisit: 0,
    ramoAtividade: "Posto de combustível",
  },
  {
    name: "Contorno Autopeças Ltda",
    codinome: "Contorno Autopeças",
    root: "265091740001",
    city: ["Contagem", "MG"],
    owner: "Edson Bastos",
    email: "edson@contorno.example",
    lastVisit: 47,
  },
  {
    name: "Floricultura Ipê Amarelo Ltda",
    codinome: "Ipê Amarelo",
    root: "412037950001",
    city: ["Betim", "MG"],
    owner: "Lúcia Amaral",
    email: "lucia@ipeamarelo.example",
  },
  {
    name: "Patas & Cia Pet Shop Ltda",
    codinome: "Patas & Cia",
    root: "330518260001",
    city: ["Belo Horizonte", "MG"],
    owner: "Renato Vilela",
    email: "renato@patasecia.example",
    lastVisit: 21,
    later: { status: "STATUS_BLOCKED", blockedReason: "Mensalidade em atraso", blockedBy: "Rafael Teles" },
  },
  {
    name: "Confecções Linha Fina Ltda",
    codinome: "Linha Fina",
    root: "098462710001",
    city: ["Divinópolis", "MG"],
    owner: "Célia Rocha",
    email: "celia@linhafina.example",
    lastVisit: 134,
    later: { status: "STATUS_INACTIVE" },
  },
];

/**
 * The second check digit is computed over the root and the first digit together, so the order
 * matters: 12 digits become 13, then 14.
 */
const withDigits = (root: string) => {
  const tenth = root + cnpjDigit(root);
  return tenth + cnpjDigit(tenth);
};
/**
 * A negative time gives a moment in the future: `before(-7 * DAY)` is a week from now, as the
 * expiry times need.
 */
const before = (time: number) => new Date(Date.now() - time).toISOString();

/**
 * `more` is spread last, so it can add a history or replace a default. Both versions of the
 * reseller's brand share the domain, site and footer set here.
 */
const brand = (systemName: string, status: WhiteLabelJson["status"], more: WhiteLabelJson = {}): WhiteLabelJson => ({
  systemName,
  domain: "gestao.serraazulautomacao.example",
  siteUrl: "https://serraazulautomacao.example",
  footerText: "© Serra Azul Automação Comercial",
  status,
  ...more,
});

/** Makes the reseller, with an active brand and a pending edition. */
function makeReseller(context: Context, id: string): OrgJson {
  // This entry goes into the history of the active brand and also into that of the edition, whose
  // history continues from it.
  const approved = {
    at: before(90 * DAY),
    status: "WHITE_LABEL_STATUS_ACTIVE",
    actorOrgId: MAKER,
    actorName: "Renata Dias",
  } as const;
  const waiting = {
    at: before(DAY),
    status: "WHITE_LABEL_STATUS_PENDING_APPROVAL",
    actorOrgId: id,
    actorName: "Rafael Teles",
  } as const;
  // The edition is kept apart from the active brand. `brandOf` reads just `whiteLabel`, so users
  // still see "Serra Gestão" while "Serra Gestão Pro" waits.
  return context.orgs.update(id, {
    ...context.orgs.get(id),
    revenda: {
      supportInfo:
        "Segunda a sábado, das 8h às 20h\n(31) 3221-5590 · WhatsApp (31) 99821-5590\nsuporte@serraazulautomacao.example",
      whiteLabel: brand("Serra Gestão", "WHITE_LABEL_STATUS_ACTIVE", { history: [approved] }),
      whiteLabelPending: brand("Serra Gestão Pro", "WHITE_LABEL_STATUS_PENDING_APPROVAL", {
        history: [approved, waiting],
      }),
    },
  });
}

/** Makes another reseller, whose brand was refused. */
function makeRival(context: Context): void {
  // Also stored as `identification`, by which `clientUsers` can look up a company too.
  const id = "vale-sistemas";
  const refusal = {
    at: before(6 * DAY),
    status: "WHITE_LABEL_STATUS_REJECTED",
    actorOrgId: MAKER,
    actorName: "Renata Dias",
    note: "O logo usa a marca de outra empresa",
  } as const;
  const org = createCompany(context, {
    id,
    createdAt: before(640 * DAY),
    name: "Vale do Aço Sistemas Ltda",
    name2: "Vale Sistemas",
    orgCodinome: "Vale Sistemas",
    cpfCnpj: withDigits("187305940001"),
    identification: id,
    endCidade: "Ipatinga",
    endUf: "MG",
  });
  // Status and note are taken from the refusal, so the brand agrees with its history. As there is
  // no `whiteLabel` beside it, `brandOf` gives undefined for this reseller.
  const whiteLabelPending = {
    systemName: "ValeERP",
    status: refusal.status,
    reviewNote: refusal.note,
    history: [refusal],
  };
  context.orgs.update(id, { ...org, revenda: { whiteLabelPending } });
}

/** A user with his company. */
interface Member {
  org: OrgJson;
  user: UserJson;
}

/**
 * Passed into `makeClient` so that it can make an owner without handling the credential or the
 * store of passwords.
 */
type MakeUser = (name: string, email: string, org: OrgJson) => UserJson;

/** A client company with its owner, as the list of the reseller shows it. */
function makeClient(context: Context, reseller: OrgJson, client: Client, age: number, makeUser: MakeUser): Member {
  const { name, codinome, root, city, owner, email, lastVisit, ramoAtividade, later } = client;
  const org = createCompany(context, {
    createdAt: before(age),
    name,
    name2: codinome,
    orgCodinome: codinome,
    cpfCnpj: withDigits(root),
    endCidade: city[0],
    endUf: city[1],
    email,
    ramoAtividade,
    revendaId: reseller.id,
    revendaNome: reseller.orgCodinome,
  });
  // The company has to exist first, because the owner's membership and default company are built
  // from its id.
  const user = makeUser(owner, email, org);
  // The company's id in `deviceId` gives each owner a device of his own, although the address and
  // browser are the same.
  const visit = {
    deviceId: `amostra-${org.id}`,
    ip: "187.20.4.118",
    browser: "Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/143.0 Safari/537.36",
  };
  // Compares with undefined because 0 is a real value, a visit today. With 0 the sign-in is 40
  // minutes ago, with 3 it is three days and 40 minutes ago; without a value none is noted.
  if (lastVisit !== undefined)
    noteSignIn(context.store, user, visit, org.id!, new Date(Date.now() - lastVisit * DAY - 40 * MINUTE));
  if (later) context.orgs.update(org.id!, { ...org, ...later });
  return { org, user };
}

function noteSupport(context: Context, org: OrgJson, supporter: Member, access: SupportAccessJson): void {
  context.records(SupportAccessSchema, "").create({
    orgId: org.id,
    orgName: org.orgCodinome,
    userId: supporter.user.id,
    userName: supporter.user.name,
    supportOrgId: supporter.org.id,
    supportOrgName: supporter.org.orgCodinome,
    ...access,
  });
}

/**
 * Names the person whose consent was sought. It needs only the `user` member, so both a `Member`
 * and the first company's customer fit.
 */
const asked = ({ user }: { user: UserJson }): SupportAccessJson => ({
  targetUserId: user.id,
  targetUserName: user.name,
});

/** Sample accesses of the reseller's support: one active, one refused. */
function supportClients(context: Context, agent: Member, clientOf: (codinome: string) => Member): void {
  const bakery = clientOf("Pão da Serra");
  // The times follow one another: answered two minutes after the request, entered a minute later.
  // Expiry lies 217 minutes ahead, which is 240 minutes after the answer.
  noteSupport(context, bakery.org, agent, {
    ...asked(bakery),
    reason: "Conferir por que a NFC-e do caixa 2 não imprime",
    status: "SUPPORT_ACCESS_STATUS_ACTIVE",
    createdAt: before(25 * MINUTE),
    answeredAt: before(23 * MINUTE),
    enteredAt: before(22 * MINUTE),
    expiresAt: before(-217 * MINUTE),
  });
  const grocery = clientOf("Dona Zica");
  // Subtracting the six minutes makes the answer later than the request. A refused access has no
  // times of entry or expiry.
  noteSupport(context, grocery.org, agent, {
    ...asked(grocery),
    reason: "Importar a tabela de preços do fornecedor",
    status: "SUPPORT_ACCESS_STATUS_DENIED",
    createdAt: before(4 * DAY),
    answeredAt: before(4 * DAY - 6 * MINUTE),
  });
}

/** Sample accesses of the maker's support in the first company, which has no reseller. */
function supportFirstCompany(context: Context, staff: Member, customer: { orgId: string; user: UserJson }): void {
  const shop = context.orgs.get(customer.orgId);
  // With the waiver nobody is asked: no target user is named, and the answer has the same time as
  // the request. Entry follows a minute later and expiry 240 minutes after the answer.
  noteSupport(context, shop, staff, {
    waiver: true,
    reason: "Reenvio de notas que ficaram paradas na contingência da SEFAZ",
    status: "SUPPORT_ACCESS_STATUS_EXPIRED",
    createdAt: before(9 * DAY),
    answeredAt: before(9 * DAY),
    enteredAt: before(9 * DAY - MINUTE),
    expiresAt: before(9 * DAY - 240 * MINUTE),
  });
  // Expired without an answer: there is no `answeredAt`, and the request ran out 15 minutes after
  // it was made.
  noteSupport(context, shop, staff, {
    ...asked(customer),
    reason: "Ajustar o cadastro de tributação do leite",
    status: "SUPPORT_ACCESS_STATUS_EXPIRED",
    createdAt: before(2 * DAY),
    expiresAt: before(2 * DAY - 15 * MINUTE),
  });
  noteSupport(context, shop, staff, {
    ...asked(customer),
    reason: "Ver com você o fechamento do caixa de ontem, que não bateu",
    status: "SUPPORT_ACCESS_STATUS_PENDING",
    // Valid long enough for people who try the system.
    expiresAt: before(-7 * DAY),
  });
}

/** Makes the clients; all users have the first user's password. */
export function makeClients(
  store: Store,
  resellerId: string,
  customer: { orgId: string; user: UserJson },
  credential: Credential,
): void {
  const context = new Context(store);
  // Comes first, because the clients copy the reseller's id and `orgCodinome`. The reseller's
  // company itself must already exist, since it is read and updated here, not created.
  const reseller = makeReseller(context, resellerId);
  makeRival(context);
  const makeUser: MakeUser = (name, email, org) => {
    // Whoever is made here becomes an administrator of the one company given, which is also his
    // default.
    const orgs = { [org.id!]: memberOf(org.id!, "admin") };
    const user = context.users.create({ name, email, username: email, defaultOrgId: org.id, orgs });
    saveCredential(store, user.id!, credential);
    return user;
  };
  // Rafael belongs to the reseller, not to a client, so the accesses noted for him show the
  // reseller as the supporting company.
  const agent = { user: makeUser("Rafael Teles", "rafael@serraazulautomacao.example", reseller), org: reseller };
  // Keyed by `codinome`, so that the support samples can pick a client without depending on its
  // position.
  const members = new Map(
    clients.map((client, index) => {
      // Spreads the sign-up dates: the first client is 30 days old, the second 113 and the eighth
      // 611.
      const age = (30 + index * 83) * DAY;
      return [client.codinome, makeClient(context, reseller, client, age, makeUser)];
    }),
  );
  // The lookup assumes that the name is in `clients`; one that is missing would give undefined and
  // fail when its company is read.
  supportClients(context, agent, (codinome) => members.get(codinome)!);
  // The maker's company is read here, not created, so it has to be in the store before this runs.
  const maker = context.orgs.get(MAKER);
  supportFirstCompany(
    context,
    { user: makeUser("Renata Dias", "renata@tavensa.example", maker), org: maker },
    customer,
  );
}
