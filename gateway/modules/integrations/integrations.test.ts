/*
 * Runs the integration routes inside the test process, against a real store on disk and played
 * providers instead of real ones. Before each test a new store gets one organisation with two
 * users, Ana and Bia, so a test can let one of them interfere with the other. Requests go through
 * a small caller that looks up the route and runs it directly, and the helpers for creating,
 * changing and listing build on it. Where a test needs a state that no request would give, it
 * reads or writes the records in the store itself.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it } from "vitest";
import {
  IntegrationSchema,
  type FinishOAuthResponseJson,
  type IntegrationJson,
  type StartOAuthResponseJson,
  type SyncWebhooksResponseJson,
  type WebhookJson,
} from "#schema/integrations/integrations_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { accountAlias, hasOwnName } from "../../../src/modules/integrations/shared/accountNames.ts";
import { Context } from "../../core/context.ts";
import "../store/analytics.rules.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { counterOn } from "./shared/counters.ts";
import "./integrations.rules.ts";
import "./meta.rules.ts";
import "./whatsapp.rules.ts";
import { credentialsOf } from "./shared/credentials.ts";
import { accesses, playedKey, withdrawAccess } from "./shared/playedProviders.ts";
import { consent } from "./signIns.ts";

/**
 * One temporary folder serves the whole run, and each test's store gets a numbered place inside
 * it.
 */
const folder = mkdtempSync(join(tmpdir(), "orbiva-integrations-"));
const stores: Store[] = [];
/**
 * The awaited import runs once the static imports above have been evaluated, including the rules
 * files that are imported just for their effect.
 */
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;
let bia: Context;

// The number of stores opened so far names the next one, so the first test uses 0 and the second
// 1, and no test sees the records of another. A context without a user creates the organisation
// and both users, because neither user exists yet.
beforeEach(() => {
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  const system = new Context(store, { orgId: "loja" });
  system.records(OrgSchema, "").create({ name: "Loja da Ana" }, "loja");
  ana = new Context(store, { orgId: "loja", user: system.users.create({ name: "Ana" }, "ana") });
  bia = new Context(store, { orgId: "loja", user: system.users.create({ name: "Bia" }, "bia") });
});
// The stores are closed before their folder is removed, so no files in it are still open.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * No HTTP is involved: errors of a route reach the test as rejected promises, which is what the
 * rejects checks rely on. The default for who is read at each call, so it is the Ana of the
 * current test. The result type is a cast and is not checked.
 */
async function call<T = JsonObject>(verb: string, path: string, body: object = {}, who = ana): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, who)) as T;
}
const make = async (integration: IntegrationJson) =>
  (await call<{ integration: IntegrationJson }>("POST", "/integrations", { integration })).integration;
/**
 * Without paths the request has no updateMask and stands for saving the whole record: paths.length
 * is then 0, and spreading 0 adds nothing. With "name" it sends a mask of that one path.
 */
const change = async (id: string, integration: IntegrationJson, ...paths: string[]) =>
  (
    await call<{ integration: IntegrationJson }>("PUT", `/integrations/${id}`, {
      integration,
      ...(paths.length && { updateMask: { paths } }),
    })
  ).integration;
const list = async (request: object = {}) =>
  (await call<{ integrationList: IntegrationJson[] }>("POST", "/integrations/list", request)).integrationList;
/**
 * Puts the same key in both clientId and tokenInfo, so a test that looks for leaked keys covers
 * both ways in.
 */
const openAi = (key: string): IntegrationJson => ({
  service: "openai",
  name: "IA",
  authenticationType: "AUTHENTICATION_TYPE_BEARER",
  clientId: key,
  tokenInfo: { accessToken: key },
});

it("keeps a connection with a wrong key as failed, with the reason, and never answers a key", async () => {
  // The connection is stored although its key was refused, and as the first one it even becomes
  // the usual one.
  const wrong = await make(openAi("teste-openai-errada"));
  expect(wrong).toMatchObject({
    status: "INTEGRATION_STATUS_ERROR",
    isDefault: true,
    providerInfo: { category: "PROVIDER_CATEGORY_AI" },
  });
  expect(wrong.history!.at(-1)).toMatchObject({
    action: 6,
    triggeredByUserName: "Ana",
    description: expect.stringContaining("não foi aceita"),
  });

  const key = playedKey(ana.store, "openai");
  // The whole record is saved with a key that the played provider accepts, which turns the same
  // connection from failed to connected. The answer names the saved secret, while its value is
  // found through credentialsOf.
  const right = await change(wrong.id!, { ...wrong, ...openAi(key) });
  expect(right).toMatchObject({ status: "INTEGRATION_STATUS_CONNECTED", savedSecrets: ["accessToken"] });
  expect(credentialsOf(ana, right.id!)).toEqual({ accessToken: key });

  // The mask allows only the name, so the isDefault of false sent along must be ignored and the
  // connection stays the usual one.
  const renamed = await change(right.id!, { ...right, name: "IA da loja", isDefault: false }, "name");
  expect(renamed).toMatchObject({ name: "IA da loja", status: "INTEGRATION_STATUS_CONNECTED", isDefault: true });
  // The stored versions are searched as well as the list, because a key left in an older version
  // would be just as exposed as one in an answer.
  const everything = JSON.stringify([await list(), ana.records(IntegrationSchema).versions(right.id!)]);
  expect(everything).not.toContain(key);
});

it("leaves the usual connection where one works, although nobody has chosen it", async () => {
  const working = { service: "openai", name: "Antiga", status: "INTEGRATION_STATUS_CONNECTED" as const };
  // Written straight to the store, so the working connection has no isDefault. The failed newcomer
  // must not take that place, although a failed connection does take it when it is alone, as in
  // the first test.
  ana.records(IntegrationSchema).create(working, "old");
  expect((await make(openAi("teste-openai-errada"))).isDefault).toBeFalsy();
});

it("is deleted for whoever deletes it again, as after a lost answer", async () => {
  const { id } = await make(openAi("teste-openai-errada"));
  for (const _try of [1, 2]) expect(await call("DELETE", `/integrations/${id}`)).toEqual({ id });
});

it("keeps what a colleague has changed since the page was opened, when the whole record is saved", async () => {
  const one = await make({ ...openAi(playedKey(ana.store, "openai")), name: "Antiga" });
  const two = await make({ ...openAi(playedKey(ana.store, "openai")), name: "Nova" });
  // This is Ana's open page: a copy from before Bia's changes, which she saves whole further down.
  const opened = ana.records(IntegrationSchema).get(one.id!);
  // The pause keeps the copy and Bia's changes from falling into the same millisecond.
  await new Promise((resolve) => setTimeout(resolve, 5));
  const byBia = (id: string, integration: IntegrationJson, path: string) =>
    call("PUT", `/integrations/${id}`, { integration, updateMask: { paths: [path] } }, bia);
  // Making the second connection the usual one also takes that place from the first, so Bia
  // changes the first record here without naming it.
  await byBia(two.id!, { isDefault: true }, "is_default");
  await byBia(one.id!, { activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE" }, "activation_status");

  // Ana's copy still holds the old activation and the old isDefault. Only the description differs
  // from what she opened, so only that may be written; the rest must stay as Bia left it.
  expect(await change(one.id!, { ...opened, description: "Textos" })).toMatchObject({
    description: "Textos",
    isDefault: false,
    activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE",
  });
  expect(ana.records(IntegrationSchema).get(two.id!).isDefault).toBe(true);
});

it("sends a kept key to no other address", async () => {
  const made = await make(openAi(playedKey(ana.store, "openai")));
  // The record comes from an answer and so holds no key. Saving it with a new address would make
  // the gateway send the kept key there, which is refused under either name of the address field.
  // Once the key is typed again, the same move goes through.
  const moved = { ...made, connectionFieldValues: { base_url: "https://outro.example/v1" } };
  const older = { ...made, connectionFieldValues: { openaiBaseUrl: "https://outro.example/v1" } };
  for (const next of [moved, older]) await expect(change(made.id!, next)).rejects.toThrow("Digite a chave de novo");
  await expect(change(made.id!, { ...moved, ...openAi(playedKey(ana.store, "openai")) })).resolves.toMatchObject({
    connectionFieldValues: moved.connectionFieldValues,
  });
});

it("takes no key for tests into the real environment", async () => {
  const key = playedKey(ana.store, "mercadopago");
  const made = await make({
    service: "mercadopago",
    authenticationType: "AUTHENTICATION_TYPE_BEARER",
    environment: "ENVIRONMENT_TEST",
    tokenInfo: { accessToken: key },
    providerInfo: { configPayment: { publicKey: "TEST-1" } },
  });
  // Builds the move to production from the stored test connection. Left without a second argument,
  // it stands for a user who changed the environment but did not type the key again.
  const real = (publicKey: string, accessToken = ""): IntegrationJson => ({
    ...made,
    environment: "ENVIRONMENT_PRODUCTION",
    tokenInfo: { accessToken },
    providerInfo: { ...made.providerInfo, configPayment: { publicKey } },
  });
  // Three attempts separate the conditions: a new public key without the access key fails, the
  // access key with the old TEST-1 fails, and both together pass. The accepted access key is the
  // one already used for tests, so what counts here is that it was typed again.
  await expect(change(made.id!, real("APP-1"))).rejects.toThrow("Digite a do ambiente");
  await expect(change(made.id!, real("TEST-1", key))).rejects.toThrow("chave pública");
  expect((await change(made.id!, real("APP-1", key))).environment).toBe("ENVIRONMENT_PRODUCTION");
});

it("signs in once, for the user who asked, and keeps two accounts apart", async () => {
  // Plays both sides of a sign-in: the gateway starts it, then consent acts as the provider and
  // returns a code for the chosen account. The challenge is read from the address the gateway gave
  // out, and the localhost base lets URL parse that address even if it is relative.
  const signIn = async (account: string) => {
    const { authUrl, state } = await call<StartOAuthResponseJson>("POST", "/integrations/oauth/start", {
      service: "facebook",
    });
    const challenge = new URL(authUrl!, "http://localhost").searchParams.get("code_challenge")!;
    return { state: state!, code: consent(ana.store, state!, account, challenge) };
  };
  const first = await signIn("1001");
  // Bia's attempt fails without using up the sign-in, since Ana can still finish it with the same
  // state and code. Her own second attempt is refused, because by then it has ended.
  await expect(call("POST", "/integrations/oauth/finish", first, bia)).rejects.toThrow("não é desta sessão");
  const { receipt } = await call<FinishOAuthResponseJson>("POST", "/integrations/oauth/finish", first);
  // The receipt from the finished sign-in serves as the access token here, and the answer lists
  // the pages of account 1001.
  const pages = await call<{ data: { name: string }[] }>("GET", "/public/meta/me/accounts", { access_token: receipt });
  expect(pages.data.map(({ name }) => name)).toEqual(["Empório Serra Azul", "Serra Azul Eventos"]);
  await expect(call("POST", "/integrations/oauth/finish", first)).rejects.toThrow("terminou");

  const page = {
    service: "facebook",
    authenticationType: "AUTHENTICATION_TYPE_OAUTH2",
    name: "Empório",
    connectionFieldValues: { page_id: "501", page_name: "Empório", page_access_token: receipt! },
  } as const;
  // The page token goes in with the connection values but must not come back in them.
  const one = await make({ ...page, tokenInfo: { accessToken: receipt } });
  expect(one).toMatchObject({
    status: "INTEGRATION_STATUS_CONNECTED",
    connectionFieldValues: { page_id: "501", page_name: "Empório" },
  });
  expect(one.connectionFieldValues).not.toHaveProperty("page_access_token");
  // The same page 501 cannot be connected twice, and the message names the connection that already
  // has it.
  await expect(make({ ...page, tokenInfo: { accessToken: receipt } })).rejects.toThrow('já está na conexão "Empório"');
  // A second sign-in with account 1002 brings another page, 503. It does not become the usual
  // connection by itself, because the first one already is.
  const second = await call<FinishOAuthResponseJson>("POST", "/integrations/oauth/finish", await signIn("1002"));
  const other = await make({
    ...page,
    name: "Cafés",
    connectionFieldValues: { page_id: "503" },
    tokenInfo: { accessToken: second.receipt },
  });
  expect(other.isDefault).toBeFalsy();
  await change(other.id!, { ...other, isDefault: true }, "is_default");
  // The copy in one still says isDefault true, from before the second connection took over. With
  // the mask on the name that stale value is not written, and the page name follows the new name.
  const renamed = await change(one.id!, { ...one, name: "Empório Novo" }, "name");
  expect(renamed).toMatchObject({
    isDefault: false,
    connectionFieldValues: { page_id: "501", page_name: "Empório Novo" },
  });

  // Withdrawing the access of account 1001 must fail only the connection made with it. The list of
  // failed ones therefore holds just the first, while the one of account 1002 keeps working.
  withdrawAccess(ana.store, accesses(ana.store).find(({ account }) => account === "1001")!.id);
  expect(await call("POST", `/integrations/${one.id}/test`)).toMatchObject({
    success: false,
    message: expect.stringContaining("retirado"),
  });
  expect((await list({ status: "INTEGRATION_STATUS_ERROR" })).map(({ id }) => id)).toEqual([one.id]);
});

it("counts no visitors for an account that was switched off or deleted", async () => {
  const own = { service: "googleanalytics", connectionFieldValues: { measurement_id: "G-AGENCIA" } };
  const { id = "" } = await make({ ...own, name: "Agência" });
  // Asks for two counters at once: one that belongs to a connection and one that belongs to none.
  // The second must go on counting whatever happens to the first.
  const counted = () => ["G-AGENCIA", "G-DIGITADO"].map((counter) => counterOn(ana, counter));
  expect(counted()).toEqual(["G-AGENCIA", "G-DIGITADO"]);
  // Switched off, the counter comes back empty; switched on again, it returns. The order matters,
  // because the deletion below starts from an active connection.
  for (const [activationStatus, shown] of [
    ["INTEGRATION_ACTIVATION_STATUS_INACTIVE", ""],
    ["INTEGRATION_ACTIVATION_STATUS_ACTIVE", "G-AGENCIA"],
  ] as const) {
    await change(id, { activationStatus }, "activation_status");
    expect(counted()[0]).toBe(shown);
  }
  await call("DELETE", `/integrations/${id}`);
  // After the deletion the counter must stay silent, although no connection holds it any longer.
  // It is thus told apart from G-DIGITADO, which never had a connection and still counts.
  expect(counted()).toEqual(["", "G-DIGITADO"]);
});

it("keeps one id under both of its names", async () => {
  const ids = { measurement_id: "G-SERRA501", measurementId: "G-SERRA501" };
  const one = await make({
    service: "googleanalytics",
    name: "Site",
    clientId: "G-SERRA501",
    connectionFieldValues: ids,
  });
  const shop = ana.records(EcommerceSchema).create({ googleAnalyticsId: "G-SERRA501" });
  // The form sends only one of the two names of the field.
  const typed = { ...one, connectionFieldValues: { ...one.connectionFieldValues, measurement_id: "G-NOVA12345" } };
  // The old id is still sent under measurementId and clientId, so the changed name has to win over
  // the two unchanged ones. The shop's own analytics id held the same value and follows too.
  expect(await change(one.id!, typed)).toMatchObject({
    clientId: "G-NOVA12345",
    connectionFieldValues: { measurement_id: "G-NOVA12345", measurementId: "G-NOVA12345" },
  });
  expect(ana.records(EcommerceSchema).get(shop.id!).googleAnalyticsId).toBe("G-NOVA12345");
  const other = { service: "whatsapp", name: "Balcão", connectionFieldValues: { phone_number_id: "77" } };
  // One name is sent, and the id also appears under the other name and in the WhatsApp settings.
  expect(await make(other)).toMatchObject({
    connectionFieldValues: { phoneNumberId: "77" },
    providerInfo: { configWhatsapp: { phoneNumberId: "77" } },
  });
});

it("renames what the card is called after, and takes the name of a page for nobody's own", async () => {
  // The username equals the connection's name here, so the alias after the rename shows that the
  // new name is used and not the account's.
  const values = { threads_user_id: "1", username: "serraazul" };
  const threads = await make({ service: "threads", name: "@serraazul", connectionFieldValues: values });
  expect(accountAlias(await change(threads.id!, { ...threads, name: "Vitrine do Café" }, "name"))).toBe(
    "Vitrine do Café",
  );
  const page = (name: string) => ({ page_id: name, page_name: name });
  const one = await make({ service: "facebook", name: "Empório", connectionFieldValues: page("Empório") });
  // Name and page name change together when another page is chosen, so "Eventos" still counts as
  // the page's name. Only the later rename to "Loja" makes it a name of the user's own.
  const renewed = await change(one.id!, { ...one, name: "Eventos", connectionFieldValues: page("Eventos") });
  expect(hasOwnName(renewed)).toBe(false);
  expect(hasOwnName(await change(one.id!, { ...renewed, name: "Loja" }, "name"))).toBe(true);
});

it("stores a connection whose provider is silent, and finds both kinds of WhatsApp", async () => {
  // The providers stay down for the rest of the test, so the two WhatsApp connections are also
  // created without an answer from them. The first one is sent without a name and gets that of its
  // service.
  switchCounterpart(ana.store, "provedores", { mode: "down" });
  expect(
    await make({ service: "pexels", authenticationType: "AUTHENTICATION_TYPE_BEARER", clientId: "x" }),
  ).toMatchObject({ name: "Pexels", status: "INTEGRATION_STATUS_ERROR" });
  await make({ service: "velquor", name: "Balcão" });
  await make({ service: "whatsapp", name: "Oficial" });
  // Neither connection was given a channel, yet both are found by the one WhatsApp filter,
  // although they use different services.
  expect((await list({ channels: ["CHANNEL_WHATSAPP"] })).map(({ name }) => name)).toEqual(["Balcão", "Oficial"]);
});

it("registers the addresses of a page without those that a colleague has set meanwhile being lost", async () => {
  const at = (name: string) => `https://${name}.example/avisos`;
  const made = await make({
    ...openAi(playedKey(ana.store, "openai")),
    webhooks: [
      { id: "1", url: at("a") },
      { id: "2", url: at("b") },
    ],
  });
  const [a, b] = made.webhooks!;
  // Bia changes the first address and adds a third after Ana has read the list, so made.webhooks
  // is out of date from here on.
  await call(
    "PUT",
    `/integrations/${made.id}`,
    {
      integration: { ...made, webhooks: [{ ...a, url: at("bia") }, b, { id: "3", url: at("nova") }] },
    },
    bia,
  );
  // The argument read is the list as the caller last saw it, and webhooks is the list she wants
  // now. The difference between the two is her own change, which can then be applied to what is
  // stored.
  const sync = async (read: WebhookJson[], webhooks: WebhookJson[]) =>
    (await call<SyncWebhooksResponseJson>("POST", `/integrations/${made.id}/webhooks/sync`, { webhooks, read }))
      .integration!;
  const { webhooks: known = [] } = await sync(made.webhooks!, [
    a!,
    { ...b, url: at("ana") },
    { id: "3", url: at("c") },
  ]);
  // Ana left the first address alone, so Bia's stays; she changed the second, so hers is taken.
  // Both added an entry with id 3, and neither replaces the other: c and nova are both kept.
  expect(known.map(({ url }) => url)).toEqual([at("bia"), at("ana"), at("c"), at("nova")]);
  // What she removes herself stays away, the newest too.
  const left = await sync(known, [{ ...known[0], url: at("a") }]);
  expect(left.webhooks!.map(({ url }) => url)).toEqual([at("a")]);
  const added = await sync(left.webhooks!, [...left.webhooks!, { id: "2", url: at("errado") }]);
  // The address just added is part of the record she saves from, so saving without it removes it
  // again, through the ordinary change as well as through the sync.
  expect((await change(made.id!, { ...added, webhooks: left.webhooks })).webhooks).toEqual(left.webhooks);
});

it("leaves an account as it was while its provider does not answer", async () => {
  const { id = "" } = await make(openAi(playedKey(ana.store, "openai")));
  switchCounterpart(ana.store, "provedores", { mode: "down" });
  const test = () => call<{ success?: boolean; message: string }>("POST", `/integrations/${id}/test`);
  const answer = await test();
  // A missing success counts as false, since the JSON form of protobuf may leave out a field that
  // holds its default.
  expect([answer.success ?? false, answer.message]).toEqual([false, expect.stringContaining("não respondeu")]);
  // Saving the whole record while the provider is down must not mark a working connection as
  // failed. A new connection is different: in the earlier test it starts out in the error state
  // when nobody answers.
  await change(id, { ...ana.records(IntegrationSchema).get(id), name: "Outro nome" });
  expect(ana.records(IntegrationSchema).get(id).status).toBe("INTEGRATION_STATUS_CONNECTED");
});
