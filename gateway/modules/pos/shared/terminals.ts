/** The till at which somebody works: `seriesOfTill(context)` for the notes that are issued there. */
import { TerminalSchema, type TerminalJson } from "#schema/terminal/terminal_pb.js";
import type { Context } from "../../../core/context.ts";

export function ownTerminal(context: Context): TerminalJson | undefined {
  const { deviceId } = context.caller.session ?? {};
  return deviceId ? context.records(TerminalSchema).first({ match: { deviceId } }) : undefined;
}

/** Nothing where the company's usual series counts. */
export const seriesOfTill = (context: Context): number | undefined => ownTerminal(context)?.serieNfce || undefined;
