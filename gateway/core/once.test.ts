/*
 * Runs `once` against a real store in a temporary folder and counts stored payments to tell
 * whether work ran or an earlier answer was repeated. The tests share that store and run in order,
 * so later ones compare with a count taken at their start. A stop of the gateway is imitated by
 * leaving work unfinished, closing the store and loading the module afresh over the same folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { Context } from "./context.ts";
import { invalid } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { Store } from "./store.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-once-"));
/**
 * Without the reset, the import would return the same module, whose map of running calls still
 * holds the unfinished ones, and a repeated call would wait for them forever. The store gets
 * `noteCommit` of the same load, because that function looks up the request in its own module's
 * async storage.
 */
const start = async () => {
  vi.resetModules();
  const { once, noteCommit, noteRest } = await import("./once.ts");
  return { once, noteRest, store: new Store(folder, noteCommit) };
};
let { once, noteRest, store } = await start();
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

let payments = 0;
/**
 * The counter also rises when a payment is rolled back, so ids never collide.
 */
const pay = () => store.put("Payment", "shop", { id: String(++payments), data: {} });
const stored = () => store.list("Payment", "shop").length;

const call = (
  requestId: string,
  request: JsonObject,
  run: () => JsonObject | Promise<JsonObject>,
  mayWait = false,
  user = "ana",
) =>
  once(new Context(store, { user: { id: user }, orgId: "shop", requestId }), {
    content: ["Pay", request],
    run,
    mayWait,
    finish: (answer) => answer,
  });
const work = (answer: string) => () => (pay(), { answer });
/**
 * The pause keeps the first call under way while the others arrive.
 */
const slow = (answer: string) => async () => {
  await new Promise((resolve) => setTimeout(resolve, 5));
  return work(answer)();
};

it("is done once, however often and however close together it is asked for", async () => {
  // The first call enters itself as running before the second starts. The other two wait for it
  // and then find its stored answer, so "try 2" and "try 3" never run.
  const answers = await Promise.all([1, 2, 3].map((n) => call("a", { value: 10 }, slow(`try ${n}`), true)));
  expect(answers).toEqual(Array(3).fill({ answer: "try 1" }));
  expect(stored()).toBe(1);
  expect(await call("a", { value: 10 }, work("later"))).toEqual({ answer: "try 1" });
  // Answers are encrypted, since some hold a key that is shown only once.
  expect(JSON.stringify(store.list("gateway.once", "shop"))).not.toContain("try 1");
  await expect(call("a", { value: 20 }, work("changed"))).rejects.toMatchObject({
    code: "ALREADY_DONE",
    more: { answer: { answer: "try 1" } },
  });
  // The user's id is part of the key, so the same `requestId` from "bruno" is new work and makes
  // the second payment.
  await call("a", { value: 10 }, work("another user"), false, "bruno");
  expect(stored()).toBe(2);
});

it("is done anew once what it had made was deleted", async () => {
  let isGone = false;
  const make = (answer: string) =>
    once(new Context(store, { user: { id: "ana" }, orgId: "shop", requestId: "gone" }), {
      content: ["Convert", { id: "quote", answer: isGone ? answer : "" }],
      run: work(answer),
      mayWait: false,
      finish: (made) => made,
      isGone: () => isGone,
    });
  // Both calls send equal content, so the retry gets the first answer. Once `isGone` is true the
  // content differs too, but that is checked before a changed request would be refused.
  expect([await make("first"), await make("retry")]).toEqual([{ answer: "first" }, { answer: "first" }]);
  isGone = true;
  expect(await make("anew")).toEqual({ answer: "anew" });
});

it("is tried again after a refusal, which leaves nothing behind", async () => {
  const before = stored();
  const refused = () => {
    pay();
    throw invalid("Sem saldo");
  };
  await expect(call("b", {}, refused)).rejects.toThrow("Sem saldo");
  expect(stored()).toBe(before);
  expect(await call("b", {}, work("paid"))).toEqual({ answer: "paid" });
});

it("does not wait for itself when it asks something through a route on its way", async () => {
  const before = stored();
  // Same user and `requestId` as the outer call, hence the same key: it runs directly, even with
  // other content. Waiting for the running call would never end.
  const inner = () => call("n", { list: true }, () => ({ answer: "list" }));
  expect(await call("n", {}, async () => ({ ...work("made")(), read: (await inner()).answer }), true)).toEqual({
    answer: "made",
    read: "list",
  });
  expect([await call("n", {}, work("again")), stored()]).toEqual([{ answer: "made", read: "list" }, before + 1]);
});

it("is not done again after a stop between the work and its answer, and the answer outlives a restart", async () => {
  await call("c", {}, work("kept"));
  const before = stored();
  let reached!: () => void;
  const isStored = new Promise<void>((resolve) => (reached = resolve));
  // The payment's commit notes that the work has begun, and the promise that never settles keeps
  // the answer from being stored.
  void call("d", {}, async () => (pay(), reached(), new Promise<JsonObject>(() => {})), true);
  await isStored;
  store.close();
  ({ once, noteRest, store } = await start());
  expect(await call("c", {}, work("again"))).toEqual({ answer: "kept" });
  await expect(call("d", {}, work("again"))).rejects.toMatchObject({ code: "ALREADY_DONE" });
  expect(stored()).toBe(before + 1);
});

it("after a stop, work that finds what is there is done again, and of work that ends by itself that is said", async () => {
  const stopped = (id: string, rest?: "ends" | "again") =>
    new Promise<void>((reached) => {
      void call(
        id,
        {},
        async () => {
          // Must come before the payment: once a commit has stored the entry, `noteRest` changes
          // nothing.
          if (rest) noteRest(rest);
          pay();
          reached();
          return new Promise<JsonObject>(() => {});
        },
        true,
      );
    });
  await Promise.all([stopped("e", "ends"), stopped("f", "again")]);
  store.close();
  ({ once, noteRest, store } = await start());
  await expect(call("e", {}, work("again"))).rejects.toThrow("termina sozinha");
  expect(await call("f", {}, work("whole"))).toEqual({ answer: "whole" });
  // Finishing replaced the entry with one that holds an answer and no `rest`, so the work is not
  // repeated a second time.
  expect(await call("f", {}, work("twice"))).toEqual({ answer: "whole" });
  await expect(call("f", { other: 1 }, work("changed"))).rejects.toMatchObject({ code: "ALREADY_DONE" });
});

it("keeps no answer of what only reads, and few of those that visitors ask for", async () => {
  const kept = (org: string) => store.list("gateway.once", org).length;
  const before = kept("shop");
  // The two modes detect writes differently: work in one transaction also asks `store.hasWritten`,
  // while work that waits relies on the entry left by a commit.
  for (const mayWait of [false, true])
    expect(
      await call(`read ${mayWait}`, {}, mayWait ? async () => ({ n: stored() }) : () => ({ n: stored() }), mayWait),
    ).toEqual({
      n: stored(),
    });
  expect(kept("shop")).toBe(before);
  const visit = (requestId: string) =>
    once(new Context(store, { ip: "10.0.0.1", requestId }), {
      content: ["Pay", {}],
      run: work(requestId),
      mayWait: false,
      finish: (answer) => answer,
    });
  // Of v0 to v202, the oldest three are removed as the list passes 200, which leaves v3 to v202.
  for (let n = 0; n < 203; n++) await visit(`v${n}`);
  const payments = stored();
  expect(kept("")).toBe(200);
  // The visitor's latest requests are still done only once.
  expect(await visit("v202")).toEqual({ answer: "v202" });
  expect(stored()).toBe(payments);
});
