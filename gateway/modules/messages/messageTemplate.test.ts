/*
 * Tests message templates through their real routes and a real store on disk, without a server.
 * Before each test a new store gets a company, one connected official WhatsApp account and the
 * user in whose name the calls run. Changes go through the routes, while templateNow shows what
 * would really be sent, so the tests compare the saved state with its effect. Meta's review
 * depends on time, so tests move a faked clock forward instead of waiting.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type {
  ListMetaTemplatesResponseJson,
  ListResponseJson,
  MessageTemplateJson,
  PreviewResponseJson,
} from "#schema/message_template/message_template_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import { templateNow, wordsBy } from "./shared/chosenTemplate.ts";
import { followReviews } from "./messageTemplate.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-templates-"));
/**
 * Its length names the next store's folder, so no test sees the data of another. The stores stay
 * open until the end and are closed before the folder is deleted.
 */
const stores: Store[] = [];
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;

beforeEach(() => {
  // Only Date is faked. Real timers and promises go on working, and a test moves the review on by
  // setting the time.
  vi.useFakeTimers({ toFake: ["Date"] });
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  // A context without a user sets up the company, the account and the user; the calls under test
  // then run as that user.
  const system = new Context(store, { orgId: "loja" });
  // The ampersand in the name matters: the last test uses it to tell escaped text from plain text.
  system.records(OrgSchema, "").create({ name: "Loja & Cia" }, "loja");
  const account = {
    status: "INTEGRATION_STATUS_CONNECTED",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    name: "Oficial",
  } as const;
  system.records(IntegrationSchema).create(account, "oficial");
  ana = new Context(store, { orgId: "loja", user: system.users.create({ name: "Ana" }, "ana") });
});
afterEach(() => vi.useRealTimers());
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Looks up the route as a request would and runs it directly, so errors arrive as rejected
 * promises with their message.
 */
async function call<T = JsonObject>(verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, `/message/templates${path}`)!;
  return (await route.run(body as JsonObject, parameters, ana)) as T;
}
type Answer = { messageTemplate: MessageTemplateJson };

const ready = { eventType: "vendas.pedido.pronto", channel: "CHANNEL_WHATSAPP" };
/**
 * Gives name and origin of what is in use: true as the second value means the system's text, false
 * the company's own.
 */
const inUse = async (use: object = ready) =>
  (await call<ListResponseJson>("POST", "/list", use))
    .messageTemplateList!.filter(({ isDefault }) => isDefault)
    .map(({ name, systemDefault }) => [name, systemDefault]);
/**
 * The given fields come last, so a test can override event, channel or content and gets a valid
 * template from the rest.
 */
const create = async (template: MessageTemplateJson) =>
  (await call<Answer>("POST", "", { messageTemplate: { ...ready, content: "Está pronto", ...template } }))
    .messageTemplate;

it("sends one text for each event and channel: the company's latest choice, else the system's", async () => {
  expect(await inUse()).toEqual([["Pedido pronto", true]]);
  const first = await create({ name: "Primeiro", isDefault: true });
  const second = await create({ name: "Segundo", isDefault: true });
  // Creating the second one in use retires the first, with no separate call.
  expect(await inUse()).toEqual([["Segundo", false]]);
  await call("POST", "/set-default", { id: first.id });
  expect(await inUse()).toEqual([["Primeiro", false]]);
  await call("DELETE", `/${first.id}`);
  // The system's text steps in after the deletion. "Segundo" was retired earlier and does not come
  // back by itself.
  expect(await inUse()).toEqual([["Pedido pronto", true]]);
  // Puts an own template in use again, so that choosing the system's text below has something to
  // retire.
  await call("POST", "/set-default", { id: second.id });
  const [system] = (await call<ListResponseJson>("POST", "/list", ready)).messageTemplateList!.filter(
    ({ systemDefault }) => systemDefault,
  );
  await call("POST", "/set-default", { id: system.id });
  expect(await inUse()).toEqual([["Pedido pronto", true]]);
  await expect(call("PUT", "", { id: system.id, messageTemplate: system })).rejects.toThrow("não muda");
  await expect(call("DELETE", `/${system.id}`)).rejects.toThrow("não pode ser excluído");
});

it("puts no text in use whose fields customers would read by their names", async () => {
  const foreign = { name: "Copiado", content: "Olá, {{nome}}! {{contrato.numero}}" };
  await expect(create({ ...foreign, isDefault: true })).rejects.toThrow("{{nome}}");
  // The same text can be saved as long as it is not in use; the refusal comes when it is chosen.
  const { id } = await create(foreign);
  await expect(call("POST", "/set-default", { id })).rejects.toThrow("{{nome}}");
  // Should such a text be sent all the same, unknown fields come out empty, so the customer does
  // not see their names.
  expect(wordsBy(foreign, "CHANNEL_SMS", { "cliente.nome": "Rita" }).content).toBe("Olá, ! ");
});

it("goes on with the approved text of an official template until Meta approves the changed one, though nobody looks", async () => {
  const official = { ...ready, channel: "CHANNEL_WHATSAPP_OFFICIAL" };
  const made = await create({
    ...official,
    name: "Retirada",
    content: "Olá, {{cliente.nome}}! Está pronto.",
    isDefault: true,
  });
  // isDefault was asked for, but without approval the template is saved as not in use.
  expect(await inUse(official)).toEqual([]);
  await expect(call("POST", "/whatsapp-official/submit", { id: made.id })).rejects.toThrow("conta de envio");
  await call("PUT", "/integration", { ...official, integrationId: "oficial" });
  await call("POST", "/whatsapp-official/submit", { id: made.id });
  await expect(call("POST", "/set-default", { id: made.id })).rejects.toThrow("aprovado");

  const sync = async () =>
    (await call<ListResponseJson>("POST", "/whatsapp-official/sync", { ids: [made.id] })).messageTemplateList![0];
  // No time has passed since the submission, so the review is still open. A minute later the same
  // call stores the decision.
  expect((await sync()).whatsappOfficial?.status).toBe("PENDING");
  vi.setSystemTime(Date.now() + 60_000);
  expect((await sync()).whatsappOfficial).toMatchObject({ status: "APPROVED", approved: true });
  await call("POST", "/set-default", { id: made.id });
  expect(await inUse(official)).toEqual([["Retirada", false]]);

  const changed = { ...(await sync()), content: "{{cliente.nome}}, está pronto." };
  // The client claims APPROVED for a changed text. The answer must show status "" with approved
  // still true: the new text awaits a review and the former one stays in use.
  const { messageTemplate } = await call<Answer>("PUT", "", {
    id: made.id,
    messageTemplate: { ...changed, whatsappOfficial: { status: "APPROVED" } },
  });
  expect(messageTemplate).toMatchObject({ isDefault: true, whatsappOfficial: { status: "", approved: true } });
  const goesOut = () =>
    templateNow(ana, official as typeof official & { channel: "CHANNEL_WHATSAPP_OFFICIAL" }).content;
  // Returns what goes out during the review and after it. followReviews is called directly in
  // place of the job that runs each minute, so nobody has to ask for the state.
  const submit = async () => {
    await call("POST", "/whatsapp-official/submit", { id: made.id });
    const before = goesOut();
    vi.setSystemTime(Date.now() + 60_000);
    followReviews(ana);
    return [before, goesOut()];
  };
  const former = "Olá, {{cliente.nome}}! Está pronto.";
  // The changed text begins with a variable and is rejected, so the former text goes out both
  // before and after the decision.
  expect(await submit()).toEqual([former, former]);
  expect((await sync()).whatsappOfficial).toMatchObject({
    status: "REJECTED",
    rejectedReason: expect.stringContaining("variável"),
  });
  const content = "Oi, {{cliente.nome}}! Pode vir buscar.";
  await call("PUT", "", { id: made.id, messageTemplate: { ...(await sync()), content } });
  // This text passes. The former one goes out while the review runs and the new one right after
  // it.
  expect(await submit()).toEqual([former, content]);
});

it("sends an official template only by accounts that have its approval", async () => {
  const official = { ...ready, channel: "CHANNEL_WHATSAPP_OFFICIAL" } as const;
  const accounts = ana.records(IntegrationSchema);
  // Two accounts share the business account "matriz" and a third belongs to "filial". Approval
  // counts for the business account, so the submission through "oficial" covers "balcao" as well.
  const at = (business_account_id: string) => ({
    ...accounts.get("oficial"),
    connectionFieldValues: { business_account_id },
  });
  accounts.update("oficial", at("matriz"));
  accounts.create(at("matriz"), "balcao");
  accounts.create(at("filial"), "filial");
  const { id } = await create({ ...official, name: "Retirada", content: "Olá, {{cliente.nome}}! Está pronto." });
  await call("PUT", "/integration", { ...official, integrationId: "oficial" });
  await call("POST", "/whatsapp-official/submit", { id });
  vi.setSystemTime(Date.now() + 60_000);
  await call("POST", "/whatsapp-official/sync", { ids: [id] });
  const places = ["oficial", "balcao", "filial"];
  const shown = await Promise.all(
    places.map(async (integrationId) => {
      const { templates = [] } = await call<ListMetaTemplatesResponseJson>("POST", "/whatsapp-official/list", {
        integrationId,
      });
      return templates.some(({ name }) => name === "retirada");
    }),
  );
  // Functions instead of results, because the third one throws and the error has to arise within
  // expect.
  const sent = places.map((integrationId) => () => templateNow(ana, { ...official, integrationId }));
  expect(shown).toEqual([true, true, false]);
  expect([sent[0]!().id, sent[1]!().id]).toEqual([id, id]);
  expect(sent[2]).toThrow("não há um para esta mensagem");

  // What names no account goes by the usual one of those that work.
  await call("PUT", "/integration", { ...official, integrationId: "" });
  // With no account chosen for the event, the one marked as default sends, as long as it is
  // connected. Once "balcao" is disconnected, "oficial" takes over.
  accounts.update("balcao", { ...accounts.get("balcao"), isDefault: true });
  expect(templateNow(ana, official).integrationId).toBe("balcao");
  accounts.update("balcao", { ...accounts.get("balcao"), status: "INTEGRATION_STATUS_DISCONNECTED" });
  expect(templateNow(ana, official).integrationId).toBe("oficial");
  // As a text for other numbers it has nothing to do with that account any more.
  const { messageTemplate } = await call<Answer>("GET", `/${id}`);
  // The change of channel drops the approval data, so the text can go into use at once.
  await call("PUT", `/${id}`, {
    messageTemplate: { ...messageTemplate, channel: "CHANNEL_WHATSAPP", isDefault: true },
  });
  // The account chosen for the official channel does not follow the template, and no ordinary
  // WhatsApp account exists in this store.
  expect(templateNow(ana, ready as typeof official)).toMatchObject({ id, integrationId: undefined });
});

it("sends by the usual account once the one chosen for an event was deleted, such as to connect the phone anew", async () => {
  const accounts = ana.records(IntegrationSchema);
  const phone = { name: "Balcão", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" } as const;
  const { id = "" } = accounts.create(phone);
  await call("PUT", "/integration", { ...ready, integrationId: id });
  const sender = () => templateNow(ana, { ...ready, channel: "CHANNEL_WHATSAPP" }).integrationId;
  expect(sender()).toBe(id);
  accounts.remove(id);
  // The only other account in this store is of the official channel, so none is left to name. The
  // deleted id must not be returned.
  expect(sender()).toBeFalsy();
});

it("imports a template of the account with a variable for each parameter", async () => {
  const request = {
    eventType: "vendas.pedido.pronto",
    integrationId: "oficial",
    metaId: "meta-1001",
    bodyParams: ["{{cliente.nome}}"],
    buttonParams: ["", "{{pedido.link}}"],
  };
  // The text has two parameters and the request names one variable. The buttons are in order: the
  // first takes no parameter, so its empty entry is accepted.
  await expect(call("POST", "/whatsapp-official/import", request)).rejects.toThrow("cada parâmetro");
  const bodyParams = ["{{cliente.nome}}", "{{pedido.numero}}"];
  const { messageTemplate } = await call<Answer>("POST", "/whatsapp-official/import", { ...request, bodyParams });
  expect(messageTemplate).toMatchObject({
    content: expect.stringMatching(/^Olá, {{cliente.nome}}! O pedido {{pedido.numero}} está/),
    whatsappOfficial: { status: "APPROVED" },
  });
  // Picked by its id with an empty event, since the imported template was never put in use.
  const isSent = templateNow(ana, { eventType: "", channel: "CHANNEL_WHATSAPP_OFFICIAL", id: messageTemplate.id });
  // The buttons follow the text as lines of their own, with the chosen variable for the link.
  // slice(1) leaves out the body, which is one line.
  expect(isSent.content!.split("\n").slice(1)).toEqual(["▸ Falar com a loja", "▸ Ver pedido: {{pedido.link}}"]);
});

it("shows and tests a template with the company's own name, written as text", async () => {
  const mail = {
    ...ready,
    channel: "CHANNEL_EMAIL",
    subject: "{{empresa.nome}}",
    content: "<p>{{empresa.nome}}, {{pedido.numero}}, {{nada}}</p>",
  };
  // The company's name is escaped in the HTML only. 1284 is the example for the order number, and
  // the unknown {{nada}} stays visible, unlike in a message really sent.
  expect(await call<PreviewResponseJson>("POST", "/preview", mail)).toEqual({
    subject: "Loja & Cia",
    html: "<p>Loja &#38; Cia, 1284, {{nada}}</p>",
    text: "Loja & Cia, 1284, {{nada}}",
  });
  // "ana" is no e-mail address, so the sending refuses it. The same draft goes through with a
  // proper address, which shows that the recipient was the cause.
  await expect(call("POST", "/send-test", { messageTemplate: mail, to: "ana" })).rejects.toThrow("não existe");
  await call("POST", "/send-test", { messageTemplate: mail, to: "ana@x.example" });
  expect(mailsTo(ana.store, "ana@x.example")).toMatchObject([{ subject: "Loja & Cia" }]);
});
