import type { DreJson } from "#schema/financial/financial_pb.js";
import { earningFaults } from "../checkMoney.ts";
import { Context } from "../core/context.ts";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";
import { ORG, staff, type Town } from "./town.ts";

/** The result of all months, as the owner reads it. */
async function resultOf(town: Town, regime: string): Promise<number> {
  const conditions = [
    { fieldName: "periodo", operator: "GTE", value: "2026-01-01" },
    { fieldName: "periodo", operator: "LTE", value: "2030-12-31" },
    { fieldName: "regime", value: regime },
  ];
  const report = { reportType: "REPORT_TYPE_DRE", filter: { conditions } };
  return cents((await town.call<{ dre: DreJson }>("Ana", "POST", "/financial/report", report)).dre.result);
}

export const resultByCash = sentence(
  "By cash the income statement says what came in and went out",
  async (town, compare) => {
    const places = ["bank", "safe", ...Object.keys(staff).map((name) => `drawer ${name}`)];
    const moved = places.reduce((sum, place) => sum + town.paper.lies(place), 0);
    compare("result by cash", moved, await resultOf(town, "CAIXA"));
  },
);

export const bothViews = sentence(
  "What was earned and what came in differ by what is open, less what customers hold in letters",
  (town, compare) => {
    const context = new Context(town.store, { user: new Context(town.store).users.get(staff.Ana.id), orgId: ORG });
    compare("income statement", "", earningFaults(context).join(" "));
  },
);
