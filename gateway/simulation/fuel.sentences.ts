/*
 * Compares the server's fill-ups and fuel book sheets with the litres that the simulation keeps
 * for the town. Both checks do nothing until there is something to compare.
 */
import type { LmcJson } from "#schema/lmc/lmc_pb.js";
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { book, fillUps } from "./fuel.ts";
import { sentence } from "./story.ts";

export const litres = sentence("Each litre that left the pump was paid, or waits for it", async (town, compare) => {
  if (!fillUps(town).length) return;
  const found = await town.list<AbastecimentoJson>("/posto/abastecimentos/list", {});
  const sumOf = (situacao: string) =>
    found.reduce((sum, one) => sum + (one.situacao === situacao ? Number(one.volume) : 0), 0);
  for (const [isPaid, situacao] of [
    [true, "SITUACAO_VENDIDO"],
    [false, "SITUACAO_PENDENTE"],
  ] as const) {
    // A sale typed by hand is left out until the pump has told of it. A missing isPaid counts as
    // unpaid.
    const own = fillUps(town).filter((one) => !one.isUntold && Boolean(one.isPaid) === isPaid);
    const sum = own.reduce((total, one) => total + one.litres, 0);
    compare(`litres ${isPaid ? "paid" : "to be paid"}`, String(sum), String(sumOf(situacao)));
  }
});

export const fuelBook = sentence(
  "The fuel book has every day with its litres, and each begins where the last one ended",
  async (town, compare) => {
    if (!book(town).size) return;
    const sheets = await town.list<LmcJson>("/posto/lmc/list", {});
    let left: number | undefined;
    // The map keeps its days in the order they were first closed, so the first day belongs to
    // sheet 1.
    for (const [place, [day, litres]] of [...book(town)].entries()) {
      // A missing sheet shows up as a difference instead of throwing, and the next day's first
      // level is then not compared.
      const sheet = sheets.find(({ data }) => data === day) ?? {};
      compare(`number of the sheet of ${day}`, String(place + 1), String(sheet.numero));
      compare(`litres of ${day}`, String(litres), String(sheet.vendasDiaQtde ?? 0));
      if (left !== undefined) compare(`first level of ${day}`, String(left), String(sheet.estoqueAbertura));
      left = sheet.estoqueEscritural;
    }
  },
);
