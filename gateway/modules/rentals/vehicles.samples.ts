/** Sample cars of a small rental company. */
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

export const demoOnly = true;

/**
 * Twelve cars, matched by the twelve letters used in the plates below. A thirteenth would need
 * another letter, or its plate would contain "undefined".
 */
const cars: [make: string, model: string, type: number, dailyRate: number][] = [
  ["Fiat", "Mobi", 1, 95],
  ["Renault", "Kwid", 1, 98],
  ["Chevrolet", "Onix", 2, 130],
  ["Hyundai", "HB20", 2, 130],
  ["Volkswagen", "Polo", 2, 142],
  ["Toyota", "Corolla", 3, 240],
  ["Honda", "City", 3, 195],
  ["Jeep", "Renegade", 4, 260],
  ["Hyundai", "Creta", 4, 255],
  ["Fiat", "Strada", 5, 180],
  ["Toyota", "Hilux", 5, 420],
  ["Chevrolet", "Spin", 6, 230],
];

const sample: Sample = (context) => {
  // Varied values follow from the index, so each run gives the same cars apart from the dates. The
  // Honda City has index 6: weekly rate 195 * 6 = 1170, monthly 195 * 22 = 4290, year 2023 + 2 =
  // 2025, plate RNT6G69 and odometer 8400 + 19020 = 27420. It alone gets status 3 and a
  // maintenance entry, whose 27000 km lie below that odometer.
  cars.forEach(([make, model, type, dailyRate], index) => {
    context.records(VehicleSchema).create({
      make,
      model,
      type,
      dailyRate,
      weeklyRate: dailyRate * 6,
      monthlyRate: dailyRate * 22,
      currency: "BRL",
      year: 2023 + (index % 4),
      color: ["Branco", "Prata", "Preto", "Cinza"][index % 4],
      licensePlate: `RNT${index % 10}${"ABCDEFGHIJKL"[index]}${((17 + index * 7) % 90) + 10}`,
      odometer: 8400 + index * 3170,
      fuelType: 1,
      fuelLevel: "8/8",
      seats: type === 6 ? 7 : 5,
      doors: 4,
      hasAirConditioning: true,
      hasAutomaticTransmission: type > 2,
      status: index === 6 ? 3 : 1,
      location: "Loja",
      createdAt: new Date().toISOString(),
      maintenanceHistory:
        index === 6
          ? [
              {
                id: "revisao",
                date: new Date().toISOString(),
                description: "Revisão de 30.000 km",
                odometer: 27000,
                cost: 890,
              },
            ]
          : [],
    });
  });
};
export default sample;
