/*
 * Runs the consents composable, the privacy service and the grace-period rules against a test
 * server, so real requests are built and real answers read. beforeEach fills `answers`, starts the
 * server, points the settings at it and signs a person in; only then can a test call load(). A
 * test changes `answers` midway to make a request fail or succeed, and reads `server.requests` to
 * see what was sent.
 */
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { $alert } from "@/core/dialogs";
import { settings } from "@/core/settings";
import { useAppStore } from "@/core/stores/app";
import { startTestServer, type TestAnswer } from "@/core/services/testServer";
import { PrivacyService } from "./PrivacyService";
import { deadlineOf, isOverdue, mayRemind } from "./reacceptance";
import { useConsents } from "./useConsents";

// Nothing opens on screen: $alert is a spy, which the test of an unavailable text asks for its
// arguments.
vi.mock("@/core/dialogs", () => ({ $alert: vi.fn() }));

let server: Awaited<ReturnType<typeof startTestServer>>;
let answers: Record<string, TestAnswer>;

const accepted = { id: "1", termSlug: "termos", termVersion: "1" };
beforeEach(async () => {
  vi.stubGlobal("sessionStorage", { setItem() {}, removeItem() {} });
  answers = {
    "/api/terms/pending": { body: { pendingTerms: [{ slug: "politica", version: "2", contentHash: "h" }] } },
    "/api/terms/acceptances": { body: { acceptances: [accepted, { id: "2", revokedAt: "2026-01-01T00:00:00Z" }] } },
    "/api/terms/termos": {
      body: { versions: [{ slug: "termos", version: "1", title: "Termos", content: "<p>Texto</p>" }] },
    },
    "/api/terms/accept": { body: {} },
  };
  // The lookup happens at each request, so a test may replace or delete an entry after the server
  // has started. An address without an entry gets 404.
  server = await startTestServer(({ url }) => answers[url] ?? { status: 404, body: { message: "Não encontrado" } });
  settings.serverUrl = server.address;
  setActivePinia(createPinia());
  // Without a userId, load() returns before it sends anything.
  useAppStore().setInfoLogin({ token: "t", userId: "ana" });
});
afterEach(() => {
  server.close();
  vi.unstubAllGlobals();
});

it("shows what waits and what was accepted, without what was withdrawn, and opens the accepted text", async () => {
  const consents = useConsents();
  await consents.load();
  expect(consents.pending.value).toMatchObject([{ slug: "politica" }]);
  expect(consents.accepted.value).toMatchObject([{ id: "1" }]);
  consents.view(accepted);
  expect(consents.document.value).toMatchObject({ title: "Termos", content: "<p>Texto</p>" });
});

it("one list that fails takes neither the other nor the truth away", async () => {
  // Only the acceptances are rejected: the one pending text is still taken over, and the server's
  // message lands in `error`.
  answers["/api/terms/acceptances"] = { status: 500, body: { message: "Fora do ar" } };
  const consents = useConsents();
  await consents.load();
  expect([consents.pending.value.length, consents.loading.value, consents.error.value]).toEqual([
    1,
    false,
    "Fora do ar",
  ]);
});

it("says so when the text of a version cannot be had", async () => {
  // The text now gives 404, while the acceptance itself still loads; view() therefore finds no
  // content and warns.
  delete answers["/api/terms/termos"];
  const consents = useConsents();
  await consents.load();
  consents.view(accepted);
  expect($alert).toHaveBeenCalledWith(expect.objectContaining({ title: "Documento indisponível" }));
  expect(consents.document.value).toBeUndefined();
});

it("accepts exactly what was read; a refusal leaves it open", async () => {
  const consents = useConsents();
  await consents.load();
  const [term] = consents.pending.value;
  consents.read(term!);
  // The refusal rejects inside change() before the document is cleared, so the same term object is
  // still open.
  answers["/api/terms/accept"] = { status: 400, body: { message: "Este texto mudou" } };
  await consents.accept(term!);
  expect([consents.error.value, consents.document.value?.pending]).toEqual(["Este texto mudou", term]);
  answers["/api/terms/accept"] = { body: {} };
  await consents.accept(term!);
  expect(consents.document.value).toBeUndefined();
  // Two acceptances were sent, the refused one and this one; findLast takes the later.
  expect(server.requests.findLast(({ url }) => url.endsWith("/accept"))!.body).toEqual({
    subjectId: "ana",
    termSlug: "politica",
    termVersion: "2",
    contentHash: "h",
    surface: "privacy_settings",
  });
});

it("writes the name of a text safely into both addresses", async () => {
  const service = new PrivacyService();
  // Neither address has an answer, so both calls fail; allSettled lets the test go on to the
  // addresses. A space becomes "+" in the query but "%20" in the path.
  await Promise.allSettled([service.getCurrent("política & uso"), service.getTerm("política & uso")]);
  expect(server.requests.map(({ url }) => url)).toEqual([
    "/api/terms/current?slug=pol%C3%ADtica+%26+uso",
    "/api/terms/pol%C3%ADtica%20%26%20uso",
  ]);
});

it("gives readers of a changed text 15 days, and one reminder a day", () => {
  const term = { publishedAt: "2026-03-01T12:00:00Z" };
  expect(deadlineOf(term).toISOString()).toBe("2026-03-16T12:00:00.000Z");
  // 1 March 12:00 plus 15 days is 16 March 12:00: a minute earlier is still in time, the exact
  // instant is already overdue.
  expect(isOverdue(term, Date.parse("2026-03-16T11:59:00Z"))).toBe(false);
  expect(isOverdue(term, Date.parse("2026-03-16T12:00:00Z"))).toBe(true);
  // Zero lies far more than a day back, so a reminder is due; 3,600,000 ms is one hour, too soon.
  expect([mayRemind(0), mayRemind(Date.now() - 3_600_000)]).toEqual([true, false]);
});
