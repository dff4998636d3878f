/*
 * Checks paging, renewal and changes of single rows without a real server. Tests of overlapping
 * requests release the answers by index, which forces late answers; the others answer from rows in
 * memory. Most results are compared as a string of ids, so that order and duplicates count too.
 */
import { expect, it, vi } from "vitest";
import { useRecordPages } from "./useRecordPages";

const rowsFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: String(first + index) }));
const ids = (list: ReturnType<typeof useRecordPages>) => list.rows.value.map(({ id }) => id).join(" ");

/** Answers calls in the order in which the test says. */
function slowServer() {
  // A load adds its entry synchronously, so `calls[0]` exists as soon as `query` has returned. The
  // limit is 2, so one row means the end.
  const calls: { page: number; answer: (rows: { id: string }[]) => void; fail: (error: Error) => void }[] = [];
  const list = useRecordPages(
    (page) =>
      new Promise((resolve, reject) =>
        calls.push({ page, answer: (rows) => resolve({ rows, limit: 2 }), fail: reject }),
      ),
  );
  return { calls, list };
}

it("shows the last query, whatever answer comes last", async () => {
  const { calls, list } = slowServer();
  const [first, second] = [list.query(), list.query()];
  calls[1].answer(rowsFrom(5, 2));
  expect(await second).toHaveLength(2);
  calls[0].answer(rowsFrom(1, 2));
  expect(await first).toBeUndefined();
  expect(ids(list)).toBe("5 6");
});

it("keeps the failure of an overtaken query to itself", async () => {
  const { calls, list } = slowServer();
  const [first, second] = [list.query(), list.query()];
  calls[0].fail(new Error("late"));
  calls[1].fail(new Error("current"));
  await expect(first).resolves.toBeUndefined();
  await expect(second).rejects.toThrow("current");
});

it("adds pages once each, until a short one", async () => {
  const { calls, list } = slowServer();
  const start = list.query();
  // No page has been answered yet, so this returns without a request.
  await list.more();
  expect(calls).toHaveLength(1);
  calls[0].answer(rowsFrom(1, 2));
  await start;
  // Both calls share one request. Its single row completes the list, so the later `more` sends
  // nothing.
  const pages = [list.more(), list.more()];
  calls[1].answer(rowsFrom(3, 1));
  await Promise.all(pages);
  await list.more();
  expect(calls.map(({ page }) => page)).toEqual([1, 2]);
  expect(ids(list)).toBe("1 2 3");
});

it("drops a page of the query before", async () => {
  const { calls, list } = slowServer();
  const start = list.query();
  calls[0].answer(rowsFrom(1, 2));
  await start;
  const page = list.more();
  const again = list.query();
  calls[2].answer(rowsFrom(8, 2));
  await again;
  // This page 2 belongs to the first query. If it were taken, 3 and 4 would follow 8 and 9, and
  // the next request would skip to page 3.
  calls[1].answer(rowsFrom(3, 2));
  await page;
  expect(ids(list)).toBe("8 9");
  const next = list.more();
  calls[3].answer([]);
  await next;
  expect(calls[3].page).toBe(2);
});

it("misses no row when there are more than were counted", async () => {
  const stored = rowsFrom(1, 9);
  const list = useRecordPages(async (page, limit = 2) => ({
    rows: stored.slice((page - 1) * limit, page * limit),
    limit,
  }));
  await list.query();
  // Five rows fill two whole pages, so the page becomes floor(5 / 2) = 2. The next request is page
  // 3 with rows 5 and 6, of which 5 is dropped as known.
  await list.all(5);
  while (!list.isComplete.value) await list.more();
  expect(ids(list)).toBe("1 2 3 4 5 6 7 8 9");
});

it("ends when a server without pages repeats itself", async () => {
  const list = useRecordPages(async () => ({ rows: rowsFrom(1, 2), limit: 2 }));
  await list.query();
  await list.more();
  expect([ids(list), list.isComplete.value]).toEqual(["1 2", true]);
});

it("follows saved and deleted records", async () => {
  const list = useRecordPages(async () => ({ rows: rowsFrom(1, 3), limit: 50 }));
  await list.query();
  list.put({ id: "2", name: "B" });
  list.put({ id: "9" });
  list.remove([{ id: "1" }]);
  expect(list.rows.value).toEqual([{ id: "9" }, { id: "2", name: "B" }, { id: "3" }]);
});

it("misses no row that moved up after a deletion, nor ends there", async () => {
  let server = rowsFrom(1, 7);
  const list = useRecordPages(async (page) => ({ rows: server.slice(page * 2 - 2, page * 2), limit: 2 }));
  await list.query();
  server = server.slice(1);
  list.remove([{ id: "1" }]);
  // Page 1 is loaded again first and brings in 3, then page 2 adds 4 and 5. Going straight to page
  // 2 would miss 3.
  await list.more();
  expect(ids(list)).toBe("2 3 4 5");
  // This also causes a reload of the last page. It brings nothing new, which must not end the list
  // as a repeated further page would.
  list.put({ id: "2", name: "B" });
  await list.more();
  expect([ids(list), list.isComplete.value]).toEqual(["2 3 4 5 6 7", false]);
});

it("renews what is shown and keeps the further pages", async () => {
  let server = rowsFrom(1, 5);
  const list = useRecordPages(async (page) => ({ rows: server.slice(page * 2 - 2, page * 2), limit: 2 }));
  await list.renew();
  expect(ids(list)).toBe("");
  await list.query();
  await list.more();
  server = [{ id: "0" }, ...server.filter(({ id }) => id !== "3")];
  // Loads pages 1 and 2 again, now 0 1 and 2 4, in place of the old rows.
  await list.renew();
  expect([ids(list), list.isComplete.value]).toEqual(["0 1 2 4", false]);
  await list.more();
  expect(ids(list)).toBe("0 1 2 4 5");
});

it("renews a list that was loaded as a whole, however long", async () => {
  let server = rowsFrom(1, 9);
  const list = useRecordPages(async (page, limit = 2) => ({
    rows: server.slice((page - 1) * limit, page * limit),
    limit,
  }));
  await list.query();
  // Nine rows for a limit of 10 complete the list at page ceil(9 / 2) = 5. That is more than a
  // renewal loads page by page, so it asks once for 9 + 2 = 11 rows.
  await list.all(10);
  server = [{ id: "0" }, ...server];
  await list.renew();
  expect([ids(list), list.isComplete.value]).toEqual(["0 1 2 3 4 5 6 7 8 9", true]);
});

it("renews also what was on its way when somebody came back to the list", async () => {
  const { calls, list } = slowServer();
  const start = list.query();
  const renewal = list.renew();
  calls[0].answer(rowsFrom(1, 2));
  await start;
  await vi.waitFor(() => expect(calls).toHaveLength(2));
  const further = list.more();
  calls[2].answer(rowsFrom(3, 2));
  await further;
  // The renewal began with one page, but two are loaded by now. Its answer is discarded, and both
  // pages are requested anew as calls 3 and 4.
  calls[1].answer(rowsFrom(0, 2));
  await vi.waitFor(() => expect(calls).toHaveLength(5));
  calls[3].answer(rowsFrom(0, 2));
  calls[4].answer(rowsFrom(2, 2));
  await renewal;
  expect(ids(list)).toBe("0 1 2 3");
});

it("keeps the rows of a search that began while the old ones were renewed", async () => {
  const { calls, list } = slowServer();
  const start = list.query();
  calls[0].answer(rowsFrom(1, 2));
  await start;
  const renewal = list.renew();
  const search = list.query();
  calls[2].answer(rowsFrom(8, 2));
  await search;
  // The search has replaced the query that this renewal started from, so its rows are ignored.
  calls[1].answer(rowsFrom(1, 2));
  await renewal;
  expect(ids(list)).toBe("8 9");
});
