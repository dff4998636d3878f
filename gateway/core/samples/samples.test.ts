import { expect, it } from "vitest";
import { inOrder, loadSamples, type SampleFile } from "./samples.ts";

const files = (wanted: Record<string, string[]>) =>
  Object.entries(wanted).map(([name, after]): [string, SampleFile] => [name, { default: () => undefined, after }]);
const orderOf = (given: [string, SampleFile][]) =>
  inOrder(given).map((file) => given.find(([, other]) => other === file)![0]);

it("puts each sample after those that it builds on, whatever the files are called", () => {
  const given = files({ sales: ["people", "goods"], goods: ["shelves"], people: [], shelves: [] });
  expect(orderOf(given)).toEqual(["people", "shelves", "goods", "sales"]);
  expect(orderOf(given.toReversed())).toEqual(["shelves", "people", "goods", "sales"]);
});

it.each([
  [{ sales: ["poeple"] }, 'The sample "sales" comes after "poeple", which does not exist.'],
  [
    { goods: [], sales: ["people"], people: ["tags"], tags: ["sales"] },
    "Samples wait for each other: sales > people > tags > sales.",
  ],
  [{ sales: ["sales"] }, "Samples wait for each other: sales > sales."],
])("refuses %j", (wanted, text) => expect(() => inOrder(files(wanted))).toThrow(text));

it("knows an order for all samples of the system", async () =>
  expect((await loadSamples()).length).toBeGreaterThan(40));
