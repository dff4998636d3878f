/*
 * Checks how filter records become a module's catalog, presets and user filters, how tag and
 * lookup fields are completed, and how the facet counters treat late, repeated and failed
 * requests. Spies on the shared filterService and on the prototype of TagService stand in for the
 * server's answers. Each case sets its spies before it calls the code, and they are removed after
 * each test.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { TagService } from "@/core/tags/TagService";
import { loadFilterFields, loadModuleFilters, normalizeFilterField } from "./catalog";
import { useFacetCounters } from "./facetCounters";
import { filterService } from "./FilterService";

/**
 * Keeps expected errors out of the test output and returns the spy, so that a case can check what
 * was logged.
 */
const quiet = () => vi.spyOn(console, "error").mockImplementation(() => {});
const answer = (records: FilterDataJson[]) => vi.spyOn(filterService, "getByModule").mockResolvedValue(records);
/**
 * Replaces the method on the prototype, so it works for whichever instance the tested code uses.
 */
const tags = (list: TagJson[]) => vi.spyOn(TagService.prototype, "listActiveByType").mockResolvedValue(list);

// filterService and the prototype outlive a test, so a spy left on them would answer in the next
// one.
afterEach(() => vi.restoreAllMocks());

describe("loadModuleFilters", () => {
  const catalog = { id: "c", padraoSistema: true, conditions: [] };
  const preset = { id: "p", padraoSistema: true, preset: true, conditions: [] };
  const own = { id: "u", conditions: [] };

  // The user's record comes first in the lists, which shows that the catalog is chosen by its
  // flags and not by position. A preset that steps in as catalog stays among the presets, and a
  // user filter likewise among the user filters.
  it.each([
    ["the system's catalog", [own, preset, catalog], "c", ["p"], ["u"]],
    ["a preset where there is nothing better", [own, preset], "p", ["p"], ["u"]],
    ["a saved filter where there is nothing else", [own], "u", [], ["u"]],
    ["nothing", [], undefined, [], []],
  ])("takes as catalog %s", async (_, records, id, presets, userFilters) => {
    answer(records);
    const loaded = (await loadModuleFilters("tag"))!;
    expect(loaded.catalog?.id).toBe(id);
    expect(loaded.presets.map((record) => record.id)).toEqual(presets);
    expect(loaded.userFilters.map((record) => record.id)).toEqual(userFilters);
  });

  // A failed request is logged and gives undefined, unlike an empty list, for which the case above
  // still gets an object with empty lists.
  it("answers nothing when the server does not", async () => {
    const log = quiet();
    vi.spyOn(filterService, "getByModule").mockRejectedValue(new Error("fora do ar"));
    expect(await loadFilterFields("tag")).toBeUndefined();
    expect(log).toHaveBeenCalledWith("Erro ao buscar filtros por módulo:", expect.any(Error));
  });
});

describe("tag fields", () => {
  const field = (values: { value: string }[]) => [
    { id: "c", padraoSistema: true, conditions: [{ fieldName: "tags[*].value", lookupUrl: "/tags/PERSON", values }] },
  ];
  // Loads a catalog with this single field and reduces its values to plain texts for comparison.
  const load = async (values: { value: string }[]) => {
    answer(field(values));
    const [first] = (await loadModuleFilters("pessoa"))!.catalog!.conditions;
    return { ...first, values: first.values!.map(({ value }) => value) };
  };

  // With "Novo" as an option, " novo " is a duplicate despite blanks and case, "URGENTE" repeats
  // "Urgente", whose first spelling stays, and the blank name is dropped. The default tag "VIP" is
  // left out here, but kept in the second row, where the field has no options of its own.
  it.each<[string, string[], TagJson[], string[]]>([
    [
      "add what the options lack",
      ["Novo"],
      [{ name: " novo " }, { name: "Urgente" }, { name: "URGENTE" }, { name: "VIP", default: true }, { name: " " }],
      ["Novo", "Urgente"],
    ],
    ["are the options where there are none", [], [{ name: "VIP", default: true }, { name: "Novo" }], ["VIP", "Novo"]],
  ])("%s", async (_, own, list, expected) => {
    tags(list);
    expect((await load(own.map((value) => ({ value })))).values).toEqual(expected);
  });

  // An empty tag list and a failed request both end in the text search; only the failure is
  // logged.
  it("become a text to search for when there is nothing to choose from", async () => {
    tags([]);
    expect(await load([])).toMatchObject({ fieldType: "STRING", operator: "CONTAINS" });

    const log = quiet();
    vi.spyOn(TagService.prototype, "listActiveByType").mockRejectedValue(new Error("fora do ar"));
    expect(await load([])).toMatchObject({ operator: "CONTAINS" });
    expect(log).toHaveBeenCalledWith("Erro ao buscar as tags do campo tags[*].value:", expect.any(Error));
  });
});

// An address under "/ui/" gives the component's name with a capital; the other address stays as it
// is.
it.each([
  ["/ui/person", "Person"],
  ["outra/Tela", "outra/Tela"],
])("finds the lookup behind %s", (lookupUrl, lookupComponent) => {
  const field = { fieldName: "a", fieldType: "LOOKUP", lookupUrl } as const;
  expect(normalizeFilterField(field)).toMatchObject({ operator: "EQUALS", lookupComponent, lookupFieldName: "name" });
  // A component that the field already names wins over the one derived from its address.
  expect(normalizeFilterField({ ...field, lookupComponent: "X" }).lookupComponent).toBe("X");
});

describe("useFacetCounters", () => {
  it("keeps the numbers of the newest question", async () => {
    // Collects the resolvers in the order of the requests, so that the test decides which answer
    // arrives first.
    const answers: ((total: string) => void)[] = [];
    vi.spyOn(filterService, "fetchFacets").mockImplementation(
      () => new Promise((resolve) => answers.push((total) => resolve({ total, presets: [{ id: "p", count: total }] }))),
    );
    const counters = useFacetCounters("tag");
    const both = [counters.refreshSummary({}, []), counters.refreshSummary({ main: "a" }, [])];
    // The second request is answered first and the first one late; the total must stay 2. Both
    // resolvers must exist by now, so refreshSummary has to send its request before it first
    // waits. The counts arrive as texts and are kept as numbers.
    answers[1]("2");
    answers[0]("1");
    await Promise.all(both);
    expect(counters.state()).toEqual({ available: true, total: 2, filteredTotal: 0, presetCounts: { p: 2 } });
  });

  it("asks once for the values of a field, and falls silent after a failure", async () => {
    const fetch = vi.spyOn(filterService, "fetchFacets");
    fetch.mockResolvedValue({
      fields: [{ fieldName: "type", values: [{ value: "A", label: "", count: "3" }, { value: "B" }] }],
    });
    const counters = useFacetCounters("tag");
    // An empty label becomes undefined, and a missing count becomes 0.
    const values = [
      { value: "A", label: undefined, count: 3 },
      { value: "B", label: undefined, count: 0 },
    ];
    // Leaving out the filter and passing an empty one count as the same question, so the second
    // call is answered without a request.
    expect([await counters.fieldFacets("type"), await counters.fieldFacets("type", {})]).toEqual([values, values]);
    expect(fetch).toHaveBeenCalledTimes(1);

    const log = quiet();
    fetch.mockRejectedValue(new Error("fora do ar"));
    expect(await counters.fieldFacets("name")).toBeUndefined();
    // After the failure for "name" nothing more is sent: the two requests are the first for "type"
    // and the failed one. Even "type", whose values had been loaded before, now gives undefined,
    // and the error is logged just once.
    await counters.refreshSummary({}, []);
    expect(await counters.fieldFacets("type")).toBeUndefined();
    expect(fetch).toHaveBeenCalledTimes(2);
    expect(log).toHaveBeenCalledTimes(1);
  });
});
