/*
 * Checks the presence tracker with fake timers, so its ten-second wait passes at once. The first
 * case follows one visitor through a short absence and a final one; the second lets events arrive
 * between the request for a snapshot and its answer, and then lets a snapshot fail.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { criaRastreadorPresenca } from "./presenceTracker";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const ana = { user: "ana", client: "1" };

it("keeps who comes back within ten seconds, and lets go who does not", () => {
  const aoMudar = vi.fn();
  const tracker = criaRastreadorPresenca({ aoMudar });
  tracker.entrada(ana);
  tracker.saida(ana);
  vi.advanceTimersByTime(9999);
  expect([...tracker.online()]).toEqual(["ana"]);
  tracker.entrada({ user: "ana", client: "2" });
  vi.advanceTimersByTime(20_000);
  expect([...tracker.online()]).toEqual(["ana"]);
  tracker.saida({ user: "ana", client: "2" });
  // Forgets the calls made by the events above, so the 1 counted below is the call at the end of
  // the wait.
  aoMudar.mockClear();
  vi.advanceTimersByTime(10_000);
  expect([[...tracker.online()], aoMudar.mock.calls.length]).toEqual([[], 1]);
});

it("applies what happened while the snapshot was on its way on top of it", () => {
  const tracker = criaRastreadorPresenca();
  tracker.entrada({ user: "velho", client: "9" });
  tracker.comecaRetrato();
  tracker.entrada({ user: "bia", client: "2" });
  // Ana is not known yet, so this leave has no effect until it is replayed on the snapshot that
  // names her.
  tracker.saida(ana);
  tracker.retrato([{ visitorId: "ana", connections: ["1"] }, { visitorId: "caio" }]);
  expect([...tracker.online()].sort()).toEqual(["ana", "bia", "caio"]);
  vi.advanceTimersByTime(10_000);
  expect([...tracker.online()].sort()).toEqual(["bia", "caio"]);
  tracker.comecaRetrato();
  tracker.entrada(ana);
  tracker.falhouRetrato();
  expect(tracker.online().has("ana")).toBe(true);
});
