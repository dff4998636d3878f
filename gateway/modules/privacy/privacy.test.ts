/*
 * Runs the privacy rules through their routes, without a server: call looks up the route for a
 * verb and path and runs it on a context. Each test starts with a new store that holds one company
 * and its user Ana, so nothing carries over but the day counter. Texts are published directly
 * through publishTerm, then accepted, withdrawn and listed through the routes. Notices and mails
 * are read back from the store.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it } from "vitest";
import { OrgSchema } from "#schema/org/org_pb.js";
import type {
  CheckPendingResponseJson,
  GetAcceptancesResponseJson,
  SubscriptionResponseJson,
} from "#schema/privacy/privacy_pb.js";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import { refusesMailings, unsubscribePath } from "./shared/subscriptions.ts";
import { publishTerm } from "./shared/terms.ts";
import "./privacy.rules.ts";

/**
 * Holds one subfolder per test, named by the number of stores opened so far.
 */
const folder = mkdtempSync(join(tmpdir(), "orbiva-privacy-"));
const stores: Store[] = [];
/**
 * Loaded after the static imports, so privacy.rules.ts has already handed in its rules by the time
 * the routes are looked up.
 */
const { findRoute } = await import("../../core/routes.ts");
let store: Store;
let ana: Context;

beforeEach(() => {
  store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  const system = new Context(store, { orgId: "loja" });
  system.records(OrgSchema, "").create({ name: "Loja da Ana" }, "loja");
  ana = new Context(store, {
    orgId: "loja",
    user: system.users.create({ name: "Ana", email: "ana@loja.example" }, "ana"),
  });
});
// The stores are closed first, because their files lie in the folder that is then deleted.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * The default context is read at each call, so it is the Ana of the running test. A path without a
 * route fails at once when its result is taken apart.
 */
async function call<T = JsonObject>(verb: string, path: string, body: object = {}, context = ana): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
/**
 * Runs on through all tests, so each text is dated a day after the one before and the order of
 * versions doesn't depend on the clock.
 */
let day = 0;
const publish = (version: string, more = {}) =>
  publishTerm(
    ana,
    { slug: "termos", title: "Termos", version, content: `<p>Versão ${version}</p>`, ...more },
    new Date(2026, 0, ++day),
  );
const pending = async (requiredOnly = false) =>
  (await call<CheckPendingResponseJson>("POST", "/terms/pending", { subjectId: "ana", requiredOnly })).pendingTerms!;
/**
 * Takes a published term as well as a pending one, since both carry the slug, version and hash
 * that the rule compares.
 */
const accept = (
  { slug, version, contentHash }: { slug?: string; version?: string; contentHash?: string },
  subjectId = "ana",
) => call("POST", "/terms/accept", { subjectId, termSlug: slug, termVersion: version, contentHash, surface: "teste" });
const acceptances = async () =>
  (await call<GetAcceptancesResponseJson>("POST", "/terms/acceptances", { subjectId: "ana" })).acceptances!;

it("asks again when an accepted text has changed, and keeps proof of each version", async () => {
  publish("1");
  publish("1", { slug: "novidades", optional: true });
  expect((await pending()).map(({ slug }) => slug)).toEqual(["novidades", "termos"]);
  // The optional text is left out here. An empty acceptedVersion means that the user never
  // accepted any version.
  expect(await pending(true)).toMatchObject([{ slug: "termos", version: "1", acceptedVersion: "" }]);
  await accept((await pending(true))[0]);
  expect(await pending(true)).toEqual([]);

  const second = publish("2", { changes: "Novo prazo" });
  expect(await pending(true)).toMatchObject([{ version: "2", acceptedVersion: "1", changes: "Novo prazo" }]);
  await accept(second);
  // Accepting the same version twice leaves one record: two are listed below, one per version and
  // the newest first.
  await accept(second);
  expect(await acceptances()).toMatchObject([
    { termVersion: "2", contentHash: second.contentHash },
    { termVersion: "1" },
  ]);
});

it("takes no acceptance of an outdated or altered text, nor in the name of another", async () => {
  const first = publish("1");
  const second = publish("2");
  // Version 1 is outdated once 2 is out. The next case has the right version with the hash of the
  // old text, so the hash must be checked by itself.
  await expect(accept(first)).rejects.toThrow("mudou");
  await expect(accept({ ...second, contentHash: first.contentHash })).rejects.toThrow("mudou");
  await expect(accept(second, "bia")).rejects.toThrow("próprios termos");
  // publishTerm throws directly instead of returning a promise, hence the function around it and
  // no rejects.
  expect(() => publish("2")).toThrow("já foi publicada");
});

it("lets people withdraw what they were free to accept", async () => {
  await accept(publish("1"));
  await accept(publish("1", { slug: "novidades", optional: true }));
  const revoke = (termSlug: string) => call("POST", "/terms/revoke", { subjectId: "ana", termSlug });
  await expect(revoke("termos")).rejects.toThrow("Sem estes termos");
  await revoke("novidades");
  // Once withdrawn, the term is pending again, as if never accepted, yet its record is still there
  // with the time of withdrawal.
  expect(await pending()).toMatchObject([{ slug: "novidades", optional: true }]);
  expect((await acceptances()).find(({ termSlug }) => termSlug === "novidades")!.revokedAt).toMatch(/^20/);
});

it("hands a privacy request to the maker and confirms it by e-mail", async () => {
  const maker = new Context(store, { orgId: MAKER });
  // Somebody must be an active member of the maker's company, or the notice would have no inbox to
  // be found in.
  const { id } = maker.users.create({
    name: "Encarregado",
    orgs: { [MAKER]: { orgId: MAKER, status: "USER_STATUS_ACTIVE" } },
  });
  const { protocol } = await call("POST", "/terms/notify-privacy", {
    requestType: "exclusao",
    description: "Meu telefone antigo",
  });
  // The protocol and address form one line and the description the next. The same protocol must be
  // in the mail's subject, so that both sides speak of one request.
  expect(inboxOf(maker, id!)).toMatchObject([
    { body: expect.stringContaining(`${protocol}, ana@loja.example\nMeu telefone antigo`) },
  ]);
  expect(mailsTo(store, "ana@loja.example")[0].subject).toContain(protocol);
  await expect(call("POST", "/terms/notify-privacy", { requestType: "x" })).rejects.toThrow("Escolha");
});

it("lets the reader of a mailing leave and come back with the link alone", async () => {
  // The space and capitals show that the address is brought to one form before it is kept: the
  // checks below use the plain spelling.
  const token = new URLSearchParams(unsubscribePath(ana, " Joana@Correio.example").split("?")[1]).get("token");
  // This context has neither company nor user, so whatever the page shows must come from the
  // token.
  const visitor = new Context(store);
  const change = (subscribed: boolean) =>
    call<SubscriptionResponseJson>("POST", `/public/subscriptions/${token}`, { subscribed, reason: "muitos" }, visitor);
  // Only the first two letters before the @ are shown, so the page doesn't give away the whole
  // address to whoever has the link.
  expect(await call("GET", `/public/subscriptions/${token}`, {}, visitor)).toEqual({
    subscription: { email: "jo…@correio.example", companyName: "Loja da Ana", subscribed: true },
  });
  expect((await change(false)).subscription!.subscribed).toBe(false);
  expect(refusesMailings(ana, "joana@correio.example")).toBe(true);
  await change(true);
  expect(refusesMailings(ana, "joana@correio.example")).toBe(false);
  await expect(call("GET", "/public/subscriptions/abc", {}, visitor)).rejects.toThrow("não vale mais");
});
