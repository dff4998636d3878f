import { expect, it } from "vitest";
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { chargeDays } from "./billingDays";

const stepped: BillingPlanJson = { tipoDocumento: "TIPO_CONTRACT", startDays: 3, intervalDays: 3, maxBillings: 3 };
const fixed: BillingPlanJson = { agenda: "AGENDA_DIA_DO_MES", diasLimite: 40 };

it.each<[string, BillingPlanJson, string, string[]]>([
  ["around the due date", stepped, "2026-03-10", ["2026-03-07", "2026-03-10", "2026-03-13"]],
  [
    "after an order was made",
    { ...stepped, tipoDocumento: "ped" },
    "2026-03-10",
    ["2026-03-13", "2026-03-16", "2026-03-19"],
  ],
  [
    "never beyond the limit",
    { ...stepped, maxBillings: 0, diasLimite: 4 },
    "2026-03-10",
    ["2026-03-07", "2026-03-10", "2026-03-13"],
  ],
  ["once needs no interval", { startDays: 2, maxBillings: 1 }, "2026-03-10", ["2026-03-08"]],
  ["without an interval never", { startDays: 2 }, "2026-03-10", []],
  [
    "on the days that are named",
    { ...stepped, diasDeEnvio: [5, -1, 5, 90] },
    "2026-03-10",
    ["2026-03-09", "2026-03-15"],
  ],
  // 21 April is a holiday, and 25 April a Saturday.
  [
    "on the next working day",
    { diasDeEnvio: [0, 4], pularFeriados: true, pularFimDeSemana: true },
    "2026-04-21",
    ["2026-04-22", "2026-04-27"],
  ],
  ["on weekends where nobody minds", { diasDeEnvio: [4], pularFeriados: true }, "2026-04-21", ["2026-04-25"]],
  ["on fixed days after its own", { ...fixed, diasDoMes: [5, 31] }, "2026-02-05", ["2026-02-28", "2026-03-05"]],
  [
    "not before the plan's beginning",
    { ...fixed, diasDoMes: [5, 31], cobrarAPartirDe: "2026-03-11T12:00:00Z" },
    "2026-03-10",
    [],
  ],
])("charges %s", (_case, plan, date, days) => expect(chargeDays(plan, date)).toEqual(days));
