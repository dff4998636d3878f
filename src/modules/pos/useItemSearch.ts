/** The list under the field in which items are looked for: what was typed, what was found, and what is marked of it. */
import { reactive } from "vue";
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { Hit } from "./itemLookup";

const PAUSE_MS = 180;

interface Host {
  find: (word: string) => Promise<Hit[]>;
  onFound: (hits: Hit[]) => void;
}

export function useItemSearch({ find, onFound }: Host) {
  const list = reactive({
    text: "",
    hits: [] as Hit[],
    marked: 0,
    /** The user has moved the mark himself; until then the first hit is marked. */
    hasMoved: false,
    isOpen: false,
    isSearching: false,
  });
  let timer = 0;
  let search = 0;
  /** The running search: pressing Enter again waits for the same answer. */
  let pending: { word: string; answer: Promise<Hit[]> } | undefined;

  /** The hits of the word as it stands; null where none could be asked for, nothing once another search has taken its place. */
  async function searchNow(): Promise<Hit[] | null | undefined> {
    clearTimeout(timer);
    const turn = ++search;
    const word = list.text.trim();
    const own = pending?.word === word ? pending : (pending = { word, answer: find(word) });
    list.isSearching = true;
    try {
      const found = await own.answer;
      // Only the newest word counts.
      if (turn !== search) return undefined;
      Object.assign(list, { hits: found, marked: 0, hasMoved: false, isOpen: true });
      onFound(list.hits);
      return found;
    } catch (failure) {
      if (turn !== search) return undefined;
      $showMessage({ message: getErrorMessage(failure), type: "error" });
      return null;
    } finally {
      if (pending === own) pending = undefined;
      if (turn === search) list.isSearching = false;
    }
  }

  return {
    list,
    searchNow,
    /** What is listed belongs to the word before: Enter waits for the hits of this one. */
    searchSoon(): void {
      clearTimeout(timer);
      search++;
      list.isSearching = list.text.trim().length > 1;
      if (list.isSearching) timer = window.setTimeout(searchNow, PAUSE_MS);
      else list.isOpen = false;
    },
    endSearch(): void {
      clearTimeout(timer);
      search++;
      list.isOpen = list.isSearching = false;
    },
    mark(index: number): void {
      list.marked = index;
      list.hasMoved = true;
    },
    /** The first one is marked already; what is chosen by hand is no scan. */
    move(step: 1 | -1): void {
      const { marked, hasMoved, hits } = list;
      list.marked =
        hasMoved || step < 0 ? (marked + step + hits.length) % Math.max(1, hits.length) : Math.min(1, hits.length - 1);
      list.hasMoved = true;
    },
  };
}
