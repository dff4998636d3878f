/*
 * Puts the simulated town to the test in three ways. Every story must break exactly the sentences
 * that it lists as known, thirty weeks drawn from seeds must end without a fault, and the bank
 * files of two drawn companies must be read well enough. The seeds are fixed, so each run asks for
 * the same weeks and companies.
 */
import { afterEach, describe, expect, it } from "vitest";
import { fine, play } from "./statements/play.ts";
import { stories, tell } from "./stories.ts";
import { Trouble } from "./story.ts";
import type { Town } from "./town.ts";
import { playWeek } from "./weeks.ts";

/** A few, so that they take no longer than other tests; `npm run weeks` plays thousands. */
const WEEKS = 30;

describe("a story that went wrong once", () => {
  let town: Town | undefined;
  // The town stays undefined when telling the story throws, hence the question mark.
  afterEach(() => town?.close());

  it.each(stories)("$name", async (story) => {
    const told = await tell(story);
    town = told.town;
    const wrong = [...new Set(told.faults.map(({ name }) => name))].toSorted();
    const { known = [] } = story;
    // Known faults that no longer appear fail first, with a hint of their own; the next check then
    // catches new ones.
    const mended = known.filter((name) => !wrong.includes(name));
    expect(mended, "These sentences are true now: take them out of `known`.").toEqual([]);
    expect(wrong, new Trouble(town, told.faults).message).toEqual(known.toSorted());
  });
});

it("every evening of some random weeks everything is true", async () => {
  for (let seed = 1; seed <= WEEKS; seed++) expect((await playWeek(seed)).fault ?? "", `Week ${seed}`).toBe("");
});

it.each([1, 4])(
  "of the bank's file of drawn company %i nearly all is read rightly at first, and nothing wrongly without a question",
  async (seed) => {
    const read = await play(seed, 35);
    expect(read.filter(({ outcome }) => outcome === "WRONG WITHOUT A QUESTION")).toEqual([]);
    // An empty reading fails here too, since 0 / 0 is NaN and not greater than 0.9.
    expect(read.filter(({ outcome }) => fine.includes(outcome)).length / read.length).toBeGreaterThan(0.9);
  },
);
