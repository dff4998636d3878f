/*
 * Runs services against local test servers and checks what arrives there and what callers get
 * back. Before each test a fresh store is signed in with token "t1" and company "org1", and a
 * second server stands for a foreign host. A test sets `answer` to script the replies, makes its
 * calls, then reads the recorded requests, in which order and number matter. Delays keep calls
 * overlapping, so the short waits between steps are part of the scenario.
 */
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createApp, effect } from "vue";
import type { Router } from "vue-router";
import { TagService } from "#schema/tag/tag_calls.js";
import { settings } from "@/core/settings";
import { useAppStore } from "@/core/stores/app";
import { BaseService, installServiceBase } from "./BaseService";
import { OnceKey } from "./once";
import { startTestServer, type TestAnswer, type TestRequest } from "./testServer";

let answer: (request: TestRequest) => TestAnswer;
let server: Awaited<ReturnType<typeof startTestServer>>;
let other: Awaited<ReturnType<typeof startTestServer>>;
let store: ReturnType<typeof useAppStore>;
const push = vi.fn(() => Promise.resolve());

beforeEach(async () => {
  vi.stubGlobal("sessionStorage", { setItem() {}, removeItem() {} });
  answer = () => ({ body: { ok: true } });
  // The arrow function looks up `answer` at each request, so a test can replace it while the
  // server is running.
  server = await startTestServer((request) => answer(request));
  other = await startTestServer(() => ({}));
  settings.serverUrl = server.address;
  // A new Pinia has to be active before the store is fetched; otherwise the session of one test
  // would leak into the next.
  setActivePinia(createPinia());
  store = useAppStore();
  installServiceBase(createApp({}), store, {
    push,
    currentRoute: { value: { fullPath: "/tags" } },
  } as unknown as Router);
  // The mock is shared by the whole file, so its calls are cleared for the tests that count
  // redirects.
  push.mockClear();
  store.setInfoLogin({ token: "t1" });
  store.setCurrentOrg({ id: "org1" });
});

afterEach(() => {
  server.close();
  other.close();
});

describe("headers", () => {
  // Header names arrive in lower case, whatever case the service used, so expectations spell them
  // that way.
  const sent = () => server.requests.at(-1)!.headers;

  it("carry the session, read anew for each call", async () => {
    const service = new BaseService();
    await service.POST("/tags/list", {});
    expect(sent()).toMatchObject({ token: "t1", "grpc-metadata-tenant": "org1", "grpc-gateway": "true" });
    store.setCurrentOrg({ id: "org2" });
    await service.POST("/tags/list", {});
    expect(sent()["grpc-metadata-tenant"]).toBe("org2");
    // The lower-case methods skip the gateway's headers: the company travels as `org` instead of
    // `grpc-metadata-tenant`.
    await service.get("/tags/1");
    expect(sent()).toMatchObject({ token: "t1", org: "org2" });
  });

  it("are those of the call or of the service when these give some", async () => {
    await new BaseService().POST("/x", {}, { HEADERS: { "Content-Type": "application/json" } });
    expect(sent()).not.toHaveProperty("token");
    // A `getHeaders` of the service's own also keeps `GET` from adding the gateway's headers,
    // which would bring the token back.
    await new BaseService({ getHeaders: () => ({ Portal: "p" }) }).GET("/x");
    expect(sent()).toMatchObject({ portal: "p" });
    expect(sent()).not.toHaveProperty("token");
  });

  it("hold no session without a company", async () => {
    // The token is still set, but the default headers include the session only if token and
    // company are both there.
    store.setCurrentOrg({ id: "" });
    await new BaseService().post("/x");
    expect(sent()).not.toHaveProperty("token");
    expect(sent()).not.toHaveProperty("org");
  });

  it("never take the session to another host", async () => {
    const service = new BaseService();
    // These options hold the token and the tenant explicitly, so the third call below shows that
    // they are filtered by name while "X-Own" passes.
    const options = service.getGrpcOption({ HEADERS: { "X-Own": "1" } });
    await service.GET(`${other.address}/api/x`);
    await service.get(`${other.address}/api/x`);
    await service.get(`${other.address}/api/x`, null, options);
    expect(other.requests).toHaveLength(3);
    for (const { headers } of other.requests) {
      for (const name of ["token", "org", "grpc-metadata-tenant"]) expect(headers).not.toHaveProperty(name);
    }
    expect(other.requests[2].headers["x-own"]).toBe("1");
  });
});

describe("identical calls", () => {
  it("share one request while it is on its way", async () => {
    const service = new BaseService();
    const calls = [
      service.POST("/a", { n: 1 }),
      service.POST("/a", { n: 1 }),
      service.POST("/a", { n: 2 }),
      service.POST("/a"),
    ];
    const [first, second] = await Promise.all(calls);
    expect(second).toBe(first);
    // The two calls with n = 1 share a request; n = 2 and the missing body have keys of their own,
    // which makes three. A finished call leaves the map, so the repeat below is the fourth.
    expect(server.requests).toHaveLength(3);
    await service.POST("/a", { n: 1 });
    expect(server.requests).toHaveLength(4);
  });

  it("share no list that was asked for before a change", async () => {
    // The list takes 80 ms, so the first one is still running when the change has ended and the
    // next two start.
    answer = ({ url }) => ({ delay: url.endsWith("/list") ? 80 : 0 });
    const service = new BaseService();
    const before = service.POST("/tags/list", {});
    await service.PUT("/tags", { id: "1" });
    await Promise.all([before, service.POST("/tags/list", {}), service.POST("/tags/list", {})]);
    // The key of a read contains the count of changes: 0 for the first list, 1 for the two after
    // the PUT. These two share a request, hence two and not three or one.
    expect(server.requests.filter(({ url }) => url.endsWith("/list"))).toHaveLength(2);
  });

  it("are made anew when asked so, and for another company", async () => {
    answer = () => ({ delay: 50 });
    const service = new BaseService();
    const calls = [service.POST("/a"), service.POST("/a", null, { skipDedup: true })];
    // A call builds its key only after an await, so the company may change only once the first two
    // have used "org1". Their 50 ms delay keeps them running, so the third could still join if the
    // key lacked the company.
    await new Promise((resolve) => setTimeout(resolve, 10));
    store.setCurrentOrg({ id: "org2" });
    await Promise.all([...calls, service.POST("/a")]);
    expect(server.requests).toHaveLength(3);
  });
});

it("is loading until the last of several calls has ended, and screens see it", async () => {
  const service = new BaseService();
  const seen: boolean[] = [];
  // The effect runs again only if `loading` is read through the reactive proxy; recording just the
  // changes makes a flicker visible as extra entries.
  effect(() => {
    if (seen.at(-1) !== service.loading) seen.push(service.loading);
  });
  answer = ({ url }) => ({ delay: url.endsWith("slow") ? 60 : 0 });
  const slow = service.GET("/slow");
  await service.GET("/fast");
  // Clears only the mark that a screen can set. The slow call still counts as running, so
  // `loading` stays true.
  service.loading = false;
  expect(service.loading).toBe(true);
  await slow;
  expect(seen).toEqual([false, true, false]);
});

describe("calls of the schema", () => {
  it("take path and body from the request", async () => {
    const service = new BaseService();
    answer = () => ({ body: { tag: { id: "a/b", name: "Novo" } } });
    const { tag } = await service.call(TagService.get, { id: "a/b" });
    expect(tag?.name).toBe("Novo");
    await service.call(TagService.update, { id: "7", tag: { name: "x" } });
    await service.call(TagService.delete, { id: "7", hard: true });
    // The slash in "a/b" is encoded, so it stays one path segment. The PUT sends its whole request
    // as the body, while the DELETE moves `hard` into the query and has no body.
    expect(server.requests.map(({ method, url, body }) => [method, url, body])).toEqual([
      ["GET", "/api/tags/a%2Fb", undefined],
      ["PUT", "/api/tags", { id: "7", tag: { name: "x" } }],
      ["DELETE", "/api/tags/7?hard=true", undefined],
    ]);
  });

  it("put the other members of a GET or a DELETE into the query", async () => {
    const method = { verb: "GET", path: "/orgs/{org_id}/x" } as const;
    await new BaseService().call(method, { orgId: "1", text: "a&b", ids: ["1", "2"], none: "" });
    // `orgId` fills {org_id} and is left out of the query, the list repeats its name, and the
    // empty `none` is dropped.
    expect(server.requests[0].url).toBe("/api/orgs/1/x?text=a%26b&ids=1&ids=2");
  });

  it("never reach another address for want of an id", async () => {
    await expect(new BaseService().call(TagService.delete, { id: "" })).rejects.toMatchObject({
      message: expect.any(String),
    });
    // The missing id is noticed while the path is being filled, before anything is sent.
    expect(server.requests).toEqual([]);
  });

  it("refuse members that the schema does not know", () => {
    // @ts-expect-error: no such member
    const wrong = () => new BaseService().call(TagService.get, { identifier: "7" });
    // `wrong` is never called. The check is made by the type checker, which complains about the
    // expectation above if the unknown member is accepted.
    expect(wrong).toBeTypeOf("function");
  });
});

describe("failures", () => {
  it("tells why a file was refused", async () => {
    answer = () => ({ status: 400, body: { code: "INVALID_ARGUMENT", message: "O arquivo venceu." } });
    await expect(new BaseService().GET("/files/1", null, { responseType: "blob" })).rejects.toMatchObject({
      code: "INVALID_ARGUMENT",
      message: "O arquivo venceu.",
    });
  });

  it("tell slow, cut-off and unreachable servers apart", async () => {
    // The cut text is no valid JSON, so axios leaves it as a string, and the transport turns that
    // into a network error despite the successful status.
    answer = ({ url }) => ({
      delay: url === "/api/slow" ? 200 : 0,
      text: url === "/api/cut" ? '{"tagList":[{"id"' : undefined,
    });
    const service = new BaseService({ timeout: 5000 });
    // The call's 50 ms replace the service's 5000 and appear in the message as 0,05 seconds.
    await expect(service.GET("/slow", null, { timeout: 50 })).rejects.toMatchObject({
      code: "NO_RESPONSE",
      timeout: true,
      message: expect.stringMatching(/está no ar.*0,05 segundos/),
    });
    // A photo takes its time on a slow line, such as the proof of a payment.
    await service.POST("/slow", { base64: "x".repeat(60_000) }, { timeout: 50 });
    const cut = await service.GET("/cut").catch((error) => error);
    expect(cut).toMatchObject({ code: "NO_RESPONSE", message: expect.stringContaining("conexão caiu") });
    expect(cut.timeout).toBeUndefined();
    // Closed early to make the server unreachable, for the health probe too. The hook after the
    // test closes it again, so `close` has to bear a second call.
    server.close();
    await expect(service.GET("/x")).rejects.toMatchObject({
      code: "NO_RESPONSE",
      message: expect.stringContaining("falar com o servidor"),
    });
  });

  it("reach every caller of a shared call as the same record", async () => {
    answer = () => ({ status: 409, body: { code: "CONFLICT", message: "Já existe" } });
    const service = new BaseService();
    const [a, b] = await Promise.all([1, 2].map(() => service.POST("/a").catch((error: unknown) => error)));
    // Identity matters here: both callers hold one object, so whatever one changes in it the other
    // sees.
    expect(a).toBe(b);
    expect(a).toMatchObject({ code: "CONFLICT", message: "Já existe" });
  });
});

describe("a change without a key of its own", () => {
  // A broken answer counts as lost, since nobody knows whether the work was done; the 409 below
  // counts as refused.
  const LOST = { text: '{"tag":{"id"' };
  const REFUSED = { status: 409, body: { code: "CONFLICT" } };
  // Each call uses a new service, so a repeated id cannot come from state in the service object.
  // Failures are swallowed because only the ids sent are compared.
  const send = (path: string, once?: OnceKey) =>
    new BaseService().POST(path, { color: "red" }, { once }).catch(() => {});

  // Columns: name, answers in order, path of the middle call, whether the last call repeats the
  // first id, and the key of the middle call. "/tags/7" and "/tags/8" belong together because only
  // the first path segment, "tags", and the company are compared.
  it.each([
    ["is the same work when it is sent again after a lost answer", [LOST], "/tags/7", true],
    ["is new work after an answer", [{}], "/tags/7", false],
    ["is new work after a refusal", [LOST, REFUSED], "/tags/7", false],
    ["is new work once something else was changed there", [LOST, {}], "/tags/8", false],
    ["is new work once a screen with a key has changed something there", [LOST, {}], "/tags/8", false, new OnceKey()],
  ])("%s", async (_, answers, second, isSame, once?: OnceKey) => {
    const left: TestAnswer[] = [...answers];
    answer = () => left.shift() ?? {};
    await send("/tags/7");
    // Rows with one answer have no middle call; their last call gets the empty default answer.
    if (answers.length > 1) await send(second, once);
    await send("/tags/7");
    const ids = server.requests.map(({ headers }) => headers.requestid);
    expect(ids.every(Boolean)).toBe(true);
    expect(ids.at(-1) === ids[0]).toBe(isSame);
  });

  it("stays the same work after a call that only looks at something, such as a preview", async () => {
    const left: TestAnswer[] = [LOST];
    answer = () => left.shift() ?? {};
    await send("/tags/7");
    // The path does not end in "/list" or "/facets", so this POST counts as a change; only
    // `onlyReads` keeps its success from settling the lost one.
    await new BaseService().call({ verb: "POST", path: "/tags/preview", onlyReads: true }, {});
    await send("/tags/7");
    const [first, , again] = server.requests.map(({ headers }) => headers.requestid);
    expect(again).toBe(first);
  });

  it("is no list, and none of a visitor, whose keys have to last for his payments", async () => {
    await send("/tags/list");
    store.setInfoLogin({ token: "" });
    await send("/store/cart");
    expect(server.requests.map(({ headers }) => headers.requestid)).toEqual([undefined, undefined]);
  });
});

describe("the end of a session", () => {
  it.each([
    [401, { code: "SESSION_EXPIRED", message: "Invalid Token" }, { sessionExpired: "true" }],
    [401, { code: "SESSION_SUPERSEDED", message: "Invalid Token" }, { sessionSuperseded: "true" }],
    [403, { code: "ACCESS_BLOCKED", message: "Fora do horário" }, { accessBlocked: "Fora do horário" }],
  ])("%s %j signs out", async (status, body, query) => {
    answer = () => ({ status, body });
    const service = new BaseService();
    await Promise.allSettled([service.GET("/a"), service.GET("/b")]);
    expect(store.isAuthenticated).toBe(false);
    // Two calls fail, yet exactly one redirect is expected, with the current page as its target.
    expect(push.mock.calls).toEqual([[{ name: "Login", query: { ...query, redirect: "/tags" } }]]);
  });

  it("is not that of another company that closes", async () => {
    answer = () => ({ status: 403, body: { code: "ACCESS_BLOCKED", message: "Bloqueada" } });
    await new BaseService()
      .GET("/a", undefined, { HEADERS: { Token: store.infoLogin.token, "Grpc-Metadata-tenant": "outra" } })
      .catch(() => {});
    expect(store.isAuthenticated).toBe(true);
  });

  it("is neither another refusal nor the late answer of an earlier session", async () => {
    answer = () => ({ status: 403, body: { code: "PERMISSION_DENIED" } });
    await new BaseService().GET("/a").catch(() => {});
    answer = () => ({ status: 401, body: { code: "SESSION_EXPIRED" }, delay: 30 });
    const late = new BaseService().GET("/a").catch(() => {});
    // Lets the call leave with "t1" before the token becomes "t2"; the answer, 30 ms late, then
    // belongs to a session that is over.
    await new Promise((resolve) => setTimeout(resolve, 10));
    store.setInfoLogin({ token: "t2" });
    await late;
    expect(store.infoLogin.token).toBe("t2");
    expect(push).not.toHaveBeenCalled();
  });
});
