/** The layouts of a company: those of the system, its own copies, and the default of each module. */
import { ReportSchema, type ReportJson } from "#schema/report/report_pb.js";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { systemReports } from "./definitions.ts";

/** Default layouts by company and report key. */
const DEFAULTS = "reports.Defaults";

const chosenDefaults = ({ store, orgId }: Context) =>
  (store.get(DEFAULTS, orgId, "chosen")?.data ?? {}) as Record<string, string>;

export function chooseDefault(context: Context, modulo: string, id: string): void {
  const data = { ...chosenDefaults(context), [modulo]: id };
  context.store.put(DEFAULTS, context.orgId, { id: "chosen", data });
}

/** All layouts of the company, with exactly one default for each module. */
export function allReports(context: Context): ReportJson[] {
  const reports = [...context.records(ReportSchema).list(), ...systemReports];
  const chosen = chosenDefaults(context);
  const defaults = new Map<string, string>();
  // If the chosen default was deleted, that of the system applies.
  for (const { id = "", modulo = "" } of reports) if (chosen[modulo] === id) defaults.set(modulo, id);
  for (const { id = "", modulo = "", padrao } of systemReports)
    if (padrao && !defaults.has(modulo)) defaults.set(modulo, id);
  return reports.map((report) => ({ ...report, padrao: defaults.get(report.modulo ?? "") === report.id }));
}

/** Finds a layout by id, else by name, else the module's default. */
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
