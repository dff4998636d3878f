/*
 * Checks how texts and colours from several sources become the entries of tag pickers. Each case
 * hands plain data to the functions of entries.ts and compares the whole result, so order and
 * spelling count as well as content. The last case guards the cost of a large register.
 */
import { describe, expect, it } from "vitest";
import { effort } from "../services/effort";
import { DEFAULT_TAG_COLOR, offeredEntries, offeredTexts, selectedEntries, type TagSources } from "./entries";

/**
 * Fills the sources that a case doesn't name with empty lists.
 */
const sources = (given: Partial<TagSources>): TagSources => ({
  alwaysInclude: [],
  modelValue: [],
  selection: [],
  tags: [],
  offered: [],
  ...given,
});

describe("coloured entries", () => {
  it("offers each text once, the first one met deciding text and colour", () => {
    // "VIP" has no colour of its own and takes "#222222", the first valid one among the tags. The
    // blank name is dropped, and so is "só texto", because plain strings in offered are not kept.
    const offered = offeredEntries(
      sources({
        alwaysInclude: [{ value: "Novo", color: "#00ff00" }],
        modelValue: ["VIP"],
        tags: [
          { name: "novo", color: "#111111" },
          { name: "vip", color: "#222222" },
          { name: "Vip", color: "#333333" },
          { name: " " },
        ],
        offered: [{ value: "Antigo", color: "#444444" }, "só texto"],
      }),
    );
    expect(offered).toEqual([
      { value: "Novo", color: "#00ff00" },
      { value: "VIP", color: "#222222" },
      { value: "Antigo", color: "#444444" },
    ]);
  });

  it("keeps the first of equal selected texts, trimmed, and finds its colour", () => {
    const known = sources({ tags: [{ name: "VIP", color: "#222222" }] });
    // "vermelho" is not a hex colour, so the default takes its place.
    expect(selectedEntries([" Vip ", "VIP", "", { text: "outro", color: "vermelho" }], known)).toEqual([
      { value: "Vip", color: "#222222" },
      { value: "outro", color: DEFAULT_TAG_COLOR },
    ]);
  });
});

it("offers plain texts in the register's order, then what it lacks", () => {
  // "a" and "A" both stay, as register names are not compared with each other; "b" is known
  // already and "c" repeats "C".
  expect(offeredTexts([{ name: "B" }, { name: "a" }, { name: "A" }, {}], ["b", { value: "C" }, "c"])).toEqual([
    "B",
    "a",
    "A",
    "C",
  ]);
});

it("offers ten thousand tags at once", async () => {
  const tags = Array.from({ length: 10_000 }, (_, at) => ({ name: `Tag ${at}`, color: "#222222" }));
  const offer = () => expect(offeredEntries(sources({ tags }))).toHaveLength(10_000);
  expect(await effort(offer)).toBeLessThan(50);
});
