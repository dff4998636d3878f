import { faultsOf, step, Trouble } from "./story.ts";

const HOUR = 60 * 60_000;

export const evening = step<object>({
  hasHappened: true,
  weight: 6,
  draw: () => ({}),
  says: () => "In the evening everything is added up.",
  take: async (_, town) => {
    const faults = await faultsOf(town);
    if (faults.length) throw new Trouble(town, faults);
    // What is due at night is done before people come back.
    const midnight = new Date(Date.now() + 24 * HOUR).setHours(0, 5, 0, 0);
    await town.waitUntil(midnight);
    await town.waitUntil(midnight + 8 * HOUR);
  },
});

export const restart = step<object>({
  hasHappened: true,
  weight: 2,
  draw: () => ({}),
  says: () => "The gateway stops, and starts again.",
  take: (_, town) => town.restart(),
});
