/*
 * The steps of a clinic's agenda: series are booked, their days authorized and paid, professionals
 * replaced, series ended. Each step draws from the town's notes, acts through the gateway, and
 * only after the answer writes down what should now be true. Series and visits are the shared
 * state: a visit points to its series object, so later steps find by identity the visits that a
 * change reaches. Payments and refunds also go into the town's paper.
 */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import {
  COMPANY,
  customers,
  professionals,
  type Customer,
  type Professional,
  type Series,
  type Visit,
} from "./town.ts";

const DAY = 86_400_000;
const everybody = Object.keys(customers) as Customer[];
const names = Object.keys(professionals) as Professional[];
const dayText = (start: number) => new Date(start).toLocaleDateString("en-GB", { day: "numeric", month: "long" });
/** Each series has its own hour, so that nobody stands in another one's way. */
const HOURS = 8;

export const bookSeries = step<{ customer: Customer; professional: Professional }>({
  weight: 2,
  // Ended series stay in the list and count too, so hours run from 9:00 to 16:00 and no ninth
  // series is booked.
  draw: (choice, town) => ({
    customer: choice.one(town.series.length < HOURS ? everybody : []),
    professional: choice.one(names),
  }),
  says: ({ customer, professional }, town) =>
    `Ana books ${customer} with ${professional} for every day at ${9 + town.series.length}:00.`,
  take: async ({ customer, professional }, town) => {
    const start = new Date().setHours(9 + town.series.length, 0, 0, 0);
    const { event } = await town.call<{ event: EventJson }>("Ana", "POST", "/agenda/events", {
      event: {
        ...{ title: `Sessão · ${customer}`, scheduleId: "clinic", recurrenceRule: "FREQ=DAILY" },
        ...{ startTime: new Date(start).toISOString(), resources: [{ resourceId: professionals[professional].id }] },
        ...{ customerId: customers[customer].id, customerName: customer },
      },
      ignoreConflicts: true,
    });
    // With since at 0 the first professional covers any start, so servedBy finds somebody even for
    // the very first day.
    town.series.push({ id: event.id!, customer, start, served: [{ since: 0, professional }] });
  },
});

const running = (series: readonly Series[]) => series.filter(({ isOver }) => !isOver);
/**
 * A session whose hour has struck today is no longer coming, and keeps its terms.
 */
const coming = (series: Series, visits: readonly Visit[]) =>
  visits.filter((visit) => visit.series === series && !visit.isCancelled && visit.start > Date.now());

/** Who served that day, or will: a change reaches the days that were still to come. */
const servedBy = ({ served }: Series, start: number): Professional =>
  served.findLast(({ since }) => since < start)!.professional;

/** Makes the authorization of one day, whether it is over or still to come. */
export const authorizeVisit = step<{ series: Series; start: number }>({
  weight: 4,
  draw: (choice, town) => {
    const series = choice.one(running(town.series));
    // For a series that began three days and an hour ago this is 3, and the upper bound below 3 +
    // 4 = 7. Before the first session it is -1, which is raised to 0, so the bound is 4.
    const passed = Math.floor((Date.now() - series.start) / DAY);
    const start = series.start + choice.number(0, Math.max(0, passed) + 4) * DAY;
    // A cancelled visit does not take its day.
    const isTaken = town.visits.some((visit) => visit.series === series && visit.start === start && !visit.isCancelled);
    return { series: choice.one(isTaken ? [] : [series]), start };
  },
  says: ({ series, start }) => `Ana makes the authorization for ${series.customer}'s session of ${dayText(start)}.`,
  take: async ({ series, start }, town) => {
    // The window is one millisecond long, just enough for the session that starts at that instant.
    // The order needs the id of that day's event, not of the series.
    const { eventList = [] } = await town.call<{ eventList?: EventJson[] }>("Ana", "POST", "/agenda/events/list", {
      ...{ startTime: new Date(start).toISOString(), endTime: new Date(start + 1).toISOString() },
      scheduleIds: ["clinic"],
    });
    const day = eventList.find(({ seriesId }) => seriesId === series.id)!;
    // Whoever served on that day sets the terms, even if replaced since. After a change at noon,
    // that day's 9:00 session still belongs to the former professional.
    const served = servedBy(series, start);
    const { id, price, share } = professionals[served];
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        ...{ tipo: "TIPO_AUTHORIZATION", agendaEventId: day.id },
        pessoa: { id: customers[series.customer].id, nome: series.customer },
        partnership: { partnershipId: "clinic", professionalId: id, professionalName: served },
        servicos: [{ servicoId: "session", quantidade: 1 }],
      },
    });
    town.visits.push({ id: pedido.id!, series, start, price, share });
  },
});

export const payVisit = step<{ visit: Visit }>({
  weight: 3,
  draw: (choice, town) => ({ visit: choice.one(town.visits.filter((one) => !one.isPaid && !one.isCancelled)) }),
  says: ({ visit }) =>
    `${visit.series.customer} pays ${reais(visit.price)} for the session of ${dayText(visit.start)}.`,
  take: async ({ visit }, town) => {
    // The notes count in cents, the gateway in whole currency with decimals.
    await town.call("Ana", "POST", `/pedidos/${visit.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: visit.price / 100 }],
    });
    visit.isPaid = true;
    town.paper.owe(visit.series.customer, COMPANY, visit.price, "session", visit);
    town.paper.pay(visit.series.customer, "bank", visit.price, "Ana", visit);
  },
});

export const replaceProfessional = step<{ series: Series; professional: Professional }>({
  weight: 2,
  draw: (choice, town) => {
    const series = choice.one(running(town.series));
    return { series, professional: choice.one(names.filter((name) => name !== series.served.at(-1)!.professional)) };
  },
  says: ({ series, professional }) => `From now on ${professional} serves ${series.customer}, in the whole series.`,
  take: async ({ series, professional }, town) => {
    const { id, price, share } = professionals[professional];
    await town.call("Ana", "PUT", `/agenda/events/${series.id}`, {
      event: { resources: [{ resourceId: id }] },
      ...{ updateMask: { paths: ["resources"] }, ignoreConflicts: true },
    });
    // Appended in order of time, which servedBy needs to find the latest change before a day. Days
    // without an authorization get the new terms when theirs is made.
    series.served.push({ since: Date.now(), professional });
    // Who has paid keeps his price; the share goes to whoever serves.
    for (const visit of coming(series, town.visits)) Object.assign(visit, { share, ...(!visit.isPaid && { price }) });
  },
});

export const endSeries = step<{ series: Series }>({
  weight: 1,
  draw: (choice, town) => ({ series: choice.one(running(town.series)) }),
  says: ({ series }) =>
    `${series.customer} no longer comes: Ana cancels the whole series, and gives back what was paid ahead.`,
  take: async ({ series }, town) => {
    const words = { reason: "Mudou de cidade", cancelPaid: true };
    await town.call("Ana", "POST", `/agenda/events/${series.id}/cancel`, words);
    // No further step draws this series, but its past visits can still be paid.
    series.isOver = true;
    for (const visit of coming(series, town.visits)) {
      visit.isCancelled = true;
      if (!visit.isPaid) continue;
      // The negative debt takes back the one noted at payment: for a price of 15000 both debts and
      // both payments add up to nothing.
      town.paper.owe(visit.series.customer, COMPANY, -visit.price, "cancelled session", visit);
      town.paper.pay("bank", visit.series.customer, visit.price, "Ana", visit);
    }
  },
});
