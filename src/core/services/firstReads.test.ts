// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { beforeEach, expect, it, vi } from "vitest";

const startScript = readFileSync("public/start.js", "utf8");
const fetched: { url: string; headers: Record<string, string>; body?: string }[] = [];
let status = 200;

/** The page as it is after a reload: the start script has run, the application has just loaded. */
async function load() {
  // Makes the module of the previous load store its recorded reads in sessionStorage. Listeners of
  // older modules run too, but the latest was added last, so its entry is the one that stays.
  dispatchEvent(new Event("pagehide"));
  // A fresh import starts with its own page, isEnded and early, as after a real reload.
  vi.resetModules();
  fetched.length = 0;
  delete (globalThis as { firstReads?: unknown }).firstReads;
  // Has to run before the import, because firstReads.ts takes globalThis.firstReads once, while it
  // is being loaded.
  new Function(startScript)();
  const { firstRead } = await import("./firstReads");
  return (path: string, data?: object, org = "loja", method = "post") =>
    firstRead(
      { method, data, headers: { "grpc-gateway": "true", "Grpc-Metadata-tenant": org } },
      `${location.origin}/api${path}`,
    );
}

beforeEach(() => {
  sessionStorage.clear();
  sessionStorage.setItem("infoLogin", JSON.stringify({ token: "t1" }));
  status = 200;
  vi.stubGlobal("fetch", async (url: string, options: { headers: Record<string, string>; body?: string }) => {
    fetched.push({ url, ...options });
    // The number is the count of requests at the time json is called, not the place of the request
    // that is being answered.
    return { ok: status === 200, json: async () => `answer ${fetched.length}` };
  });
});

it("asks for a page's first reads before the application runs, and hands each answer out once", async () => {
  let read = await load();
  expect(read("/users/preferences", undefined, "loja", "get")).toBeUndefined();
  expect(read("/tags/list", { filter: { main: "a" } })).toBeUndefined();

  read = await load();
  expect(fetched.map(({ url, body }) => [url, body])).toEqual([
    [`${location.origin}/api/users/preferences`, undefined],
    [`${location.origin}/api/tags/list`, '{"filter":{"main":"a"}}'],
  ]);
  expect(fetched[0]!.headers).toMatchObject({ Token: "t1", "Grpc-Metadata-tenant": "loja" });
  // The key holds method, address, body and tenant. A request that differs in one of them finds
  // nothing and leaves the waiting answer in place for the exact match below.
  expect(read("/tags/list", { filter: { main: "b" } }), "another search").toBeUndefined();
  expect(read("/tags/list", { filter: { main: "a" } }, "filial"), "another company").toBeUndefined();
  expect(await read("/tags/list", { filter: { main: "a" } })).toBe("answer 2");
  expect(read("/tags/list", { filter: { main: "a" } }), "a second time").toBeUndefined();
});

it("leaves out what was read after the rows had come", async () => {
  const read = await load();
  read("/tags/list", { filter: {} });
  // No module reset has happened since load, so this is the same instance that read records into.
  const { endFirstReads } = await import("./firstReads");
  endFirstReads();
  read("/team-chat/list", {});
  await load();
  expect(fetched.map(({ url }) => url)).toEqual([`${location.origin}/api/tags/list`]);
});

it("leaves the call to the application after a change, a refusal, a sign-out or on another page", async () => {
  const list = ["/tags/list", { filter: {} }] as const;
  (await load())(...list);

  let read = await load();
  // A POST whose path ends in neither /list nor /facets counts as a change and drops the answers
  // still waiting.
  read("/tags", { tag: { name: "x" } });
  expect(read(...list), "after a change").toBeUndefined();

  status = 401;
  read = await load();
  // An undefined answer makes the HTTP client send the call itself.
  expect(await read(...list)).toBeUndefined();

  sessionStorage.removeItem("infoLogin");
  await load();
  expect(fetched).toEqual([]);

  sessionStorage.setItem("infoLogin", JSON.stringify({ token: "t1" }));
  history.pushState({}, "", "/pedidos");
  await load();
  expect(fetched).toEqual([]);
  history.pushState({}, "", "/");
});
