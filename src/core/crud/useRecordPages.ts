import { computed, ref, shallowRef } from "vue";
import type { AnyRecord } from "@/core/services/BaseService";
import { idOf } from "@/core/services/records";

interface PageAnswer {
  rows: readonly AnyRecord[];
  /** How many rows were asked for. */
  limit: number;
}

/** How many pages a renewal reloads; who has scrolled further is looking for older records. */
const PAGES_TO_RENEW = 3;
/** So many rows come in one answer, where a figure below the list needs all of them. */
export const MOST_AT_ONCE = 1000;

/** The rows of a paged list. The old rows stay until the next query is answered; answers of overtaken queries are ignored. */
export function useRecordPages(load: (page: number, limit?: number) => Promise<PageAnswer>) {
  const rows = shallowRef<AnyRecord[]>([]);
  const page = ref(0);
  const isComplete = ref(false);
  /** How many rows a page holds. */
  const size = ref(0);
  const runningQueries = ref(0);
  let current = 0;
  /** Counts changes of single rows, each of which may have moved others to another page. */
  let moves = 0;
  let seenMoves = 0;
  let next: Promise<void> | undefined;

  /** Adds the rows of an answer. Servers without paging send all rows, and the same again for every further page. */
  function take({ rows: answer, limit }: PageAnswer, known: AnyRecord[], isAgain = false) {
    const ids = new Set(known.map(idOf));
    const fresh = known.length ? answer.filter((row) => !idOf(row) || !ids.has(idOf(row))) : answer;
    rows.value = known.length ? [...known, ...fresh] : [...fresh];
    isComplete.value = answer.length !== limit || (fresh.length === 0 && !isAgain);
    size.value = limit;
  }

  let latest: Promise<unknown> | undefined;
  /** Starts again at the given page. Resolves with the rows, or with nothing when a later query took over. */
  function query(from = 1): Promise<AnyRecord[] | undefined> {
    const answer = begin(from);
    latest = answer;
    return answer;
  }

  async function begin(from: number): Promise<AnyRecord[] | undefined> {
    const run = ++current;
    next = undefined;
    const seen = moves;
    runningQueries.value++;
    try {
      const answer = await load(from);
      if (run !== current) return undefined;
      page.value = from;
      seenMoves = seen;
      take(answer, []);
      return rows.value;
    } catch (error) {
      if (run === current) throw error;
      return undefined;
    } finally {
      runningQueries.value--;
    }
  }

  /** Reloads the last page: rows of the next one may have moved up into it, and would be missing. */
  async function catchUp(run: number): Promise<void> {
    const seen = moves;
    const answer = await load(page.value);
    if (run !== current) return;
    take(answer, rows.value, true);
    seenMoves = seen;
  }

  async function append(): Promise<void> {
    const run = current;
    try {
      if (seenMoves !== moves) await catchUp(run);
      if (run !== current || isComplete.value) return;
      const answer = await load(page.value + 1);
      if (run !== current) return;
      page.value++;
      take(answer, rows.value);
    } finally {
      if (run === current) next = undefined;
    }
  }

  /** Loads the next page. Single flight: calls that come meanwhile share the request. */
  function more(): Promise<void> {
    if (isComplete.value || page.value === 0 || runningQueries.value > 0) return Promise.resolve();
    return (next ??= append());
  }

  /** Loads up to `most` rows in one answer. False if a later query replaced it. */
  async function all(most: number): Promise<boolean> {
    const run = current;
    const pageSize = size.value;
    runningQueries.value++;
    try {
      const answer = await load(1, most);
      if (run !== current) return false;
      take(answer, []);
      size.value = pageSize;
      // There may be more rows by now than were counted: then reload the incomplete page.
      page.value = isComplete.value
        ? Math.ceil(answer.rows.length / pageSize)
        : Math.floor(answer.rows.length / pageSize);
      return true;
    } finally {
      runningQueries.value--;
    }
  }

  /** Reloads the shown rows in the background, for lists that change without the user. */
  async function renew(): Promise<void> {
    const run = current;
    // The server may have answered these before the change.
    if (runningQueries.value || next) await Promise.allSettled([latest, next]);
    const count = page.value;
    if (run !== current) return;
    if (count > PAGES_TO_RENEW) {
      if (isComplete.value && rows.value.length <= MOST_AT_ONCE) await all(rows.value.length + size.value);
      return;
    }
    const answers = await Promise.all(Array.from({ length: count }, (_, index) => load(index + 1)));
    if (run !== current) return;
    if (count !== page.value) return renew();
    answers.forEach((answer, index) => take(answer, index > 0 ? rows.value : []));
  }

  const positionOf = (id: string | undefined) => (id ? rows.value.findIndex((row) => idOf(row) === id) : -1);

  /** Updates a row; a record that is not in the list is put first. */
  function put(record: AnyRecord): void {
    moves++;
    const index = positionOf(idOf(record));
    rows.value = index < 0 ? [record, ...rows.value] : rows.value.with(index, record);
  }

  function remove(records: readonly AnyRecord[]): void {
    moves++;
    const ids = new Set(records.map(idOf));
    rows.value = rows.value.filter((row) => !idOf(row) || !ids.has(idOf(row)));
  }

  return {
    rows,
    page,
    isComplete,
    size,
    isQuerying: computed(() => runningQueries.value > 0),
    query,
    more,
    all,
    renew,
    put,
    remove,
  };
}
