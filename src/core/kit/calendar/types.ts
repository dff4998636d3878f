export type CalendarView = "day" | "week" | "month" | "list";

export interface CalendarEntry {
  id: string;
  title: string;
  /** Start as an RFC 3339 timestamp. */
  start: string;
  end?: string;
  allDay?: boolean;
  /** Of an all-day entry its first day, and the day after its last one: "2027-03-29". */
  startsOn?: string;
  endsOn?: string;
  color?: string;
  /** Below the title, such as who serves the customer. */
  lines?: string[];
  state?: "pending" | "cancelled" | "done" | "late" | "";
  /** The entry cannot be dragged. */
  isFixed?: boolean;
}

export interface CalendarRange {
  start: string;
  end: string;
  title: string;
}

/** New times of a dragged entry; for all-day ones, dates. */
export interface CalendarMove {
  id: string;
  start: string;
  end: string;
  allDay: boolean;
}
