/*
 * Sets the months that the system holds for each contract against the days and sums worked out
 * from its paper record: where they end, whether today's month is there, how many run ahead, and
 * what is open.
 */
import { dayOf } from "../../src/core/money/days.ts";
import { beginOf, contracts, endOf, isStopped, monthsOf, owedFor } from "./contracts.ts";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";

export const contractMonths = sentence(
  "Each month of a contract is charged once, at the price of its days",
  async (town, compare) => {
    const today = dayOf(new Date());
    for (const contract of contracts(town)) {
      const { customer, start, paid } = contract;
      const about = `${customer}'s contract of ${start}`;
      const months = await monthsOf(town, contract);
      const ends = months.map((month) => dayOf(month.contract!.recurrenceDueDate!));
      // The due date is the day after a month's last one, hence `endOf` and not `beginOf`.
      compare(about, months.map((_, place) => endOf(contract, place)).join(), ends.join());
      // The next month may be there already, so that it can be paid in time.
      const begun = months.filter((_, place) => beginOf(contract, place) <= today).length;
      // After a stop the next one is made at night.
      if (!isStopped(contract) && contract.stops.at(-1)?.until !== today)
        compare(`${about}, today's month`, "there", ends[begun - 1]! > today ? "there" : "missing");
      compare(`${about}, months ahead`, "one at most", months.length - begun < 2 ? "one at most" : "more");
      // Days paid and not served wait for the next month; with every month paid there is no open
      // one to show them.
      if (months.length === paid.length) continue;
      const open = months.reduce((sum, { divida }) => sum + cents(divida), 0);
      compare(`${about}, open`, owedFor(contract, months.length), open);
    }
  },
);
