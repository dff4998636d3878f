/*
 * Fetches the figures of the store dashboard, each for an optional period. The bounds of a period
 * are first brought to plain days, and the same days serve both the remote calls and the query
 * text, so the two agree.
 */
import { EcommerceDashboardService as calls } from "#schema/ecommerce/dashboard_calls.js";
import { BaseService } from "@/core/services/BaseService";

export type Bound = string | Date | null | undefined;
export interface Period {
  from?: Bound;
  to?: Bound;
}

const two = (value: number) => String(value).padStart(2, "0");

/** A text keeps its day as written; a date gives the day of the calendar here. */
function dayOf(bound: Bound): string {
  // An empty text means no bound; the callers leave it out.
  if (!bound) return "";
  // Cuts "2025-03-05T23:30:00-03:00" to "2025-03-05" without converting the time zone. The text is
  // not checked for being a date.
  if (typeof bound === "string") return bound.slice(0, 10);
  const date = new Date(bound);
  // Uses the local getters, as toISOString could move the day; getMonth counts from 0.
  return Number.isNaN(date.getTime()) ? "" : `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export class EcommerceDashboardService extends BaseService {
  private days({ from, to }: Period = {}): { from?: string; to?: string } {
    const [first, last] = [dayOf(from), dayOf(to)];
    // A missing bound has no key at all, so a period may be open at either end.
    return { ...(first && { from: first }), ...(last && { to: last }) };
  }

  /**
   * Gives "?from=2025-03-05&to=2025-03-06", or "" without bounds, so it can be appended to an
   * address as it is.
   */
  buildPeriodQuery(period: Period = {}): string {
    const parts = Object.entries(this.days(period)).map(([name, day]) => `${name}=${day}`);
    return parts.length ? `?${parts.join("&")}` : "";
  }

  getSummary(period?: Period) {
    return this.call(calls.summary, this.days(period));
  }
  /**
   * Pages count from 1 by default, 50 carts at a time.
   */
  getAbandonedCarts({ period, page = 1, pageSize = 50 }: { period?: Period; page?: number; pageSize?: number } = {}) {
    return this.call(calls.abandonedCarts, { ...this.days(period), page, pageSize });
  }
  getCustomerInsights(period?: Period) {
    return this.call(calls.customerInsights, this.days(period));
  }
  getMarketingInsights(period?: Period) {
    return this.call(calls.marketingInsights, this.days(period));
  }
  getCatalogInsights(period?: Period) {
    return this.call(calls.catalogInsights, this.days(period));
  }
}
