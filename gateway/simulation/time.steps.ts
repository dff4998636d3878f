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

/** Nobody works for some days: debts fall due, months end, and the system does alone what is due each night. */
export const holidays = step<{ days: number }>({
  hasHappened: true,
  weight: 1,
  draw: (choice) => ({ days: choice.one([4, 12, 31]) }),
  says: ({ days }) => `The shop is closed for ${days} days.`,
  take: async ({ days }, town) => {
    for (let day = 0; day < days; day++) {
      const midnight = new Date(Date.now() + 24 * HOUR).setHours(0, 5, 0, 0);
      await town.waitUntil(midnight);
      await town.waitUntil(midnight + 8 * HOUR);
    }
  },
});
