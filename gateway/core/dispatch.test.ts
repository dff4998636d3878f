/*
 * Checks that a document and its later steps reach the authority once, whether the gateway stops,
 * an answer is lost or several callers ask together. A paper held in memory is the document, and
 * the authority adds what it decides to `done`, so a second sending would show there as a further
 * entry. `killed` makes one callback throw, once; `settleAll` then does what the background work
 * would do after a restart.
 */
import { afterAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { Context } from "./context.ts";
import { defineCounterpart, switchCounterpart } from "./counterparts.ts";
import { defineDispatch, defineSteps } from "./dispatch.ts";
import { invalid } from "./errors.ts";
import { findRoute } from "./routes.ts";
import { makeTestCompanies, outcome } from "./testCompanies.ts";

interface Paper {
  state: "open" | "pending" | "issued" | "cancelled" | "closed";
  number?: number;
}
type Answer = { number: number };

const companies = makeTestCompanies([{ id: "shop", name: "Loja" }], findRoute);
afterAll(() => companies.close());
const { store } = companies;
const context = companies.as("shop.admin");

let paper: Paper;
/** What the authority has done, in its order. */
let done: string[];
let killed: "" | "sending" | "settling";
beforeEach(() => {
  [paper, done, killed] = [{ state: "open" }, [], ""];
  switchCounterpart(store, "papers", { mode: "ok" });
});

/** The process ends here; what was stored stays. */
function dieAt(place: typeof killed): void {
  if (killed !== place) return;
  // Cleared before the throw, so that the next attempt gets past the same place.
  killed = "";
  throw new Error("killed");
}

const authority = defineCounterpart<string, Answer, "known">({
  name: "papers",
  title: "Papéis",
  refusals: { known: "Já consta" },
  decide: (request) => ({ number: done.push(request) }),
  decideAgain: () => ({ refused: "known" }),
});

/**
 * Goes on counting from test to test: the store is shared, so a number used again would repeat an
 * earlier idempotency key.
 */
let matters = 0;
const find = () => paper;
const dispatch = defineDispatch<Paper, string, Answer>({
  name: "test.Papers",
  counterpart: () => authority,
  find,
  isPending: ({ state }) => state === "pending",
  // A pending paper comes back with its number, so a retry asks under the same key.
  start: () => (paper.state === "open" ? (paper = { state: "pending", number: ++matters }) : paper),
  idempotencyKeyOf: ({ number }) => `issue ${number}`,
  requestOf() {
    dieAt("sending");
    return "issue";
  },
  settle(_context, before) {
    // Dies before the assignment, since no rollback of the store would restore a plain variable.
    dieAt("settling");
    return (paper = { ...before, state: "issued" });
  },
});

const steps = defineSteps<Paper, { to: "cancelled" | "closed" }, string, Answer>({
  name: "test.PaperSteps",
  counterpart: authority,
  find,
  idempotencyKeyOf: ({ number }, { to }) => `${to} ${number}`,
  start(_context, { state }, { to }) {
    if (state !== "issued") throw invalid(`is ${state}`);
    return to;
  },
  settle(_context, before, { to }) {
    dieAt("settling");
    return (paper = { ...before, state: to });
  },
  busy: (_paper, { to }) => `is being ${to}`,
  silent: "no answer",
});

const issue = () => dispatch.issue(context, "paper");
const take = (to: "cancelled" | "closed", who: Context = context) => outcome(steps.take(who, "paper", { to }));

describe("a document reaches the authority once", () => {
  it.each(["sending", "settling"] as const)("when the gateway stops while %s", async (place) => {
    // At "sending" the paper is marked but `done` is still empty; at "settling" the authority has
    // decided, and only the storing is undone.
    killed = place;
    await expect(issue()).rejects.toThrow("killed");
    expect(paper.state).toBe("pending");
    await dispatch.settleAll(store);
    expect([paper.state, done]).toEqual(["issued", ["issue"]]);
    await dispatch.settleAll(store);
    expect(done).toHaveLength(1);
  });

  it("whoever clicks, and whatever answer is lost", async () => {
    switchCounterpart(store, "papers", { mode: "silent", seconds: 0 });
    await Promise.all([issue(), issue()]);
    await issue();
    switchCounterpart(store, "papers", { mode: "ok" });
    // `issue` takes the flight before its first wait, so `settleAll` skips the paper and
    // `followUp` gets the same promise.
    await Promise.all([issue(), dispatch.settleAll(store), dispatch.followUp(context, "paper")]);
    expect([paper.state, done]).toEqual(["issued", ["issue"]]);
  });
});

describe("one step at a time", () => {
  beforeEach(async () => {
    await issue();
    // Forgets the issuing, so that `done` holds only steps.
    done = [];
  });

  it("keeps every other one out until it is decided, also after a stop", async () => {
    // The first call sets its mark at once. The second has another key and meets that mark; the
    // third has the same key and shares the first one's flight.
    const [first, second, same] = await Promise.all([take("closed"), take("cancelled"), take("closed")]);
    expect([first, second, same]).toEqual(["done", expect.stringContaining("is being closed"), "done"]);
    expect([paper.state, done]).toEqual(["closed", ["closed"]]);
  });

  it("goes on after a stop, and counts though its answer was lost", async () => {
    // The rollback brings the mark back, which keeps "closed" out until `settleAll` finds the
    // decision.
    killed = "settling";
    await expect(steps.take(context, "paper", { to: "cancelled" })).rejects.toThrow("killed");
    expect(await take("closed")).toContain("is being cancelled");
    await steps.settleAll(store);
    expect([paper.state, done]).toEqual(["cancelled", ["cancelled"]]);
  });

  it("is over when the authority never saw it, and is not forgotten while somebody still asks", async () => {
    switchCounterpart(store, "papers", { mode: "down" });
    expect(await take("cancelled")).toContain("no answer");
    expect(steps.underWay(context, "paper")).toBeUndefined();
    switchCounterpart(store, "papers", { mode: "ok" });
    const asking = vi.spyOn(authority, "find");
    // Not awaited: while this flight runs, `settleAll` must not look for a decision, or finding
    // none it would drop the mark.
    const cancelling = take("cancelled");
    await steps.settleAll(store);
    expect(asking).not.toHaveBeenCalled();
    // Either wording is right, depending on whether the cancellation has been settled by then.
    expect(await take("closed")).toMatch(/is (being )?cancelled/);
    expect([await cancelling, done]).toEqual(["done", ["cancelled"]]);
  });
});
