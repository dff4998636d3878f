import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { bookedTimes } from "./portal.ts";
import { sentence } from "./story.ts";
import { customers, professionals } from "./town.ts";

export const promisedTimes = sentence(
  "A time that was promised to somebody is there for him, and for nobody else",
  async (town, compare) => {
    const times = bookedTimes(town).map(({ start }) => Date.parse(start));
    if (!times.length) return;
    const { eventList = [] } = await town.call<{ eventList?: EventJson[] }>("Ana", "POST", "/agenda/events/list", {
      ...{ startTime: new Date(Math.min(...times)).toISOString(), scheduleIds: ["clinic"] },
      endTime: new Date(Math.max(...times) + 1).toISOString(),
    });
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
