/** Regular work: closes silent conversations, makes resolved ones final, and calls for help where customers get no answer. */
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { Context } from "../../core/context.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { addLine, casesOf, changeCase, isQuiet, now, OPEN } from "./cases.ts";
import { configOf } from "./config.ts";
import { ended } from "./steps.ts";
import { offerUntaken, rescue, silence, takeFromLeavers, tellOfAbsent } from "./routing.ts";

// Merged conversations are left out of the count, and a count of zero gives an empty text instead
// of a sentence about nothing.
leavesBehind((context, userId) => {
  const count = casesOf(context).count({ match: { status: OPEN, operatorId: userId, mergedIntoCaseId: "" } });
  return count ? `${countText(count, "conversa aberta, que volta", "conversas abertas, que voltam")} para a fila` : "";
});

const MINUTE = 60_000;
/**
 * At 15:00 UTC, before(5) gives 14:55 UTC as an ISO string, and a field below it is more than five
 * minutes old.
 */
const before = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString();

/**
 * Shared by both kinds of closing. The line is added to the record that changeCase returns, not to
 * the older item, and an empty line adds none.
 */
function close(context: Context, item: CaseJson, line: string): void {
  silence(context, item);
  const changed = changeCase(context, item.id!, {
    ...ended,
    status: "CASE_STATUS_CLOSED",
    closedAt: now(),
    csatAskedAt: undefined,
  });
  if (line) addLine(context, changed, line);
}

/**
 * One pass for one company, in a single transaction. A missing or zero setting switches off
 * automatic closing or the call for help, while the steps between them run on each pass.
 */
export function lookAfter(context: Context): void {
  const { autoCloseTimeoutMinutes = 0, rescueMinutes = 0 } = configOf(context);
  const cases = casesOf(context);
  const olderThan = (fieldName: string, minutes: number) =>
    ({ fieldName, fieldType: "DATE_TIME", operator: "LT", value: before(minutes) }) as const;
  context.transaction(() => {
    // 24 * 60 is 1440 minutes, so a conversation resolved less than a day ago stays as it is.
    // Beyond 500, the rest is left to a later pass.
    for (const item of cases.list({
      match: { status: "CASE_STATUS_RESOLVED", mergedIntoCaseId: "" },
      conditions: [olderThan("resolvedAt", 24 * 60)],
      limit: 500,
    }))
      close(context, item, "");
    if (autoCloseTimeoutMinutes) {
      // Only cases that wait for the customer.
      const silent = cases.list({
        match: { status: OPEN, mergedIntoCaseId: "", waitingSince: undefined },
        conditions: [olderThan("lastAnswerAt", autoCloseTimeoutMinutes)],
        limit: 500,
      });
      for (const item of silent) close(context, item, "Encerrado automaticamente: o cliente não respondeu");
    }
    takeFromLeavers(context);
    offerUntaken(context);
    tellOfAbsent(context);
    if (rescueMinutes) {
      // The match on rescuing leaves out conversations for which help has already been called;
      // without it, each minute would call again. A merged conversation is skipped too.
      const waiting = cases.list({
        match: { status: "CASE_STATUS_IN_SERVICE", mergedIntoCaseId: "", rescuing: false },
        conditions: [olderThan("waitingSince", rescueMinutes)],
        limit: 2000,
      });
      for (const item of waiting) if (!isQuiet(item)) rescue(context, item);
    }
  });
}

everyMinute((store) => forEachCompany(store, lookAfter));
