/** Samples of portal visits in the last weeks. */
import { PortalVisitSchema } from "#schema/portal/usage_pb.js";
import { calendarDay } from "../../../src/core/filters/datePresets.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { accounts } from "./accounts.ts";

export const after = ["portal", "clinic"];
export const demoOnly = true;

const pages = ["home", "orders", "finance", "serviceOrders", "receipts", "profile"];

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const people = accounts(context).list({ match: { status: "active" } });
  for (const [person, { id: customerId }] of people.entries()) {
    // Visits run from yesterday back to 29 days ago, so today stays empty. The first customer
    // (person 0) has visits only when back * 7 divides by 3: 3, 6 and so on up to 27 days ago.
    for (let back = 1; back < 30; back++) {
      // Vary days and areas between customers.
      if ((back * 7 + person * 3) % (3 + person) !== 0) continue;
      const day = addDays(calendarDay(), -back);
      // Takes one to six areas from the start of the list. With back 7 and person 1, 8 % 6 is 2,
      // so home, orders and finance are visited.
      for (const [index, area] of pages.slice(0, 1 + ((back + person) % pages.length)).entries()) {
        context
          .records(PortalVisitSchema)
          .create({ day, area, customerId, quantity: 1 + ((back + index) % 3) }, `${day} ${area} ${customerId}`);
      }
    }
  }
};
export default sample;
