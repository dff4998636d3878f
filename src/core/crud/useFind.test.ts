// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useAppStore } from "@/core/stores/app";
import { type AnyRecord, BaseService, type ListParams } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { filterService } from "@/core/filters/FilterService";
import { TagService } from "@/core/tags/TagService";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { useFind } from "./useFind";

/**
 * Returns exactly as many rows as the request's limit, so a row count shows which limit was sent.
 * The page number is part of the id, which keeps the rows of different pages distinct.
 */
class People extends BaseService {
  /**
   * Requests in the order sent; the tests count them to prove that none was repeated.
   */
  asked: ListParams[] = [];
  override crudList = async (params: ListParams = {}): Promise<AnyRecord[]> => {
    this.asked.push(params);
    return Array.from({ length: params.limit! }, (_, index) => ({ id: `${params.page ?? 1}-${index}` }));
  };
}

/**
 * Mounts an empty component because the search registers watchers and an unmount hook, which need
 * a running setup. The fixed parameter `tipo` should turn up in the requests.
 */
function start(schema: BaseService) {
  const onLoaded = vi.fn();
  let find!: ReturnType<typeof useFind>;
  mount({
    setup() {
      find = useFind({ schema: () => schema, fixed: () => ({ tipo: "A" }), onLoaded });
      return () => null;
    },
  });
  return { find, onLoaded };
}

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  // Without a current company the search sends nothing, unless the service allows it.
  useAppStore().setCurrentOrg({ id: "org" });
});
afterEach(() => void vi.useRealTimers());

/** The list as it stands after the filter bar has told how it begins. */
async function opened(schema = new People()) {
  // Both calls describe the same empty filter, so just one request goes out. It is `asked[0]`, and
  // the tests that start from here find their own request at `asked[1]`.
  const { find, onLoaded } = start(schema);
  find.begin();
  find.setFilter({ conditions: [] });
  await flushPromises();
  return { schema, find, onLoaded };
}

// The first answer arrives while the filter is still unknown, so rows and callback are held back.
// When the bar then reports the same conditions, the loaded rows are released without a second
// request.
it("asks once at the start, and shows rows only when the filter is known", async () => {
  const schema = new People();
  const { find, onLoaded } = start(schema);
  find.begin();
  await flushPromises();
  expect([find.rows.value.length, onLoaded.mock.calls.length]).toEqual([0, 0]);
  find.setFilter({ conditions: [] });
  await flushPromises();
  expect([find.rows.value.length, schema.asked.length]).toEqual([50, 1]);
  expect(onLoaded).toHaveBeenCalledExactlyOnceWith({ tipo: "A", conditions: [], limit: 50 }, expect.any(Array));
});

it.each([
  [
    "what it was filtered by last",
    { filters: [{ field: "status" }], main: "ana", asked: { conditions: [{ fieldName: "status", value: "A" }] } },
    "ana",
    "A",
  ],
  ["its usual filter", undefined, "", "OPEN"],
])(
  "asks for %s before the bar is ready, and once if that is what the bar begins with",
  async (_, kept, main, value) => {
    const schema = Object.assign(new People(), { usualFilter: [{ fieldName: "status", value: "OPEN" }] });
    const { find } = start(schema);
    find.begin(kept);
    await flushPromises();
    expect(schema.asked).toMatchObject([{ conditions: [{ fieldName: "status", value }], ...(main && { main }) }]);
    // Set before the filter is known, so no typing timer starts; the text only takes part in the
    // comparison that `setFilter` makes.
    find.setMain(main);
    find.setFilter({ conditions: [{ fieldName: "status", value }] });
    await flushPromises();
    // The expected count is taken from the request, because the limit depends on the search text:
    // 50 without one, 150 for "ab" in a later test.
    expect([find.rows.value.length, schema.asked.length]).toEqual([schema.asked[0]!.limit, 1]);
  },
);

it("shows no row of the filter that it began with when the bar begins with another one", async () => {
  const schema = new People();
  const { find } = start(schema);
  find.begin({ filters: [{ field: "day" }], asked: { conditions: [{ fieldName: "day", value: "yesterday" }] } });
  await flushPromises();
  find.setFilter({ conditions: [{ fieldName: "day", value: "today" }] });
  // Checked before the new answer can arrive: knowing the filter would reveal yesterday's loaded
  // rows if they were not cleared in the same step.
  expect(find.rows.value).toEqual([]);
  await flushPromises();
  expect([find.rows.value.length, schema.asked.length]).toEqual([50, 2]);
});

it("keeps no row waiting for the tags that its filter offers", async () => {
  const tags = { fieldName: "tags[*].value", lookupUrl: "/tags/PERSON" };
  vi.spyOn(filterService, "getByModule").mockResolvedValue([{ id: "c", padraoSistema: true, conditions: [tags] }]);
  // The promise executor runs at once, so `answer` is set before anything asks for tags, and the
  // test decides when the list arrives.
  let answer!: (list: TagJson[]) => void;
  const list = vi
    .spyOn(TagService.prototype, "listActiveByType")
    .mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const { find } = start(Object.assign(new People(), { filterModule: "person" }));
  find.begin();
  await flushPromises();
  expect(find.catalog.value).toMatchObject([{ fieldName: tags.fieldName, values: [] }]);
  find.setFilter({ conditions: [] });
  await flushPromises();
  // The rows are there while the tags have not even been requested. The lookup follows after the
  // rows are shown, hence the timer step below.
  expect([find.rows.value.length, list.mock.calls.length]).toEqual([50, 0]);
  await vi.advanceTimersByTimeAsync(100);
  answer([{ name: "VIP" }]);
  await flushPromises();
  expect(find.catalog.value).toMatchObject([{ values: [{ value: "VIP" }] }]);
  vi.restoreAllMocks();
});

// The second key at 1400 ms cancels the first timer. At 2800 ms still only the opening request
// exists; 100 ms later the pause of 1500 ms is complete and "ab" is sent, never "a" alone.
it("searches a pause after the last key", async () => {
  const { schema, find } = await opened();
  find.setMain("a");
  await vi.advanceTimersByTimeAsync(1400);
  find.setMain("ab");
  await vi.advanceTimersByTimeAsync(1400);
  expect(schema.asked).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(100);
  expect(schema.asked[1]).toMatchObject({ main: "ab", limit: 150 });
});

it("leaves the search to Enter where the user wants it so", async () => {
  const { schema, find } = await opened();
  useAppStore().setInfoLogin({ userSettings: { disableAutoFind: true } });
  find.setMain("ab");
  // Far beyond the typing pause, so a timer started by mistake would have fired by now.
  await vi.advanceTimersByTimeAsync(5000);
  expect(schema.asked).toHaveLength(1);
  await find.find();
  expect(schema.asked[1]).toMatchObject({ main: "ab" });
});

// The typed text is still waiting for its timer, so page 2 repeats the running request without
// `main`, and its 50 rows join the first 50.
it("takes further pages of the search that is shown, not of what is being typed", async () => {
  const { schema, find } = await opened();
  find.setMain("maria");
  await find.more();
  expect(schema.asked[1]).toEqual({ tipo: "A", conditions: [], limit: 50, page: 2 });
  expect(find.rows.value).toHaveLength(100);
});

it("keeps the rows and says what went wrong, until a search goes through", async () => {
  const { schema, find } = await opened();
  // Kept aside because `crudList` is a property of the instance, and the next line overwrites it.
  const { crudList } = schema;
  schema.crudList = () => Promise.reject(errorRecord("Fora do ar"));
  // The failure is caught and reported as false plus a message. The next search clears that
  // message before it sends its request.
  expect(await find.find()).toBe(false);
  expect([find.rows.value.length, find.failure.value]).toEqual([50, "Fora do ar"]);
  schema.crudList = crudList;
  await find.find();
  expect(find.failure.value).toBe("");
});

it("keeps the rows that could not be brought up to date, and says so until they are", async () => {
  const { schema, find } = await opened();
  const { crudList } = schema;
  schema.crudList = () => Promise.reject(errorRecord("Fora do ar"));
  await find.renew();
  expect([find.rows.value.length, find.failure.value]).toEqual([50, "Fora do ar"]);
  schema.crudList = crudList;
  // With a failure on record, `renew` runs a full search instead of refreshing the shown pages,
  // and that is what removes the message.
  await find.renew();
  expect([find.rows.value.length, find.failure.value]).toEqual([50, ""]);
});

it("waits for a company", async () => {
  useAppStore().setCurrentOrg({ id: "" });
  const { schema } = await opened();
  expect(schema.asked).toEqual([]);
  // Going from no company to one triggers the search that was refused at the start. Clearing the
  // company again below sends nothing.
  useAppStore().setCurrentOrg({ id: "org" });
  await flushPromises();
  expect(schema.asked).toHaveLength(1);
  useAppStore().setCurrentOrg({ id: "" });
  const always = Object.assign(new People(), { allowFindWithoutCurrentOrg: true });
  await opened(always);
  expect(always.asked).toHaveLength(1);
});

// The date filter matches the condition on `createdAt` with LTE, so the value also goes out as
// `createdAtLte`, extended to the last second of the day so that May 31 itself is included. A
// changed filter searches at once, without the typing pause.
it("sends the service's own filters by name, and to services without a module as conditions too", async () => {
  const conditions = [{ fieldName: "createdAt", operator: "LTE" as const, value: "2024-05-31" }];
  const findFilters = [{ name: "createdAtLte", type: "date" }];
  const plain = Object.assign(new People(), { findFilters, onFilterConditions: vi.fn() });
  const { find } = await opened(plain);
  find.setFilter({ conditions });
  await flushPromises();
  expect(plain.asked[1]).toMatchObject({ createdAtLte: "2024-05-31T23:59:59-03:00", conditions });
  expect(plain.onFilterConditions).toHaveBeenLastCalledWith(conditions);
});
