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
