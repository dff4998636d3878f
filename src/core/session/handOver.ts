/** What one page of getting in knows and the next one needs. It lives in memory, so a reload forgets it. */
interface HandedOver {
  email?: string;
  /** Given where the person has just typed it; the sign-in then runs by itself. */
  password?: string;
  /** What has been achieved, to be shown on the next page. */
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
