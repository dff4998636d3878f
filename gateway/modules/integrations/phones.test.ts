/*
 * Follows the simulated WhatsApp connections through the gateway's own routes, with a fresh
 * company, an admin and one `velquor` connection for each test. What happens on the phone itself
 * is played by calling `linkPhone` and `changePhone` on the store, and the effect is then read
 * back through the status and code routes. The first test is one long story in which each step
 * starts from the state that the last one left, so its steps can't be reordered. Time passes only
 * when a test moves the faked clock.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type {
  IntegrationJson,
  WhatsAppTemplateJson,
  WhatsAppWebQrCodeResponseJson,
  WhatsAppWebStatusResponseJson,
} from "#schema/integrations/integrations_pb.js";
import { phoneOutcome, UNLINKED } from "../../../src/modules/integrations/shared/phoneState.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { playedKey } from "./shared/playedProviders.ts";
import { changePhone, linkPhone } from "./whatsapp.rules.ts";

let shop: TestCompanies;
let ana: Context;
let id = "";
beforeEach(async () => {
  // Only `Date` is faked, so real timers and promises go on working while `vi.setSystemTime` moves
  // the clock.
  vi.useFakeTimers({ toFake: ["Date"] });
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  id = (
    await shop.call<{ integration: IntegrationJson }>(ana, "POST", "/integrations", {
      integration: { service: "velquor", name: "Balcão" },
    })
  ).integration.id!;
});
afterEach(() => {
  shop.close();
  vi.useRealTimers();
});

const status = () =>
  shop.call<WhatsAppWebStatusResponseJson>(ana, "GET", "/integrations/whatsapp/status", { integrationId: id });
const code = () =>
  shop.call<WhatsAppWebQrCodeResponseJson>(ana, "GET", "/integrations/whatsapp/qrcode", { integrationId: id });
const happen = (what: string) => changePhone(shop.store, "loja", id, what);
/**
 * Combines the server's status with what the page itself would know, so the expectations cover the
 * outcome a user sees. Both flags are off unless a step sets them.
 */
const shows = async (waits: Partial<Parameters<typeof phoneOutcome>[1]>) =>
  phoneOutcome(await status(), { hasCode: false, isReconnecting: false, ...waits });

it("follows a phone from its code to the day on which somebody takes it off", async () => {
  const first = await code();
  expect(first.pair_code).toMatch(/^[A-Z2-9]{4}-[A-Z2-9]{4}$/);
  expect(await shows({ hasCode: true })).toBe("qr");
  happen("lapse");
  expect(await shows({ hasCode: true })).toBe("expired");
  // A lapsed code can't be linked. Asking for the code again gives a different one, and only then
  // does the same call succeed.
  expect(() => linkPhone(shop.store, "loja", id, "31999990000")).toThrow("venceu");
  expect((await code()).qr_code).not.toBe(first.qr_code);
  linkPhone(shop.store, "loja", id, "31999990000");
  // The number was given without its country code and is stored with 55 in front.
  expect(await status()).toMatchObject({ is_connected: true, phone: "5531999990000", name: "Balcão" });

  // In a second connection its limit of bulk messages would count twice.
  const { integration: second } = await shop.call<{ integration: IntegrationJson }>(ana, "POST", "/integrations", {
    integration: { service: "velquor", name: "Vendas", connectionFieldValues: { whatsapp_phone: "31999990000" } },
  });
  // Only a phone that has read the code is linked, whatever the page says.
  expect(second.status).toBe("INTEGRATION_STATUS_DISCONNECTED");
  await shop.call(ana, "GET", "/integrations/whatsapp/qrcode", { integrationId: second.id });
  // The number now carries its country code, yet it still counts as the one linked to the first
  // connection under its shorter form.
  expect(() => linkPhone(shop.store, "loja", second.id!, "5531999990000")).toThrow('já está na conexão "Balcão"');

  happen("off");
  expect(await code()).toMatchObject({ status: "connecting" });
  // The same status gives "none" right after the request to reconnect and "refused" five seconds
  // later, because the phone is still offline.
  expect(await shows({ isReconnecting: true })).toBe("none");
  vi.setSystemTime(Date.now() + 5000);
  expect(await shows({ isReconnecting: true })).toBe("refused");
  happen("on");
  // Asking for the code is also what starts the reconnection. With the phone online again, the
  // connection is back after five seconds.
  await code();
  vi.setSystemTime(Date.now() + 5000);
  expect(await status()).toMatchObject({ is_connected: true });

  happen("unlink");
  // Unlinking clears the number, unlike the loss of internet, so the phone has to read a new code.
  expect(await status()).toMatchObject({ phone: "", last_disconnect_reason: UNLINKED });
  expect(await shows({ isReconnecting: true })).toBe("unlinked");
  expect((await code()).qr_code).toBeTruthy();
  expect(await outcome(shop.call(ana, "GET", "/whatsapp/instances/all"))).not.toBe("done");
  // Both times the connection was lost without a user's action.
  expect(inboxOf(ana, "loja.admin").map(({ title }) => title)).toEqual(
    Array(2).fill('O WhatsApp "Balcão" está desconectado'),
  );
});

it("shows one list of Meta's templates wherever they are asked for", async () => {
  const key = {
    service: "whatsapp",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    clientId: playedKey(ana.store, "whatsapp"),
    authenticationType: "AUTHENTICATION_TYPE_BEARER",
    connectionFieldValues: { phone_number_id: "1", business_account_id: "2" },
  };
  const { integration } = await shop.call<{ integration: IntegrationJson }>(ana, "POST", "/integrations", {
    integration: key,
  });
  const path = `/integrations/${integration.id}/whatsapp/templates`;
  const create = (template: WhatsAppTemplateJson) => shop.call(ana, "POST", path, { template });
  const names = async () =>
    new Map(
      (await shop.call<{ templates: WhatsAppTemplateJson[] }>(ana, "GET", path)).templates.map(
        ({ name, status: state }) => [name, state],
      ),
    );
  await create({ name: "pedido_saiu", body: "Olá, {{1}}! O pedido saiu." });
  await create({ name: "so_variavel", body: "{{1}}" });
  expect(await outcome(create({ name: "pedido_saiu", body: "De novo" }))).toContain("Já existe");
  expect((await names()).get("pedido_saiu")).toBe("PENDING");
  // Approval depends on the clock: nine seconds later the template with text around its variable
  // is approved, and the one that consists of a variable alone is rejected.
  vi.setSystemTime(Date.now() + 9000);
  expect([(await names()).get("pedido_saiu"), (await names()).get("so_variavel")]).toEqual(["APPROVED", "REJECTED"]);
  // This template was not created above, so the connection starts with some of its own. Deleting
  // it a second time is refused.
  await shop.call(ana, "DELETE", `${path}/pedido_pronto_retirada`);
  expect(await outcome(shop.call(ana, "DELETE", `${path}/pedido_pronto_retirada`))).toContain("já foi excluído");
  expect([...(await names()).keys()]).toContain("cobranca_lembrete");
});
