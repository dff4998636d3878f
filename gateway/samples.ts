import type { Context } from "./context.ts";

/**
 * Fills a company that was just made; the default export of `samples/<module>.ts`.
 * `size` says how much the company wants: a whole shop, or a few records.
 */
export type Sample = (context: Context, size: "full" | "small") => void;
