/*
 * Changes records of people and settings of the company while the story goes on: rates of sellers,
 * the usual cost centre and addresses. Each step draws its values, puts them in a sentence and
 * then makes its calls with them. What later steps and sentences have to know is noted only after
 * the calls went through: a new rate in the sale and on paper, a new street in the shared map. An
 * attempt by a seller to raise her own rate leaves no such note.
 */
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { saleText, shareOf } from "./sales.ts";
import { step } from "./story.ts";
import { streets } from "./notes.ts";
import { centres, COMPANY, customers, staff, type Customer, type Sale, type Seller, type Town } from "./town.ts";

/** A seller who may change sales and people, but set no commissions, types another rate into her own record. */
export const raiseOwnRate = step<{ seller: Seller; rate: number; sale: Sale }>({
  weight: 1,
  draw: (choice, town) => {
    const seller = choice.one(["Bruna", "Lia"] as const);
    return { seller, rate: 50, sale: choice.one([...town.closed].filter((sale) => sale.seller === seller)) };
  },
  says: ({ seller, rate, sale }, town) =>
    `${seller}, who may not set commissions, types ${rate} % into her own record and has ${saleText(town, sale)} calculated anew.`,
  // Neither the sale nor the paper is changed here, so the account goes on expecting the old
  // share, whatever becomes of the two calls.
  take: async ({ seller, rate, sale }, town) => {
    const { id } = staff[seller];
    const { person } = await town.call<{ person: PersonJson }>(seller, "GET", `/pessoas/${id}`);
    // The mask names all of `vendedor`, so the rest of it is read first and sent along with the
    // new rate.
    await town.tries(
      town.call(seller, "PUT", "/pessoas", {
        id,
        person: { vendedor: { ...person.vendedor, comissao: rate } },
        updateMask: { paths: ["vendedor"] },
      }),
    );
    // This is tried whether or not the rate was taken, since the outcome of the first attempt
    // isn't looked at.
    await town.tries(
      town.call(seller, "POST", "/pedidos/recalcular-comissao", {
        ids: [sale.id],
        incluirFechados: true,
        sobrescreverManuais: true,
      }),
    );
  },
});

/**
 * The mask goes down to the rate alone, so nothing else of `vendedor` has to be read or sent.
 */
const setRate = (town: Town, seller: Seller, comissao: number) =>
  town.call("Ana", "PUT", "/pessoas", {
    id: staff[seller].id,
    person: { vendedor: { comissao } },
    updateMask: { paths: ["vendedor.comissao"] },
  });

/** The owner gives a seller another share of one sale that is closed: more, or less than she may have got already. */
export const recalculateShare = step<{ sale: Sale; rate: number }>({
  weight: 1,
  // Sales without a seller have no share to change, and those with returns are left out as well.
  draw: (choice, town) => ({
    sale: choice.one([...town.closed].filter((sale) => sale.seller && !town.returns.has(sale))),
    rate: choice.one([1, 5]),
  }),
  says: ({ sale, rate }, town) =>
    `Ana has ${sale.seller}'s share of ${saleText(town, sale)} calculated anew, with ${rate} %.`,
  take: async ({ sale, rate }, town) => {
    const seller = sale.seller as Seller;
    // The old share has to be taken before `sale.rate` changes below, because only the difference
    // goes on paper. A share that falls from 300 to 100 cents adds a line of -200; an equal one
    // adds none.
    const before = shareOf(sale);
    await setRate(town, seller, rate);
    await town.call("Ana", "POST", "/pedidos/recalcular-comissao", { ids: [sale.id], incluirFechados: true });
    // The other rate is meant for this one sale: the seller's record gets her usual rate back as
    // soon as the sale is calculated.
    await setRate(town, seller, staff[seller].rate);
    sale.rate = rate;
    town.paper.owe(COMPANY, seller, shareOf(sale) - before, "another rate", sale);
  },
});

/** From now on, what nobody assigns belongs to another cost centre. What was entered before stays where it is. */
export const chooseCentre = step<{ centre: string }>({
  weight: 2,
  draw: (choice) => ({ centre: choice.one([...centres].toReversed()) }),
  says: ({ centre }) => `From now on, what nobody assigns belongs to the cost centre “${centre}”.`,
  take: async ({ centre }, town) => {
    // The settings are sent back whole, with one field replaced, as this call names no mask.
    const { config } = await town.call<{ config: ConfigJson }>("Ana", "GET", "/config");
    await town.call("Ana", "POST", "/config", {
      config: { ...config, vendas: { ...config.vendas, centroCustoId: centre } },
    });
  },
});

const zipCodes: Record<string, string> = { "Rua Alagoas": "30130160", "Avenida Brasil": "30140000" };

/** Notes that are issued from now on name the new address. */
export const moveHouse = step<{ customer: Customer; street: string }>({
  weight: 2,
  draw: (choice) => ({
    customer: choice.one(Object.keys(customers) as Customer[]),
    street: choice.one(Object.keys(zipCodes)),
  }),
  says: ({ customer, street }) => `${customer} moves to ${street}.`,
  take: async ({ customer, street }, town) => {
    const { id } = customers[customer];
    const { person } = await town.call<{ person: PersonJson }>("Ana", "GET", `/pessoas/${id}`);
    // Every address of the person gets the new street and its zip code, and keeps its other
    // fields. The list is sent complete because the mask names all of it.
    const address = person.address!.map((one) => ({ ...one, address: street, zipCode: zipCodes[street] }));
    await town.call("Ana", "PUT", "/pessoas", { id, person: { address }, updateMask: { paths: ["address"] } });
    streets(town).set(customer, street);
  },
});
