/** The user's till, with the series of its notes: `seriesOfTill(context)`. */
import { TerminalSchema, type TerminalJson } from "#schema/terminal/terminal_pb.js";
import type { Context } from "../../../core/context.ts";

export function ownTerminal(context: Context): TerminalJson | undefined {
  const { deviceId } = context.caller.session ?? {};
  return deviceId ? context.records(TerminalSchema).first({ match: { deviceId } }) : undefined;
}

/** The till's own series; nothing if the company's default applies. */
export const seriesOfTill = (context: Context): number | undefined => ownTerminal(context)?.serieNfce || undefined;
