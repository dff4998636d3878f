import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { settings } from "@/core/settings";
import { BaseService } from "@/core/services/BaseService";
import { startTestServer } from "@/core/services/testServer";
import { askForApprovals, useApprovalStore } from "./store";

let isGranted: boolean;
let server: Awaited<ReturnType<typeof startTestServer>>;
const metadata = {
  type: "vendas.pedido.desconto",
  recordId: "7",
  recordLabel: "Pedido 7",
  scope: '{"percentual":15,"limite":10}',
};
let refusal: object;

beforeAll(() => askForApprovals());
beforeEach(async () => {
  setActivePinia(createPinia());
  isGranted = false;
  refusal = { reason: "Desconto acima do limite", metadata };
  server = await startTestServer(() =>
    isGranted ? { body: { ok: true } } : { status: 403, body: { code: "APPROVAL_REQUIRED", details: [refusal] } },
  );
  settings.serverUrl = server.address;
});
afterEach(() => server.close());

async function opened() {
  const store = useApprovalStore();
  await expect.poll(() => store.visible).toBe(true);
  return store;
}

it("asks once for several refused calls and sends each again unchanged", async () => {
  const service = new BaseService();
  const calls = [service.POST("/a", { n: 1 }, { HEADERS: { Token: "t" } }), service.PUT("/b", { n: 2 })];
  const store = await opened();
  await expect.poll(() => server.requests.length).toBe(2);
  expect(store).toMatchObject({
    texto: "Desconto acima do limite",
    recordId: "7",
    scope: { percentual: 15, limite: 10 },
  });
  isGranted = true;
  // The second refusal may still be on its way to the dialog.
  await new Promise((resolve) => setTimeout(resolve, 20));
  store.responder(true);
  expect((await Promise.all(calls)).map(({ data }) => data)).toEqual([{ ok: true }, { ok: true }]);
  const sent = (from: number) =>
    server.requests
      .slice(from, from + 2)
      .map(({ url, body, headers }) => [url, body, headers.token])
      .sort();
  expect(sent(2)).toEqual(sent(0));
});

it("hands the refusal to the caller when the consent is not given", async () => {
  refusal = { metadata: { ...metadata, scope: "{" } };
  const call = new BaseService().POST("/a").catch((error: unknown) => error);
  const store = await opened();
  expect(store.scope).toBeNull();
  expect(store.texto).toContain("usuário autorizado");
  store.responder(false);
  expect(await call).toMatchObject({ code: "APPROVAL_REQUIRED" });
  expect(server.requests).toHaveLength(1);
  expect(store.visible).toBe(false);
});
