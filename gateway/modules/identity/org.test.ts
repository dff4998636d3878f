import "../../core/zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, describe, expect, it } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { GetOrgDeletionResponseJson, OrgJson } from "#schema/org/org_pb.js";
import type { ListSignupAttemptsResponseJson, SignupAttemptJson } from "#schema/org/signup_pb.js";
import { TagSchema } from "#schema/tag/tag_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { createCompany, memberOf } from "../../core/access/companies.ts";
import { openSession, sessionsOf } from "../../core/access/session.ts";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import { enter } from "./entry.ts";
import "./org.rules.ts";
import "./orgDeletion.rules.ts";
import "./signupReview.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-orgs-"));
let store: Store;
let system: Context;
const { findRoute } = await import("../../core/routes.ts");

const as = (name: string, orgId: string) => new Context(store, { user: system.users.get(name), orgId });

async function call<T = JsonObject>(context: Context, verb: string, address: string, body: object = {}): Promise<T> {
  const [path, query] = address.split("?");
  const { route, parameters } = findRoute(verb, path)!;
  if (!route.public) context.admit(route);
  return (await route.run(
    body as JsonObject,
    { ...parameters, ...Object.fromEntries(new URLSearchParams(query)) },
    context,
  )) as T;
}
/** "done", or the message of the refusal. */
const outcome = (promise: Promise<unknown>): Promise<string> =>
  promise.then(
    () => "done",
    (error: Refusal) => `${error.code}: ${error.message}`,
  );
const work = (name: string, orgId: string) => outcome(call(as(name, orgId), "POST", "/orgs/list"));

let round = 0;
beforeEach(() => {
  store?.close();
  store = new Store(join(folder, String(++round)));
  system = new Context(store);
  createCompany(system, { id: "loja", name: "Loja do Centro Ltda", cpfCnpj: "11222333000181" });
  createCompany(system, { id: "outra", name: "Outra Ltda", cpfCnpj: "11444777000161" });
  createCompany(system, { id: MAKER, name: "Fabricante Ltda" });
  const people: Record<string, UserJson["orgs"]> = {
    dona: { loja: memberOf("loja", "admin") },
    caixa: { loja: memberOf("loja", "cashier") },
    vizinho: { loja: memberOf("loja", "sales"), outra: memberOf("outra", "admin") },
    equipe: { [MAKER]: memberOf(MAKER, "admin") },
  };
  for (const [id, orgs] of Object.entries(people)) {
    system.users.create({ name: id, email: `${id}@loja.example`, username: id, orgs, defaultOrgId: "loja" }, id);
  }
});
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

const create = async (name: string, org: OrgJson) =>
  (await call<{ org: OrgJson }>(as(name, "loja"), "POST", "/orgs", { org })).org;
const seen = async (name: string, orgId: string) =>
  (await call<{ orgList: OrgJson[] }>(as(name, orgId), "POST", "/orgs/list")).orgList.map(({ id }) => id);

describe("a block", () => {
  it("is lifted by whoever set it, or by the maker", async () => {
    system.orgs.update("outra", { ...system.orgs.get("outra"), revenda: { ativa: true } } as OrgJson);
    system.orgs.update("loja", { ...system.orgs.get("loja"), revendaId: "outra" });
    const [reseller, maker] = [as("vizinho", "outra"), as("equipe", MAKER)];
    const lift = (context: Context) => outcome(call(context, "POST", "/orgs/loja/unblock", { orgId: "loja" }));
    const block = (context: Context) =>
      outcome(call(context, "POST", "/orgs/loja/block", { orgId: "loja", reason: "Fraude" }));
    expect(await lift(reseller)).toMatch(/não está bloqueada/);
    expect([await block(reseller), await lift(reseller)]).toEqual(["done", "done"]);
    expect(await block(maker)).toBe("done");
    expect([await lift(reseller), await block(reseller)]).toEqual([
      expect.stringMatching(/fabricante/),
      expect.stringMatching(/fabricante/),
    ]);
    expect(await lift(maker)).toBe("done");
  });
});

describe("a further company", () => {
  it("belongs to whoever adds it, and to nobody else", async () => {
    const forged = { status: "STATUS_BLOCKED", identification: "outra-ltda", groupId: "alheio" } as const;
    const org = await create("dona", {
      ...forged,
      name: "Filial Ltda",
      name2: "Filial",
      cpfCnpj: "11.222.333/0002-62",
    });
    expect(org).toMatchObject({
      cpfCnpj: "11222333000262",
      status: "STATUS_ACTIVE",
      identification: "filial",
      orgCodinome: "Filial",
      groupId: "",
    });
    expect(await work("dona", org.id!)).toBe("done");
    expect(await work("caixa", org.id!)).toMatch(/não tem acesso/);
    expect(await seen("caixa", "loja")).toEqual(["loja"]);
  });

  it("is served by the reseller that adds it, or else by that of its owner", async () => {
    const added = async (facts: OrgJson, cpfCnpj: string) => {
      system.orgs.update("loja", { ...system.orgs.get("loja"), ...facts });
      return (await create("dona", { name: "Filial Ltda", cpfCnpj })).revendaId;
    };
    expect([
      await added({ revendaId: "outra" }, "11222333000262"),
      await added({ revenda: {} }, "11222333000343"),
    ]).toEqual(["outra", "loja"]);
  });

  it.each([
    ["without the permission", "caixa", { name: "Filial Ltda", cpfCnpj: "11222333000262" }, /PERMISSION_DENIED/],
    ["with a wrong CNPJ", "dona", { name: "Filial Ltda", cpfCnpj: "11222333000263" }, /CNPJ ou CPF válido/],
    ["without a name", "dona", { name: " ", cpfCnpj: "11222333000262" }, /precisa ser preenchido/],
  ])("is not made %s", async (_how, name, org, message) => {
    expect(await outcome(create(name, org))).toMatch(message);
  });

  it("with the CNPJ of strangers waits until the maker has looked at it", async () => {
    const { id = "" } = await create("dona", { name: "Cópia Ltda", cpfCnpj: "11444777000161" });
    expect(await work("dona", id)).toMatch(/em análise/);
    // The list of own companies tells why one is closed.
    const { orgList } = await call<{ orgList: OrgJson[] }>(as("dona", "loja"), "POST", "/orgs/list", { ids: [id] });
    expect(orgList[0].signupReview?.reasons).toHaveLength(1);

    const maker = as("equipe", MAKER);
    const attempts = (query: string) =>
      call<ListSignupAttemptsResponseJson>(maker, "GET", `/orgs/signup-attempts?${query}`);
    const find = async (query: string) =>
      (await attempts(query)).attempts!.map(({ orgId }: SignupAttemptJson) => orgId);
    expect(await find("result=SIGNUP_ATTEMPT_RESULT_HELD&reason=cnpj&busca=copia")).toEqual([id]);
    expect(await find("dataFinal=2020-01-01")).toEqual([]);
    expect(await outcome(call(as("dona", "loja"), "POST", `/orgs/${id}/signup-review/release`))).toMatch(/fabricante/);
    await call(maker, "POST", `/orgs/${id}/signup-review/release`, { orgId: id });
    expect(await work("dona", id)).toBe("done");
    expect((await attempts("")).attempts![0]).toMatchObject({ released: true, orgDeleted: false });
    system.orgs.hide(id);
    expect((await attempts("")).attempts![0].orgDeleted).toBe(true);
  });
});

describe("the record of a company", () => {
  const update = (context: Context, org: OrgJson) => call<{ org: OrgJson }>(context, "PUT", "/orgs", { org });

  it("changes for its own people, but for state and code, which are the maker's to change", async () => {
    const org = { ...system.orgs.get("loja"), ie: "123", status: "STATUS_INACTIVE", identification: "nova" } as const;
    expect((await update(as("dona", "loja"), org)).org).toMatchObject({
      ie: "123",
      status: "STATUS_ACTIVE",
      identification: "loja-do-centro-ltda",
    });
    expect((await update(as("equipe", MAKER), org)).org).toMatchObject({
      status: "STATUS_INACTIVE",
      identification: "nova",
    });
    expect(await outcome(update(as("vizinho", "outra"), org))).toMatch(/Troque para a empresa/);
  });

  it("says the same of its regime as the settings, by which its notes are issued", async () => {
    const settings = new Context(store, { orgId: "loja" }).records(ConfigSchema);
    settings.create({ nome: "Loja", dfe: { regimeTributario: "SIMPLES" } }, "loja");
    const { org } = await update(as("dona", "loja"), { ...system.orgs.get("loja"), simples: true });
    const regime = () => settings.get("loja").dfe!.regimeTributario;
    await new Promise((resolve) => setTimeout(resolve, 5));
    await update(as("dona", "loja"), { ...org, simples: false });
    expect(regime()).toBe("NORMAL");
    // Another user has an older version of the page open.
    expect((await update(as("dona", "loja"), { ...org, telefone: "3133334444" })).org).toMatchObject({
      simples: false,
      telefone: "3133334444",
    });
    expect(regime()).toBe("NORMAL");
    // A MEI that says so of itself remains one.
    settings.update("loja", { ...settings.get("loja"), dfe: { regimeTributario: "INDIVIDUAL" } });
    await update(as("dona", "loja"), { ...system.orgs.get("loja"), simples: true });
    expect(regime()).toBe("INDIVIDUAL");
  });

  it("has an address that is no other company's", async () => {
    const slug = (name: string, orgId: string, text: string) =>
      call(as(name, orgId), "POST", "/orgs/portal-slug", { slug: text });
    expect(await slug("dona", "loja", " Minha-Loja ")).toEqual({ slug: "minha-loja" });
    expect(await outcome(slug("vizinho", "outra", "minha-loja"))).toMatch(/já é de outra empresa/);
    expect(await outcome(slug("dona", "loja", "../x"))).toMatch(/letras sem acento/);
  });
});

it("an account that may be in foreign hands is kept out by hand, and its sessions end", async () => {
  const maker = as("equipe", MAKER);
  const block = (id: string, reason: string, by = maker) =>
    outcome(call(by, "POST", `/users/${id}/block`, { id, reason }));
  openSession(store, "dona", "d1");
  expect(await block("dona", " ")).toMatch(/motivo/);
  expect(await block("equipe", "x")).toMatch(/própria conta/);
  expect(await block("vizinho", "x", as("dona", "loja"))).toMatch(/fabricante/);
  expect(sessionsOf(store, "dona")).toHaveLength(1);
  expect(await block("dona", "Senha vazada")).toBe("done");
  expect(sessionsOf(store, "dona")).toEqual([]);
  expect(() => enter(as("dona", "loja"), system.users.get("dona"), {})).toThrow(/Senha vazada/);
  await call(maker, "POST", "/users/dona/unblock", { id: "dona" });
  expect(enter(as("dona", "loja"), system.users.get("dona"), {}).token).toBeTruthy();
});

it("a block keeps everybody out, and says why", async () => {
  const maker = as("equipe", MAKER);
  expect(await outcome(call(as("vizinho", "outra"), "POST", "/orgs/loja/block", { reason: "x" }))).toMatch(/NOT_FOUND/);
  await call(maker, "POST", "/orgs/loja/block", { orgId: "loja", reason: " Fraude " });
  expect(await work("dona", "loja")).toBe("ACCESS_BLOCKED: O acesso a esta empresa está bloqueado. Fraude");
  expect(system.orgs.get("loja").blockedBy).toBe("equipe");
  await call(maker, "POST", "/orgs/loja/unblock", { orgId: "loja" });
  expect(await work("dona", "loja")).toBe("done");
  expect(system.orgs.get("loja")).toMatchObject({ blockedReason: "", blockedBy: "" });
});

it("who lifts a block gives back the state that was there before", async () => {
  const maker = as("equipe", MAKER);
  const become = (status: OrgJson["status"]) => system.orgs.update("loja", { ...system.orgs.get("loja"), status });
  become("STATUS_INACTIVE");
  for (const reason of ["Fraude", "Fraude em duas lojas"])
    await call(maker, "POST", "/orgs/loja/block", { orgId: "loja", reason });
  await call(maker, "POST", "/orgs/loja/unblock", { orgId: "loja" });
  expect(system.orgs.get("loja").status).toBe("STATUS_INACTIVE");
  become("STATUS_ACTIVE");
});

describe("the end of a company", () => {
  const visitor = () => new Context(store);
  async function ask(): Promise<string> {
    await call(as("dona", "loja"), "POST", "/orgs/deletion");
    return new URL(mailsTo(store, "dona@loja.example")[0].action!.path, "http://x").searchParams.get("token")!;
  }

  it("takes its data, its last users and its place in their lists, and nothing of others", async () => {
    as("dona", "loja").records(TagSchema).create({ name: "VIP", type: "PERSON" });
    const kept = system.records(TagSchema, "outra").create({ name: "VIP", type: "PERSON" });
    const token = await ask();
    const look = await call<GetOrgDeletionResponseJson>(visitor(), "POST", "/orgs/deletion/look", { token });
    expect(look).toMatchObject({ orgName: "Loja do Centro Ltda", users: 3, records: 4 });
    expect(await call(visitor(), "POST", "/orgs/deletion/confirm", { token })).toEqual({
      orgName: "Loja do Centro Ltda",
    });
    expect([system.orgs.find("loja"), store.count("loja")]).toEqual([undefined, 0]);
    expect([system.users.find("dona"), system.users.get("vizinho").defaultOrgId]).toEqual([undefined, "outra"]);
    expect(system.records(TagSchema, "outra").get(kept.id!)).toBeTruthy();
    expect(await outcome(call(visitor(), "POST", "/orgs/deletion/confirm", { token }))).toMatch(/já foi usado/);
  });

  it("needs an administrator, also when it is confirmed", async () => {
    expect(await outcome(call(as("vizinho", "loja"), "POST", "/orgs/deletion"))).toMatch(/PERMISSION_DENIED/);
    const token = await ask();
    system.users.update("dona", { ...system.users.get("dona"), orgs: { loja: memberOf("loja", "sales") } });
    expect(await outcome(call(visitor(), "POST", "/orgs/deletion/confirm", { token }))).toMatch(/PERMISSION_DENIED/);
    expect(system.orgs.find("loja")).toBeTruthy();
  });
});
