/** Simulates the external system with a rental company's earlier reservations. */
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { toDayText } from "../../../src/core/format/dates.ts";
import type { Context } from "../../core/context.ts";
import { defineCounterpart } from "../../core/counterparts.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { localDay } from "../../core/zone.ts";

const KIND = "gateway.HqReservation";
const DAY = 86_400_000;
const HOUR = 3_600_000;

export interface HqReservation {
  id: string;
  number: string;
  start: string;
  end: string;
  pickup: string;
  back: string;
  renter: { name: string; email: string; phone: string; licence: string; licenceEnd: string; birth: string };
  car: { id: string; make: string; model: string; year: number; plate: string };
  dailyRate: number;
  /** Simulates a renter who keeps the car a day longer after the first import. */
  grows?: boolean;
}

const people = [
  "Marta Figueiredo",
  "Olavo Brandão",
  "Céline Dubois",
  "Tadeu Nogueira",
  "Ingrid Weber",
  "Paulo Sérgio Lins",
  "Hiroko Tanabe",
  "Bento Carvalhal",
  "Lívia Sampaio",
  "Marco Bellini",
  "Noêmia Prates",
  "Duncan Reid",
];
const places = ["Aeroporto", "Loja Centro", "Rodoviária"];
const spare = [
  ["Fiat", "Argo"],
  ["Volkswagen", "Gol"],
  ["Chevrolet", "Tracker"],
  ["Renault", "Duster"],
] as const;

/** Sample reservations, from three weeks after the first query on. */
function reservationsOf(context: Context): HqReservation[] {
  const { store, orgId } = context;
  const known = store.list(KIND, orgId).map(({ data }) => data as unknown as HqReservation);
  if (known.length) return known.toSorted((a, b) => a.start.localeCompare(b.start));
  const fleet = context.records(VehicleSchema).list();
  const first = localDay(Date.now() + 21 * DAY).start;
  const made = people.map((name, index): HqReservation => {
    const start = first + index * DAY + (9 + (index % 4) * 3) * HOUR;
    const [make, model] = spare[index % spare.length]!;
    const car = fleet[index];
    return {
      id: String(48_210 + index * 3),
      number: `HQ-${7301 + index}`,
      start: new Date(start).toISOString(),
      end: new Date(start + (2 + (index % 4)) * DAY).toISOString(),
      pickup: places[index % 3]!,
      back: places[(index + (index % 5 ? 0 : 1)) % 3]!,
      renter: {
        name,
        email: `${name.split(" ")[0]!.normalize("NFD").replace(/\W/g, "").toLowerCase()}@exemplo.example`,
        phone: `3198800${String(1000 + index * 37)}`,
        licence: String(51_200_340_000 + index * 9173),
        licenceEnd: new Date(first + (300 + index * 40) * DAY).toISOString(),
        birth: new Date(Date.UTC(1964 + index * 3, index, 3 + index, 3)).toISOString(),
      },
      car: {
        id: car?.hqRentalId || `v${index + 1}`,
        make: car?.make || make,
        model: car?.model || model,
        year: car?.year || 2025,
        plate: car?.licensePlate || `HQR${index % 10}A${10 + index}`,
      },
      dailyRate: Number(car?.dailyRate || 120 + index * 5),
      grows: index % 3 === 0,
    };
  });
  for (const one of made) store.put(KIND, orgId, { id: one.id, data: one as unknown as JsonObject });
  return made;
}

export interface HqQuestion {
  ids?: readonly string[];
  numbers?: readonly string[];
  /** First day of the pick-up. */
  from?: string;
  to?: string;
  /** The rentals are imported: the external system continues them. */
  isTaken?: boolean;
}

export const hqRental = defineCounterpart({
  name: "hqrental",
  title: "HQ Rental",
  timeoutSeconds: 30,
  refusals: { CHAVE: "O HQ Rental não aceitou a chave da integração." },
  decide: ({ ids = [], numbers = [], from = "", to = "", isTaken }: HqQuestion, context: Context) => {
    const byName = ids.length > 0 || numbers.length > 0;
    const found = reservationsOf(context).filter(({ id, number, start }) =>
      byName
        ? ids.includes(id) || numbers.some((one) => one.toUpperCase() === number)
        : (!from || toDayText(new Date(start)) >= from) && (!to || toDayText(new Date(start)) <= to),
    );
    if (isTaken) {
      for (const one of found.filter(({ grows }) => grows)) {
        const later = { ...one, grows: false, end: new Date(Date.parse(one.end) + DAY).toISOString() };
        context.store.put(KIND, context.orgId, { id: one.id, data: later as unknown as JsonObject });
      }
    }
    return { found };
  },
});
