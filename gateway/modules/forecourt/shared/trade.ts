import type { Context } from "../../../core/context.ts";

/** The line of business of fuel stations, as in the company's record. */
export const FUEL_STATION = "Posto de combustível";

export const isFuelStation = (context: Context): boolean =>
  context.orgs.find(context.orgId)?.ramoAtividade === FUEL_STATION;
