/** Customers book their times in the portal, move them and give them back. */
import type { AppointmentResponseJson, ListSlotsResponseJson } from "#schema/portal/portal_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { bookedTimes, type Booked } from "./portal.ts";
import { NotNow, step, type Choice } from "./story.ts";
import { customers, professionals, type Customer, type Professional, type Town } from "./town.ts";

const DAY = 86_400_000;
const names = Object.keys(customers) as Customer[];
const whenText = (start: string) =>
  new Date(start).toLocaleString("en-GB", { dateStyle: "medium", timeStyle: "short" });

interface Wish {
  customer: Customer;
  professional: Professional;
  /** Days from now, and which of the free times of that day. */
  days: number;
  place: number;
}
const drawTime = (choice: Choice) => ({ days: choice.number(1, 3), place: choice.number(0, 2) });

/** Takes one of the times that the portal offers. */
async function take(town: Town, { customer, professional, days, place }: Wish, replacesId = ""): Promise<Booked> {
  const resourceId = professionals[professional].id;
  const day = dayOf(new Date(Date.now() + days * DAY));
  const { slots = [] } = await town.call<ListSlotsResponseJson>(customer, "POST", "/portal/slots", {
    ...{ resourceId, day, replacesId },
  });
  const start = slots[place]?.startTime;
  if (!start) throw new NotNow();
  const others = bookedTimes(town).filter(({ id, isCancelled }) => id !== replacesId && !isCancelled);
  if (others.some((one) => one.professional === professional && one.start === start))
    throw new Error(`${professional} is offered to ${customer} at ${start}, and somebody else comes then.`);
  const { appointment } = await town.call<AppointmentResponseJson>(customer, "POST", "/portal/appointments", {
    ...{ resourceId, startTime: start, replacesId },
  });
  town.tell(`It is on ${whenText(start)}.`);
  return { id: appointment!.id!, customer, professional, start };
}
const coming = (town: Town) =>
  bookedTimes(town).filter(({ isCancelled, start }) => !isCancelled && Date.parse(start) > Date.now());

export const bookTime = step<Wish>({
  weight: 2,
  draw: (choice) => ({
    customer: choice.one(names),
    professional: choice.one(Object.keys(professionals) as Professional[]),
    ...drawTime(choice),
  }),
  says: ({ customer, professional }) => `${customer} books a time with ${professional} in the portal.`,
  take: async (wish, town) => void bookedTimes(town).push(await take(town, wish)),
});

export const moveTime = step<{ booked: Booked; days: number; place: number }>({
  weight: 2,
  draw: (choice, town) => ({ booked: choice.one(coming(town)), ...drawTime(choice) }),
  says: ({ booked }) => `${booked.customer} moves the time of ${whenText(booked.start)}.`,
  take: async ({ booked, ...time }, town) => {
    Object.assign(booked, await take(town, { ...booked, ...time }, booked.id));
  },
});

export const giveTimeBack = step<{ booked: Booked }>({
  weight: 1,
  draw: (choice, town) => ({ booked: choice.one(coming(town)) }),
  says: ({ booked }) => `${booked.customer} gives the time of ${whenText(booked.start)} back.`,
  take: async ({ booked }, town) => {
    await town.call(booked.customer, "POST", `/portal/appointments/${booked.id}/cancel`);
    booked.isCancelled = true;
  },
});
