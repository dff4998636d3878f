/*
 * Checks the state, source, summary, filter and invitation rules for visitors. The functions read
 * presence from the shared `presencaVisitantes`, so the tests put ids there instead of subscribing
 * to anything. Times are reckoned back from one fixed moment, which is passed as `now` wherever a
 * duration matters.
 */
import { afterEach, expect, it } from "vitest";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import {
  apresentaVisitante,
  estadoDoVisitante,
  filtraVisitantes,
  origemDoTrafego,
  resumoVisitantes,
} from "./visitorPresentation";
import { presencaVisitantes } from "./visitorPresence";

const now = Date.parse("2026-12-22T15:00:00Z");
const ago = (minutes: number) => new Date(now - minutes * 60_000).toISOString();
const online = (...ids: string[]) => void (presencaVisitantes.online = new Set(ids));
// The set outlives a test, so it is emptied before the next one can see its ids.
afterEach(() => online());

it("tells what a visitor does, the most telling first", () => {
  online("a");
  // Several visitors meet more than one condition, which pins the order of the checks: the first
  // is in conversation and has a hidden page, and the conversation wins. Its number is above 2^53,
  // so a detour through a JavaScript number would change the last digit.
  const states: [VisitorJson, string][] = [
    [
      { id: "a", openCaseId: "c", openCaseNumber: "9007199254740993", pageHidden: true },
      "Em conversa · #9007199254740993",
    ],
    [{ id: "a", openCaseId: "c" }, "Em conversa"],
    [{ id: "b" }, "Saiu do site"],
    [{ id: "a", pageHidden: true, inviteShownAt: ago(1) }, "Em segundo plano"],
    [{ id: "a", inviteShownAt: ago(1), sessionStartedAt: ago(3) }, "Convite enviado"],
    [{ id: "a", inviteShownAt: ago(9), sessionStartedAt: ago(3) }, "Navegando"],
    [{ id: "a", lastInteractionAt: ago(7.5), lastActivity: ago(0) }, "Ocioso há 7 min"],
    [{ id: "a", lastInteractionAt: ago(4), lastActivity: ago(0) }, "Navegando"],
  ];
  for (const [visitor, label] of states) expect(estadoDoVisitante(visitor, { now }).label).toBe(label);
});

it("names sources by number or name, and leaves unknown ones open", () => {
  expect(origemDoTrafego({ trafficSource: 2 as never, utmCampaign: "Natal" })).toEqual({
    kind: "anuncio",
    label: "Anúncio",
    sub: "Anúncio · Natal",
  });
  expect(origemDoTrafego({ trafficSource: "TRAFFIC_SOURCE_SEARCH", trafficSourceName: "busca.example" }).label).toBe(
    "busca.example",
  );
  // A number without an entry gives the dash instead of an error.
  expect(origemDoTrafego({ trafficSource: 9 as never }).label).toBe("—");
});

it("counts and finds those who are on the site, whatever was stored", () => {
  online("a", "b");
  const list: VisitorJson[] = [
    { id: "a", name: "Ana", sessionStartedAt: ago(6), openCaseId: "c", openCaseOperatorId: "bruno" },
    { id: "b", status: "VISITOR_STATUS_OFFLINE", sessionStartedAt: ago(1) },
    { id: "c", name: "Caio", status: "VISITOR_STATUS_ONLINE" },
  ];
  // Caio is stored as online but is not in the live set, so he is left out. Ana's 360 seconds and
  // the other visitor's 60 average 210; only Ana has reached the five minutes that make a visitor
  // hot.
  expect(resumoVisitantes(list, { now })).toEqual({
    online: 2,
    identified: 1,
    hot: 1,
    withoutCase: 1,
    inConversation: 1,
    operators: 1,
    avgSiteSeconds: 210,
  });
  expect(resumoVisitantes(undefined).avgSiteSeconds).toBeNull();
  expect(filtraVisitantes(list, { status: 1 }).map(({ id }) => id)).toEqual(["a", "b"]);
  // Caio's stored "online" counts as status 2 once he is not in the live set.
  expect(filtraVisitantes(list, { status: 2, searchTerm: " CAIO" }).map(({ id }) => id)).toEqual(["c"]);
});

it("offers a conversation to whoever has none, was not just invited and is not blocked", () => {
  online("a");
  // The visitors have no session start, so the invitation counts as one of this visit.
  const can = (more: VisitorJson) => apresentaVisitante({ id: "a", ...more }, { now }).canStart;
  expect([can({}), can({ openCaseId: "c" }), can({ inviteShownAt: ago(1) }), can({ blocked: true })]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(apresentaVisitante({ id: "0123456789" }).displayName).toBe("Visitante 01234567");
  // A site may tell any address; none but web pages become links.
  expect(apresentaVisitante({ id: "a", currentPage: "javascript:alert(1)" }).currentPageLink).toBe("");
});
