import { once } from "node:events";
import { rmSync } from "node:fs";
import { request as httpRequest, type IncomingMessage } from "node:http";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { ListDeletedResponseJson, ListResponseJson as History } from "#schema/audit/audit_pb.js";
import type { CreateResponseJson, ListResponseJson, TagJson } from "#schema/tag/tag_pb.js";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { genericOperation } from "./core/registers.ts";
import { rules } from "./core/rules.ts";
import { actionOf, registers, routeOf, services } from "./core/schema.ts";
import { startGateway, type Gateway } from "./gateway.ts";
import { copyOfSamples, password, user } from "./testData.ts";

let dataFolder = "";
let gateway: Gateway;
let admin: Session, cashier: Session;

interface Answer<T> {
  status: number;
  body: T & { code?: string; message?: string; details?: { reason: string; metadata?: Record<string, string> }[] };
}

type Session = ReturnType<typeof as>;

/** Calls of one user; another company or token can be tried with `headers`. */
function as(token = "", org = "serra-azul") {
  return async <T = object>(
    verb: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer<T>> => {
    const answer = await fetch(`${gateway.address}/api${path}`, {
      method: verb,
      headers: { Token: token, "Grpc-Metadata-tenant": org, ...headers },
      body: body === undefined ? undefined : typeof body === "string" ? body : JSON.stringify(body),
    });
    return { status: answer.status, body: (await answer.json()) as Answer<T>["body"] };
  };
}

const signIn = (username: string, word = password) =>
  as()<AuthLoginResponseJson>("POST", "/users/login", { username, password: word });
const start = () => startGateway({ port: 0, dataFolder });

beforeAll(async () => {
  dataFolder = await copyOfSamples();
  gateway = await start();
  admin = as((await signIn(user)).body.token);
  cashier = as((await signIn("camila@serraazul.example")).body.token);
});

afterAll(async () => {
  await gateway.close();
  rmSync(dataFolder, { recursive: true });
});

const create = async (tag: TagJson) => (await admin<CreateResponseJson>("POST", "/tags", { tag })).body.tag!;
const list = async (request: object, session = admin) =>
  (await session<ListResponseJson>("POST", "/tags/list", request)).body.tagList!;

it("tells of an export at its own address until the file is there", async () => {
  const { token } = (await signIn(user)).body;
  const headers = { Token: token!, "Grpc-Metadata-tenant": "serra-azul" };
  const { body } = await admin<{ sseUrl: string }>("POST", "/contas/export", { type: "pag", format: "csv" });
  const events = await fetch(gateway.address + body.sseUrl, { headers });
  expect(events.headers.get("Content-Type")).toBe("text/event-stream");
  const [, told = "{}"] = /event: done\ndata: (.*)\n/.exec(await events.text()) ?? [];
  const file = await fetch(`${gateway.address}/api${(JSON.parse(told) as { url: string }).url}`, { headers });
  expect(await file.text()).toContain("Vencimento");
});

describe("sign-in", () => {
  it("answers the session with the user's companies and no secret", async () => {
    const { body } = await signIn(` ${user.toUpperCase()} `);
    expect(body).toMatchObject({ defaultOrgId: "serra-azul", user: { name: "Helena Martins" } });
    expect(body.orgs!.map(({ id }) => id)).toEqual(["serra-azul", "serra-azul-automacao", "tavensa"]);
    expect(body.orgs![0].permissions).toEqual({ "*": true });
    expect(JSON.stringify(body)).not.toMatch(/password"|hash/i);
  });

  it("fails in the same words for a wrong name and a wrong password", async () => {
    const unknown = await signIn("ninguem@loja.example");
    const wrong = await signIn("bruno@serraazul.example", "errada");
    expect(wrong).toEqual(unknown);
    expect(wrong).toMatchObject({ status: 401, body: { message: "E-mail ou senha incorretos." } });
  });

  it("ends with the sign-out", async () => {
    const session = as((await signIn(user)).body.token);
    await session("POST", "/users/logout", {});
    expect(await session("POST", "/tags/list", {})).toMatchObject({
      status: 401,
      body: { code: "SESSION_EXPIRED", message: "Invalid Token" },
    });
  });
});

describe("who may do what", () => {
  it.each([
    ["no token", "POST", "/tags/list", { Token: "" }, 401],
    ["a company of others", "POST", "/tags/list", { "Grpc-Metadata-tenant": "serra-azul-automacao" }, 403],
    ["no company", "POST", "/tags/list", { "Grpc-Metadata-tenant": "" }, 403],
    ["an action without the permission", "POST", "/tags", {}, 403],
    ["a page of another site", "POST", "/tags/list", { Origin: "http://evil.example" }, 403],
    ["an unknown path", "GET", "/nada", {}, 404],
  ])("refuses %s", async (_what, verb, path, headers, status) => {
    const answer = await cashier(verb, path, verb === "GET" ? undefined : { tag: { name: "X" } }, headers);
    expect(answer.status).toBe(status);
    expect(answer.body).toEqual({ code: expect.any(String), message: expect.any(String), details: expect.any(Array) });
  });

  it("answers every operation that the schema names", () => {
    const silent = services
      .flatMap(({ methods }) => methods)
      .filter((method) => {
        const register = registers.get(method.parent);
        const action = register && actionOf(method, register.record);
        return routeOf(method) && !rules.has(method) && !(action && genericOperation(action, method, register));
      });
    expect(silent.map(({ parent, name }) => `${parent.typeName}.${name}`)).toEqual([]);
  });

  it("refuses a strange host name, which a browser could be led to", async () => {
    const { port } = new URL(gateway.address);
    const status = await new Promise((resolve) => {
      httpRequest({ port, path: "/api/health", headers: { Host: "evil.example" } }, (answer) =>
        resolve(answer.statusCode),
      ).end();
    });
    expect(status).toBe(403);
  });

  it("keeps each company's records apart", async () => {
    const { id } = await create({ name: "Só da loja" });
    const elsewhere = { "Grpc-Metadata-tenant": "serra-azul-automacao" };
    expect((await admin("GET", `/tags/${id}`, undefined, elsewhere)).status).toBe(404);
    expect((await admin("DELETE", `/tags/${id}`, undefined, elsewhere)).status).toBe(404);
    expect((await admin("GET", `/tags/${id}`)).status).toBe(200);
  });

  it("lets users change themselves, but not what only the gateway writes", async () => {
    const { user } = (await signIn("camila@serraazul.example")).body;
    const change = {
      ...user,
      name: "Camila N.",
      email: "outra@x.example",
      orgs: { tavensa: { orgId: "tavensa", status: "USER_STATUS_ACTIVE" } },
    };
    expect((await cashier("PUT", "/users", { id: user!.id, user: change })).body).toMatchObject({
      user: { name: "Camila N.", email: "camila@serraazul.example", orgs: { "serra-azul": { groupId: "cashier" } } },
    });
    const { userList } = (
      await cashier<{ userList: { id: string }[] }>("POST", "/users/list", { filter: { main: "bruno" } })
    ).body;
    expect(userList).toMatchObject([{ name: "Bruno Cardoso", phone: "", orgs: {} }]);
    expect((await cashier("PUT", "/users", { id: userList[0].id, user: { name: "X" } })).status).toBe(403);
  });
});

describe("a register", () => {
  it("takes new records with an id and stamps of its own", async () => {
    const tag = await create({ id: "meu", name: "Nova", fields: { userName: "Outro" } });
    expect(tag.id).not.toBe("meu");
    expect(tag.fields).toMatchObject({ userName: "Helena Martins" });
  });

  it("changes the fields of the mask, or without one the whole record", async () => {
    const { id, fields } = await create({ name: "Antes", color: "#111111", type: "PERSON" });
    const update = async (request: object) =>
      (await admin<CreateResponseJson>("PUT", "/tags", { id, ...request })).body.tag!;
    expect(await update({ tag: { name: "Depois", color: "#222222" }, updateMask: { paths: ["name"] } })).toMatchObject({
      name: "Depois",
      color: "#111111",
    });
    expect(await update({ tag: { name: "Inteiro" } })).toMatchObject({
      id,
      name: "Inteiro",
      color: "",
      type: "",
      fields: { createdAt: fields!.createdAt },
    });
    expect((await admin("PUT", "/tags", { id, tag: {}, updateMask: { paths: ["preco"] } })).body.message).toContain(
      '"preco"',
    );
    expect((await admin("PUT", `/tags/${id}`, { tag: { name: "Pelo endereço" } })).status).toBe(200);
    expect((await admin("PUT", "/tags", { id })).status).toBe(400);
    expect(await list({ ids: [id] })).toMatchObject([{ name: "Pelo endereço" }]);
  });

  it("lists by the request's own members and by the filter", async () => {
    for (const type of ["DEAL", "CASE"]) await create({ name: `Lista ${type}`, type });
    expect(await list({ type: "DEAL", filter: { main: "lista", desconhecido: "ignorado" } })).toMatchObject([
      { name: "Lista DEAL" },
    ]);
    expect(
      (await admin("POST", "/tags/list", { filter: { conditions: [{ fieldName: "preco", value: "1" }] } })).status,
    ).toBe(400);
  });

  it("hides deleted records, tells their history, and gives them back", async () => {
    const { id } = await create({ name: "Vai e volta" });
    await admin("PUT", "/tags", { id, tag: { name: "Mudou", inactive: true } });
    expect((await admin("DELETE", `/tags/${id}`)).status).toBe(200);
    expect(await list({ ids: [id] })).toEqual([]);
    expect((await admin("GET", `/tags/${id}`)).body.message).toBe("Este registro foi excluído.");

    const record = { module: "tags", recordId: id };
    const deleted = (await admin<ListDeletedResponseJson>("POST", "/audit/deleted", { module: "tag" })).body
      .deletedList!;
    expect(deleted[0]).toMatchObject({ id, userName: "Helena Martins", data: { name: "Mudou" } });
    expect((await cashier("POST", "/audit/restore", record)).status).toBe(403);
    await admin("POST", "/audit/restore", record);
    expect(await list({ ids: [id] })).toMatchObject([{ name: "Mudou" }]);

    const { versions } = (await admin<History>("POST", "/audit/list", record)).body;
    expect(versions!.map(({ action }) => action)).toEqual(["RESTORE", "DELETE", "UPDATE", "CREATE"]);
    expect(versions![2].changes).toEqual([
      { field: "name", old: "Vai e volta", new: "Mudou" },
      { field: "inactive", old: false, new: true },
    ]);

    await admin("DELETE", `/tags/${id}?hard=true`);
    expect((await admin<History>("POST", "/audit/list", record)).body.versions).toEqual([]);
  });
});

describe("bad input", () => {
  it.each([
    ["no JSON", "{", 400],
    ["no object", "[1]", 400],
    ["too many levels", `${'{"a":'.repeat(100)}1${"}".repeat(100)}`, 400],
    ["a text without end", JSON.stringify({ tag: { name: "x".repeat(5_000_000) } }), 400],
    ["more than the server takes", `"${"x".repeat(33 * 1024 * 1024)}"`, 413],
    ["names without end", JSON.stringify(Object.fromEntries(Array.from({ length: 30_000 }, (_, n) => [n, 1]))), 413],
  ])("%s", async (_what, body, status) => {
    expect(await admin("POST", "/tags", body)).toMatchObject({ status, body: { message: expect.any(String) } });
  });
});

describe("files", () => {
  it.each([
    "/..%2fpackage.json",
    "/%2e%2e%2f%2e%2e%2fetc/hostname.txt",
    "/assets/..%5c..%5cpackage.json",
    "/package.json",
  ])("outside the built client stay there: %s", async (path) =>
    expect((await fetch(gateway.address + path)).status).toBe(404),
  );

  it("with an unreadable name are a wrong call, not a fault", async () => {
    expect((await fetch(`${gateway.address}/%zz`)).status).toBe(400);
  });
});

describe("preferences", () => {
  it("keep what one screen does not send", async () => {
    await admin("POST", "/users/preferences", { theme: "dark", screens: { tag: { viewMode: "side" } } });
    await admin("POST", "/users/preferences", { screens: { org: { viewMode: "tabs" } } });
    expect((await admin("GET", "/users/preferences")).body).toEqual({
      theme: "dark",
      screens: { tag: { viewMode: "side" }, org: { viewMode: "tabs" } },
    });
    expect((await cashier("GET", "/users/preferences")).body).toEqual({});
  });
});

describe("a second start", () => {
  it("finds everything again, sessions too, and makes nothing twice", async () => {
    const { id } = await create({ name: "Fica" });
    const before = (await list({})).length;
    await gateway.close();
    gateway = await start();
    expect(gateway.signIn).toBeUndefined();
    expect(await list({ ids: [id] })).toMatchObject([{ name: "Fica" }]);
    expect(await list({})).toHaveLength(before);
  });

  it("need not wait for open pages, and a call that came before the end is still answered", async () => {
    // A page whose browser sleeps: it hears nothing and never hangs up.
    const page = httpRequest(`${gateway.address}/realtime`, {
      headers: {
        Connection: "Upgrade",
        Upgrade: "websocket",
        "Sec-WebSocket-Version": "13",
        "Sec-WebSocket-Key": "b3JiaXZhIHRlc3RzIGl0IQ==",
      },
    }).end();
    await once(page, "upgrade");
    const { token } = (await signIn(user)).body;
    const call = httpRequest(`${gateway.address}/api/tags`, {
      method: "POST",
      headers: { Token: token, "Grpc-Metadata-tenant": "serra-azul", Expect: "100-continue" },
    });
    call.flushHeaders();
    await once(call, "continue");
    const begin = performance.now();
    const end = gateway.close();
    call.end(JSON.stringify({ tag: { name: "Por último" } }));
    const [answer] = (await once(call, "response")) as [IncomingMessage];
    expect(answer.resume().statusCode).toBe(200);
    await end;
    expect(performance.now() - begin).toBeLessThan(3500);
    gateway = await start();
    expect((await list({})).map(({ name }) => name)).toContain("Por último");
  });

  it("is refused while the first one uses the data", async () => {
    await expect(start()).rejects.toThrow("already running");
  });
});
