/** The layouts of a company: the system's own, its copies, and which of them is the default of a module. */
import { ReportSchema, type ReportJson } from "#schema/report/report_pb.js";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { systemReports } from "./definitions.ts";

/** The chosen layout of each report key, by company. */
const DEFAULTS = "reports.Defaults";

const chosenDefaults = ({ store, orgId }: Context) =>
  (store.get(DEFAULTS, orgId, "chosen")?.data ?? {}) as Record<string, string>;

export function chooseDefault(context: Context, modulo: string, id: string): void {
  const data = { ...chosenDefaults(context), [modulo]: id };
  context.store.put(DEFAULTS, context.orgId, { id: "chosen", data });
}

/** All layouts that the company sees; of each module exactly one is marked as the default. */
export function allReports(context: Context): ReportJson[] {
  const reports = [...context.records(ReportSchema).list(), ...systemReports];
  const chosen = chosenDefaults(context);
  const defaults = new Map<string, string>();
  // What was chosen and is gone since then leaves the place to the system's own.
  for (const { id = "", modulo = "" } of reports) if (chosen[modulo] === id) defaults.set(modulo, id);
  for (const { id = "", modulo = "", padrao } of systemReports)
    if (padrao && !defaults.has(modulo)) defaults.set(modulo, id);
  return reports.map((report) => ({ ...report, padrao: defaults.get(report.modulo ?? "") === report.id }));
}

/** By id, else by name, else the default of the module. A layout that is gone leaves the place to the default as well. */
export function findReport(
  context: Context,
  { id = "", nome = "", modulo = "" }: { id?: string; nome?: string; modulo?: string },
): ReportJson {
  const reports = allReports(context);
  const own = reports.filter((report) => report.modulo === modulo);
  const found =
    (id && reports.find((report) => report.id === id)) ||
    (nome && reports.find((report) => report.nome === nome)) ||
    (modulo && (own.find(({ padrao }) => padrao) ?? own[0]));
  if (!found) throw notFound("Este relatório não existe mais.");
  return found;
}
