/*
 * Checks how leads become people and deals, whether they come from a webhook or from prospecting.
 * Each test gets a fresh store with one organisation, one user and one funnel, and the helpers
 * read that state through the shared `ana` context. Requests mostly go straight to the route that
 * `findRoute` gives, without HTTP; the signature test also starts a real server. Webhook posts use
 * a context with neither user nor organisation, so the address alone must lead to the right place.
 * Expectations are then read back from people, deals and the webhook's counters.
 */
import { createHmac } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it, vi } from "vitest";
import type { LeadWebhookJson } from "#schema/crm_leadwebhook/crm_leadwebhook_pb.js";
import { PipelineSchema } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import type {
  ProspectJson,
  RevealPersonResponseJson,
  SaveAsLeadsResponseJson,
} from "#schema/crm_prospect/crm_prospect_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import type { Readers } from "../../core/readers.ts";
import { makeServer } from "../../core/server.ts";
import { Store } from "../../core/store.ts";
import { closeDeal, DEAL, messages } from "./shared/deals.ts";
import "./pipelines.rules.ts";
import "./prospects.rules.ts";
import "./webhooks.rules.ts";

/**
 * One temporary folder holds the stores of all tests, each in a subfolder of its own.
 */
const folder = mkdtempSync(join(tmpdir(), "orbiva-leads-"));
/**
 * The length of this list names the next subfolder, so no test sees the data of another. The list
 * also lets `afterAll` close every store.
 */
const stores: Store[] = [];
/**
 * Runs after the static imports, so the three rules files, imported only for their effect, have
 * made their `rule` calls by then.
 */
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;

// The organisation and the user are created by contexts that belong to no organisation, because
// the context of `ana` needs both. The funnel has the single stage "a", where the tests expect new
// deals.
beforeEach(() => {
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  new Context(store).records(OrgSchema, "").create({ name: "Loja", status: "STATUS_ACTIVE" }, "loja");
  ana = new Context(store, { orgId: "loja", user: new Context(store).users.create({ name: "Ana" }, "ana") });
  ana.records(PipelineSchema).create({ name: "Vendas", stages: [{ id: "a", name: "Novo" }] }, "vendas");
});
afterAll(() => {
  // The stores are closed before the folder that holds their files is removed.
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Refusals reach the test as rejected promises, not as HTTP statuses, which is why the tests match
 * on message text. An unknown path fails at once when the missing route is destructured.
 */
async function call<T>(verb: string, path: string, body: object = {}, context = ana): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
const deals = () => messages(ana).list({ match: { type: DEAL } });
const people = () => ana.records(PersonSchema).list();

/**
 * Creates the webhook through the API, as the user would, and returns it with a function that
 * posts to its address.
 */
async function webhook(secret = "") {
  const { webhook: made } = await call<{ webhook: LeadWebhookJson }>("POST", "/crm/lead-webhooks", {
    webhook: { name: "Site", pipelineId: "vendas", active: true, secret },
  });
  // The endpoint is a full URL, while `findRoute` takes paths without the "/api" prefix.
  const path = new URL(made.endpoint!).pathname.replace("/api", "");
  // The context carries the raw text of the body beside the parsed object, since a signature is
  // computed over the text.
  const post = (body: object, signature = "") =>
    call("POST", path, body, new Context(ana.store, { rawBody: JSON.stringify(body), signature }));
  return { made, post };
}

it("takes a lead once, however often it is posted", async () => {
  const { made, post } = await webhook();
  const lead = { lead_id: "7", name: "Bia", email: "bia@x.example", phone: "31988887777" };
  expect(await post(lead)).toEqual({ received: true, duplicate: false });
  expect(await post(lead)).toEqual({ received: true, duplicate: true });
  // The same person again, by another form: one open deal is enough, and it says what she wants.
  await post({ lead_id: "8", name: "Beatriz", phone: "+55 (31) 98888-7777", message: "Quero dez" });
  // The third post is matched by telephone although it is written with country code and
  // punctuation. The first name stays: "Beatriz" does not replace "Bia".
  expect(people()).toMatchObject([
    { name: "Bia", tags: [{ value: "lead" }], contacts: [{ email: "bia@x.example", phone: "31988887777" }] },
  ]);
  expect(deals()).toMatchObject([
    {
      title: "Bia",
      dealData: { stageId: "a", personId: people()[0].id },
      interactions: [{ content: expect.stringContaining("Quero dez") }],
    },
  ]);
  // Three posts count as 2, because the repeated one is not counted as received.
  expect((await call<{ webhook: LeadWebhookJson }>("GET", `/crm/lead-webhooks/${made.id}`)).webhook).toMatchObject({
    receivedCount: 2,
    name: "Site",
  });
});

// A shared telephone alone is not enough to join two people. "Paulo Reis" differs from "Marta
// Reis" in name and e-mail and becomes a new person, while "Marta" agrees with the registered name
// and stays the same person despite her new e-mail.
it("takes who shares a telephone with a customer for somebody else, if he has another name and e-mail", async () => {
  ana.records(PersonSchema).create({ name: "Marta Reis", contacts: [{ phone: "31988887777" }] }, "marta");
  const { post } = await webhook();
  await post({ name: "Paulo Reis", email: "paulo@x.example", phone: "31988887777" });
  await post({ name: "Marta", email: "marta@x.example", phone: "31988887777" });
  expect(deals().map(({ dealData }) => dealData?.personName)).toEqual(["Marta Reis", "Paulo Reis"]);
  // Who gives the telephone alone is found by his name; a stranger's name stands in the note at least.
  await post({ name: "Paulo", phone: "31988887777" });
  // Nobody with this telephone is called Zélia, so her name must at least survive in a note on one
  // of the two deals.
  await post({ name: "Zélia", phone: "31988887777" });
  const notes = deals().map(({ interactions = [] }) => interactions.map(({ content }) => content));
  expect(notes.flat().filter((text) => text?.includes("Zélia"))).toHaveLength(1);
  // One note in each deal: Paulo's post went to his own deal, Zélia's to the other, and no third
  // deal was opened.
  expect(notes.map((list) => list.length)).toEqual([1, 1]);
});

// The e-mail is matched without regard to capitals, and the deal keeps the spelling of the
// register. The person stays the company; only `contactEmail` tells which contact wrote.
it("knows which of a company's contacts has asked", async () => {
  const contacts = ["compras", "renata"].map((name) => ({ name, email: `${name}@hotel.example` }));
  ana.records(PersonSchema).create({ name: "Hotel", contacts });
  await (await webhook()).post({ name: "Renata", email: "Renata@hotel.example" });
  expect(deals()).toMatchObject([{ dealData: { personName: "Hotel", contactEmail: "renata@hotel.example" } }]);
});

it("loses no lead when its funnel has no stages left", async () => {
  const { post } = await webhook();
  // Emptying the funnel is allowed here because no open deal stands in its stage. The webhook
  // still points to it, so the lead has to go to the other funnel.
  await call("PUT", "/crm/pipelines/vendas", { pipeline: { name: "Vendas", stages: [] } });
  ana.records(PipelineSchema).create({ name: "Outro", stages: [{ id: "b", name: "Novo" }] }, "outro");
  await post({ name: "Bia", email: "bia@x.example" });
  expect(deals()).toMatchObject([{ dealData: { pipelineId: "outro" } }]);
});

it("takes nothing at an address that was renewed", async () => {
  const { made, post } = await webhook();
  const { id, endpoint } = made;
  // Sends the old endpoint every time, as a repeated click would. The second call must return the
  // address made by the first, not renew it again.
  const renew = () => call<{ webhook: LeadWebhookJson }>("POST", `/crm/lead-webhooks/${id}/address`, { endpoint });
  const { webhook: renewed } = await renew();
  expect(renewed.endpoint).not.toBe(endpoint);
  expect((await renew()).webhook.endpoint).toBe(renewed.endpoint);
  await expect(post({ name: "Bia", email: "bia@x.example" })).rejects.toThrow("não vale mais");
});

// The id "contato" belongs to the form and not to the lead, so it comes with different people. Rui
// must therefore not pass for a duplicate of Bia.
it("takes the same form again once nobody repeats it any more, whatever id the form has", async () => {
  const { post, made } = await webhook();
  const lead = { id: "contato", name: "Bia", email: "bia@x.example" };
  await post(lead);
  await post({ ...lead, name: "Rui", email: "rui@x.example" });
  // The array is evaluated from left to right: the people are counted before the lead is posted
  // again.
  expect([people().length, await post(lead)]).toEqual([2, { received: true, duplicate: true }]);
  // With Bia's deal closed, her next accepted lead has to open a new one instead of adding a note.
  closeDeal(ana, deals().find(({ title }) => title === "Bia")!.id!, { outcome: "DEAL_OUTCOME_CONCLUDED" });
  // Only `Date` is faked, so real timers and asynchronous work go on. Four days later the same
  // content no longer counts as a repetition.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 4 * 86_400_000 });
  try {
    expect(await post(lead)).toEqual({ received: true, duplicate: false });
  } finally {
    // Restores the clock even if the expectation fails, or later tests would run with the false
    // date.
    vi.useRealTimers();
  }
  // Bia's closed deal, Rui's deal and Bia's new one.
  expect(deals()).toHaveLength(3);
  await expect(post({ cor: "azul" })).rejects.toThrow("sem nome");
  // Two obstacles to deletion are met in turn: first the open deals, then, once all are closed,
  // the active webhook that still feeds the funnel.
  await expect(call("DELETE", "/crm/pipelines/vendas")).rejects.toThrow("oportunidades abertas");
  for (const { id = "" } of deals()) closeDeal(ana, id, { outcome: "DEAL_OUTCOME_CONCLUDED" });
  await expect(call("DELETE", "/crm/pipelines/vendas")).rejects.toThrow('leads de "Site"');
  // Bia, Rui and Bia again make 3; the duplicate is not counted, and the post without a name is
  // the one refused.
  expect((await call<{ webhook: LeadWebhookJson }>("GET", `/crm/lead-webhooks/${made.id}`)).webhook).toMatchObject({
    receivedCount: 3,
    refusedCount: 1,
  });
});

// The lead is matched by its CPF, written with punctuation here and without it in the register. An
// outsider who knows the number must not change the person's contacts, so the new e-mail goes into
// the deal's text, or into a note if a deal is open already.
it("leaves the addresses of people whom the register knows to the staff", async () => {
  const { post } = await webhook();
  ana.records(PersonSchema).create({ name: "Carla", cpfCnpj: "52998224725" });
  const lead = { name: "x", cpf: "529.982.247-25", email: "outro@x.example" };
  await post(lead);
  expect([people()[0].contacts, people().length]).toEqual([[], 1]);
  expect(deals()).toMatchObject([{ content: expect.stringContaining("outro@x.example") }]);
  // Her deal is open already.
  await post({ ...lead, email: "mais.um@x.example" });
  expect(deals()).toMatchObject([{ interactions: [{ content: expect.stringContaining("mais.um@x.example") }] }]);
});

it("takes only what is signed, where there is a secret that is never told", async () => {
  const { made, post } = await webhook("segredo");
  expect(made).toMatchObject({ hasSecret: true });
  expect(made.secret ?? "").toBe("");
  const lead = { name: "Bia", email: "bia@x.example" };
  // No signature, one that is too short, and one of the right length with wrong digits.
  for (const signature of ["", "sha256=00", `sha256=${"0".repeat(64)}`])
    await expect(post(lead, signature)).rejects.toThrow("assinatura");
  // Refused posts leave neither a person nor a deal behind.
  expect([people(), deals()]).toEqual([[], []]);
  // A save without the secret keeps it.
  await call("PUT", `/crm/lead-webhooks/${made.id}`, { webhook: { ...made, name: "Anúncios" } });
  await expect(post(lead)).rejects.toThrow("assinatura");
  // Real HTTP calls, as providers send them.
  const { server, serve, close } = makeServer();
  // The webhook route needs neither files nor readers, so both are given empty.
  serve({ store: ana.store, findRoute, serveFile: () => undefined, readers: {} as Readers });
  // Port 0 lets the system choose a free port, which is read back from the server afterwards.
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const { port } = server.address() as AddressInfo;
  // The text is made once, since the very bytes that are signed must be the ones sent.
  const body = JSON.stringify({ ...lead, name: "Túlio" });
  // Signs with the given secret and sends the bare hex digest, without the "sha256=" prefix used
  // above.
  const send = (secret: string, query = "") =>
    fetch(`http://127.0.0.1:${port}${new URL(made.endpoint!).pathname}${query}`, {
      method: "POST",
      body,
      headers: {
        "Content-Type": "application/json",
        "X-Signature": createHmac("sha256", secret).update(body).digest("hex"),
      },
    });
  expect([(await send("outro")).status, (await send("segredo")).status]).toEqual([401, 200]);
  // The signature covers the body: what stands in the address changes nothing of it.
  expect(await (await send("segredo", "?lead_id=novo&name=Outro")).json()).toEqual({ received: true, duplicate: true });
  await close(Promise.resolve());
  // The name in the query made no second person, just as its `lead_id` did not turn the repeated
  // body into a new lead.
  expect(people()).toMatchObject([{ name: "Túlio" }]);
});

it("saves companies as leads, names those that fail, and makes nothing twice", async () => {
  const { prospects } = await call<{ prospects: ProspectJson[] }>("POST", "/prospects/search", {
    state: "mg",
    porte: "ME",
  });
  expect(prospects.every(({ state }) => state === "MG")).toBe(true);
  await expect(call("POST", "/prospects/search", { name: " " })).rejects.toThrow("Preencha ao menos um filtro");
  // The fourth row has neither name nor company, so it fails in every call while its neighbours
  // are saved.
  const rows = [...prospects.slice(0, 3), { id: "x" }];
  const save = (pipelineId = "vendas") =>
    call<SaveAsLeadsResponseJson>("POST", "/prospects/leads", {
      prospects: rows,
      createDeal: true,
      pipelineId,
      expectedValue: 500,
    });
  // With an unknown funnel all four rows fail. The person of each row is undone together with its
  // failed deal, so the register stays empty.
  expect(await save("gone")).toMatchObject({ savedCount: 0, errors: [{}, {}, {}, { id: "x" }] });
  expect(people()).toHaveLength(0);
  expect(await save()).toMatchObject({ savedCount: 3, skippedCount: 0, dealsCreatedCount: 3, errors: [{ id: "x" }] });
  // The retry finds the three people again: they are skipped, and their open deals are not
  // doubled.
  expect(await save()).toMatchObject({ savedCount: 0, skippedCount: 3, dealsCreatedCount: 0 });
  expect(deals()).toHaveLength(3);
});

// The CNPJ tells the two apart, although e-mail and telephone are the same. The names are sorted
// so that the test does not depend on the order of the deals.
it("two companies that name one accountant are two leads", async () => {
  const shared = { email: "contador@x.example", phone: "31988887777" };
  const [one, other] = [
    { companyName: "Padaria Um Ltda", cnpj: "11222333000181", ...shared },
    { companyName: "Mercado Dois Ltda", cnpj: "12345678000195", ...shared },
  ];
  await call("POST", "/prospects/leads", { prospects: [one, other], createDeal: true, pipelineId: "vendas" });
  expect(people()).toHaveLength(2);
  expect(
    deals()
      .map(({ dealData }) => dealData?.personName)
      .toSorted(),
  ).toEqual(["Mercado Dois Ltda", "Padaria Um Ltda"]);
});

it("keeps everybody whose contact was revealed, once", async () => {
  const { prospects } = await call<{ prospects: ProspectJson[] }>("POST", "/prospects/search", { porte: "EPP" });
  const [row] = prospects;
  const isadora = { name: "Isadora Matos", email: "isadora@x.example", phone: "31988887777" };
  // "Ana" comes without e-mail or telephone, so she must not appear among the saved contacts.
  const save = (revealed: object[]) =>
    call("POST", "/prospects/leads", { prospects: [{ ...row, people: [{ name: "Ana" }, ...revealed] }] });
  await save([isadora]);
  const hugo = { name: "Hugo Leal", email: "hugo@x.example" };
  await save([isadora, hugo]);
  await save([hugo]);
  // Three saves of the same company end in one person, with each revealed contact once and in
  // order of arrival.
  expect(people()).toMatchObject([{ contacts: [isadora, hugo] }]);
});

it("reveals contacts of two people in three, once the source is connected", async () => {
  const { prospects } = await call<{ prospects: ProspectJson[] }>("POST", "/prospects/search", { porte: "EPP" });
  const reveal = ({ name, companyName }: ProspectJson) =>
    call<RevealPersonResponseJson>("POST", "/prospects/reveal", { name, companyName });
  await expect(reveal(prospects[0])).rejects.toThrow("Conecte a fonte");
  await call("PUT", "/prospects/source", { account: "Teste", key: "abc" });
  // An unknown contact gives an answer without `person`, which counts as not found. The bounds
  // below leave room around the expected two thirds, as the share in a limited sample is not
  // exact.
  const found =
    (await Promise.all(prospects.map(reveal))).filter(({ person }) => person?.email).length / prospects.length;
  expect(found).toBeGreaterThan(0.5);
  expect(found).toBeLessThan(0.85);
});
