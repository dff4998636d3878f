/** Steps of a conversation (resolve, transfer …) that operators and automations take. */
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { DepartmentJson } from "#schema/supportcenter/department/department_pb.js";
import { shortName } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { setAlarm } from "./alarms.ts";
import { addLine, casesOf, changeCase, channelOf, now } from "./cases.ts";
import { configOf } from "./config.ts";
import { visitorsOf } from "./contacts.ts";
import { closeEnding } from "./crm/endings.ts";
import { noTransfer, offer, offerTo, silence, tryToSay } from "./routing.ts";

/** Who takes the step: an operator, or an automation, which has only a name. */
interface Doer {
  id?: string;
  name: string;
}

/** The name that the conversation's system lines show. */
const called = ({ id, name }: Doer) => (id ? shortName(name) : name);

export const ended: CaseJson = {
  ...noTransfer,
  ringOperatorId: "",
  ringExpiresAt: undefined,
  unreadCount: 0,
  waitingSince: undefined,
  rescuing: false,
  triageMode: false,
  botActive: false,
};

/** The channel's setting, else the general one. */
const wants = (mode: string | undefined, general = false) =>
  mode?.endsWith("ENABLED") ? true : mode?.endsWith("DISABLED") ? false : general;

export function resolveCase(context: Context, item: CaseJson, by: Doer, resolutionNote = ""): CaseJson {
  silence(context, item);
  closeEnding(context, item.id!);
  const channel = channelOf(context, item.channelId);
  const config = configOf(context);
  const skips = visitorsOf(context).find(item.visitorId ?? "")?.skipTriageAndCsat;
  const asks = wants(channel?.csat, config.csat) && !skips;
  const note = resolutionNote.trim();
  const own: CaseJson = item.operatorId || !by.id ? {} : { operatorId: by.id, operatorName: by.name };
  const changed = changeCase(context, item.id!, {
    ...ended,
    ...own,
    status: "CASE_STATUS_RESOLVED",
    resolvedAt: now(),
    resolutionNote: note,
    csatAskedAt: undefined,
  });
  const line = addLine(context, changed, `${called(by)} resolveu o atendimento${note ? `: ${note}` : ""}`);
  // Messages that an operator causes ignore the rate limit; those of automations count.
  const isAsked = Boolean(by.id);
  if (wants(channel?.resolvedNotice, config.resolvedNotice))
    tryToSay(
      context,
      line,
      "Seu atendimento foi concluído. Se precisar de mais alguma coisa, é só responder por aqui.",
      isAsked,
    );
  if (wants(channel?.aiLearning, config.aiLearning))
    setAlarm(context, "lessons", item.id!, Date.now() + 1000, { id: item.id! });
  // Expect a rating only if the question for it was sent.
  if (asks && tryToSay(context, line, "De 1 a 5, que nota você dá a este atendimento?", isAsked))
    changeCase(context, item.id!, { csatAskedAt: now() });
  return casesOf(context).get(item.id!);
}

export interface Target {
  operator?: { id: string; name: string };
  department?: DepartmentJson;
  reason?: string;
}

/** Transfers a case. Its operator keeps it until somebody accepts. */
export function transferCase(
  context: Context,
  item: CaseJson,
  { operator, department, reason = "" }: Target,
  by: Doer,
): CaseJson {
  silence(context, item);
  const why = reason.trim();
  const line = `${called(by)} transferiu para ${[operator?.name, department?.name].filter(Boolean).join(", ")}${why ? `: ${why}` : ""}`;
  const pending: CaseJson = {
    ...noTransfer,
    ringOperatorId: "",
    ringExpiresAt: undefined,
    triageMode: false,
    botActive: false,
    declinedOperatorIds: [],
    transferredById: by.id ?? "",
    transferredByName: by.name,
    transferReason: why,
  };
  // A case without an operator moves to the department at once.
  const isFree = !item.operatorId && department && !operator;
  const changed = changeCase(
    context,
    item.id!,
    isFree
      ? { ...pending, ...noTransfer, departmentId: department.id, departmentName: department.name }
      : { ...pending, pendingOperatorId: operator?.id ?? "", pendingDepartmentId: department?.id ?? "" },
  );
  addLine(context, changed, line);
  if (operator) offerTo(context, casesOf(context).get(item.id!), operator);
  else offer(context, item.id!);
  return casesOf(context).get(item.id!);
}
