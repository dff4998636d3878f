import "../../core/zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { ListDevicesResponseJson } from "#schema/user/security_pb.js";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { type ListUserResponseJson, type UserJson } from "#schema/user/user_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import { deviceIdOf, deviceState, isTrusted, noteDevice, noteSignIn } from "../../core/access/devices.ts";
import { Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeCredential, saveCredential } from "../../core/access/passwords.ts";
import { permissionCatalog } from "../../core/permissions.ts";
import { registers, routeOf, services } from "../../core/schema.ts";
import { openSession, readSession } from "../../core/access/session.ts";
import { Store } from "../../core/store.ts";
import { acceptancesOf, publishTerm } from "../privacy/shared/terms.ts";
import "./device.rules.ts";
import "./emailChange.rules.ts";
import "./invitation.rules.ts";
import "./security.rules.ts";
import "./user.rules.ts";
import "./userGroup.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-users-"));
const store = new Store(folder);
const { findRoute } = await import("../../core/routes.ts");
const everywhere = new Context(store);

/** A call as the server makes it, so that what it refuses is refused here. */
async function call<T = JsonObject>(
  name: string,
  verb: string,
  path: string,
  body: object = {},
  org = "loja",
  token = "",
): Promise<T> {
  const session = token ? readSession(store, token).session : undefined;
  const context = new Context(store, { user: everywhere.users.get(name), orgId: org, session, token });
  const { route, parameters } = findRoute(verb, path)!;
  context.admit(route);
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
/** "done", or the message of the refusal. */
const attempt = (...request: Parameters<typeof call>) =>
  call(...request).then(
    () => "done",
    (error: Refusal) => error.code,
  );

const groups: Record<string, UserGroupJson> = {
  admin: { name: "Administradores", administrator: true },
  lead: {
    name: "Gerência",
    permissions: Object.fromEntries(
      ["sistema.usuario.consulta", "sistema.usuario.cria", "sistema.usuario.altera", "sistema.usuario.exclui"]
        .concat(["sistema.grupo.consulta", "sistema.grupo.cria", "sistema.grupo.altera", "cadastros.tag.consulta"])
        .map((key) => [key, {}]),
    ),
  },
  clerk: { name: "Balcão", permissions: { "cadastros.tag.consulta": {} } },
};
const people: [string, string, string[]][] = [
  ["dona", "admin", ["loja", "filial"]],
  ["gerente", "lead", ["loja"]],
  ["caixa", "clerk", ["loja"]],
  ["meioTempo", "clerk", ["loja", "filial"]],
];

beforeAll(() => {
  for (const orgId of ["loja", "filial"]) {
    everywhere.orgs.create({ name: orgId, status: "STATUS_ACTIVE" }, orgId);
    for (const [id, group] of Object.entries(groups)) everywhere.records(UserGroupSchema, orgId).create(group, id);
  }
});

beforeEach(() => {
  for (const [id, groupId, orgIds] of people) {
    const orgs = Object.fromEntries(
      orgIds.map((orgId) => [orgId, { orgId, groupId, status: "USER_STATUS_ACTIVE" as const }]),
    );
    const user: UserJson = { name: id, email: `${id}@loja.example`, username: id, orgs };
    if (everywhere.users.find(id)) everywhere.users.update(id, user);
    else everywhere.users.create(user, id);
  }
});

afterEach(() => void vi.useRealTimers());
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

const groupOf = (name: string) => everywhere.users.get(name).orgs!.loja.groupId;
const update = (group: UserGroupJson, id = "clerk") =>
  everywhere.records(UserGroupSchema, "loja").update(id, { ...groups[id], ...group });

describe("the catalogue", () => {
  it("offers every permission that the schema asks for", () => {
    const asked = services.flatMap((service) => {
      const prefix = registers.get(service)?.permission;
      const own = service.methods.flatMap((method) => routeOf(method).permission.split(" "));
      const actions = { Create: "cria", Update: "altera", Delete: "exclui" };
      const used = Object.entries(actions).filter(([verb]) =>
        service.methods.some(({ name }) => name.startsWith(verb)),
      );
      return prefix ? [...own, `${prefix}.consulta`, ...used.map(([, action]) => `${prefix}.${action}`)] : own;
    });
    const offered = permissionCatalog.map(({ code }) => code!);
    // A missing one belongs into a *.permissions.ts of its area: until then nobody can grant it.
    expect([...new Set(asked)].filter((key) => key && !offered.includes(key))).toEqual([]);
    expect(new Set(offered).size).toBe(offered.length);
  });
});

describe("rights", () => {
  it.each([
    ["caixa", "POST", "/users", { user: { name: "X", email: "x@x.example" }, groupId: "clerk" }],
    ["caixa", "POST", "/users/gerente/status", { status: "USER_STATUS_BLOCKED" }],
    ["caixa", "PUT", "/users", { id: "gerente", user: { name: "X" } }],
    ["caixa", "POST", "/users/devices/list", { userId: "gerente" }],
    ["caixa", "POST", "/user-groups/list", {}],
    // Whoever manages users does not get beyond his own rights by way of them.
    ["gerente", "POST", "/users/gerente/group", { groupId: "admin" }],
    ["gerente", "POST", "/users/caixa/group", { groupId: "admin" }],
    ["gerente", "POST", "/user-groups/admin/users", { userId: "caixa" }],
    ["gerente", "POST", "/users/dona/status", { status: "USER_STATUS_BLOCKED" }],
    ["gerente", "POST", "/users/dona/access-code", {}],
    ["gerente", "DELETE", "/users/dona", {}],
    ["gerente", "POST", "/users", { user: { name: "X", email: "x@x.example" }, groupId: "admin" }],
    ["gerente", "POST", "/user-groups", { UserGroup: { name: "Novo", permissions: { "sistema.config.altera": {} } } }],
    ["gerente", "PUT", "/user-groups", { id: "clerk", UserGroup: { name: "Balcão", administrator: true } }],
    ["gerente", "PUT", "/user-groups", { id: "lead", UserGroup: groups.lead }],
    // What holds in all companies of a user is not one administrator's to change.
    ["gerente", "POST", "/users/meioTempo/access-code", {}],
    ["gerente", "POST", "/users/security/authorized-device", { userId: "gerente", enabled: false }],
    ["gerente", "POST", "/users/devices/authorize", { userId: "gerente", deviceId: "celular" }],
    ["gerente", "POST", "/users/devices/delete", { userId: "gerente", deviceId: "celular" }],
  ])("%s is refused %s %s %j", async (name, verb, path, body) => {
    expect(await attempt(name, verb, path, body)).toMatch(/PERMISSION_DENIED|INVALID_ARGUMENT/);
    expect([groupOf("gerente"), groupOf("caixa"), everywhere.users.get("dona").orgs!.loja.status]).toEqual([
      "lead",
      "clerk",
      "USER_STATUS_ACTIVE",
    ]);
  });

  it("name what is missing as the form of groups does", async () => {
    await expect(call("caixa", "POST", "/user-groups/list")).rejects.toThrow(
      'Seu grupo de usuários não tem a permissão "Consultar" em "Grupos de usuários".',
    );
  });

  it("lets a manager do what he holds himself", async () => {
    await call("gerente", "POST", "/users/caixa/group", { groupId: "lead" });
    expect(groupOf("caixa")).toBe("lead");
    await call("gerente", "PUT", "/user-groups", {
      id: "clerk",
      UserGroup: { name: "Balcão e caixa", permissions: {} },
    });
    expect(await attempt("meioTempo", "POST", "/tags/list")).toBe("PERMISSION_DENIED");
    update({});
  });

  it("ignore secrets, memberships and security flags that a profile brings", async () => {
    const user = {
      name: "Novo nome",
      accessCodeHash: "x",
      password: "x",
      orgs: { filial: { groupId: "admin" } },
      securitySettings: { twoFactorAuthEnabled: true },
    };
    await call("caixa", "PUT", "/users", { id: "caixa", user });
    expect(everywhere.users.get("caixa")).toMatchObject({
      name: "Novo nome",
      email: "caixa@loja.example",
      orgs: { loja: { groupId: "clerk" } },
    });
    expect(JSON.stringify(everywhere.users.get("caixa"))).not.toMatch(/filial|"x"|true/);
  });

  it("are read with each call, so they have no long texts", async () => {
    const metadata = { note: "x".repeat(60_000) };
    expect(await attempt("caixa", "PUT", "/users", { id: "caixa", user: { settings: { metadata } } })).toMatch(
      "INVALID",
    );
  });

  it("are not lost with what a profile leaves out", async () => {
    const own = { defaultOrgId: "loja", securitySettings: { twoFactorAuthEnabled: true } };
    everywhere.users.update("caixa", { ...everywhere.users.get("caixa"), ...own });
    await call("caixa", "PUT", "/users", { id: "caixa", user: { name: "Novo nome" } });
    expect(everywhere.users.get("caixa")).toMatchObject(own);
  });

  it("show a colleague's memberships in the current company only", async () => {
    const { userList } = await call<ListUserResponseJson>("gerente", "POST", "/users/list", { ids: ["meioTempo"] });
    expect(userList![0]).toMatchObject({ org: { groupName: "Balcão" }, orgs: { loja: {} } });
    expect(userList![0].orgs).not.toHaveProperty("filial");
  });

  it("keep one active administrator", async () => {
    expect(await attempt("dona", "POST", "/users/dona/group", { groupId: "clerk" })).toBe("INVALID_ARGUMENT");
    expect(await attempt("dona", "PUT", "/user-groups", { id: "admin", UserGroup: { name: "Administradores" } })).toBe(
      "INVALID_ARGUMENT",
    );
    expect(groupOf("dona")).toBe("admin");
    expect(await attempt("dona", "POST", "/user-groups/list")).toBe("done");
  });
});

describe("access hours", () => {
  const schedule = {
    enabled: true,
    ranges: [
      { weekday: 1, timeFrom: "08:00", timeTo: "12:00" },
      { weekday: 1, timeFrom: "13:00", timeTo: "24:00" },
    ],
  };

  it.each([
    ["before the window", "2026-03-02T07:59", "ACCESS_BLOCKED"],
    ["in it", "2026-03-02T08:00", "done"],
    ["at its end", "2026-03-02T12:00", "ACCESS_BLOCKED"],
    ["until midnight", "2026-03-02T23:59", "done"],
    ["on another day", "2026-03-03T09:00", "ACCESS_BLOCKED"],
  ])("%s", async (_when, now, outcome) => {
    vi.useFakeTimers({ now: new Date(now), toFake: ["Date"] });
    update({ accessSchedule: schedule });
    expect(await attempt("caixa", "POST", "/tags/list")).toBe(outcome);
    update({ accessSchedule: { ...schedule, enabled: false } });
    expect(await attempt("caixa", "POST", "/tags/list")).toBe("done");
  });

  it("do not hold for administrators, who could not correct them otherwise", async () => {
    update({ administrator: true, accessSchedule: { enabled: true } }, "admin");
    expect(await attempt("dona", "POST", "/tags/list")).toBe("done");
  });

  it.each([
    [{ conditionType: "WEEKDAY", day: "1,2" }, "done"],
    [{ conditionType: "WEEKDAY", day: "3" }, "PERMISSION_DENIED"],
    [{ conditionType: "PERIOD", timeTo: "2026-03-02T09:00:00Z" }, "PERMISSION_DENIED"],
    [{ conditionType: "PERIOD", timeFrom: "2026-03-01T00:00:00Z" }, "done"],
  ] as const)("a permission under the condition %j", async (condition, outcome) => {
    vi.useFakeTimers({ now: new Date("2026-03-02T10:00:00Z"), toFake: ["Date"] });
    update({ permissions: { "cadastros.tag.consulta": { condition } } });
    expect(await attempt("caixa", "POST", "/tags/list")).toBe(outcome);
    update({});
  });
});

describe("devices", () => {
  const enter = (name: string, deviceId: string) => {
    noteSignIn(
      store,
      everywhere.users.get(name),
      { deviceId, browser: "Mozilla/5.0 (Windows NT 10.0) Chrome/140 Safari/537" },
      "loja",
    );
    return openSession(store, name, deviceId);
  };
  const list = async (name: string, userId?: string) =>
    (await call<ListDevicesResponseJson>(name, "POST", "/users/devices/list", { userId })).devices!;
  const work = (name: string, token: string) => attempt(name, "POST", "/tags/list", {}, "loja", token);

  it("restricted to authorised ones, a user goes on where he works and waits at a new one", async () => {
    const known = enter("caixa", "balcao");
    await call("gerente", "POST", "/users/security/authorized-device", { userId: "caixa", enabled: true });
    const fresh = enter("caixa", "celular");
    expect(await work("caixa", known)).toBe("done");
    expect(await work("caixa", fresh)).toBe("ACCESS_BLOCKED");

    await call("gerente", "POST", "/users/devices/authorize", {
      userId: "caixa",
      deviceId: "celular",
      alias: "Celular do caixa",
    });
    expect(await work("caixa", fresh)).toBe("done");
    await call("gerente", "POST", "/users/devices/revoke", { userId: "caixa", deviceId: "celular" });
    expect(await work("caixa", fresh)).toBe("ACCESS_BLOCKED");
    expect((await list("gerente", "caixa")).find(({ id }) => id === "celular")).toMatchObject({
      name: "Chrome no Windows",
      alias: "Celular do caixa",
      decisions: { loja: { authorizedByAdmin: false, revokedBy: "gerente" } },
    });
  });

  it("that a user removes ask for a second code again, and stay refused where they were", async () => {
    const token = enter("caixa", "celular");
    await call("caixa", "POST", "/users/devices/revoke", { deviceId: "celular" });
    expect((await list("caixa")).map(({ id }) => id)).toEqual(["balcao"]);
    expect(await work("caixa", token)).toBe("SESSION_EXPIRED");
    expect(await work("caixa", enter("caixa", "celular"))).toBe("ACCESS_BLOCKED");
    await call("gerente", "POST", "/users/devices/delete", { userId: "caixa", deviceId: "celular" });
    expect(await work("caixa", enter("caixa", "celular"))).toBe("done");
  });

  it("decided on hold for their machine, also once the browser has forgotten which device it was", async () => {
    const at = (deviceId: string, machineId: string) => {
      noteDevice(store, everywhere.users.get("caixa"), { deviceId, machineId });
      return deviceState(store, everywhere.users.get("caixa"), "loja", deviceId);
    };
    await call("gerente", "POST", "/users/security/authorized-device", { userId: "caixa", enabled: true });
    expect(at("antes", "m1")).toBe("waiting");
    await call("gerente", "POST", "/users/devices/authorize", { userId: "caixa", deviceId: "antes" });
    expect([at("depois", "m1"), at("outra", "m2"), at("semConector", "")]).toEqual(["open", "waiting", "waiting"]);
    expect(isTrusted(store, "caixa", "depois")).toBe(false);
    await call("gerente", "POST", "/users/devices/revoke", { userId: "caixa", deviceId: "antes" });
    expect([at("antes", "m1"), at("depois", ""), at("denovo", "m1")]).toEqual(["refused", "refused", "refused"]);
  });

  it("a terminal learns which of its sessions still count", async () => {
    const token = enter("caixa", deviceIdOf("terminal"));
    const { id } = readSession(store, token).session;
    const ask = (sessionId: string, deviceId = "terminal", userId = "caixa") =>
      call("gerente", "POST", "/users/terminal-sessions", { deviceId, sessoes: [{ userId, sessionId }] });
    expect(await ask(id)).toEqual({ sessoes: [{ userId: "caixa", sessionId: id, vigente: true }] });
    expect(await ask(token)).toMatchObject({ sessoes: [{ vigente: true }] });
    expect(await ask(id, "outro")).toMatchObject({ sessoes: [{ vigente: false }] });
    expect(await ask(id, "terminal", "dona")).toMatchObject({ sessoes: [{ vigente: false }] });
    await call("gerente", "POST", "/users/sessions/end", { userId: "caixa", sessionId: id });
    expect(await ask(id)).toMatchObject({ sessoes: [{ vigente: false }] });
  });
});

describe("a shared till", () => {
  const visit = (name: string, machineId = "") => {
    noteSignIn(store, everywhere.users.get(name), { deviceId: "caixa1", machineId }, "loja");
    return openSession(store, name, "caixa1");
  };

  it("goes on as somebody who has signed in there, by his code, and as nobody else", async () => {
    const [own, his] = [visit("gerente"), visit("caixa")];
    const elsewhere = readSession(store, openSession(store, "caixa", "celular")).session.id;
    const { id: sessionId } = readSession(store, his).session;
    const { accessCode } = await call<{ accessCode: string }>("gerente", "POST", "/users/caixa/access-code");
    const change = (given: object) =>
      call<AuthLoginResponseJson>(
        "gerente",
        "POST",
        "/auth/operator",
        { userId: "caixa", sessionId, accessCode, ...given },
        "loja",
        own,
      );
    await expect(change({ accessCode: "x" })).rejects.toThrow("Código de acesso incorreto.");
    await expect(change({ sessionId: elsewhere })).rejects.toThrow("terminou");
    await expect(change({ userId: "dona" })).rejects.toThrow("terminou");
    const { user, token, defaultOrgId } = await change({});
    expect([user!.id, defaultOrgId]).toEqual(["caixa", "loja"]);
    expect(readSession(store, token!).session).toMatchObject({ deviceId: "caixa1", isByCode: true });
    // His older session there has been replaced, and that of the colleague waits for him.
    await expect(change({})).rejects.toThrow("terminou");
    expect(readSession(store, own).user.id).toBe("gerente");
  });
});

describe("an account's security", () => {
  const give = async (name: string, password: string) => saveCredential(store, name, await makeCredential(password));
  const changePassword = (name: string, currentPassword: string, userId?: string) =>
    attempt(name, "POST", "/users/security/password", {
      userId,
      currentPassword,
      newPassword: "Outra2026",
      repeatedNewPassword: "Outra2026",
    });

  it("asks whoever changes it for his own password", async () => {
    await give("gerente", "DoGerente1");
    await give("caixa", "DoCaixa1");
    expect(await changePassword("gerente", "DoCaixa1", "caixa")).toBe("INVALID_ARGUMENT");
    expect(await changePassword("gerente", "DoGerente1", "caixa")).toBe("done");
    // The new password is known to two people, so it serves for one sign-in.
    expect(everywhere.users.get("caixa").passwordChangeRequired).toBe(true);
    expect(await changePassword("caixa", "Outra2026")).toBe("done");
  });

  it("is not one administrator's to change when others are concerned, nor a subordinate's", async () => {
    for (const id of ["meioTempo", "dona"]) {
      expect(await changePassword("gerente", "DoGerente1", id)).toBe("PERMISSION_DENIED");
      expect(await attempt("gerente", "POST", "/users/security/two-factor", { userId: id, enabled: false })).toBe(
        "PERMISSION_DENIED",
      );
    }
  });

  it("switches one's own second factor off with the password only", async () => {
    const set = (enabled: boolean, password = "") =>
      attempt("gerente", "POST", "/users/security/two-factor", { enabled, password });
    expect(await set(true)).toBe("done");
    expect([await set(false), await set(false, "errada")]).toEqual(["INVALID_ARGUMENT", "INVALID_ARGUMENT"]);
    expect(everywhere.users.get("gerente").securitySettings).toMatchObject({ twoFactorAuthEnabled: true });
    expect(await set(false, "DoGerente1")).toBe("done");
  });
});

describe("the users of a client", () => {
  const list = (orgId: string, org: string) =>
    call<ListUserResponseJson>("dona", "POST", "/users/list", { orgsIdentification: [orgId] }, org);

  it("show to whoever looks after the company who they are there, and to nobody else", async () => {
    everywhere.orgs.update("filial", { ...everywhere.orgs.get("filial"), revendaId: "loja" });
    const { userList } = await list("filial", "loja");
    expect(userList).toMatchObject([{ name: "dona", org: { groupName: "Administradores" } }, { name: "meioTempo" }]);
    expect(userList![1].orgs).toEqual({});
    expect(await call("dona", "POST", "/users/meioTempo/unlock-login", { orgId: "filial" })).toEqual({
      wasLocked: false,
    });
    await expect(list("loja", "filial")).rejects.toThrow("acesso");
    expect(await attempt("dona", "POST", "/users/gerente/unlock-login", { orgId: "filial" })).toBe("NOT_FOUND");
  });
});

describe("a new e-mail", () => {
  const newEmail = "caixa@casa.example";
  const confirm = (target: "CURRENT" | "NEW", code: string) =>
    attempt("caixa", "POST", "/users/email-change/confirm", {
      target: `EMAIL_CHANGE_CONFIRMATION_TARGET_${target}`,
      code,
    });

  it("counts once both mailboxes have answered", async () => {
    const request = (address: string, repeated = address) =>
      attempt("caixa", "POST", "/users/email-change", { newEmail: address, confirmNewEmail: repeated });
    expect([
      await request("dona@loja.example"),
      await request(newEmail, "x@casa.example"),
      await request("sem arroba"),
    ]).toEqual(Array(3).fill("INVALID_ARGUMENT"));
    expect(await request(newEmail)).toBe("done");
    const [own, other] = ["caixa@loja.example", newEmail].map((to) => mailsTo(store, to)[0].code!);
    expect(await confirm("NEW", own === other ? "x" : own)).toBe("INVALID_CODE");
    expect(await confirm("NEW", other)).toBe("done");
    expect(everywhere.users.get("caixa").email).toBe("caixa@loja.example");
    expect(await confirm("CURRENT", own)).toBe("done");
    expect(everywhere.users.get("caixa")).toMatchObject({ email: newEmail, username: "caixa" });
    expect(await confirm("CURRENT", own)).toBe("NOT_FOUND");
  });
});

describe("access codes", () => {
  it("are told once, and checked by what is kept of them", async () => {
    const { accessCode } = await call<{ accessCode: string }>("gerente", "POST", "/users/caixa/access-code");
    expect(accessCode).toMatch(/^\d{6}$/);
    const verify = (email: string, code: string) =>
      call("gerente", "POST", "/users/verify-credential", { email, accessCode: code });
    expect(await verify("caixa@loja.example", accessCode)).toEqual({ userId: "caixa", userName: "caixa" });
    await expect(verify("gerente@loja.example", accessCode)).rejects.toThrow("incorretos");
    const { userList } = await call<ListUserResponseJson>("gerente", "POST", "/users/list", { ids: ["caixa"] });
    expect(userList![0].hasAccessCode).toBe(true);
    await call("gerente", "DELETE", "/users/caixa/access-code");
    await expect(verify("caixa@loja.example", accessCode)).rejects.toThrow("incorretos");
  });
});

it("a right that a colleague took away meanwhile does not come back with a group's page that is saved later", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const save = (UserGroup: UserGroupJson) =>
    call<{ UserGroup: UserGroupJson }>("dona", "PUT", "/user-groups", {
      id: UserGroup.id,
      UserGroup,
      updateMask: { paths: ["permissions"] },
    });
  const grants = (...keys: string[]) => Object.fromEntries(keys.map((key) => [key, {}]));
  const [tags, people, deals] = ["cadastros.tag.consulta", "cadastros.pessoa.consulta", "crm.deal.consulta"];
  const { UserGroup: read } = await call<{ UserGroup: UserGroupJson }>("dona", "POST", "/user-groups", {
    UserGroup: { name: "Dois ao mesmo tempo", permissions: grants(tags) },
  });
  vi.setSystemTime(Date.now() + 60_000);
  await save({ ...read, permissions: grants(deals) });
  vi.setSystemTime(Date.now() + 60_000);
  const { UserGroup: saved } = await save({ ...read, permissions: grants(tags, people) });
  vi.useRealTimers();
  expect(Object.keys(saved.permissions!).sort()).toEqual([people, deals].sort());
});

describe("invitations", () => {
  const accountOf = (email: string) => everywhere.users.first({ match: { email } });
  const invite = (email: string) =>
    call<{ user: UserJson }>("gerente", "POST", "/users", { user: { name: "Nina", email }, groupId: "clerk" });

  it("go to the person's own e-mail and leave the membership pending", async () => {
    const { user } = await invite(" Nina@Casa.example ");
    expect(user).toMatchObject({
      email: "nina@casa.example",
      org: { status: "USER_STATUS_PENDING", groupName: "Balcão" },
    });
    expect(mailsTo(store, "nina@casa.example")[0]).toMatchObject({
      subject: "Convite para acessar loja",
      action: { path: expect.stringMatching(/^\/convite\?id=.+&org=loja$/) },
    });
    expect(await attempt("gerente", "POST", `/users/${user.id}/status`, { status: "USER_STATUS_ACTIVE" })).toBe(
      "INVALID_ARGUMENT",
    );
    // A second invitation: the same person with a new link.
    expect((await invite("nina@casa.example")).user.id).toBe(user.id);
    expect(mailsTo(store, "nina@casa.example")).toHaveLength(2);
    const account = accountOf("nina@casa.example")!;
    // Whoever takes out the one who invites learns who may still come in.
    const left = () => call("dona", "GET", "/users/gerente/left-behind");
    expect(await left()).toEqual({ left: ["1 convite que ainda pode ser aceito, de nina@casa.example"] });
    // The company knows its invitation, not the account behind the address.
    expect(JSON.stringify(await call("gerente", "POST", "/users/list", {}))).not.toContain(account.id);
    await call("gerente", "DELETE", `/users/${user.id}`);
    expect(everywhere.users.find(account.id!)).toBeUndefined();
    expect(await left()).toEqual({ left: [] });
  });

  it.each([
    [
      "accept",
      { msg: "Convite aceito. Crie sua senha para acessar loja.", passwordToken: expect.any(String) },
      "USER_STATUS_ACTIVE",
    ],
    ["reject", { msg: expect.stringContaining("Convite recusado") }, undefined],
  ])(
    "are answered once, by whoever has the e-mail, who can have a lost answer again: %s",
    async (verb, outcome, status) => {
      publishTerm(everywhere, { slug: "termos", version: verb, title: "Termos", content: "<p>Texto</p>" });
      const email = `${verb}@casa.example`;
      const invited = (await invite(email)).user.id;
      const people = new Context(store, { orgId: "loja" }).records(PersonSchema);
      const { id: driver = "" } = people.create({ name: "Nina", usuarioId: invited });
      const user = accountOf(email)!;
      const token = new URLSearchParams(mailsTo(store, email)[0].action!.path.split("?")[1]).get("id")!;
      const visit = (path: string, method = "POST") => {
        const { route, parameters } = findRoute(method, `/invitations/${path}`)!;
        expect(route.public).toBe(true);
        return route.run({}, parameters, new Context(store));
      };
      // The id that colleagues can read opens nothing.
      await expect(visit(`${everywhere.users.get(user.id!).orgs!.loja.inviteId}/${verb}`)).rejects.toThrow(
        "venceu ou foi cancelado",
      );
      expect(await visit(token, "GET")).toMatchObject({
        orgName: "loja",
        invitedBy: "gerente",
        groupName: "Balcão",
        email,
      });
      const groups = new Context(store, { orgId: "loja" }).records(UserGroupSchema);
      const group = groups.update("clerk", { ...groups.get("clerk"), name: "Frente de loja" });
      expect(await visit(token, "GET")).toMatchObject({ groupName: "Frente de loja" });
      groups.update("clerk", { ...group, name: "Balcão" });
      expect(await visit(`${token}/${verb}`)).toMatchObject(outcome);
      expect(people.get(driver).usuarioId).toBe(status ? user.id : invited);
      const answered = everywhere.users.find(user.id!);
      expect(await visit(`${token}/${verb}`)).toMatchObject(outcome);
      await expect(visit(`${token}/${verb === "accept" ? "reject" : "accept"}`)).rejects.toThrow(
        status ? "já aceitou" : "recusou",
      );
      expect(await visit(token, "GET")).toMatchObject({ status: `INVITE_STATUS_${verb.toUpperCase()}ED` });
      expect(everywhere.users.find(user.id!)).toEqual(answered);
      expect(everywhere.users.find(user.id!)?.orgs?.loja.status).toBe(status);
      expect(acceptancesOf(everywhere, user.id!).map(({ termSlug, surface }) => [termSlug, surface])).toEqual(
        status ? [["termos", "invitation"]] : [],
      );
    },
  );

  it("open nothing of the account of somebody who has not accepted", async () => {
    everywhere.users.update("caixa", { ...everywhere.users.get("caixa"), phone: "31999990000" });
    const body = { user: { email: "caixa@loja.example" }, groupId: "clerk" };
    const { user } = await call<{ user: UserJson }>("dona", "POST", "/users", body, "filial");
    expect(user).toMatchObject({ id: user.org!.inviteId, phone: "", org: { status: "USER_STATUS_PENDING" } });
    const attempts: [string, string, object][] = [
      ["PUT", "/users", { id: "caixa", user: { name: "Outro" } }],
      ["POST", "/users/devices/list", { userId: "caixa" }],
      ["POST", "/users/sessions/end", { userId: "caixa" }],
      ["POST", "/users/caixa/unlock-login", {}],
      ["POST", "/users/caixa/access-code", {}],
      ["POST", "/users/security/password", { userId: "caixa" }],
    ];
    for (const [verb, path, request] of attempts)
      expect(await attempt("dona", verb, path, request, "filial")).toBe("INVALID_ARGUMENT");
    // His own company goes on looking after him.
    expect(await attempt("gerente", "POST", "/users/caixa/access-code")).toBe("done");
    expect(await attempt("dona", "DELETE", "/users/caixa", {}, "filial")).toBe("done");
  });

  it("leave the other companies of a known user alone", async () => {
    expect(
      await attempt("gerente", "POST", "/users", { user: { email: "caixa@loja.example" }, groupId: "clerk" }),
    ).toBe("INVALID_ARGUMENT");
    await call("gerente", "DELETE", "/users/meioTempo");
    expect(Object.keys(everywhere.users.get("meioTempo").orgs!)).toEqual(["filial"]);
  });
});
