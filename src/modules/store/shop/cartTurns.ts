/** Changes of a cart, one after the other. */
import { reactive } from "vue";
import { makeMutex } from "@/core/mutex";

export function useTurns() {
  /** Lines that take no tap now. */
  const itemLoadingMap = reactive<Record<string, boolean>>({});
  const keyOf = (itemId: string, itemType: string) => `${itemType}:${itemId}`;
  const setItemLoading = (itemId: string, itemType: string, flag: boolean) =>
    void (itemLoadingMap[keyOf(itemId, itemType)] = flag);

  /** Two quick taps are two changes: the second one waits, and finds what the first has made. */
  const oneByOne = makeMutex();

  /** A line that was tapped takes no other tap until its change is done, however long the change waits for its turn. */
  const waiting = new Map<string, number>();
  async function onLine<T>(itemId: string, itemType: string, work: () => Promise<T>): Promise<T> {
    const key = keyOf(itemId, itemType);
    const count = (by: number) => {
      const left = (waiting.get(key) ?? 0) + by;
      waiting.set(key, left);
      setItemLoading(itemId, itemType, left > 0);
    };
    count(1);
    try {
      return await oneByOne(work);
    } finally {
      count(-1);
    }
  }

  return {
    members: {
      itemLoadingMap,
      setItemLoading,
      isItemLoading: (itemId: string, itemType: string) => Boolean(itemLoadingMap[keyOf(itemId, itemType)]),
    },
    oneByOne,
    onLine,
    freeLines(): void {
      for (const key of Object.keys(itemLoadingMap)) delete itemLoadingMap[key];
    },
  };
}
