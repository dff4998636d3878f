import { expect, it } from "vitest";
import { readNumber } from "../format/numbers.ts";
import { settlePoints } from "./points.ts";
import type { TableColumn } from "./table.ts";

const column = (isNumber: boolean): TableColumn<object> => ({ key: "x", caption: "X", isNumber, read: () => "" });

it.each([
  ["one number shows it for its column", ["35.50", "5.899", "4.099"], ["1", "2", "3"], [35.5, 5.899, 4.099], ""],
  ["another column of the file shows it", ["5.899", "5.125", "4.099"], ["20.10", "", ""], [5.899, 5.125, 4.099], ""],
  ["thousands beside a comma", ["1.234", "12,50", "5.899"], ["", "", ""], [1234, 12.5, 5899], ""],
  ["each column by itself, where they differ", ["1.234", "12,50", "2"], ["0.350", "1.250", ""], [1234, 12.5, 2], ""],
  ["nothing shows it", ["5.899", "12", ""], ["7", "", ""], [5899, 12, null], "5.899"],
])("%s", (_, prices, costs, read, open) => {
  const rows = prices.map((price, line) => [price, costs[line]!, "7.891"]);
  const settled = settlePoints(rows, [column(true), column(true), column(false)]);
  expect(settled.rows.map(([price]) => readNumber(price!))).toEqual(read);
  expect([settled.open ?? "", settled.rows[0]![2]]).toEqual([open, "7.891"]);
  if (open)
    for (const [choice, number] of [
      ["decimals", 5.899],
      ["thousands", 5899],
    ] as const) {
      const chosen = settlePoints(rows, [column(true), column(true)], choice);
      expect([readNumber(chosen.rows[0]![0]!), chosen.open]).toEqual([number, undefined]);
    }
});
