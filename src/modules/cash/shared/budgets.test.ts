import { expect, it } from "vitest";
import { budgetOf, budgetProblem, monthsAround } from "./budgets";

it("takes a month's own budget before the usual one, also when it is 0", () => {
  const own = [
    { month: "2026-12", budget: 0 },
    { month: "2027-01", budget: 80 },
  ];
  expect(["2026-11", "2026-12", "2027-01"].map((month) => budgetOf(month, 50, own))).toEqual([50, 0, 80]);
  expect(monthsAround("2026-12", 1, 2)).toEqual(["2026-11", "2026-12", "2027-01", "2027-02"]);
});

it("refuses two budgets of one month, and months that are none", () => {
  expect(budgetProblem([{ month: "2026-12" }, { month: "2027-01" }])).toBeUndefined();
  expect(budgetProblem([{ month: "2026-12" }, { month: "2026-12" }])).toContain("Dezembro de 2026 tem mais de um");
  expect([{ month: "2026-13" }, { month: "12/2026" }, {}].map((one) => Boolean(budgetProblem([one])))).toEqual([
    true,
    true,
    true,
  ]);
});
