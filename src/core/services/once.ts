import { newUuid } from "./records";

/**
 * An idempotency key: the server does the work under it only once, however often it is asked to. Create it when a dialog or record opens, and
 * pass it as `once` with the call. It changes only after a success, so that a second click, or a retry after a lost answer, still means the same
 * work.
 */
export class OnceKey {
  id = newUuid();

  /** Changes the key for new work, such as another record in the same dialog. */
  renew(): void {
    this.id = newUuid();
  }
}

const RETRY_MS = 5 * 60_000;

/**
 * Idempotency keys for a screen that does the same to several records. Each piece of work keeps its own key, so that a lost answer about one
 * record neither blocks the next nor is forgotten when the first one is opened again.
 */
export class OnceKeys {
  private readonly keys = new Map<string, OnceKey>();
  private readonly askedAt = new Map<string, number>();

  /** The key for an action and its records. */
  of(...work: readonly (string | undefined)[]): OnceKey {
    const name = work.join("|");
    const key = this.keys.get(name) ?? new OnceKey();
    this.keys.set(name, key);
    return key;
  }

  /**
   * The key for a message. Who sends it again at once retries after a lost answer; who does so some minutes later has been asked for it
   * once more, and must not be told that it was sent when it was not.
   */
  ofMessage(...work: readonly (string | undefined)[]): OnceKey {
    const name = work.join("|");
    if (Date.now() - (this.askedAt.get(name) ?? Infinity) > RETRY_MS) this.keys.delete(name);
    this.askedAt.set(name, Date.now());
    return this.of(...work);
  }

  /**
   * Call it after work was taken back, such as a deleted payment: what is asked for next is new, also if the answer about the
   * first was lost. It may name the beginning alone: `forget("add", item)` for any number of pieces.
   */
  forget(...work: readonly (string | undefined)[]): void {
    const begin = `${work.join("|")}|`;
    for (const name of this.keys.keys()) if (`${name}|`.startsWith(begin)) this.keys.delete(name);
  }
}
