// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { cloneDeep } from "@/core/services/records";
import { catalogEntry } from "../shared/catalog";
import { IntegrationsService } from "../shared/IntegrationsService";
import type { ConnectedEvent, ProviderEntry } from "../shared/providerEntry";
import { useConnectModal } from "./useConnectModal";

beforeEach(() => {
  setActivePinia(createPinia());
  vi.spyOn(console, "error").mockImplementation(() => undefined);
});

interface Request {
  path: string;
  integration: IntegrationJson;
  paths?: string[];
  once?: string;
}

/** A server that answers with each of these in turn. */
function open(provider: ProviderEntry, ...answers: ((integration: IntegrationJson) => IntegrationJson | Error)[]) {
  const service = new IntegrationsService();
  const requests: Request[] = [];
  vi.spyOn(service, "call").mockImplementation(async (method, request, options) => {
    const { integration, updateMask } = request as { integration: IntegrationJson; updateMask?: { paths: string[] } };
    requests.push({ path: method.path, integration: cloneDeep(integration), paths: updateMask?.paths, once: (options?.once as { id: string } | undefined)?.id });
    const answer = answers.shift()!(integration);
    if (answer instanceof Error) throw answer;
    return { integration: answer };
  });
  const events: ConnectedEvent[] = [];
  return { modal: useConnectModal(() => provider, (event) => events.push(event), service), requests, events };
}
const connected = (one: IntegrationJson): IntegrationJson => ({ ...one, id: one.id || "1", status: "INTEGRATION_STATUS_CONNECTED" });
const refused = (one: IntegrationJson): IntegrationJson => ({ ...one, id: one.id || "1", status: "INTEGRATION_STATUS_ERROR", history: [{ action: 6, description: "A chave não foi aceita." }] });

it("makes one connection of all tries, after a lost answer and after a refused key", async () => {
  const { modal, requests, events } = open(catalogEntry("openai")!, () => new Error("A conexão caiu."), refused, connected);
  modal.values.value.clientId = "errada";
  await modal.save();
  expect(modal.error.value).toBe("A conexão caiu.");
  await modal.save();
  expect(modal.error.value).toBe("A chave não foi aceita.");
  modal.values.value.clientId = "certa";
  await modal.save();
  expect(requests[0].once).toBeTruthy();
  expect(requests[1].once).toBe(requests[0].once);
  expect(requests[2]).toMatchObject({ path: "/integrations/{id}", integration: { id: "1", tokenInfo: { accessToken: "certa" } } });
  expect(events).toMatchObject([{ action: "updated", integrationId: "1" }]);
});

it("starts a further account without anything of the first one", async () => {
  const first: IntegrationJson = { id: "a", service: "mercadopago", name: "Loja 1", status: "INTEGRATION_STATUS_CONNECTED", environment: "ENVIRONMENT_TEST", providerInfo: { configPayment: { publicKey: "pk-1" } }, connectionFieldValues: { user_id: "7" } };
  const { modal, requests } = open({ ...catalogEntry("mercadopago")!, integration: first, allIntegrations: [first] }, connected);
  modal.startNew();
  modal.values.value.clientId = "chave";
  await modal.save();
  expect(JSON.stringify(requests[0])).not.toMatch(/pk-1|user_id|Loja 1/);
  expect(requests[0].path).toBe("/integrations");
});

it("sends a certificate by itself, and what else was typed after it", async () => {
  const bank: IntegrationJson = { id: "b", service: "inter", name: "Inter", status: "INTEGRATION_STATUS_CONNECTED", connectionFieldValues: { conta: "1" } };
  const { modal, requests } = open({ ...catalogEntry("inter")!, integration: bank, allIntegrations: [bank] }, connected, connected);
  modal.edit("b");
  Object.assign(modal.values.value, { certificate: [new File(["x"], "banco.pfx")], certificatePassword: "senha", connectionName: "Inter matriz" });
  await modal.save();
  expect(requests.map(({ paths }) => paths)).toEqual([["certificate_config.certificate"], undefined]);
  expect(requests[0].integration.certificateConfig).toMatchObject({ certificatePassword: "senha", certificateType: "pfx" });
  expect(requests[1].integration.name).toBe("Inter matriz");
});
