/** Customers book their times in the portal, move them and give them back. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type {
  AppointmentResponseJson,
  AuthorizationResponseJson,
  ListSlotsResponseJson,
  PortalOrderJson,
} from "#schema/portal/portal_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { bookedTimes, type Booked } from "./portal.ts";
import { NotNow, step, type Choice } from "./story.ts";
import { COMPANY, customers, professionals, type Customer, type Professional, type Town } from "./town.ts";

const DAY = 86_400_000;
const names = Object.keys(customers) as Customer[];
const whenText = (start: string) =>
  new Date(start).toLocaleString("en-GB", { dateStyle: "medium", timeStyle: "short" });

/**
 * What is drawn before the portal is asked. The exact start is known only when `find` has seen the
 * free times.
 */
interface Wish {
  customer: Customer;
  professional: Professional;
  /** Days from now, and which of the free times of that day. */
  days: number;
  /**
   * Counted from 0 in the order in which the portal lists them.
   */
  place: number;
}
const drawTime = (choice: Choice) => ({ days: choice.number(1, 3), place: choice.number(0, 2) });

const dayAfter = (days: number) => dayOf(new Date(Date.now() + days * DAY));

/** Finds one of the times that the portal offers. */
async function find(town: Town, { customer, professional, days, place }: Wish, replacesId = ""): Promise<string> {
  const resourceId = professionals[professional].id;
  const day = dayAfter(days);
  const { slots = [] } = await town.call<ListSlotsResponseJson>(customer, "POST", "/portal/slots", {
    ...{ resourceId, day, replacesId },
  });
  // A day may have fewer free times than the place drawn: with two of them, place 2 finds nothing.
  // That is no error of the portal, so the step ends with `NotNow`.
  const start = slots[place]?.startTime;
  if (!start) throw new NotNow();
  // A time that is being moved doesn't stand in its own way, and cancelled ones are free again.
  const others = bookedTimes(town).filter(({ id, isCancelled }) => id !== replacesId && !isCancelled);
  if (others.some((one) => one.professional === professional && one.start === start))
    throw new Error(`${professional} is offered to ${customer} at ${start}, and somebody else comes then.`);
  return start;
}

/**
 * Looks for a free time and books it, or moves the one that `replacesId` names. It changes no
 * list: callers store the result, so a call that fails leaves the booked times as they were.
 */
async function take(town: Town, wish: Wish, replacesId = ""): Promise<Booked> {
  const { customer, professional } = wish;
  const resourceId = professionals[professional].id;
  const start = await find(town, wish, replacesId);
  const { appointment } = await town.call<AppointmentResponseJson>(customer, "POST", "/portal/appointments", {
    ...{ resourceId, startTime: start, replacesId },
  });
  town.tell(`It is on ${whenText(start)}.`);
  return { id: appointment!.id!, customer, professional, start };
}
/**
 * Only times that are still ahead and not given back can be moved or cancelled.
 */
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
    // The same object is kept and gets the new id and start, since lines on paper point to it as
    // their deal. `isMembers` isn't among the fields that `take` returns, and so outlasts the
    // move.
    Object.assign(booked, await take(town, { ...booked, ...time }, booked.id));
    // The portal has already accepted the move here; a time at members' price must still lie on a
    // day that the card covers.
    if (booked.isMembers && !isMember(town, booked.customer, dayAfter(time.days)))
      throw new Error(
        `${booked.customer} has moved a time at members' price to a day on which his card doesn't count.`,
      );
  },
});

/** Whether a paid card counts on that day. Each one goes on from the one before, so that the last day decides. */
const isMember = (town: Town, holder: Customer, day: string) =>
  town.cards.some((card) => card.holder === holder && !card.isCancelled && (card.validUntil ?? "") >= day);

/** A card that was paid this week ends in a year: some ask for a time around its last day. */
export const bookAsMember = step<Wish>({
  weight: 3,
  // Holders of cards are listed once more for each card, beside all customers, so both people with
  // and without a card can ask. The days lie either close by or around a year from now.
  draw: (choice, town) => ({
    customer: choice.one([...town.cards.map(({ holder }) => holder), ...names]),
    professional: choice.one(Object.keys(professionals) as Professional[]),
    ...{ days: choice.one([1, 2, 3, 363, 364, 365, 366]), place: choice.number(0, 2) },
  }),
  says: ({ customer, professional, days }) =>
    `${customer} asks in the portal for a time with ${professional} in ${days} days, at members' price, and pays it by Pix.`,
  take: async (wish, town) => {
    const { customer, professional, days } = wish;
    const { id, price } = professionals[professional];
    const start = await find(town, wish);
    // What should happen is settled from the cards before the portal answers. Both ways of
    // disagreeing are errors: a card that counts and is refused, and one that doesn't and is
    // accepted.
    const mayAsk = isMember(town, customer, dayAfter(days));
    let order: PortalOrderJson = {};
    const asked = town.call<AuthorizationResponseJson>(customer, "POST", "/portal/authorizations", {
      ...{ partnershipId: "clinic", serviceIds: ["session"], professionalId: id, resourceId: id, startTime: start },
    });
    // `tries` tells only whether the call went through, so the order is put aside on the way.
    // After a refusal it is still empty, and the step ends before anything reads it.
    const isDone = await town.tries(asked.then(({ authorization }) => void (order = authorization!)));
    if (isDone !== mayAsk) throw new Error(`${customer}'s card ${mayAsk ? "counts" : "doesn't count"} on that day.`);
    if (!isDone) return;
    // The booking is known by the id of its event in the agenda, not by that of the order. Moving
    // it or giving it back later needs the former.
    const { agendaEventId } = (await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${order.id}`)).pedido;
    await town.call("Ana", "POST", `/pedidos/${order.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: price / 100 }],
    });
    const booked: Booked = { id: agendaEventId!, customer, professional, start, isMembers: true };
    bookedTimes(town).push(booked);
    // Both lines name the same deal and the same cents, so that he owes nothing for it: a price of
    // 15000 is promised and 15000 go to the bank.
    town.paper.owe(customer, COMPANY, price, "members' session", booked);
    town.paper.pay(customer, "bank", price, "Ana", booked);
  },
});

export const giveTimeBack = step<{ booked: Booked }>({
  weight: 1,
  draw: (choice, town) => ({ booked: choice.one(coming(town)) }),
  says: ({ booked }) => `${booked.customer} gives the time of ${whenText(booked.start)} back.`,
  take: async ({ booked }, town) => {
    await town.call(booked.customer, "POST", `/portal/appointments/${booked.id}/cancel`);
    // The time stays in the list with this mark, set only once the portal has agreed. So the
    // agenda can still be searched for it.
    booked.isCancelled = true;
  },
});
