/** Data that one page of the sign-in passes to the next. It is kept in memory, so a reload forgets it. */
interface HandedOver {
  email?: string;
  /** The password that was just typed, with which the sign-in runs by itself. */
  password?: string;
  /** Success message for the next page. */
  message?: string;
}

let handed: HandedOver = {};

export function handOver(values: HandedOver): void {
  handed = values;
}

export function takeHandedOver(): HandedOver {
  const taken = handed;
  handed = {};
  return taken;
}
