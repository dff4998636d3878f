/*
 * Checks the pure functions behind the event dialog: reading and writing times by a zone's clock,
 * telling a move from another change, carrying a day's change over to its series, and shortening
 * titles. The events are plain objects with fixed dates, and nothing is sent anywhere.
 */
import { expect, it } from "vitest";
import { forSeries, isMoveOnly, shortTitle, takesOther, timesOf, withTimes } from "./eventForm";

const zone = "Europe/Lisbon";

it("reads and writes times by the clock of a place", () => {
  // Lisbon is on summer time on this date, one hour ahead of UTC, so 13:00Z reads as 14:00.
  const event = { startTime: "2027-03-29T13:00:00.000Z", endTime: "2027-03-29T14:00:00.000Z" };
  const times = timesOf(event, zone);
  expect(times).toEqual({ day: "2027-03-29", start: "14:00", endDay: "2027-03-29", end: "15:00" });
  expect(withTimes(event, times, zone)).toEqual(event);
  // The end is not later than the start on the same day, so it moves to 01:00 on the 30th, which
  // is midnight UTC.
  expect(withTimes({}, { ...times, start: "23:00", end: "01:00" }, zone).endTime).toBe("2027-03-30T00:00:00.000Z");
});

it("shows the last day of an all-day event, and stores the midnight after it", () => {
  // Midnight falls at 03:00 UTC here. The stored end on the 31st therefore means that the 30th is
  // the last day.
  const event = { allDay: true, startTime: "2027-03-29T03:00:00.000Z", endTime: "2027-03-31T03:00:00.000Z" };
  expect(timesOf(event, "")).toMatchObject({ day: "2027-03-29", endDay: "2027-03-30" });
  expect(withTimes(event, timesOf(event, ""), "")).toEqual(event);
});

it("knows a move from another change, and moves a series by as much as its day", () => {
  const day = {
    id: "s_20270308T140000Z",
    seriesId: "s",
    title: "Aula",
    startTime: "2027-03-08T14:00:00Z",
    endTime: "2027-03-08T15:00:00Z",
  };
  const moved = { ...day, startTime: "2027-03-08T16:00:00Z", endTime: "2027-03-08T16:30:00Z" };
  expect([isMoveOnly(day, moved), isMoveOnly(day, { ...moved, title: "Prova" })]).toEqual([true, false]);
  const given = { ...day, resources: [{ resourceId: "lia" }] };
  expect([takesOther(given, { ...given, title: "Prova" }), takesOther(day, given)]).toEqual([false, true]);
  const series = {
    id: "s",
    title: "Aula",
    recurrenceRule: "FREQ=WEEKLY",
    startTime: "2027-03-01T14:00:00Z",
    endTime: "2027-03-01T15:00:00Z",
  };
  // The day moved by two hours, so the series goes from 14:00 to 16:00 on its own first date. Its
  // length changes by the same 30 minutes that the day lost, and the emptied rule of the day is
  // ignored.
  expect(forSeries(series, day, { ...moved, title: "Prova", recurrenceRule: "" })).toMatchObject({
    id: "s",
    title: "Prova",
    recurrenceRule: "FREQ=WEEKLY",
    startTime: "2027-03-01T16:00:00.000Z",
    endTime: "2027-03-01T16:30:00.000Z",
  });
  // The answer to the first try was lost: the series is there already.
  const there = { ...series, startTime: "2027-03-01T16:00:00Z", endTime: "2027-03-01T16:30:00Z" };
  // The series already starts at 16:00, so neither the shift nor the shorter length is applied
  // twice.
  const { startTime, endTime } = forSeries(there, day, moved);
  expect([startTime, endTime]).toEqual(["2027-03-01T16:00:00.000Z", "2027-03-01T16:30:00.000Z"]);
  // Also on another day of the week at the same hour.
  const tuesday = { startTime: "2027-03-09T14:00:00Z", endTime: "2027-03-09T15:00:00Z" };
  const startFrom = (one: typeof series) => forSeries(one, day, { ...day, ...tuesday }).startTime;
  const onTuesday = { ...series, startTime: "2027-03-02T14:00:00Z", endTime: "2027-03-02T15:00:00Z" };
  // The Monday series moves by 24 hours to Tuesday, and the one already on Tuesday stays.
  expect([startFrom(series), startFrom(onTuesday)]).toEqual(["2027-03-02T14:00:00.000Z", "2027-03-02T14:00:00.000Z"]);
});

it("gives its series what was changed on one day, and leaves there what this day had alone", () => {
  const room = (name: string) => ({ resourceId: name });
  const times = { startTime: "2027-03-08T14:00:00Z", endTime: "2027-03-08T15:00:00Z" };
  const series = { id: "s", title: "Aula", notes: "", ...times, resources: [room("bruno"), room("sala 1")] };
  // "Chave" and "sala 2" belong to this day alone. They are the same before and after the change,
  // so the series must not get them.
  const day = { ...series, id: "s_1", seriesId: "s", notes: "Chave", resources: [room("bruno"), room("sala 2")] };
  expect(forSeries(series, day, { ...day, title: "Prova" })).toMatchObject({
    ...series,
    title: "Prova",
    startTime: "2027-03-08T14:00:00.000Z",
    endTime: "2027-03-08T15:00:00.000Z",
  });
  const replaced = forSeries(series, day, { ...day, resources: [room("elaine"), room("sala 2")] });
  // "bruno" was taken from the day and leaves the series, "elaine" is new and comes first, and
  // "sala 1" stays because the day never had it.
  expect(replaced.resources).toEqual([room("elaine"), room("sala 1")]);
});

// The parts change places only when the last one is the beginning of the customer's name, so "sala
// 2" stays at the end.
it.each([
  ["Sessão de fisioterapia · Nair Lima", "Nair Lima · Sessão de fisioterapia"],
  ["Reunião · sala 2", "Reunião · sala 2"],
  ["Nair Lima", "Nair Lima"],
])("shows of %s first who comes", (title, shown) =>
  expect(shortTitle({ title, customerName: "Nair Lima de Souza" })).toBe(shown),
);
