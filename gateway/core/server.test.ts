/*
 * Sends real HTTP requests to one server on the loopback address and checks which answers come
 * back gzipped. The cases share that server, and each hands it a new stub backend through `serve`.
 */
import type { AddressInfo } from "node:net";
import { afterAll, expect, it } from "vitest";
import { makeServer } from "./server.ts";
import type { Store } from "./store.ts";

type Backend = Parameters<ReturnType<typeof makeServer>["serve"]>[0];
const { server, serve, close } = makeServer();
// The patience is already over, so closing waits for no call and cuts connections that `fetch`
// keeps alive.
afterAll(() => close(Promise.resolve()));

it.each([
  ["long ones, for whoever takes them so", 1000, "gzip, br", "gzip"],
  ["no short ones", 10, "gzip, br", null],
  ["none for others", 1000, "identity", null],
])("packs answers: %s", async (_, count, accepted, packed) => {
  // As JSON, 1000 rows take 37,900 bytes, above the packing threshold of 16,384; 10 rows take 370.
  const rows = Array.from({ length: count }, (_row, id) => ({ id, name: "João Conceição" }));
  const route = { public: true, run: () => Promise.resolve({ rows }) };
  serve({ store: {} as Store, findRoute: () => ({ route, parameters: {} }) } as unknown as Backend);
  if (!server.listening) await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/people`;
  const answer = await fetch(address, { headers: { "Accept-Encoding": accepted } });
  // `fetch` unpacks the body itself, so the rows must match in every case and only the header
  // tells them apart.
  expect([answer.headers.get("content-encoding"), await answer.json()]).toEqual([packed, { rows }]);
});
