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
