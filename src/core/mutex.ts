/**
 * A mutex: `const oneByOne = makeMutex()`, then `oneByOne(work, key)`. Pieces of work with the same key run one after the
 * other, in the order in which they came, whatever became of those before. For client and gateway.
 */
export function makeMutex(lasts = new Map<string, Promise<void>>()) {
  return async <Result>(work: () => Promise<Result>, key = ""): Promise<Result> => {
    const own = lasts.get(key)?.then(work) ?? work();
    const ended = own.then(
      () => undefined,
      () => undefined,
    );
    lasts.set(key, ended);
    try {
      return await own;
    } finally {
      if (lasts.get(key) === ended) lasts.delete(key);
    }
  };
}
