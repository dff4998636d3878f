/** Requests by strangers that could block the server, sent over real connections. */
import { once } from "node:events";
import { request as httpRequest, type ClientRequest } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { Readers } from "./core/readers.ts";
import { makeServer } from "./core/server.ts";
import { makeWholeCompanies, type TestCompanies } from "./core/testCompanies.ts";

/**
 * Starts the real server on a free local port with one company behind it and sends it calls
 * without any login, some through fetch and some through raw requests whose bodies stay
 * unfinished. The expected patterns join status and text, so one check tells a body that was read
 * (400 or 404) from one refused for its size (413). The server and its company serve all tests
 * here, so a test that holds connections open has to destroy them.
 */
let companies: TestCompanies;
const { server, serve, close } = makeServer();
let address: string;

beforeAll(async () => {
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const { findRoute } = await import("./core/routes.ts");
  serve({ store: companies.store, findRoute, serveFile: () => undefined, readers: {} as Readers });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`;
});
afterAll(async () => {
  await close(Promise.resolve());
  companies.close();
});

const text = (length: number) => JSON.stringify({ widgetKey: "x", content: "a".repeat(length) });
/**
 * Makes many parts out of few bytes: 400,000 empty objects need only about 1.2 MB, so this tests
 * the number of parts and not the length.
 */
const empty = (count: number) => `{"x":[${Array(count).fill("{}").join(",")}]}`;

it.each([
  ["a usual one is looked at", "/public/site-chat/open", text(1000), /^4(00|04) /],
  ["a long one is not", "/public/site-chat/open", text(300_000), /^413 /],
  ["files may be longer", "/public/site-chat/send", text(300_000), /^4(00|04) /],
  ["but hold no millions of parts", "/public/site-chat/send", empty(400_000), /^413 /],
  [
    "whatever stands in their texts",
    "/public/site-chat/send",
    text(1).replace('"a"', `"${'\\"{,'.repeat(400_000)}"`),
    /^4(00|04) /,
  ],
  [
    "a list has its end",
    "/public/loja/emporio/cart/split-selection",
    JSON.stringify({ selections: Array(1001).fill({}) }),
    /^400 .*1000 itens/,
  ],
  [
    "also one that the schema does not know",
    "/public/mercado",
    JSON.stringify({ id: Array(1001).fill("x") }),
    /^400 .*1000 itens/,
  ],
])("of the body of a stranger's call: %s", async (_, path, body, expected) => {
  const answer = await fetch(`${address}${path}`, { method: "POST", body });
  expect(`${answer.status} ${await answer.text()}`).toMatch(expected);
});

/** Starts a request whose body never ends. */
function begin(length: number, bytes = 0): { request: ClientRequest; answer: Promise<string> } {
  const request = httpRequest(`${address}/public/site-chat/send`, {
    method: "POST",
    headers: { "Content-Length": length },
  });
  const answer = new Promise<string>((resolve) => {
    request.on("response", ({ statusCode }) => resolve(String(statusCode)));
    request.on("error", (error: NodeJS.ErrnoException) => resolve(String(error.code)));
  });
  // Without bytes to write, the head has to be flushed by hand, or nothing would reach the server
  // until the body began.
  if (bytes) request.write(Buffer.alloc(bytes, "a"));
  else request.flushHeaders();
  return { request, answer };
}

it("a call whose head says that it is far too long is refused before its body comes", async () => {
  expect(await begin(2_000_000_000).answer).toBe("413");
});

it("calls without an end hold no more memory than one address may take, and nobody else's calls", async () => {
  const size = 20_000_000;
  // The head promises two bytes more than are sent, so these five bodies stay incomplete and keep
  // their memory.
  const calls = Array.from({ length: 5 }, () => begin(size + 2, size));
  await Promise.all(calls.map(({ request }) => once(request, "drain")));
  const { request, answer } = begin(size, size);
  request.end();
  expect(await answer).toBe("429");
  for (const call of calls) call.request.destroy();
  // The server notices the destroyed connections only after a moment, so the call is repeated
  // until it is read again (400) and no longer refused (429).
  await vi.waitFor(async () => {
    const next = begin(size, size);
    next.request.end();
    expect(await next.answer).toBe("400");
  });
});
