/*
 * Holds the times that customers were promised against those in the agenda. It reads the agenda in
 * pieces of at most a year, leaves out series and cancelled events, and writes both sides as the
 * same kind of text: start, customer and professional. The two texts are compared sorted, so order
 * doesn't matter, but a time that is there twice does.
 */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { bookedTimes } from "./portal.ts";
import { sentence } from "./story.ts";
import { customers, professionals } from "./town.ts";

const YEAR = 365 * 86_400_000;

export const promisedTimes = sentence(
  "A time that was promised to somebody is there for him, and for nobody else",
  async (town, compare) => {
    // Cancelled times widen the period too, so that one which still stands in the agenda is found.
    const times = bookedTimes(town).map(({ start }) => Date.parse(start));
    if (!times.length) return;
    const eventList: EventJson[] = [];
    // Members ask for times in a year, and the agenda shows one year at once.
    const end = Math.max(...times) + 1;
    // The millisecond added to the end lets the loop run even for a single time. Times 400 days
    // apart take two calls: 365 days, then the remaining 35.
    for (let start = Math.min(...times); start < end; start += YEAR) {
      const period = {
        startTime: new Date(start).toISOString(),
        endTime: new Date(Math.min(start + YEAR, end)).toISOString(),
      };
      const found = await town.call<{ eventList?: EventJson[] }>("Ana", "POST", "/agenda/events/list", {
        ...period,
        scheduleIds: ["clinic"],
      });
      eventList.push(...(found.eventList ?? []));
    }
    // What the staff books stands in a series, and may lie beside others.
    const found = eventList
      .filter(
        ({ seriesId, recurrenceRule, status }) => !seriesId && !recurrenceRule && status !== "EVENT_STATUS_CANCELLED",
      )
      .map(({ startTime, customerId, resources }) => `${startTime} ${customerId} ${resources?.[0]?.resourceId}`);
    const promised = bookedTimes(town)
      .filter(({ isCancelled }) => !isCancelled)
      .map(
        ({ start, customer, professional }) => `${start} ${customers[customer].id} ${professionals[professional].id}`,
      );
    compare("times", promised.toSorted().join("; "), found.toSorted().join("; "));
  },
);
