/*
 * Builds eight weeks, alters the latest through a callback and checks what `oftener` says of Caio,
 * who must stand out both in the whole shop and among colleagues.
 */
import { expect, it } from "vitest";
import { oftener, type Week } from "./ownPrices.ts";

/** Eight weeks of two tills with sixty cash sales each, of which a dozen are resellers'. */
const weeksWith = (last: (week: Week) => void): Week[] =>
  Array.from({ length: 8 }, (_, place) => {
    const week: Week = {
      Caio: { sales: 60, own: { ana: 6 + (place % 2), rui: 6 } },
      Carla: { sales: 60, own: { ana: 5, eva: 7 - (place % 3) } },
    };
    // Only places 6 and 7 change: `lia` is missing from the first three weeks, which decide who
    // counts, so her 24 purchases add nothing.
    if (place > 5) last(week);
    return week;
  });

it.each<[string, (week: Week) => void, object | undefined]>([
  ["strangers' purchases in their names", ({ Caio }) => void (Caio!.own.rui = 30), { now: 37, usual: 16 }],
  ["a new reseller", ({ Caio }) => void (Caio!.own.lia = 24), undefined],
  [
    "a colleague's customers while she is away",
    (week) => {
      // Caio's 24 are no more than the whole shop had before, 22 to 25 a week.
      week.Caio = { sales: 120, own: { ana: 12, rui: 6, eva: 6 } };
      delete week.Carla;
    },
    undefined,
  ],
])("tells by the number of purchases at customers' own prices from others: %s", (_, last, expected) => {
  expect(oftener(weeksWith(last), "Caio")).toEqual(expected);
});
