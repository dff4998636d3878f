/*
 * Checks the win rate of a chosen month and its change against the month before, then what happens
 * with missing parts and unknown months.
 */
import { expect, it } from "vitest";
import { keyFigures } from "./keyFigures.ts";

/**
 * Leaves out the open deals and all sums, which the win rate does not use.
 */
const month = (anoMes: string, won: number, lost: number) => ({
  anoMes,
  ganho: { qtde: won },
  perdido: { qtde: lost },
});

// The two numbers are the expected rate and change: 3 won of 4 closed are 75, less the 50 of the
// month before makes 25. After a month with a rate of 0 the change is 0.
it.each([
  ["after a month of 50 %", [month("a", 1, 1), month("b", 3, 1)], 75, 25],
  ["after a month without closed deals", [month("a", 0, 0), month("b", 3, 1)], 75, 0],
  ["after a month that lost all", [month("a", 0, 2), month("b", 3, 1)], 75, 0],
  ["in the first month", [month("b", 3, 1)], 75, 0],
  ["without a closed deal", [month("a", 1, 1), month("b", 0, 0)], 0, -50],
])("%s the win rate changes as people expect", (_, months, taxaConversao, taxaVariacao) => {
  expect(keyFigures(months, "b")).toMatchObject({ taxaConversao, taxaVariacao });
});

it("bears missing parts and an unknown month", () => {
  expect(keyFigures([{ anoMes: "a", aberto: { qtde: 2, total: 30 } }], "a")).toMatchObject({
    ganhoQtde: 0,
    totalMes: 30,
  });
  expect([keyFigures([], ""), keyFigures([{ anoMes: "a" }], "b")]).toEqual([undefined, undefined]);
});
