/*
 * Answers the calls by which operators take, pass on, join and end support cases. Each rule loads
 * the case first, with open where it must not have ended and with getCase where it may have. Many
 * return the case unchanged when there is nothing left to do, so that a repeated call does no
 * harm. Ringing and assignment go through take, passOn and silence, which keep the ring alarm and
 * the consoles in step with the case; transfers and resolving go through steps.ts.
 */
import { CaseService, type CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { shortName } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { addLine, changeCase, getCase, isOpen, messagesOf, now, numberText, openCaseOf } from "./cases.ts";
import { visitorsOf } from "./contacts.ts";
import { tellOperator } from "./events.ts";
import { colleague, join, noTransfer, passOn, silence, take } from "./routing.ts";
import { ended, resolveCase, transferCase } from "./steps.ts";

const { method } = CaseService;

const open = (context: Context, caseId = ""): CaseJson => {
  const item = getCase(context, caseId);
  if (!isOpen(item))
    throw invalid(`O atendimento ${numberText(item)} já foi encerrado. Reabra-o para continuar.`, "caseId");
  return item;
};

const me = ({ user }: Context) => ({ id: user.id!, name: user.name! });

/**
 * Tells the caller who has the case now. Both details are empty if nobody has it, such as after it
 * went back to the queue.
 */
const taken = (item: CaseJson) =>
  new Refusal(
    409,
    "CASE_TAKEN",
    item.operatorName
      ? `${item.operatorName} assumiu este atendimento.`
      : "Este atendimento não está mais com quem estava.",
    [],
    {
      operatorId: item.operatorId ?? "",
      operatorName: item.operatorName ?? "",
    },
  );

// An expectedOperatorId of "-" means that the user saw a case without an operator; if somebody has
// it by now, his id differs from "-" and the call is refused. An empty value skips the comparison.
rule(method.assign, ({ caseId, operatorId, expectedOperatorId = "" }, context) => {
  const item = open(context, caseId);
  const operator = operatorId && operatorId !== context.user.id ? colleague(context, operatorId) : me(context);
  // Comes before the comparison, so that asking twice succeeds and adds no second line.
  if (item.operatorId === operator.id) return { case: item };
  // Refuse if the case has another operator than the user saw on his screen.
  if (expectedOperatorId && (item.operatorId || "-") !== expectedOperatorId) throw taken(item);
  return { case: take(context, item, operator) };
});

rule(method.acceptRing, ({ caseId }, context) => {
  const item = open(context, caseId);
  const user = me(context);
  if (item.operatorId === user.id && !item.pendingOperatorId) return { case: item };
  // Without ringExpiresAt, Date.parse("") gives NaN, and NaN > Date.now() is false: the ring
  // counts as over.
  const isHis = item.ringOperatorId === user.id && Date.parse(item.ringExpiresAt ?? "") > Date.now();
  if (isHis) return { case: take(context, item, user) };
  // Must come after isHis: during a transfer the case still has its old operator while it rings
  // for the new one, who would otherwise be refused.
  if (item.operatorId) throw taken(item);
  throw new Refusal(
    409,
    "RING_OVER",
    "Esta chamada já terminou. Se o cliente ainda espera, assuma o atendimento pela lista.",
  );
});

rule(method.rejectRing, ({ caseId }, context) => {
  const item = getCase(context, caseId);
  const { id } = me(context);
  // A late rejection changes nothing, as the case may ring for somebody else by now. The last
  // argument records the refusal in declinedOperatorIds, so that later offers skip him too.
  return { case: item.ringOperatorId === id ? passOn(context, item, id, [], true) : item };
});

rule(method.transfer, ({ caseId, targetOperatorId = "", targetDepartmentId = "", reason = "" }, context) => {
  const item = open(context, caseId);
  if (!targetOperatorId && !targetDepartmentId)
    throw invalid("Escolha um operador ou um departamento.", "targetOperatorId");
  if (targetOperatorId && targetOperatorId === item.operatorId)
    throw invalid("O atendimento já está com este operador.", "targetOperatorId");
  const department = targetDepartmentId ? context.records(DepartmentSchema).get(targetDepartmentId) : undefined;
  // colleague throws for somebody who is not an active member, before transferCase has changed
  // anything.
  const operator = targetOperatorId ? colleague(context, targetOperatorId) : undefined;
  return { case: transferCase(context, item, { operator, department, reason }, me(context)) };
});

rule(method.cancelTransfer, ({ caseId }, context) => {
  const item = getCase(context, caseId);
  if (!item.pendingOperatorId && !item.pendingDepartmentId) return { case: item };
  // Clears the alarm and tells the called operator's console that the ring has ended; emptying the
  // fields below does neither. The case stays with its operator, as operatorId is not touched.
  silence(context, item);
  const changed = changeCase(context, item.id!, { ...noTransfer, ringOperatorId: "", ringExpiresAt: undefined });
  return { case: addLine(context, changed, `${shortName(me(context).name)} cancelou a transferência`) };
});

/** Refuses to end a case over words of the customer that its operator has not seen: nobody would answer them. */
function demandSeen(context: Context, { id, waitingSince }: CaseJson, seenMessageId: string): void {
  // There is nothing to check if the caller does not say what he has seen, or if the customer is
  // not waiting.
  if (!seenMessageId || !waitingSince) return;
  const last = messagesOf(context).first({
    match: { caseId: id, authorType: "CASE_AUTHOR_TYPE_VISITOR" },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
  });
  // Ids are compared as text, so this relies on later messages having ids that sort after earlier
  // ones. If the newest message is the one seen, the ids are equal and the case may end.
  if (last && last.id! > seenMessageId)
    throw new Refusal(409, "CUSTOMER_WROTE", "O cliente acabou de escrever. Leia a mensagem antes de encerrar.");
}

rule(method.resolve, ({ caseId, resolutionNote = "", seenMessageId = "" }, context) => {
  const item = getCase(context, caseId);
  // Comes before open, which would refuse a resolved case; one that was closed still gets that
  // error.
  if (item.status === "CASE_STATUS_RESOLVED") return { case: item };
  demandSeen(context, item, seenMessageId);
  return { case: resolveCase(context, open(context, caseId), me(context), resolutionNote) };
});

rule(method.close, ({ caseId, closeReason = "", spam, block, seenMessageId = "" }, context) => {
  const item = getCase(context, caseId);
  // Spam and blocked visitors need no answer, so their unread words do not hold up the closing.
  if (!spam && !block) demandSeen(context, item, seenMessageId);
  if (block) context.demand("atendimento.visitante.altera");
  const visitor = block ? visitorsOf(context).find(item.visitorId ?? "") : undefined;
  // Done before the check for a closed case, so that a visitor can still be blocked through a case
  // that has ended.
  if (visitor && !visitor.blocked) visitorsOf(context).update(visitor.id!, { ...visitor, blocked: true });
  // The case may be closed already, but not yet marked as spam.
  if (item.status === "CASE_STATUS_CLOSED")
    return { case: spam && !item.spam ? changeCase(context, item.id!, { spam }) : item };
  silence(context, item);
  const changed = changeCase(context, item.id!, {
    ...ended,
    status: "CASE_STATUS_CLOSED",
    closedAt: now(),
    closeReason: closeReason.trim(),
    spam,
  });
  const how = spam ? "encerrou o atendimento como spam" : "encerrou o atendimento";
  return {
    case: addLine(
      context,
      changed,
      `${shortName(me(context).name)} ${how}${closeReason.trim() ? `: ${closeReason.trim()}` : ""}`,
    ),
  };
});

rule(method.reopen, ({ caseId, reopenReason = "" }, context) => {
  const item = getCase(context, caseId);
  if (isOpen(item)) return { case: item };
  // Keeps a visitor to one open case in each channel.
  const other = openCaseOf(context, { visitorId: item.visitorId, channelId: item.channelId });
  if (other)
    throw invalid(
      `Este contato já tem o atendimento ${numberText(other)} aberto neste canal. Continue por lá.`,
      "caseId",
    );
  const { id, name } = me(context);
  // The case goes to whoever reopens it, not to its former operator. He is dropped from
  // joinedOperators, as he is now responsible for it.
  const changed = changeCase(context, item.id!, {
    status: "CASE_STATUS_IN_SERVICE",
    operatorId: id,
    operatorName: name,
    spam: false,
    botActive: false,
    resolvedAt: undefined,
    closedAt: undefined,
    csatAskedAt: undefined,
    joinedOperators: (item.joinedOperators ?? []).filter((operator) => operator.id !== id),
    reopenCount: (item.reopenCount ?? 0) + 1,
    lastActivityAt: now(),
  });
  return {
    case: addLine(
      context,
      changed,
      `${shortName(name)} reabriu o atendimento${reopenReason.trim() ? `: ${reopenReason.trim()}` : ""}`,
    ),
  };
});

function leave(context: Context, item: CaseJson, id: string, line: (name: string) => string): CaseJson {
  const gone = item.joinedOperators?.find((operator) => operator.id === id);
  // Somebody who had not joined leaves no line, and the case is returned as it was.
  if (!gone) return item;
  return addLine(
    context,
    changeCase(context, item.id!, { joinedOperators: item.joinedOperators!.filter((operator) => operator !== gone) }),
    line(shortName(gone.name)),
  );
}

rule(method.join, ({ caseId }, context) => ({ case: join(context, open(context, caseId), me(context)) }));

rule(method.leave, ({ caseId }, context) => ({
  case: leave(context, getCase(context, caseId), me(context).id, (name) => `${name} saiu da conversa`),
}));

rule(method.inviteOperator, ({ caseId, operatorId }, context) => {
  const item = open(context, caseId);
  const operator = colleague(context, operatorId);
  const changed = join(
    context,
    item,
    operator,
    `${shortName(me(context).name)} chamou ${shortName(operator.name)} para a conversa`,
  );
  // join returns the very same object if the operator already takes part, so he is not told of an
  // invitation twice.
  if (changed !== item)
    tellOperator(context, operator.id, "invited", {
      case_id: item.id,
      visitor_name: item.visitorName,
      by: me(context).name,
    });
  return { case: changed };
});

rule(method.removeOperator, ({ caseId, operatorId = "" }, context) => {
  const item = getCase(context, caseId);
  // leave looks only through joinedOperators; without this check the call would seem to succeed
  // while the operator kept the case.
  if (operatorId === item.operatorId)
    throw invalid("Este operador é o responsável. Transfira o atendimento para tirá-lo.", "operatorId");
  return {
    case: leave(context, item, operatorId, (name) => `${shortName(me(context).name)} tirou ${name} da conversa`),
  };
});
