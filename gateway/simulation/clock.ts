/**
 * The simulation's clock. It shows the moment to which it was set, and a millisecond more each time somebody looks, so that
 * the same steps always happen at the same moments, however long the machine takes for them.
 */
const Usual = Date;
let now = 0;

function Moved(...args: unknown[]): unknown {
  return new.target ? Reflect.construct(Usual, args.length ? args : [now++], new.target) : new Usual(now++).toString();
}
Object.defineProperties(Moved, Object.getOwnPropertyDescriptors(Usual));
Object.defineProperty(Moved, "now", { value: () => now++, writable: true, configurable: true });

/** Moves the clock of this process to a moment, such as "2027-02-17T10:00" in Brasília. It never goes back. */
export function setClock(moment: string | number): void {
  now = Math.max(now, typeof moment === "number" ? moment : Usual.parse(`${moment}:00-03:00`));
  globalThis.Date = Moved as unknown as DateConstructor;
}

/** Gives the process its usual clock back. */
export function stopClock(): void {
  now = 0;
  globalThis.Date = Usual;
}
