/** The staff of the sample company: every state that a user can be in, and the devices from which people come. */
import type { UserJson, UserOrgJson } from "#schema/user/user_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { saveAccessCode } from "../accessCodes.ts";
import { Context } from "../../../core/context.ts";
import { decide, noteSignIn } from "../../../core/access/devices.ts";
import { invite } from "../invitations.ts";
import { saveCredential, type Credential } from "../../../core/access/passwords.ts";
import type { Store } from "../../../core/store.ts";

const DAY = 24 * 60 * 60 * 1000;
/**
 * Turns keys into the map form of permissions, each with an empty object:
 * `grant("cadastros.tag.consulta")` gives one entry under that key.
 */
const grant = (...keys: string[]): UserGroupJson["permissions"] => Object.fromEntries(keys.map((key) => [key, {}]));
/**
 * Expands a prefix to its four actions: "sistema.grupo" gives "sistema.grupo.consulta", ".cria",
 * ".altera" and ".exclui".
 */
const all = (prefix: string) => ["consulta", "cria", "altera", "exclui"].map((action) => `${prefix}.${action}`);
/**
 * Repeats one time range for weekdays 1 to 5. The office group joins two such lists, ten ranges in
 * all, which leaves 12:00 to 13:00 outside its schedule.
 */
const weekdays = (timeFrom: string, timeTo: string) =>
  [1, 2, 3, 4, 5].map((weekday) => ({ weekday, timeFrom, timeTo }));

/**
 * The keys become the ids of the groups, and `group` of a colleague refers to them. "sales" and
 * "cashier" are used below but not defined here, so they must already be in the company.
 */
const groups: Record<string, UserGroupJson> = {
  lead: {
    name: "Gerência",
    description: "Cuida da equipe e dos cadastros",
    permissions: grant(
      ...["cadastros.pessoa", "cadastros.tag", "cadastros.lista", "sistema.usuario", "sistema.grupo"].flatMap(all),
      "sistema.config.consulta",
    ),
  },
  office: {
    name: "Escritório",
    description: "Entra só no horário comercial",
    permissions: grant("cadastros.pessoa.consulta", "cadastros.pessoa.altera", "cadastros.tag.consulta"),
    accessSchedule: { enabled: true, ranges: [...weekdays("08:00", "12:00"), ...weekdays("13:00", "18:00")] },
  },
  driver: {
    name: "Motoristas",
    description: "Veem e registram as próprias entregas",
    permissions: grant("logistica.entrega.consulta", "logistica.entrega.altera"),
  },
  accountant: {
    name: "Contabilidade",
    description: "O contador: notas, impostos e arquivos do mês",
    permissions: grant(
      ...["fiscal.nfe", "fiscal.nfce", "fiscal.nfe_entrada", "fiscal.dashboard", "fiscal.tributacao"].map(
        (key) => `${key}.consulta`,
      ),
      ...all("fiscal.sped"),
    ),
  },
};

/**
 * Several colleagues share these devices. The ids of the counter and the phone are repeated as
 * text in the decisions of `makeColleagues` and must stay equal to them.
 */
const browsers = {
  counter: {
    deviceId: "amostra-balcao",
    ip: "192.168.0.21",
    browser: "Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/143.0 Safari/537.36",
  },
  phone: {
    deviceId: "amostra-celular",
    ip: "177.23.118.4",
    browser: "Mozilla/5.0 (Linux; Android 15) Chrome/143.0 Mobile Safari/537.36",
  },
  notebook: {
    deviceId: "amostra-notebook",
    ip: "189.40.77.12",
    browser: "Mozilla/5.0 (Macintosh; Intel Mac OS X 15_1) Version/18.1 Safari/605.1",
  },
};

/** Name of the sample driver, by which sample shipments find him. */
export const DRIVER = "Jonas Teles";

/**
 * `group`, `status` and `visits` are instructions for `makeColleagues`, which takes them out; what
 * remains goes into the user record as it is.
 */
interface Colleague extends UserJson {
  group: string;
  /**
   * Missing means active.
   */
  status?: UserOrgJson["status"];
  /** Visits: the browser, and how many days ago. */
  visits?: [place: keyof typeof browsers, daysAgo: number][];
}

const colleagues: Colleague[] = [
  {
    name: "Bruno Cardoso",
    email: "bruno@serraazul.example",
    designation: "Vendedor",
    group: "sales",
    visits: [
      ["counter", 2],
      ["phone", 1],
    ],
  },
  {
    name: "Camila Nogueira",
    email: "camila@serraazul.example",
    designation: "Operadora de caixa",
    group: "cashier",
    visits: [["counter", 1]],
  },
  {
    name: "Diego Farias",
    email: "diego@serraazul.example",
    designation: "Gerente da loja",
    group: "lead",
    securitySettings: { twoFactorAuthEnabled: true },
    visits: [
      ["phone", 20],
      ["notebook", 3],
      ["counter", 1],
    ],
  },
  {
    name: "Elisa Prado",
    email: "elisa@serraazul.example",
    designation: "Assistente administrativa",
    group: "office",
    visits: [["notebook", 4]],
  },
  {
    name: "Otávio Rezende",
    email: "otavio@rezendecontabil.example",
    designation: "Contador",
    group: "accountant",
    visits: [["notebook", 6]],
  },
  { name: DRIVER, email: "jonas@serraazul.example", designation: "Motorista", group: "driver", visits: [["phone", 1]] },
  {
    name: "Fábio Lins",
    email: "fabio@serraazul.example",
    group: "sales",
    status: "USER_STATUS_INACTIVE",
    visits: [["counter", 95]],
  },
  {
    name: "Gustavo Reis",
    email: "gustavo@serraazul.example",
    group: "cashier",
    status: "USER_STATUS_BLOCKED",
    visits: [["phone", 40]],
  },
];

/** The first user's colleagues, who share his password. One more is invited and has not answered yet. */
export function makeColleagues(store: Store, orgId: string, firstUser: UserJson, credential: Credential): void {
  // Bound to the company and the first user, so the groups and the invitation are made there in
  // his name.
  const context = new Context(store, { orgId, user: firstUser });
  // The groups come before the colleagues, because each membership reads the name of its group
  // from the store.
  for (const [id, group] of Object.entries(groups)) context.records(UserGroupSchema).create(group, id);
  // Taken once, so that the visits and decisions below keep their exact distances from one
  // another.
  const now = Date.now();
  for (const { group, status = "USER_STATUS_ACTIVE", visits = [], ...card } of colleagues) {
    // Earlier than the oldest sample visit, which was 95 days ago, so nobody signs in before
    // joining.
    const joinTime = new Date(now - 200 * DAY).toISOString();
    const membership: UserOrgJson = {
      orgId,
      groupId: group,
      groupName: context.records(UserGroupSchema).get(group).name,
      status,
      joinTime,
    };
    const user = context.users.create({
      ...card,
      username: card.email,
      defaultOrgId: orgId,
      orgs: { [orgId]: membership },
    });
    saveCredential(store, user.id!, credential);
    for (const [place, daysAgo] of visits)
      noteSignIn(store, user, browsers[place], orgId, new Date(now - daysAgo * DAY));
  }
  // Found again by name, so renaming him in the list breaks this. He is the one with visits from
  // all three browsers: the counter gets authorized, the phone revoked, and the notebook stays
  // without a decision.
  const manager = context.users.list().find(({ name }) => name === "Diego Farias")!;
  const decision = { authorizedBy: firstUser.name, authorizedAt: new Date(now - 30 * DAY).toISOString() };
  decide(store, manager.id!, "amostra-balcao", orgId, {
    ...decision,
    authorizedByAdmin: true,
    alias: "Computador do balcão",
  });
  // Revoked ten days ago, after his last visit by phone 20 days ago; a more recent visit in the
  // list would contradict this.
  decide(store, manager.id!, "amostra-celular", orgId, {
    revokedBy: firstUser.name,
    revokedAt: new Date(now - 10 * DAY).toISOString(),
    revokeReason: "Celular perdido",
  });
  // His access code is the shared password too, as the same credential is stored for both.
  saveAccessCode(store, manager.id!, credential);
  // Made through `invite` and not in the loop above, so she gets no password, visits or active
  // membership from it.
  invite(context, { name: "Nina Duarte", email: "nina@serraazul.example", groupId: "sales" });
}
