import { expect, it } from "vitest";
import { makeTurns } from "./turns.ts";

it("serves whoever comes before the rest of what somebody else has waiting, also after a failure", async () => {
  const inTurn = makeTurns(1);
  const seen: string[] = [];
  const ask = (sender: string, name: string) =>
    inTurn(sender, async () => {
      seen.push(name);
      if (name === "a1") throw new Error(name);
    });
  await Promise.allSettled([ask("a", "a1"), ask("a", "a2"), ask("a", "a3"), ask("b", "b1")]);
  expect(seen).toEqual(["a1", "a2", "b1", "a3"]);
});
