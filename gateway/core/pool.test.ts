/*
 * Runs the pool with real worker threads that act on the name in each question, to check the order
 * of the queue, the limit for a group and the replacement of lost threads. Each test makes its own
 * pool, which is closed afterwards.
 */
import { Worker } from "node:worker_threads";
import { afterEach, expect, it } from "vitest";
import { Pool, TookTooLong } from "./pool.ts";

/** Threads that do what they are told: wait, work without an end, fail, or ask back. */
const code = `
  const { parentPort } = require("node:worker_threads");
  const { once } = require("node:events");
  parentPort.on("message", async ({ name, ms = 0, given }) => {
    if (given) return;
    if (name === "endless") for (;;);
    if (name === "broken") throw new Error("broken");
    let said = name;
    if (name === "asks") {
      parentPort.postMessage({ need: "what?" });
      said = (await once(parentPort, "message"))[0].given;
    }
    setTimeout(() => parentPort.postMessage({ said }), ms);
  });`;

let pool: Pool<{ name: string; ms?: number }, { said: string }>;
const make = (most: number, mostOfGroup = most) =>
  (pool = new Pool({ start: () => new Worker(code, { eval: true }), most, mostOfGroup, idle: 1000 }));
afterEach(() => pool.close());

it("gives each user his turn, however much one of them asks for", async () => {
  make(1);
  const order: string[] = [];
  const ask = (user: string, name: string) =>
    pool.ask({ name, ms: 5 }, { user, seconds: 60 }).then(({ said }) => void order.push(said));
  await Promise.all([...["a1", "a2", "a3", "a4"].map((name) => ask("a", name)), ask("b", "b1"), ask("c", "c1")]);
  // The only thread takes a1 at once. User a has then been served, b and c not yet, so both come
  // before a2.
  expect(order).toEqual(["a1", "b1", "c1", "a2", "a3", "a4"]);
});

it("leaves a thread for others than one group", async () => {
  make(2, 1);
  // The group may use one thread of two, so its jobs run one after the other, and the short one
  // gets the second thread.
  const long = Promise.all([1, 2].map(() => pool.ask({ name: "long", ms: 300 }, { group: "reports", seconds: 60 })));
  let isOver = false;
  void long.then(() => (isOver = true));
  await pool.ask({ name: "short" }, { seconds: 60 });
  expect(isOver).toBe(false);
  await long;
});

it("ends what takes too long or fails, and goes on with the next", async () => {
  make(1);
  // The endless loop never yields, so its thread is terminated after 0.3 s and the next job gets a
  // new one. Failures become texts, so that `Promise.all` waits for all four.
  const asked = ["endless", "broken", "asks", "fine"].map((name) =>
    pool.ask({ name }, { seconds: name === "endless" ? 0.3 : 60, help: (need) => `${String(need)} this` }).then(
      ({ said }) => said,
      (error: Error) => (error instanceof TookTooLong ? "too long" : error.message),
    ),
  );
  expect(await Promise.all(asked)).toEqual(["too long", "broken", "what? this", "fine"]);
});
