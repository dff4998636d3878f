/*
 * Several pieces of work write to one log, whose order shows that a shared key queues them while
 * another key does not wait.
 */
import { expect, it } from "vitest";
import { makeMutex } from "./mutex";

it("runs what has the same key one after the other, also after a failure", async () => {
  const oneByOne = makeMutex();
  const seen: string[] = [];
  const work =
    (name: string, fails = false) =>
    async () => {
      seen.push(`${name} begins`);
      // Without a pause, "a1" would end within its own call, before "b1" is handed over, and no
      // overlap could show.
      await Promise.resolve();
      await Promise.resolve();
      seen.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  const results = await Promise.allSettled([
    oneByOne(work("a1", true), "a"),
    oneByOne(work("a2"), "a"),
    oneByOne(work("b1"), "b"),
  ]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
  expect(seen.indexOf("a1 ends")).toBeLessThan(seen.indexOf("a2 begins"));
  expect(seen.indexOf("b1 begins")).toBeLessThan(seen.indexOf("a1 ends"));
});
