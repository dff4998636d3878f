import { newUuid } from "./records";

/**
 * The id under which the server does a piece of work once, however often it is asked for: made when a dialog or a
 * record opens, and given as `once` with the call. It is a new one only after a success, so that a second click, or a
 * second try after a lost answer, is still the same work.
 */
export class OnceKey {
  id = newUuid();

  /** What comes now is other work, such as another record in the same dialog. */
  renew(): void {
    this.id = newUuid();
  }
}

/**
 * For a screen that does the same to one record after the other: each piece of work keeps its own key, so that a lost
 * answer about one record neither stops work on the next nor is forgotten when the first one is opened again.
 */
export class OnceKeys {
  private readonly keys = new Map<string, OnceKey>();

  /** What is done, and to which records. */
  of(...work: readonly (string | undefined)[]): OnceKey {
    const name = work.join("|");
    const key = this.keys.get(name) ?? new OnceKey();
    this.keys.set(name, key);
    return key;
  }
}
