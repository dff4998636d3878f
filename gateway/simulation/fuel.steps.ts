/*
 * Plays a fuel station: cars fill up, drivers pay, the pump reports late or twice, and the book is
 * closed by day. Steps that give fuel connect the pump first, then append to the town's list of
 * fill-ups, from which the other steps draw. Those entries are changed in place as they get paid
 * or reported. The list's order matters, because each fill-up starts at the counter reading where
 * the last one ended.
 */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { book, fillUps, type FillUp } from "./fuel.ts";
import { dayOf, today } from "../../src/core/money/days.ts";
import { addDays } from "../../src/core/money/dueDates.ts";
import { reais } from "./paper.ts";
import { cents } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY, type Town } from "./town.ts";

/** Cents for a litre. */
const PRICE = 610;
const NOZZLE = 1;

/**
 * Sets up the nozzle, the tank and the pump's pairing once per town. Ana starts the pairing, and
 * its code is exchanged for the token, whose presence makes later calls return at once.
 */
async function connect(town: Town): Promise<void> {
  if (town.pumpToken) return;
  const bico = { numero: NOZZLE, numBomba: "1", numTanque: "1", produtoId: "fuel" };
  await town.call("Ana", "POST", "/bicos/create", { bico });
  const tanque = { numero: 1, nome: "Tanque 1", produtoId: "fuel", capacidade: 30_000 };
  await town.call("Ana", "POST", "/posto/tanques/create", { tanque });
  const { codigo } = await town.call<{ codigo: string }>("Ana", "POST", "/posto/pista/pareamento/inicia");
  const answer = await town.call<{ token: string }>("stranger", "POST", "/posto/pista/pareamento/conclui", { codigo });
  // Kept before the first call made as "pump", which follows with the tank's level.
  town.pumpToken = answer.token;
  const leituras = [{ tanqueNumero: 1, volume: 20_000, dataHora: new Date().toISOString() }];
  await town.call("pump", "POST", "/posto/medicoes/recebe", { leituras });
}

/** What the pump gives next. */
const begin = (town: Town, litres: number): FillUp => {
  // The first fill-up starts at 100000. If it takes 40 litres, the next one starts at 100040.
  // Nothing is stored here: the caller must append the fill-up, or the next one would start at the
  // same reading.
  const before = fillUps(town).at(-1);
  return { id: "", litres, at: Date.now(), from: before ? before.from + before.litres : 100_000 };
};

/** The pump tells of what it has given, maybe under another number. Answers how the system calls it. */
async function report(town: Town, { litres, at, from }: FillUp, origemId = `f${from}`): Promise<string> {
  // Amounts go out in reais: 10 litres come to 6100 cents, sent as 61. The default number comes
  // from the starting reading, so reporting the same fill-up again repeats its number.
  const fillUp = {
    origemId,
    numBico: NOZZLE,
    volume: litres,
    precoUnitario: PRICE / 100,
    valorTotal: (litres * PRICE) / 100,
    encerranteInicial: from,
    encerranteFinal: from + litres,
    dataHora: new Date(at).toISOString(),
  };
  await town.call("pump", "POST", "/posto/abastecimentos/recebe", { marca: "X", abastecimentos: [fillUp] });
  // The system's id is looked up by the number just sent. An empty answer means that the list has
  // no such entry, which deleteDouble relies on.
  const [found] = await town.list<AbastecimentoJson>("/posto/abastecimentos/list", { origemId });
  return found?.id ?? "";
}

/** The pump may report it twice. */
export const fillCar = step<{ litres: number; isToldTwice: boolean }>({
  hasHappened: true,
  weight: 3,
  draw: (choice) => ({ litres: choice.number(1, 40), isToldTwice: choice.one([false, true]) }),
  says: ({ litres, isToldTwice }) =>
    `A car takes ${litres} litres at ${reais(PRICE)}${isToldTwice ? ", which the pump reports twice" : ""}.`,
  take: async ({ litres, isToldTwice }, town) => {
    await connect(town);
    const fillUp = begin(town, litres);
    // Both reports carry the same reading, and so the same number. The fill-up is appended once,
    // however often it is told.
    for (let times = isToldTwice ? 2 : 1; times; times--) fillUp.id = await report(town, fillUp);
    fillUps(town).push(fillUp);
  },
});

export const payFuel = step<{ fillUp: FillUp }>({
  weight: 3,
  // Sales typed by hand are marked as paid from the start and are not drawn here.
  draw: (choice, town) => ({ fillUp: choice.one(fillUps(town).filter(({ isPaid }) => !isPaid)) }),
  says: ({ fillUp }) => `Its driver pays Ana the ${fillUp.litres} litres by Pix.`,
  take: async ({ fillUp }, town) => {
    await town.call("Ana", "POST", `/posto/abastecimentos/${fillUp.id}/reserva`, { frentistaId: "" });
    const made = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", { pedido: { tipo: "ped" } });
    const path = `/pedidos/${made.pedido.id}`;
    // The line carries no price of its own. What is to be paid is read from the order's debt in
    // the answer.
    const product = { produtoId: "fuel", quantidade: 1, valorUnitario: 0, postoAbastecimentoIds: [fillUp.id] };
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", `${path}/produtos`, {
      product: { id: `l-${fillUp.id}`, ...product },
    });
    // The till's demand is set against the price by litres: 10 litres must come to 6100 cents.
    const [asked, owed] = [cents(pedido.divida), fillUp.litres * PRICE];
    town.paper.ask("stranger", `the till, for ${fillUp.litres} litres`, asked, owed);
    await town.call("Ana", "POST", `${path}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
    fillUp.isPaid = true;
    // The debt is the computed sum and the payment is the sum asked, so any difference between
    // them stays open on paper.
    town.paper.owe("stranger", COMPANY, owed, "fuel", fillUp);
    town.paper.pay("stranger", "bank", asked, "Ana", fillUp);
  },
});

/** The program at the station has stopped: litres are typed at the till, with half a litre that no other car has. */
export const sellByHand = step<{ litres: number }>({
  weight: 2,
  // Half a litre costs 305 cents, so the sum stays in whole cents: 12.5 litres make 7625.
  draw: (choice) => ({ litres: choice.number(1, 40) + 0.5 }),
  says: ({ litres }) => `The pump is not heard. Ana types ${litres} litres, and the driver pays by Pix.`,
  take: async ({ litres }, town) => {
    await connect(town);
    // Marked as untold, it has no id and stays out of the litres check until reportLate. It still
    // moves the counter on for the next car.
    const fillUp: FillUp = { ...begin(town, litres), isPaid: true, isUntold: true };
    const product = { produtoId: "fuel", quantidade: litres, postoNumBico: String(NOZZLE) };
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: { tipo: "ped", produtos: [product] },
    });
    const asked = cents(pedido.divida);
    town.paper.ask("stranger", `the till, for ${litres} litres`, asked, litres * PRICE);
    await town.call("Ana", "POST", `/pedidos/${pedido.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
    fillUps(town).push(fillUp);
    town.paper.owe("stranger", COMPANY, litres * PRICE, "fuel", fillUp);
    town.paper.pay("stranger", "bank", asked, "Ana", fillUp);
  },
});

export const reportLate = step<{ fillUp: FillUp }>({
  hasHappened: true,
  weight: 4,
  draw: (choice, town) => ({ fillUp: choice.one(fillUps(town).filter(({ isUntold }) => isUntold)) }),
  says: ({ fillUp }) => `Now the pump tells of the ${fillUp.litres} litres.`,
  take: async ({ fillUp }, town) => {
    // The report carries the reading and the time of the sale, not of now. The mark is cleared
    // only afterwards, because from then on the litres check expects the system to know this
    // fill-up.
    fillUp.id = await report(town, fillUp);
    fillUp.isUntold = false;
  },
});

/** The program tells of one fill-up under two numbers, and goes on doing so. */
export const deleteDouble = step<{ fillUp: FillUp }>({
  weight: 1,
  draw: (choice, town) => ({ fillUp: choice.one(fillUps(town).filter(({ isUntold }) => !isUntold)) }),
  says: ({ fillUp }) => `The pump tells of the ${fillUp.litres} litres once more, and Ana deletes that.`,
  take: async ({ fillUp }, town) => {
    // A copy one minute later with the same readings. The town's own list stays as it is, so the
    // double must not add to the litres.
    const double = { ...fillUp, at: fillUp.at + 60_000 };
    const number = `double-${fillUp.from}`;
    const id = await report(town, double, number);
    if (!id) return town.tell("It does not come again.");
    await town.call("Ana", "DELETE", `/posto/abastecimentos/${id}`);
    // Sent again under the same number after the deletion, to see that it does not come back to
    // the litres.
    await report(town, double, number);
  },
});

/** All days that are over, also those whose sheets lack what was told later. */
export const closeBook = step<object>({
  weight: 3,
  draw: (choice, town) => {
    // The drawn value is not used. The list is empty while any fill-up is untold, and also before
    // the first one, whose day take needs as its start.
    choice.one(fillUps(town).some(({ isUntold }) => isUntold) ? [] : fillUps(town));
    return {};
  },
  says: () => "Ana closes the fuel book until yesterday.",
  take: async (_, town) => {
    // If the first fill-up was on the 3rd and today is the 5th, this closes the 3rd and the 4th.
    // Each run starts again from the first day, and a day without fill-ups gets 0 litres.
    for (let day = dayOf(new Date(fillUps(town)[0]!.at)); day < today(); day = addDays(day, 1)) {
      await town.call("Ana", "POST", "/posto/lmc/fecha-dia", { data: day });
      const own = fillUps(town).filter(({ at }) => dayOf(new Date(at)) === day);
      // Setting a day again replaces its litres but keeps its place in the map, on which the
      // expected sheet numbers depend.
      book(town).set(
        day,
        own.reduce((sum, { litres }) => sum + litres, 0),
      );
    }
  },
});
