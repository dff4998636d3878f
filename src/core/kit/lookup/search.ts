import { onBeforeUnmount, ref, shallowRef, watch } from "vue";
import { farFrom } from "@/core/format/text";
import type { AnyRecord, AnyService } from "@/core/services/BaseService";
import { getErrorMessage } from "@/core/services/errors";
import { idOf } from "@/core/services/records";
import { findScreen } from "@/core/screens";
import { textOf } from "./rows";

const LIMIT = 30;
/** So many are looked at for the nearest names, which rarely come first by the alphabet. */
const MOST_RANKED = 100;
const TYPING_MS = 250;

interface Searched {
  /** Name of the register's screen. */
  component?: string;
  /** What the field shows of a record. */
  fieldName?: string;
  filters?: AnyRecord;
  /** Filters until something is typed; after that, matching records come first. */
  firstFilters?: AnyRecord;
}

/** A register whose lookup leaves out inactive records can offer a search for them. */
type Finder = AnyService & { findInactive?: (params: AnyRecord) => Promise<AnyRecord[]> };

/** Searches a register for typed text, by the service that its screen provides. */
export function useLookupSearch(searched: Searched) {
  const found = shallowRef<AnyRecord[]>([]);
  const service = shallowRef<Finder>();
  const loading = ref(false);
  const failure = ref("");
  /** The screen provides no service: the register can only be searched in its own window. */
  const onlyInWindow = ref(false);
  /** An inactive record of that name, if nothing else was found. */
  const inactive = shallowRef<AnyRecord>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let answered: { text: string; filters: string; query: Promise<AnyRecord[]> } | undefined;

  async function serviceOf(component = "") {
    const screen = await findScreen(component)?.();
    return screen?.lookupService?.();
  }

  async function query(text: string): Promise<AnyRecord[]> {
    const { component } = searched;
    const finder: Finder | undefined = service.value ?? (await serviceOf(component));
    // Ignore the answer if another register is searched by now.
    if (component !== searched.component) return [];
    service.value = finder;
    onlyInWindow.value = !finder;
    if (!finder) return [];
    const { fieldName, filters, firstFilters } = searched;
    const find = (more?: AnyRecord): Promise<AnyRecord[]> =>
      finder.find({ main: text, limit: text ? MOST_RANKED : LIMIT, ...filters, ...more });
    inactive.value = undefined;
    if (!text) return find(firstFilters);
    const [first, all] = await Promise.all([firstFilters ? find(firstFilters) : [], find()]);
    const ids = new Set(first.map(idOf));
    // Others have it within a name or in an address, such as a child in his mother's e-mail: Enter takes the first one.
    const far = new Map(
      [...first, ...all.filter((record) => !ids.has(idOf(record)))].map((record) => [
        record,
        farFrom(textOf(record, fieldName), text),
      ]),
    );
    const records = [...far.keys()].toSorted((one, other) => far.get(one)! - far.get(other)!).slice(0, LIMIT);
    if (!records.length) [inactive.value] = (await finder.findInactive?.({ main: text, limit: 1 })) ?? [];
    return records;
  }

  /** Finds the records for a text, with a cache that lasts as long as the filters. Never rejects: `failure` holds the message. */
  async function search(text: string): Promise<AnyRecord[]> {
    clearTimeout(timer);
    const filters = JSON.stringify(searched.filters ?? {});
    if (answered && answered.filters !== filters) found.value = [];
    if (answered?.text !== text || answered.filters !== filters) answered = { text, filters, query: query(text) };
    const mine = answered;
    loading.value = true;
    failure.value = "";
    try {
      const records = await mine.query;
      if (mine === answered) found.value = records;
      return records;
    } catch (error) {
      if (mine === answered) {
        found.value = [];
        failure.value = getErrorMessage(error, "A busca falhou");
        answered = undefined;
      }
      return [];
    } finally {
      if (mine === answered || !answered) loading.value = false;
    }
  }

  /** Searches with a debounce. */
  function searchSoon(text: string, then: () => void) {
    clearTimeout(timer);
    loading.value = true;
    timer = setTimeout(() => void search(text).then(then), TYPING_MS);
  }

  function forget() {
    clearTimeout(timer);
    answered = undefined;
    loading.value = false;
    found.value = [];
  }

  watch(
    () => searched.component,
    () => {
      forget();
      service.value = undefined;
    },
    { flush: "sync" },
  );
  onBeforeUnmount(() => clearTimeout(timer));
  return { found, service, loading, failure, onlyInWindow, inactive, search, searchSoon, forget };
}
