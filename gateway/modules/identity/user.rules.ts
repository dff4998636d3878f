/** The users of a company, and each user's own settings. */
import { randomInt } from "node:crypto";
import { AuthService } from "#schema/user/auth_pb.js";
import { UserSchema, UserService, type UserJson } from "#schema/user/user_pb.js";
import { identify, saveAccessCode } from "./accessCodes.ts";
import { demandAccount, demandOver } from "./authority.ts";
import { enter } from "./entry.ts";
import { Context, demandUnblocked, enterOrg } from "../../core/context.ts";
import { accessesOf, deviceIdOf } from "../../core/access/devices.ts";
import { forbidden, invalid, notFound, Refusal } from "../../core/errors.ts";
import { applyFilter, fold } from "../../core/filter.ts";
import { invite, leaveCompany } from "./invitations.ts";
import {
  changeMembership,
  clientUsers,
  colleague,
  joinGroup,
  listedUser,
  listedUsers,
  seenBy,
} from "./shared/members.ts";
import { leftBy } from "./shared/leaving.ts";
import { tellNewAccess } from "./shared/newAccess.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { isObject, isSecret, type JsonObject } from "../../core/protoJson.ts";
import { authenticate, forgetFailures, makeCredential } from "../../core/access/passwords.ts";
import { changed } from "../../core/registers.ts";
import { path, rule } from "../../core/rules.ts";
import { endSessions, isOpenAt, sessionsOf } from "../../core/access/session.ts";
import { isSellersName, sellersOf, tieSeller } from "../people/shared/sellers.ts";
import { confirmEmail } from "./signup.rules.ts";

rule(UserService.method.listUser, ({ ids = [], nome, email, orgsIdentification = [], filter = {} }, context) => {
  const conditions = [...(filter.conditions ?? [])];
  if (nome) conditions.push({ fieldName: "name", operator: "CONTAINS", value: nome });
  if (email) conditions.push({ fieldName: "email", operator: "EQUALS", value: email });
  // Filter the records as the caller sees them, so that a search reveals no hidden members.
  const shown = orgsIdentification.length
    ? orgsIdentification.flatMap((orgId) => clientUsers(context, orgId))
    : listedUsers(context).map((user) => seenBy(context, user));
  return {
    userList: applyFilter(UserSchema, shown as JsonObject[], {
      ...filter,
      conditions,
      ids: [...(filter.ids ?? []), ...ids],
    }),
  };
});

rule(UserService.method.getUser, ({ id = "" }, context) => {
  const user = listedUser(context, id);
  const shown = seenBy(context, user);
  if (!shown.orgs) return { user: shown };
  const access = accessesOf(context.store, id)
    .filter(({ orgId }) => orgId in shown.orgs!)
    .map(({ datetime, deviceName, ip, orgId }) => ({ datetime, source: deviceName, ip, org: orgId }));
  const sessionLoginAt = sessionsOf(context.store, id).map((session) => [
    session.id,
    new Date(session.createdAt).toISOString(),
  ]);
  return { user: { ...shown, access, sessionLoginAt: Object.fromEntries(sessionLoginAt) } };
});

const secrets = UserSchema.fields.filter(isSecret).map((field) => field.jsonName);

const renamed = defineEvent({
  key: "sistema.usuario.nome",
  name: "Mudanças de nome de usuários",
  description: "Um usuário mudou o próprio nome, que aparece em vendas, fechamentos e avisos",
  group: "sistema",
  permission: "sistema.usuario.altera",
});

/** The name without signs that nobody sees. */
const visible = (name = ""): string =>
  name
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .trim();

/** What a name looks like at a glance: "CarIa  Dias" is "Carla Dias". */
const looksOf = (name = ""): string =>
  fold(name.normalize("NFKD"))
    .replace(/[^\p{L}\d]/gu, "")
    .replace(/[i1]/g, "l")
    .replace(/0/g, "o")
    .replace(/rn/g, "m");

const isForeign = (name: string): boolean => /[^\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}]/u.test(name);

/**
 * Changes a user's name. Sellers without a linked user are found by their name, also for discount limits, so nobody may take
 * a colleague's, and a renamed seller stays linked to his record.
 */
function changeName(context: Context, before: UserJson, name = ""): void {
  const refuse = (text: string) =>
    invalid(`${text} Quem cuida dos usuários pode dar este nome ao seu acesso.`, "user.name");
  for (const orgId of Object.keys(before.orgs ?? {})) {
    const company = new Context(context.store, { orgId });
    // The right counts where the name does: anybody can be the administrator of a company of his own.
    const mayAny = new Context(context.store, { ...context.caller, orgId }).can("sistema.usuario.altera");
    const isTaken = isSellersName(company, name);
    const [seller, ...namesakes] = sellersOf(company, before);
    const isOwn = isTaken && seller && fold(seller.name ?? "") === fold(name);
    if (isTaken && !isOwn && !mayAny) throw refuse(`"${name}" está no cadastro de vendedores.`);
    // Histories name their authors: nobody signs there as a colleague, or as the system.
    const others = listedUsers(company).flatMap((user) => (user.id === before.id ? [] : (user.name ?? "")));
    if (!mayAny && [...others, "Sistema"].some((other) => looksOf(other) === looksOf(name)))
      throw refuse(`"${name}" é o nome de outra pessoa da equipe.`);
    // Some letters of other alphabets look like ours.
    if (!mayAny && isForeign(name)) throw refuse("Escreva o nome com as letras do nosso alfabeto.");
    if (namesakes.length && !mayAny && !namesakes.every(({ usuarioId }) => usuarioId === before.id))
      throw refuse(`Há ${namesakes.length + 1} vendedores com o nome "${before.name}" no cadastro.`);
    // Keep his seller's record linked to him, unless he got the name of another seller, as whom he sells from now on.
    if (seller && !namesakes.length && !isTaken) tieSeller(company, seller, { ...before, name });
    if (!mayAny)
      notify(company, {
        event: renamed,
        title: `${before.name} agora se chama ${name}`,
        body: "O nome foi mudado pela própria pessoa, e aparece em tudo o que ela fizer.",
        actionUrl: `/usuarios?id=${before.id}`,
      });
  }
}

/** Each of his calls reads his record, while others wait. */
const MOST_LETTERS = 50_000;
const lettersOf = ({ orgs: _, ...own }: UserJson): number => JSON.stringify(own).length;

rule(UserService.method.updateUser, ({ id, user = {}, updateMask }, context) => {
  const userId = id || user.id || "";
  if (userId !== context.user.id) demandOver(context, colleague(context, userId));
  if (user.confirmationCode) confirmEmail(context, colleague(context, userId), user.confirmationCode);
  const before = context.users.get(userId);
  // Passwords and codes are changed by calls of their own, which ask for the current one.
  const given = Object.fromEntries(Object.entries(user).filter(([name]) => !secrets.includes(name)));
  const sent = changed(UserSchema, before, given as UserJson, updateMask);
  const next = sent.name === before.name ? sent : { ...sent, name: visible(sent.name) };
  if (lettersOf(next) > Math.max(MOST_LETTERS, lettersOf(before)))
    throw invalid("Os textos deste usuário são longos demais. Resuma-os.", "user");
  return context.transaction(() => {
    if (next.name !== before.name) changeName(context, before, next.name);
    return { user: seenBy(context, context.users.update(userId, next)) };
  });
});

rule(UserService.method.createUser, ({ user = {}, groupId = "" }, context) => ({
  user: seenBy(context, invite(context, { name: user.name, email: user.email, groupId })),
}));

rule(UserService.method.leftBehind, ({ id = "" }, context) => ({
  left: leftBy(context, listedUser(context, id).id!),
}));

rule(UserService.method.deleteUser, ({ id = "", orgId, hard }, context) => {
  leaveCompany(context, id, orgId || context.orgId, hard);
  return {};
});

rule(UserService.method.changeUserStatus, ({ id = "", status }, context) => {
  if (id === context.user.id) throw invalid("Você não pode mudar a situação do seu próprio acesso.");
  if (status === "USER_STATUS_UNSPECIFIED" || status === "USER_STATUS_PENDING")
    throw invalid("Escolha a nova situação do usuário.", "status");
  return { user: seenBy(context, changeMembership(context, colleague(context, id).id!, { status })) };
});

rule(UserService.method.setUserGroup, ({ userId = "", orgId, groupId = "" }, context) => {
  if (orgId && orgId !== context.orgId) throw forbidden("Troque para a empresa em que o acesso deve mudar.");
  if (!groupId) throw invalid("Selecione um grupo.", "groupId");
  return { user: seenBy(context, joinGroup(context, userId, groupId)) };
});

rule(UserService.method.setDefaultOrg, ({ userId, orgId = "" }, context) => {
  if (userId && userId !== context.user.id) throw forbidden("Cada usuário escolhe a própria empresa padrão.");
  if (!context.user.orgs?.[orgId]) throw forbidden("Só uma empresa sua pode ser a padrão.");
  enterOrg(context.store, context.user, orgId, context.caller.session?.deviceId);
  return { user: context.users.update(context.user.id!, { ...context.user, defaultOrgId: orgId }) };
});

rule(UserService.method.generateAccessCode, async ({ id = "" }, context) => {
  const owner = colleague(context, id);
  demandAccount(context, owner);
  const accessCode = String(randomInt(1_000_000)).padStart(6, "0");
  saveAccessCode(context.store, id, await makeCredential(accessCode));
  tellNewAccess(context, owner, "Um novo código de acesso");
  return { accessCode };
});

rule(UserService.method.removeAccessCode, ({ id = "" }, context) => {
  demandAccount(context, colleague(context, id));
  saveAccessCode(context.store, id, undefined);
  return {};
});

/** Checks that another user may enter here. A refusal must not end the caller's session. */
function demandEntry({ store, orgId, caller }: Context, user: UserJson): void {
  try {
    enterOrg(store, user, orgId, caller.session?.deviceId);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    throw forbidden(`${user.name} não tem acesso a esta empresa agora.`);
  }
}

rule(AuthService.method.verifyCredential, async ({ email = "", password = "", accessCode = "", orgId }, context) => {
  const { store } = context;
  if (orgId && orgId !== context.orgId) throw forbidden("Troque para a empresa em que o usuário deve se identificar.");
  const isColleague = ({ orgs }: UserJson) => orgs?.[context.orgId]?.status === "USER_STATUS_ACTIVE";
  const user = accessCode
    ? await identify(context, email, accessCode)
    : await authenticate(store, email, password, () => true, { by: `${context.user.id} `, mayBe: isColleague });
  demandUnblocked(user);
  demandEntry(context, user);
  return { userId: user.id, userName: user.name };
});

/** Changes the operator of a till by his short code. It works only where he has signed in before, and replaces his session there. */
rule(AuthService.method.changeOperator, async ({ userId = "", sessionId = "", accessCode = "" }, context) => {
  const { store, caller, orgId } = context;
  const deviceId = caller.session?.deviceId ?? "";
  const demandSession = () => {
    if (!deviceId || !isOpenAt(store, userId, sessionId, deviceId))
      throw invalid("A sessão desta pessoa neste caixa terminou. Ela precisa entrar com e-mail e senha.");
  };
  demandSession();
  const user = await identify(
    context,
    context.users.get(userId).email ?? "",
    accessCode,
    "Código de acesso incorreto.",
  );
  return context.transaction(() => {
    demandSession();
    demandEntry(context, user);
    const answer = enter(context, user, { deviceId, orgId, isByCode: true });
    endSessions(
      store,
      sessionsOf(store, userId).filter(({ id }) => id === sessionId),
    );
    return answer;
  });
});

rule(UserService.method.unlockLogin, ({ id = "", orgId }, context) => {
  if (!orgId || orgId === context.orgId) demandOver(context, colleague(context, id));
  else if (!clientUsers(context, orgId).some((user) => user.id === id && user.org?.status !== "USER_STATUS_PENDING"))
    throw notFound();
  return { wasLocked: forgetFailures(context.store, context.users.get(id)) };
});

rule(UserService.method.confereSessoesDoTerminal, ({ sessoes = [], deviceId = "" }, { store }) => ({
  sessoes: sessoes.map(({ userId = "", sessionId = "" }) => ({
    userId,
    sessionId,
    vigente: isOpenAt(store, userId, sessionId, deviceIdOf(deviceId)),
  })),
}));

const PREFERENCES = "gateway.Preferences";
/** Most characters of a user's preferences: columns and filters of screens, no other data. */
const MOST_PREFERENCES = 1_000_000;
const preferences = ({ store, user }: Context) => (store.get(PREFERENCES, "", user.id!)?.data ?? {}) as JsonObject;

path("GET", "/users/preferences", (_body, context) => preferences(context));

/** Merges the sent preferences into the stored ones, since several screens save at the same time. */
path("POST", "/users/preferences", (changes, context) => {
  const before = preferences(context);
  const screens = isObject(changes.screens)
    ? { screens: { ...(before.screens as JsonObject), ...changes.screens } }
    : {};
  const data = { ...before, ...changes, ...screens };
  if (JSON.stringify(data).length > MOST_PREFERENCES)
    throw invalid("As suas preferências passam do que cabe aqui. Exclua filtros ou colunas que não usa mais.");
  context.store.put(PREFERENCES, "", { id: context.user.id!, data });
  return data;
});
