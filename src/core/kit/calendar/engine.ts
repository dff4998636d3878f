/** The calendar library, loaded with the first calendar. */
import { Calendar, type EventInput } from "fullcalendar";
import dayGrid from "fullcalendar/daygrid";
import interaction from "fullcalendar/interaction";
import list from "fullcalendar/list";
import portuguese from "fullcalendar/locales/pt-br";
import theme from "fullcalendar/themes/classic";
import timeGrid from "fullcalendar/timegrid";
import "fullcalendar/skeleton.css";
import "fullcalendar/themes/classic/palette.css";
import "fullcalendar/themes/classic/theme.css";
import { lettersOn } from "@/core/format/colors";
import type { CalendarEntry, CalendarMove, CalendarRange, CalendarView } from "./types";

/**
 * The entry layout below compares the library's view type with these same names, so both uses
 * follow a change made here.
 */
const views: Record<CalendarView, string> = {
  day: "timeGridDay",
  week: "timeGridWeek",
  month: "dayGridMonth",
  list: "listWeek",
};

/** Shorter entries have no line for their time, which is then put before the title. */
const ROOM_FOR_TIME = 3_600_000;

/**
 * The view, date, time zone and editable flag are only the starting state; later changes go
 * through the object that createCalendar returns.
 */
interface Settings {
  view: CalendarView;
  date?: string;
  timeZone: string;
  editable: boolean;
  scrollTime: string;
  onRange: (range: CalendarRange) => void;
  onOpen: (id: string) => void;
  onPick: (range: CalendarRange & { allDay: boolean }) => void;
  onMove: (move: CalendarMove) => void;
}

/** Background strength of pending, past and cancelled entries. The letters stay dark, since transparent ones would be hard to read. */
const strength: Readonly<Record<string, string>> = { pending: "35%", done: "18%", cancelled: "10%" };
/**
 * A state with a strength wins over the plain colour: a pending entry without a colour becomes 35%
 * accent mixed into the surface. "late" and the empty state have no strength and keep their colour
 * as it is. Only a "#" colour gets computed letters; another one, such as a CSS variable, is
 * passed on without a contrast colour.
 */
function colorsOf(color = "", state: string) {
  if (strength[state])
    return {
      color: `color-mix(in srgb, ${color || "var(--accent)"} ${strength[state]}, var(--surface))`,
      contrastColor: "var(--text)",
    };
  return color.startsWith("#") ? { color, contrastColor: lettersOn(color) } : { color };
}

/**
 * An entry that is not fixed gets no editable member at all, so that it follows the calendar's own
 * setting. Writing true there would let it be dragged in a calendar that is read-only.
 */
const toInput = ({
  id,
  title,
  start,
  end,
  allDay,
  color,
  lines = [],
  state = "",
  isFixed,
  startsOn,
  endsOn,
}: CalendarEntry): EventInput => ({
  id,
  title,
  allDay,
  ...colorsOf(color, state),
  className: `cal-entry ${state && `is-${state}`}`,
  ...(isFixed && { editable: false }),
  extendedProps: { lines },
  // All-day entries use plain dates, which are the same in every time zone.
  start: allDay && startsOn ? startsOn : start,
  end: allDay && endsOn ? endsOn : end,
});

export function createCalendar(element: HTMLElement, settings: Settings) {
  let entries: EventInput[] = [];
  const stamp = (date: Date | null, fallback?: Date | null) => (date ?? fallback ?? new Date()).toISOString();
  const calendar = new Calendar(element, {
    plugins: [dayGrid, timeGrid, list, interaction, theme],
    locale: portuguese,
    timedText: "Com horário",
    initialView: views[settings.view],
    initialDate: settings.date,
    timeZone: settings.timeZone,
    headerToolbar: false,
    height: "100%",
    nowIndicator: true,
    dayMaxEvents: true,
    slotDuration: "00:30",
    scrollTime: settings.scrollTime,
    eventMinHeight: 24,
    slotEventOverlap: false,
    editable: settings.editable,
    selectable: settings.editable,
    selectMinDistance: 4,
    longPressDelay: 350,
    // Hands over whatever the variable holds at the time of the call, whichever range is asked
    // for. This is why show() can swap the array and then refetch.
    events: (_info: unknown, done: (found: EventInput[]) => void) => done(entries),
    datesSet: ({ start, end, view }) => settings.onRange({ start: stamp(start), end: stamp(end), title: view.title }),
    eventClick: ({ event, jsEvent }) => {
      jsEvent.preventDefault();
      settings.onOpen(event.id);
    },
    // A click has no end, so it is reported as an empty text. An all-day click gives the plain
    // date, since a timestamp could fall on another day in another time zone.
    dateClick: ({ date, allDay, dateStr }) =>
      settings.onPick({ start: allDay ? dateStr : stamp(date), end: "", allDay, title: "" }),
    select: ({ start, end, startStr, endStr, allDay }) =>
      settings.onPick({
        start: allDay ? startStr : stamp(start),
        end: allDay ? endStr : stamp(end),
        allDay,
        title: "",
      }),
    eventDrop: moved,
    eventResize: moved,
    eventContent: ({
      event,
      timeText,
      view,
    }: {
      event: { title: string; start: Date | null; end: Date | null; extendedProps: { lines?: string[] } };
      timeText: string;
      view: { type: string };
    }) => {
      const isMonth = view.type === views.month;
      if (view.type === views.list)
        return [timeText, event.title, ...(event.extendedProps.lines ?? [])].filter(Boolean).join(" · ");
      const holder = document.createElement("div");
      holder.className = "cal-entry__text";
      if (isMonth) {
        holder.classList.add("is-line");
        // The month has one line per entry, so only the first part of the time is kept: "10:00 -
        // 11:00" becomes "10:00".
        holder.textContent = [timeText.split(" ")[0], event.title].filter(Boolean).join(" ");
        return { domNodes: [holder] };
      }
      const add = (tag: string, text: string) => {
        if (text) holder.appendChild(Object.assign(document.createElement(tag), { textContent: text }));
      };
      // Half an hour is 1,800,000 ms and counts as short; exactly one hour does not. A missing end
      // counts as 0, which makes the difference negative and the entry short too. Without a time
      // text nothing is put before the title.
      const isShort = timeText && Number(event.end) - Number(event.start) < ROOM_FOR_TIME;
      add("b", isShort ? `${timeText.split(" ")[0]} ${event.title}` : event.title);
      for (const line of event.extendedProps.lines ?? []) add("span", line);
      if (!isShort) add("small", timeText);
      return { domNodes: [holder] };
    },
  });

  /** Reports a dragged entry, and puts it back until the owner has stored the change. */
  function moved({
    event,
    revert,
  }: {
    event: { id: string; start: Date | null; end: Date | null; startStr: string; endStr: string; allDay: boolean };
    revert: () => void;
  }) {
    const { id, start, end, startStr, endStr, allDay } = event;
    // The new times are read before the entry is put back. A missing end stays empty here, because
    // stamp would turn it into the current time.
    const move = { id, allDay, start: allDay ? startStr : stamp(start), end: allDay ? endStr : end ? stamp(end) : "" };
    // The entry goes back first, so the new place appears only when the owner calls show() with
    // the stored times.
    revert();
    settings.onMove(move);
  }

  calendar.render();
  return {
    show(shown: readonly CalendarEntry[]) {
      // The array has to be replaced before the refetch, which reads it again through the events
      // function.
      entries = shown.map(toInput);
      calendar.refetchEvents();
    },
    view: (view: CalendarView) => calendar.changeView(views[view]),
    zone: (timeZone: string) => calendar.setOption("timeZone", timeZone),
    editable: (isEditable: boolean) => {
      calendar.setOption("editable", isEditable);
      calendar.setOption("selectable", isEditable);
    },
    go: (date: string) => calendar.gotoDate(date),
    previous: () => calendar.prev(),
    next: () => calendar.next(),
    today: () => calendar.today(),
    destroy: () => calendar.destroy(),
  };
}
