/** Daily jobs: they run for every company at the start and after midnight, and must be idempotent. */
import { today } from "../../../../src/core/money/days.ts";
import { Context } from "../../../core/context.ts";
import { everyMinute } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";

type Work = (context: Context) => void | Promise<void>;
const works: Work[] = [];

export const everyDay = (work: Work): void => void works.push(work);

const DONE = "gateway.TitlesDay";

export async function workOfDay(store: Store): Promise<void> {
  for (const { id = "", status } of new Context(store).orgs.iterate()) {
    // Work that midnight overtakes counts for the day on which it began; the new day gets its own.
    const day = today();
    if (status !== "STATUS_ACTIVE" || store.get(DONE, "", id)?.data.day === day) continue;
    const context = new Context(store, { orgId: id });
    for (const work of works) {
      try {
        await work(context);
      } catch (error) {
        if (!store.isOpen) return;
        // Log an error of one company, and continue with the others.
        console.error(`Company ${id}:`, error);
      }
    }
    store.put(DONE, "", { id, data: { day } });
  }
}

everyMinute(workOfDay);
