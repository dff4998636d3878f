import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type {
  AuthConfirmationResponseJson,
  AuthLoginResponseJson,
  AuthPasskeyChallengeResponseJson,
} from "#schema/user/auth_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { collect } from "../../core/collect.ts";
import { Context } from "../../core/context.ts";
import { decide, deviceIdOf } from "../../core/access/devices.ts";
import type { Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { mailsTo } from "../../core/outbox.ts";
import { savePasskey } from "../../core/access/passkeys.ts";
import { findUser, forgetFailures, hasPassword, makeCredential, replacePassword } from "../../core/access/passwords.ts";
import { readSession } from "../../core/access/session.ts";
import { outcome } from "../../core/testCompanies.ts";
import { setUp } from "../../setup.ts";
import { Store } from "../../core/store.ts";
import { confirmTotp, currentStep, startTotp, totpCode } from "./shared/totp.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-auth-"));
const store = new Store(folder);
const visitor = new Context(store, { ip: "127.0.0.1", browser: "Firefox/140 Windows" });
let findRoute: typeof import("../../core/routes.ts").findRoute;

const password = "Correta-2026";
const [ana, bruno, camila] = ["ana@loja.example", "bruno@serraazul.example", "camila@serraazul.example"];

beforeAll(async () => {
  await collect("rules");
  ({ findRoute } = await import("../../core/routes.ts"));
  await setUp(store, { email: ana, password });
});

afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

async function call<T = JsonObject>(path: string, body: object): Promise<T> {
  const { route, parameters } = findRoute("POST", path)!;
  return (await route.run(body as JsonObject, parameters, visitor)) as T;
}

/** The refusal of a call, or its answer under "ok". */
const attempt = (path: string, body: object): Promise<Partial<Refusal> & { ok?: JsonObject }> =>
  call(path, body).then(
    (ok) => ({ ok }),
    (error) => error,
  );

const signIn = (username: string, more: object = {}) =>
  attempt("/users/login", { username, password, deviceId: "d1", ...more });
const userOf = (email: string) => findUser(store, email)!;
const change = (email: string, changes: UserJson) =>
  visitor.users.update(userOf(email).id!, { ...userOf(email), ...changes });
const humanToken = async () => (await call<{ token: string }>("/public/human-check", {})).token;

it("gives the password of a restart to the one who made the installation, whatever the others are called", async () => {
  const other = visitor.users.create({ name: "Abel", email: "abel@loja.example" });
  await setUp(store, { password });
  expect([hasPassword(store, other.id!), (await signIn(ana)).ok !== undefined]).toEqual([false, true]);
  visitor.users.remove(other.id!);
});

describe("guessing a password", () => {
  it("asks for a person after three mistakes, and then for patience, but not at her own device", async () => {
    await signIn(camila, { deviceId: "hers" });
    for (let i = 0; i < 3; i++)
      expect(await signIn(camila, { password: "x" })).toMatchObject({ code: "INVALID_CREDENTIALS" });
    expect(await signIn(camila)).toMatchObject({ code: "CAPTCHA_REQUIRED" });
    const captchaToken = await humanToken();
    expect(await signIn(camila, { password: "x", captchaToken })).toMatchObject({ code: "INVALID_CREDENTIALS" });
    expect(await signIn(camila, { captchaToken })).toMatchObject({ code: "CAPTCHA_REQUIRED" });
    await signIn(camila, { password: "x", captchaToken: await humanToken() });
    expect(await signIn(camila, { captchaToken: await humanToken() })).toMatchObject({ code: "TOO_MANY_ATTEMPTS" });
    expect(await signIn(camila, { deviceId: "hers" })).toHaveProperty("ok");
  });
});

describe("second factor", () => {
  it("is e-mailed for a device that is new, and good for that device alone", async () => {
    change(bruno, { securitySettings: { twoFactorAuthEnabled: true } });
    expect(await signIn(bruno)).toMatchObject({ code: "TWOFA_REQUIRED" });
    await call("/users/2fa/resend", { username: bruno, deviceId: "d1" });
    const [{ code }, earlier] = mailsTo(store, bruno);
    const confirm = (typed: string | undefined, deviceId = "d1") =>
      attempt("/users/2fa/confirm", { username: bruno, code: typed, deviceId });
    expect(await confirm(code, "d2")).toMatchObject({ code: "CODE_EXPIRED" });
    expect(await confirm(earlier.code)).toMatchObject({ code: "INVALID_CODE" });
    expect(await confirm(code)).toMatchObject({ ok: { token: expect.any(String) } });
    expect(await signIn(bruno)).toMatchObject({ ok: { token: expect.any(String) } });
    expect(await signIn(bruno, { deviceId: "d2" })).toMatchObject({ code: "TWOFA_REQUIRED" });
    // A device's id from the list does not replace the code.
    const { route } = findRoute("POST", "/users/devices/list")!;
    const asked = new Context(store, { user: userOf(bruno), orgId: "serra-azul" });
    const { devices } = (await route.run({}, {}, asked)) as { devices: { id: string }[] };
    expect(await signIn(bruno, { deviceId: devices[0]!.id })).toMatchObject({ code: "TWOFA_REQUIRED" });
  });

  it("comes from the authenticator app when there is one, and each code serves once", async () => {
    const { secret } = startTotp(store, userOf(ana));
    expect(await signIn(ana)).toHaveProperty("ok");
    confirmTotp(store, userOf(ana).id!, totpCode(secret, currentStep() - 1));
    const confirm = (deviceId: string, code: string) =>
      attempt("/users/2fa/confirm", { username: ana, code, deviceId });
    expect(await confirm("d3", totpCode(secret, currentStep()))).toMatchObject({ code: "CODE_EXPIRED" });
    for (const deviceId of ["d3", "d4"])
      expect(await signIn(ana, { deviceId })).toMatchObject({ code: "TWOFA_REQUIRED_TOTP" });
    const code = totpCode(secret, currentStep());
    expect(await confirm("d3", code)).toHaveProperty("ok");
    expect(await confirm("d4", code)).toMatchObject({ code: "INVALID_CODE" });
  });

  // Values of RFC 6238, whose key is "12345678901234567890".
  it.each([
    [59, "287082"],
    [1111111109, "081804"],
    [20000000000, "353130"],
  ])("is what every app shows at second %i", (second, code) => {
    expect(totpCode("GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ", Math.floor(second / 30))).toBe(code);
  });
});

describe("passkey", () => {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const encode = (data: Buffer | string) => Buffer.from(data).toString("base64url");
  const clientData = (type: string, challenge: string, origin = "http://localhost:3000") =>
    encode(JSON.stringify({ type, challenge, origin }));
  const ask = (email: string) => call<Required<AuthPasskeyChallengeResponseJson>>("/auth/passkey/challenge", { email });

  async function answer({
    rpId = "localhost",
    flags = 5,
    origin = "http://localhost:3000",
    type = "webauthn.get",
  } = {}) {
    const { challenge, token } = await ask(ana);
    const clientDataJSON = clientData(type, challenge, origin);
    const data = Buffer.concat([createHash("sha256").update(rpId).digest(), Buffer.from([flags, 0, 0, 0, 0])]);
    const signed = Buffer.concat([
      data,
      createHash("sha256").update(Buffer.from(clientDataJSON, "base64url")).digest(),
    ]);
    const assertion = {
      credentialId: "chave",
      authenticatorData: encode(data),
      clientDataJSON,
      signature: encode(sign("sha256", signed, privateKey)),
    };
    return { username: token, password: JSON.stringify(assertion), deviceId: "novo" };
  }

  it("opens a session without a further code", async () => {
    const { challenge, token } = await ask(ana);
    const passkey = {
      deviceId: "d1",
      credentialId: "chave",
      publicKey: encode(publicKey.export({ format: "der", type: "spki" })),
      clientDataJson: clientData("webauthn.create", challenge),
      token,
      rpId: "localhost",
    };
    expect(() => savePasskey(store, userOf(bruno), passkey)).toThrow("outra conta");
    const again = await ask(ana);
    savePasskey(store, userOf(ana), {
      ...passkey,
      token: again.token,
      clientDataJson: clientData("webauthn.create", again.challenge),
    });
    expect(await attempt("/users/login", await answer())).toMatchObject({ ok: { user: { email: ana } } });
  });

  it.each([
    ["another site", { origin: "https://evil.example" }],
    ["another relying party", { rpId: "evil.example" }],
    ["a device that did not check the person", { flags: 1 }],
    ["the answer to another kind of request", { type: "webauthn.create" }],
  ])("is refused from %s", async (_, fault) => {
    expect(await attempt("/users/login", await answer(fault))).toMatchObject({ status: expect.any(Number) });
  });

  it("serves each challenge once, and is unknown after it was removed", async () => {
    const used = await answer();
    await call("/users/login", used);
    expect(await attempt("/users/login", used)).toMatchObject({ message: expect.stringContaining("venceu") });
    const unknown = JSON.stringify({ ...JSON.parse(used.password), credentialId: "outra" });
    expect(await attempt("/users/login", { ...used, password: unknown })).toMatchObject({ code: "PASSKEY_NOT_FOUND" });
  });

  it("comes from a page whose user has just signed in, and not from one that he has left open", async () => {
    const { publicKey: own } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const user = userOf(bruno);
    const { route } = findRoute("POST", "/users/security/passkey")!;
    const register = async (minutesAgo: number) => {
      const { challenge, token } = await ask(bruno);
      const createdAt = Date.now() - minutesAgo * 60_000;
      const session = { id: "s", userId: user.id!, deviceId: "d2", createdAt, lastSeen: Date.now() };
      const passkey = {
        deviceId: "d2",
        credentialId: "digital",
        publicKey: encode(own.export({ format: "der", type: "spki" })),
        clientDataJson: clientData("webauthn.create", challenge),
        token,
        rpId: "localhost",
      };
      return outcome(Promise.resolve().then(() => route.run(passkey, {}, new Context(store, { user, session }))));
    };
    expect([await register(60), await register(1)]).toEqual([expect.stringMatching("entre de novo"), "done"]);
  });

  it("stays at the device where its owner changes the password, and ends everywhere with a forgotten one", async () => {
    const user = userOf(ana);
    const session = { id: "s", userId: user.id!, deviceId: "d1", createdAt: 0, lastSeen: 0 };
    const renew = async (context: Context) => replacePassword(context, user.id!, await makeCredential(password));
    await renew(new Context(store, { user, session }));
    expect(await attempt("/users/login", await answer())).toHaveProperty("ok");
    await renew(visitor);
    expect(await attempt("/users/login", await answer())).toMatchObject({ code: "PASSKEY_NOT_FOUND" });
  });
});

it("asking for a colleague's password tells nothing of strangers, and holds up only who asks", async () => {
  const caller = new Context(store, { user: userOf(bruno), orgId: "serra-azul" });
  const { route } = findRoute("POST", "/users/verify-credential")!;
  forgetFailures(store, userOf(camila));
  const verify = (email: string, typed: string) =>
    route.run({ email, password: typed }, {}, caller).then(
      () => "ok",
      (error: Refusal) => error.code,
    );
  expect(await verify(camila, password)).toBe("ok");
  expect(await verify("zilda@donazica.example", password)).toBe("INVALID_CREDENTIALS");
  for (let miss = 0; miss < 6; miss++) await verify(camila, "errada");
  expect(await verify(camila, password)).toBe("TOO_MANY_ATTEMPTS");
  expect(await signIn(camila)).toMatchObject({ ok: {} });
});

it("a reseller's address lets the people of its clients into their own company, and nobody else", async () => {
  const atReseller = { orgId: "serra-azul-automacao" };
  const { ok } = await signIn("zilda@donazica.example", atReseller);
  expect(ok).toMatchObject({ orgs: [expect.objectContaining({ id: ok!.defaultOrgId })] });
  expect(ok!.defaultOrgId).not.toBe(atReseller.orgId);
  expect(await signIn(bruno, atReseller)).toMatchObject({ code: "PERMISSION_DENIED" });
});

it("a device that needs authorisation asks one company's administrator, and hears what he decides", async () => {
  const { orgs = {} } = userOf(ana);
  const restricted = Object.fromEntries(
    Object.entries(orgs).map(([id, org]) => [id, { ...org, requireAuthorizedDevice: true }]),
  );
  change(ana, { orgs: restricted });
  const arrival = { deviceId: "d1" };
  expect(await signIn(ana, arrival)).toMatchObject({
    code: "TERMINAL_CHOOSE_COMPANY",
    details: [{ reason: "Empório Serra Azul", metadata: { orgId: "serra-azul" } }, {}, {}],
  });
  const waiting = await signIn(ana, { ...arrival, orgId: "serra-azul" });
  expect(waiting).toMatchObject({ code: "TERMINAL_AWAITING_AUTHORIZATION" });
  const state = () => call("/auth/device-state", { token: waiting.details![0].metadata!.token });
  expect(await state()).toEqual({ state: "STATE_WAITING" });
  decide(store, userOf(ana).id!, deviceIdOf("d1"), "serra-azul", { authorizedByAdmin: true });
  expect(await state()).toEqual({ state: "STATE_AUTHORIZED" });
  expect(await signIn(ana, arrival)).toMatchObject({
    ok: { defaultOrgId: "serra-azul", orgs: [{ id: "serra-azul" }] },
  });
});

describe("sign-up", () => {
  const organization = {
    cpfCnpj: "11.222.333/0001-81",
    razaoSocial: "Oficina Dois Irmãos Ltda",
    nomeFantasia: "Dois Irmãos",
  };
  const form = {
    name: "Carlos Lima",
    username: "Carlos@Oficina.example",
    password,
    organization,
    terms: true,
    seedData: true,
  };
  const register = async (more: object = {}) =>
    attempt("/users/register", { ...form, captchaToken: await humanToken(), ...more });

  it.each([
    ["a weak password", { password: "fraca" }, "senha"],
    ["a wrong document", { organization: { ...organization, cpfCnpj: "11222333000180" } }, "CNPJ"],
    ["no company name", { organization: { ...organization, razaoSocial: " " } }, "nome da empresa"],
    ["refused terms", { terms: false }, "termos"],
    ["no human check", { captchaToken: "" }, "verificação"],
  ])("is refused with %s", async (_, more, words) => {
    expect(await register(more)).toMatchObject({ status: 400, message: expect.stringContaining(words) });
  });

  it("makes user and company, and lets them in once the e-mail is confirmed", async () => {
    expect(await register()).toHaveProperty("ok.msg");
    const username = "carlos@oficina.example";
    expect(await signIn(username)).toMatchObject({ code: "MISSING_CONFIRMATION" });
    const [{ code, action }] = mailsTo(store, username);
    expect(action!.path).toContain(code);
    const { token } = await call<AuthConfirmationResponseJson>("/users/confirmation", { username, code });
    const session = await call<AuthLoginResponseJson>("/users/login/token", { token });
    expect(session).toMatchObject({
      user: { name: "Carlos Lima" },
      orgs: [{ orgCodinome: "Dois Irmãos", permissions: { "*": true } }],
    });
    expect(await attempt("/users/login/token", { token })).toMatchObject({ code: "INVALID_TOKEN" });
    expect(await register()).toMatchObject({ message: "ALREADY_REGISTERED" });
  });

  it("knows a MEI by its CNPJ, since its notes differ from those of the Simples", async () => {
    const username = "dorinha@bolos.example";
    const bakery = { cpfCnpj: "45.723.174/0001-10", razaoSocial: "Maria das Dores Silva", simples: true };
    expect(await register({ username, organization: bakery, seedData: false })).toHaveProperty("ok.msg");
    const orgId = findUser(store, username)!.defaultOrgId!;
    const { dfe } = new Context(store, { orgId }).records(ConfigSchema).get(orgId);
    expect(dfe).toMatchObject({ regimeTributario: "INDIVIDUAL" });
  });

  it("holds a second company with the same document for review", async () => {
    const username = "outro@oficina.example";
    await register({ username });
    await call("/users/confirmation", { username, code: mailsTo(store, username)[0].code });
    expect(await signIn(username)).toMatchObject({ message: expect.stringContaining("em análise") });
  });
});

it("a second factor keeps the password from being changed by the password alone", async () => {
  const body = {
    username: bruno,
    currentPassword: password,
    newPassword: "Nova-2027",
    repeatedNewPassword: "Nova-2027",
  };
  expect(await attempt("/users/password/change", body)).toMatchObject({
    message: expect.stringContaining("link por e-mail"),
  });
});

it("a forgotten password is replaced by way of the mailbox, and ends the sessions of the old one", async () => {
  const { ok } = await signIn(bruno);
  const token = ok!.token as string;
  expect(await attempt("/users/forgot", { username: "ninguem@x.example" })).toEqual(
    await attempt("/users/forgot", { username: bruno }),
  );
  const link = new URL(mailsTo(store, bruno)[0].action!.path, "http://localhost");
  const renew = (newPassword: string, repeatedNewPassword = newPassword) =>
    attempt("/users/password/change", { ...Object.fromEntries(link.searchParams), newPassword, repeatedNewPassword });
  expect(await renew("curta")).toMatchObject({ status: 400 });
  expect(await renew("Nova-2027", "Outra-2027")).toMatchObject({ message: "As senhas não conferem." });
  expect(await renew("Nova-2027")).toHaveProperty("ok");
  expect(await renew("Nova-2028")).toMatchObject({ code: "INVALID_TOKEN" });
  expect(() => readSession(store, token)).toThrow();
  expect(await signIn(bruno)).toMatchObject({ code: "INVALID_CREDENTIALS" });
  expect(await signIn(bruno, { password: "Nova-2027" })).toHaveProperty("ok");
});
