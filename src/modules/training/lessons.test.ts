/*
 * Checks which lesson is chosen, from what the user has done, what was shown and what was just
 * answered.
 */
import { expect, it } from "vitest";
import type { StepStatusJson } from "#schema/training/training_pb.js";
import { chooseLesson } from "./lessons";

/** Two modules with two lessons each: a, b, c, d. */
function catalog(...statuses: StepStatusJson[]) {
  // The place in the list gives the id, so the third status belongs to lesson c. There are letters
  // for four lessons only.
  const steps = statuses.map((userStatus, index) => ({ step: { id: "abcd"[index] }, userStatus }));
  return {
    modules: [
      { moduleCode: "1", steps: steps.slice(0, 2) },
      { moduleCode: "2", steps: steps.slice(2) },
    ],
  };
}

// Each row holds a name, the statuses of a to d in order, the options and the id that must be
// shown.
it.each<[string, StepStatusJson[], { shown?: string; answered?: string }, string]>([
  ["the first open one", ["COMPLETED", "SKIPPED", "PENDING", "PENDING"], {}, "c"],
  ["a doubt counts as open", ["COMPLETED", "NOT_UNDERSTOOD", "PENDING", "PENDING"], {}, "b"],
  ["the shown one again, done or not", ["COMPLETED", "PENDING", "PENDING", "PENDING"], { shown: "a" }, "a"],
  ["after an answer the next", ["COMPLETED", "PENDING", "PENDING", "PENDING"], { answered: "a" }, "b"],
  ["also after a doubt", ["NOT_UNDERSTOOD", "COMPLETED", "PENDING", "PENDING"], { answered: "a" }, "c"],
  ["the doubt once it is the last", ["NOT_UNDERSTOOD", "COMPLETED", "COMPLETED", "SKIPPED"], { answered: "a" }, "a"],
  ["the very first when all are done", ["COMPLETED", "COMPLETED", "SKIPPED", "COMPLETED"], {}, "a"],
])("lesson to show: %s", (_, statuses, options, expected) => {
  const { module, entry } = chooseLesson(catalog(...statuses), options)!;
  expect(entry!.step!.id).toBe(expected);
  // The very object of the catalog must come back, not a copy, and together with the module it
  // belongs to.
  expect(module.steps).toContain(entry);
});

// A module without lessons still comes back, with no entry, so that callers must expect one to be
// missing.
it("shows nothing without modules, and a module without lessons as it is", () => {
  expect(chooseLesson({})).toBeUndefined();
  expect(chooseLesson({ modules: [{ moduleCode: "1" }] })).toEqual({ module: { moduleCode: "1" }, entry: undefined });
});
