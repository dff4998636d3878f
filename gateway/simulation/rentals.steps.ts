import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { reais } from "./paper.ts";
import { cars, isTaken, openGarage, priceOfRental, rentals, type Car, type Rental } from "./rentals.ts";
import { cents } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { COMPANY, customers, type Customer, type Town } from "./town.ts";

const [HOUR, DAY] = [3_600_000, 86_400_000];
const names = Object.keys(customers) as Customer[];
const textOf = ({ customer, car }: Rental) => `${customer}'s rental of the ${car}`;
const running = (town: Town) => rentals(town).filter(({ back, isCancelled }) => !back && !isCancelled);
const charge = (town: Town, { id }: Rental) => town.call("Ana", "POST", `/rentcar/${id}/rates`);
const change = async (town: Town, rental: Rental, rentCar: object) => {
  const paths = Object.keys(rentCar).map((name) => `rentCar.${name}`);
  const { id } = rental;
  await town.call("Ana", "PUT", `/pedidos/${id}`, { id, pedido: { rentCar }, updateMask: { paths } });
  await charge(town, rental);
};

/** Somebody may ask for a car that is promised to another one: he must not get it. */
export const rentCar = step<{ customer: Customer; car: Car; begins: number; days: number }>({
  weight: 3,
  draw: (choice) => ({
    customer: choice.one(names),
    car: choice.one(Object.keys(cars) as Car[]),
    begins: choice.number(0, 3),
    days: choice.number(1, 4),
  }),
  says: ({ customer, car, begins, days }) =>
    `${customer} wants to rent the ${car} at ${reais(cars[car])} a day, for ${days} days${begins ? `, ${begins} days from now` : ""}.`,
  take: async ({ customer, car, begins, days }, town) => {
    openGarage(town);
    const start = new Date(Date.now() + begins * DAY + HOUR).setMinutes(0, 0, 0);
    const end = start + days * DAY;
    const isFree = !isTaken(town, car, start, end);
    const made = { id: "" };
    const isDone = await town.tries(
      town
        .call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
          pedido: {
            tipo: "TIPO_RENT_CAR",
            pessoa: { id: customers[customer].id, nome: customer },
            rentCar: { vehicleId: car, startDate: new Date(start).toISOString(), endDate: new Date(end).toISOString() },
          },
        })
        .then(({ pedido }) => (made.id = pedido.id!)),
    );
    if (isDone !== isFree) throw new Error(`The ${car} is ${isFree ? "free" : "taken"} then.`);
    if (!isDone) return;
    const rental: Rental = { id: made.id, customer, car, start, end, paid: 0 };
    rentals(town).push(rental);
    await charge(town, rental);
  },
});

export const payRental = step<{ rental: Rental }>({
  weight: 5,
  draw: (choice, town) => ({
    rental: choice.one(rentals(town).filter((one) => !one.isCancelled && priceOfRental(one) > one.paid)),
  }),
  says: ({ rental }) => `${rental.customer} pays ${textOf(rental)} by Pix.`,
  take: async ({ rental }, town) => {
    const { id, customer, paid } = rental;
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
    const [asked, owed] = [cents(pedido.divida), priceOfRental(rental) - paid];
    town.paper.ask(customer, textOf(rental), asked, owed);
    await town.call("Ana", "POST", `/pedidos/${id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
    rental.paid += asked;
    town.paper.owe(customer, COMPANY, owed, "a rented car", rental);
    town.paper.pay(customer, "bank", asked, "Ana", rental);
    town.tell(`He pays ${reais(asked)}.`);
  },
});

export const keepCarLonger = step<{ rental: Rental; days: number }>({
  weight: 3,
  draw: (choice, town) => {
    const rental = choice.one(running(town).filter(({ end }) => end > Date.now()));
    const days = choice.number(1, 3);
    if (isTaken(town, rental.car, rental.end, rental.end + days * DAY, rental)) throw new NotNow();
    return { rental, days };
  },
  says: ({ rental, days }) => `${textOf(rental)} becomes ${days} days longer.`,
  take: async ({ rental, days }, town) => {
    const end = rental.end + days * DAY;
    await change(town, rental, { endDate: new Date(end).toISOString() });
    rental.end = end;
  },
});

/** He gets the better car instead, before he has paid. */
export const exchangeCar = step<{ rental: Rental }>({
  weight: 2,
  draw: (choice, town) => ({
    rental: choice.one(
      running(town).filter(
        ({ car, paid, start, end }) =>
          car === "mobi" && !paid && start > Date.now() && !isTaken(town, "argo", start, end),
      ),
    ),
  }),
  says: ({ rental }) => `${rental.customer} gets the argo in place of the mobi.`,
  take: async ({ rental }, town) => {
    await change(town, rental, { vehicleId: "argo" });
    rental.car = "argo";
  },
});

/** Days that he was late are charged. */
export const bringCarBack = step<{ rental: Rental }>({
  hasHappened: true,
  weight: 6,
  draw: (choice, town) => ({ rental: choice.one(running(town).filter(({ start }) => start < Date.now())) }),
  says: ({ rental }) => `${rental.customer} brings the ${rental.car} back.`,
  take: async ({ rental }, town) => {
    const back = Date.now();
    await town.call("Ana", "POST", `/rentcar/${rental.id}/complete`, {
      finalOdometer: Math.floor(back / DAY),
      chargesLateDays: true,
    });
    rental.back = back;
  },
});

export const cancelRental = step<{ rental: Rental }>({
  weight: 1,
  draw: (choice, town) => ({ rental: choice.one(running(town).filter(({ start }) => start > Date.now())) }),
  says: ({ rental }) => `${rental.customer} does not need the ${rental.car} after all.`,
  take: async ({ rental }, town) => {
    await town.call("Ana", "POST", `/pedidos/${rental.id}/cancel`, { reason: "Desistiu" });
    rental.isCancelled = true;
    town.paper.owe(rental.customer, COMPANY, -rental.paid, "cancelled rental", rental);
    town.paper.pay("bank", rental.customer, rental.paid, "Ana", rental);
  },
});
