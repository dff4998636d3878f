/*
 * Translates between a store's stored weekly schedule and one opening span per day, as a form
 * would show it, and gives time zones for states. withHours splits a span that passes midnight
 * over two days, and hoursOf joins the parts again. Both rely on the 00:00 and 23:59 marks, so
 * these must change together.
 */
import type { ScheduleJson, TimeSlotJson } from "#schema/ecommerce/ecommerce_pb.js";

/** One day as people say it: "from 18:00 to 02:00". */
interface DayHours {
  isOpen: boolean;
  from: string;
  to: string;
}

const MIDNIGHT = "00:00";
const LAST = "23:59";

/** What goes past midnight is stored as two parts: until the end of the day, and from the start of the next one. */
export function withHours(schedule: ScheduleJson, hours: readonly DayHours[]): ScheduleJson {
  // Made for the whole week first, because one day may also write into the next.
  const slots: TimeSlotJson[][] = hours.map(() => []);
  hours.forEach(({ isOpen, from, to }, day) => {
    if (!isOpen || !from || !to) return;
    // Zero-padded times compare correctly as text. Equal times do not pass, so "08:00" to "08:00"
    // runs to the end of the day and on to 08:00 of the next.
    if (to > from) return void slots[day]!.push({ openTime: from, closeTime: to });
    slots[day]!.push({ openTime: from, closeTime: LAST });
    // Day 6 wraps to day 0. Day 0 already has its own slot by then, so unshift keeps the slots in
    // order of time. A closing time of exactly 00:00 needs no second part.
    if (to > MIDNIGHT) slots[(day + 1) % 7]!.unshift({ openTime: MIDNIGHT, closeTime: to });
  });
  return {
    ...schedule,
    days: slots.map((timeSlots, dayOfWeek) => ({ dayOfWeek, isOpen: timeSlots.length > 0, timeSlots })),
  };
}

export function hoursOf({ days = [] }: ScheduleJson): DayHours[] {
  const slotsOf = (day: number) => {
    // The remainder lets callers pass day + 1 or day + 6 for the neighbours. An entry without
    // dayOfWeek counts as day 0.
    const entry = days.find(({ dayOfWeek = 0 }) => dayOfWeek === day % 7);
    return entry?.isOpen ? (entry.timeSlots ?? []) : [];
  };
  /** The rest of the evening before. */
  const isRest = (slot: TimeSlotJson | undefined, day: number) =>
    slot?.openTime === MIDNIGHT && slotsOf(day + 6).some(({ closeTime }) => closeTime === LAST);
  return Array.from({ length: 7 }, (_, day) => {
    const own = slotsOf(day).filter((slot) => !isRest(slot, day));
    // Closed days still carry hours, as a starting point for when they are opened.
    if (!own.length) return { isOpen: false, from: "08:00", to: "18:00" };
    // Several slots in one day are read as one span, from the first opening to the last closing.
    const [from, last] = [own[0]!.openTime ?? "", own.at(-1)!.closeTime ?? ""];
    // Only a day that runs to 23:59 can go on into the next; without such a rest its end stays
    // "23:59".
    const rest = last === LAST ? slotsOf(day + 1).find((slot) => isRest(slot, day + 1)) : undefined;
    return { isOpen: true, from, to: rest?.closeTime ?? last };
  });
}

const zonesOfStates: Record<string, string> = {
  AC: "America/Rio_Branco",
  AM: "America/Manaus",
  RO: "America/Manaus",
  RR: "America/Manaus",
  MT: "America/Cuiaba",
  MS: "America/Cuiaba",
};
export const zoneOfState = (uf = ""): string => zonesOfStates[uf] ?? "America/Sao_Paulo";
/**
 * The set drops repeats: Manaus stands for three states but is listed once.
 */
export const storeZones = ["America/Sao_Paulo", ...new Set(Object.values(zonesOfStates)), "America/Noronha"];
