/*
 * Checks that cloning a connection keeps what describes it and drops what ties it to the first
 * account.
 */
import { expect, it } from "vitest";
import { IntegrationsService } from "./IntegrationsService";

it("copies a connection without its phone, its addresses and its place as the usual one", () => {
  const service = new IntegrationsService();
  service.setRecord({
    id: "zap",
    name: "Loja",
    service: "velquor",
    isDefault: true,
    status: "INTEGRATION_STATUS_CONNECTED",
    webhooks: [{ id: "1", url: "https://loja.example/avisos", status: "WEBHOOK_STATUS_ACTIVE" }],
    connectionFieldValues: { whatsapp_phone: "31999990000", whatsapp_jid: "5531999990000", region: "br" },
  });
  // The clone changes the service's own record, so the checks read it back there; region shows
  // that unrelated field values survive.
  service.cloneRecord();
  expect(service.record).toMatchObject({ name: "Loja", service: "velquor", isDefault: false, webhooks: [] });
  expect(service.record.connectionFieldValues).toEqual({ region: "br" });
  expect(service.webhookSchema.list).toEqual([]);
});
