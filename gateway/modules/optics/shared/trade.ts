import type { Context } from "../../../core/context.ts";

/** Whether the company is an optician, by its line of business. */
export const isOptician = (context: Context): boolean => context.orgs.find(context.orgId)?.ramoAtividade === "Ótica";
