/** Counts the pages that customers open in the portal by day, and reports them to the staff. */
import {
  PortalUsageService,
  PortalVisitSchema,
  type PortalVisitJson,
  type UsageCountJson,
} from "#schema/portal/usage_pb.js";
import { isPortalPage } from "../../../src/core/config/portalAreas.ts";
import { calendarDay } from "../../../src/core/filters/datePresets.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { accounts } from "./accounts.ts";

/**
 * Each noted visit adds one to a stored row for the day, page and customer, and the staff's query
 * sums these rows over a period. The grouping runs by customer, by area and by day over the same
 * list of rows, and the totals come from the grouping by customer.
 */
const MOST_DAYS = 400;
const SHOWN = 20;

rule(PortalUsageService.method.noteVisit, ({ area = "" }, context) => {
  if (!isPortalPage(area)) throw invalid("Esta área não existe.", "area");
  const day = calendarDay();
  // One row per day, area and customer: if the page was opened twice before on that day, the row
  // is found with quantity 2 and written with 3.
  const id = `${day} ${area} ${context.customer.id}`;
  const visits = context.records(PortalVisitSchema);
  context.transaction(() => {
    const before = visits.find(id);
    if (before) visits.update(id, { ...before, quantity: (before.quantity ?? 0) + 1 });
    else visits.create({ day, area, customerId: context.customer.id, quantity: 1 }, id);
  });
  return {};
});

/** Groups visits by area, day or customer. */
function group(visits: PortalVisitJson[], keyOf: (visit: PortalVisitJson) => string): Required<UsageCountJson>[] {
  // Rows are not visits, so quantities are added up. Rows with 3 and 1 of one customer and 2 of
  // another give 6 visits and 2 customers.
  return [...Map.groupBy(visits, keyOf)].map(([key, list]) => ({
    key,
    visits: list.reduce((sum, { quantity = 0 }) => sum + quantity, 0),
    customers: new Set(list.map(({ customerId }) => customerId)).size,
  }));
}
const byVisits = (a: Required<UsageCountJson>, b: Required<UsageCountJson>) => b.visits - a.visits;

rule(PortalUsageService.method.getUsage, ({ from = "", to = "" }, context) => {
  // Equal dates pass, which gives a period of one day.
  if (!daySpan(from) || !daySpan(to) || to < from)
    throw invalid("Escolha um período que comece antes de terminar.", "from");
  if (daysBetween(from, to) > MOST_DAYS) throw invalid("Escolha um período de até um ano.", "to");
  const visits = context.records(PortalVisitSchema).list({
    conditions: [
      { fieldName: "day", operator: "GTE", value: from },
      { fieldName: "day", operator: "LTE", value: to },
    ],
  });
  // Sorted by visits before it is cut to `SHOWN` below, while the totals still include everybody.
  const people = group(visits, ({ customerId = "" }) => customerId).sort(byVisits);
  // Counts the accounts as they stand now, whatever period was asked for.
  const count = (status: string) => accounts(context).count({ match: { status } });
  return {
    visits: people.reduce((sum, one) => sum + one.visits, 0),
    customers: people.length,
    active: count("active"),
    invited: count("invited"),
    waiting: count("waiting"),
    areas: group(visits, ({ area = "" }) => area).sort(byVisits),
    days: group(visits, ({ day = "" }) => day).sort((a, b) => a.key.localeCompare(b.key)),
    most: people.slice(0, SHOWN).map(({ key: id, visits: times }) => {
      // Visits outlive their account, so a missing one still gets a row with a substitute name.
      const account = accounts(context).find(id);
      return { id, name: account?.name ?? "Acesso excluído", visits: times, lastAccessAt: account?.lastAccessAt };
    }),
  };
});
