/*
 * Checks how readNozzle counts litres when readings are missing or do not follow on from each
 * other. The first table mixes fill-ups that have only a volume with measured ones and expects no
 * jump. The second starts at 100,170 and compares the litres and the first jump.
 */
import { expect, it } from "vitest";
import { readNozzle } from "./readings.ts";

const measured = (encerranteInicial: number, encerranteFinal: number) => ({
  volume: encerranteFinal - encerranteInicial,
  encerranteInicial,
  encerranteFinal,
});

it.each([
  ["after others", [measured(17_600, 17_610), { volume: 20 }, measured(17_630, 17_640)], 17_600, 40],
  ["before any other", [{ volume: 20 }, measured(17_630, 17_640)], undefined, 30],
  ["alone", [{ volume: 20 }], 17_600, 20],
  ["alone on a new nozzle", [{ volume: 20 }], undefined, 20],
])("a fill-up without readings adds its litres and leaves no jump: %s", (_, list, start, litros) =>
  expect(readNozzle(5, list, start)).toMatchObject({ litros, saltos: [] }),
);

it.each([
  ["a new pump begins at 0", [measured(100_170, 100_200), measured(12, 32)], 50, 0],
  ["a used one stands higher", [measured(100_170, 100_200), measured(850_000, 850_020)], 50, 0],
  ["the station's program was silent for an hour", [measured(100_170, 100_200), measured(100_260, 100_280)], 110, 60],
  [
    "a wrong clock swaps two cars",
    [measured(100_200, 100_220), measured(100_170, 100_200), measured(100_220, 100_230)],
    60,
    30,
  ],
])("no fuel is sold by a totaliser that was replaced: %s", (_, list, litros, jump) => {
  // For the new pump, final is 32 and inicial 100,170, so virada must be 100,188 to give the 50 L
  // sold.
  const reading = readNozzle(1, list, 100_170);
  expect([reading.litros, reading.saltos[0]!.litros]).toEqual([litros, jump]);
  expect(reading.final - reading.inicial + reading.virada).toBe(litros);
});
