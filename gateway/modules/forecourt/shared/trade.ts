import type { Context } from "../../../core/context.ts";

/** As the company names its line of business. */
export const FUEL_STATION = "Posto de combustível";

export const isFuelStation = (context: Context): boolean =>
  context.orgs.find(context.orgId)?.ramoAtividade === FUEL_STATION;
