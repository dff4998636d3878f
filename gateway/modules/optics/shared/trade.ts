import type { Context } from "../../../core/context.ts";

/** As the company names its line of business. */
export const isOptician = (context: Context): boolean => context.orgs.find(context.orgId)?.ramoAtividade === "Ótica";
