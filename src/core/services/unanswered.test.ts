/*
 * Tests that the idempotency key of unanswered work outlives a reload of the page. The map `kept`
 * plays the browser's storage and lasts through a test, while load() imports the modules afresh
 * and so drops what they held in memory. The `send` it returns notes a piece of work and gives the
 * id in use and the function that marks it as answered.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { OnceKey } from "./once";

const kept = new Map<string, string>();

beforeEach(() => {
  kept.clear();
  vi.stubGlobal("sessionStorage", {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, text: string) => void kept.set(name, text),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** The module as a page has it that was just loaded. */
async function load() {
  // Stored keys are read once, while the module is imported; without the reset a second import
  // would return the same module with its old memory.
  vi.resetModules();
  const { noteWork } = await import("./unanswered");
  const { OnceKey } = await import("./once");
  return (content: string, key: OnceKey = new OnceKey()) => ({ answered: noteWork(key, content), id: key.id });
}

it("keeps the id of work whose answer was missing when the page was reloaded", async () => {
  let send = await load();
  const { id } = send("prices +10 %");
  send("pay 7").answered();
  expect(send("prices +10 %").id, "other work on the same page").not.toBe(id);

  send = await load();
  // One entry is left: "pay 7" was answered, and the second "prices +10 %" replaced the first
  // under the same digest, so this is the second one's id.
  const lost = [...Object.values(JSON.parse(kept.get("unanswered")!) as Record<string, { id: string }>)][0]!.id;
  expect(send("prices +20 %").id).not.toBe(lost);
  const again = send("prices +10 %");
  expect(again.id).toBe(lost);
  again.answered();
  expect(send("prices +10 %").id, "after the answer it is new work").not.toBe(lost);
});

it("takes the same request for new work some minutes later", async () => {
  vi.useFakeTimers();
  const { id } = (await load())("prices +10 %");
  // Six minutes exceed the five for which a key is kept, so the next import drops the entry. The
  // fake timers move Date.now() too.
  vi.advanceTimersByTime(6 * 60_000);
  expect((await load())("prices +10 %").id).not.toBe(id);
});

it("works without storage", async () => {
  vi.stubGlobal("sessionStorage", undefined);
  expect((await load())("pay 7").answered).not.toThrow();
});
