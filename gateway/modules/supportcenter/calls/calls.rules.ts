/*
 * Answers the operator's requests about calls: starting, accepting, rejecting, ending and
 * signalling browser calls, and dialling, answering or logging telephone calls. Each rule checks
 * the request and then changes the shared call state through the functions of calls.ts, which also
 * keep the call's line in the conversation up to date. Browser calls pass their WebRTC signals
 * through the gateway to the visitor, while telephone calls exchange their SDP with the telephone.
 * Waiting for the telephone happens outside transactions, so those rules split their work into
 * steps before and after it.
 */
import { CaseCallService } from "#schema/supportcenter/case/calls_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { WidgetConfigSchema } from "#schema/supportcenter/widget/widget_pb.js";
import { formatPhone } from "../../../../src/core/format/text.ts";
import { phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import type { Context } from "../../../core/context.ts";
import { forbidden, invalid } from "../../../core/errors.ts";
import { rule } from "../../../core/rules.ts";
import { changeCase, getCase, isActive, isOpen, openCaseOf } from "../cases.ts";
import { callerOf } from "../contacts.ts";
import { newCase } from "../inbound.ts";
import { join, take } from "../routing.ts";
import { demandConnection } from "../sending.ts";
import {
  acceptAsOperator,
  addCallLine,
  beginCall,
  callsOf,
  claimCall,
  confirmCall,
  declineCall,
  endCall,
  facts,
  findCall,
  iceServers,
  interactionOf,
  isOnSite,
  newLine,
  ringAnew,
  RING_SECONDS,
  statusAtEnd,
  tellVisitor,
  type Call,
} from "./calls.ts";
import { askTelephone } from "./telephone.ts";

const { method } = CaseCallService;

rule(method.dismissSuspect, ({ caseId }, context) => ({
  case: changeCase(context, getCase(context, caseId).id!, { suspect: false, suspectReason: "" }),
}));

/** Ends the user's earlier outgoing calls that still ring: he has left their page. */
function dropOwnRings(context: Context): void {
  // Accepted calls stay, since only unanswered rings are dropped. callsOf builds a new array, so
  // ending calls inside the loop does not disturb it.
  for (const call of callsOf(context))
    if (call.operatorId === context.user.id && call.startedBy === "operator" && !call.isAccepted)
      endCall(context, call, "CANCELLED");
}

rule(method.startCall, ({ caseId, kind }, context) =>
  context.transaction(() => {
    const item = getCase(context, caseId);
    const { id = "", name = "" } = context.user;
    if (!isOpen(item)) throw invalid("Este atendimento está encerrado. Reabra-o para chamar o cliente.", "caseId");
    if (kind === "CALL_KIND_PHONE") throw invalid("Ligações para um número passam pela linha telefônica.", "kind");
    const widget = context.records(WidgetConfigSchema).find(item.widgetConfigId ?? "");
    if (item.channelOrigin !== "CHANNEL_WEB" || !widget?.allowVideoCalls)
      throw invalid("O chat do site deste cliente não permite chamadas.", "caseId");
    if (!isOnSite(context, item.visitorId!))
      throw invalid("O cliente não está no site agora. Escreva para ele.", "caseId");
    // This must come before the next check. Otherwise the user's own earlier ring to the same
    // customer would count as a call in progress and block a second try.
    dropOwnRings(context);
    if (callsOf(context).some(({ visitorId }) => visitorId === item.visitorId))
      throw invalid("O cliente já está em uma chamada.", "caseId");
    // An unassigned case goes to the caller. A case of a colleague keeps its operator, and the
    // caller only joins as a participant.
    const own = item.operatorId ? item : take(context, item, { id, name });
    if (!own.participantIds?.includes(id)) join(context, own, { id, name });
    // Every kind other than audio becomes video here, also an unspecified one; telephone calls
    // were refused above.
    const call = beginCall(context, own, {
      kind: kind === "CALL_KIND_AUDIO" ? "audio" : "video",
      startedBy: "operator",
      operatorId: id,
    });
    // The page is told to ring for 45 seconds, while the gateway's own alarm ends the call after
    // 47, which gives the page time to report the missed call first.
    tellVisitor(context, call.visitorId, "call_ring", {
      call_id: call.id,
      case_id: call.caseId,
      kind: call.kind,
      operator_name: name,
      ring_timeout_seconds: RING_SECONDS,
    });
    return { interaction: interactionOf(context, call), iceServers };
  }),
);

rule(method.acceptCall, ({ caseId, callId }, context) => {
  const call = findCall(context, caseId, callId);
  // A telephone call needs an SDP exchange with the telephone, which answerPhoneCall does.
  if (call.kind === "phone") throw invalid("Esta é uma ligação telefônica.", "callId");
  return { interaction: interactionOf(context, acceptAsOperator(context, call)), iceServers };
});

rule(method.rejectCall, ({ caseId, callId }, context) => {
  const call = findCall(context, caseId, callId);
  // The call ends only when the last operator for whom it rings declines. An accepted call, or one
  // that does not ring for this user, stays as it is.
  declineCall(context, call);
  return { interaction: interactionOf(context, call) };
});

/** The call, if the user takes part in it: nobody else can end it or send signals. */
function ownCall(context: Context, caseId?: string, callId?: string): Call {
  // An incoming call has no operatorId until it is accepted, so this refuses everybody while it
  // still rings, also the operator who has claimed it.
  const call = findCall(context, caseId, callId);
  if (call.operatorId !== context.user.id) throw forbidden("Esta chamada é de outra pessoa.");
  return call;
}

rule(method.endCall, ({ caseId, callId = "", reason }, context) => {
  // The other side may have ended the call already.
  if (callsOf(context).some(({ id }) => id === callId)) {
    const call = ownCall(context, caseId, callId);
    // An accepted call becomes ENDED. One that was never accepted becomes MISSED for the reason
    // "no_answer" and CANCELLED for any other.
    endCall(context, call, statusAtEnd(call, reason));
  }
  // The line in the conversation outlives the call's state, so the result can be returned even if
  // the call was already over.
  return { interaction: interactionOf(context, { id: callId }) };
});

rule(method.callSignal, ({ caseId, callId, signal = "" }, context) => {
  const { type, data } = readSignal(signal);
  if (type === "answering") {
    // Uses findCall and not ownCall, because this signal comes before the call has an operator.
    const call = findCall(context, caseId, callId);
    // Anything but an explicit false claims the call. False gives it back and rings again, but
    // only from the user who holds the claim, so a colleague's page cannot undo it.
    if (data !== false) claimCall(context, call);
    else if (call.claimedBy === context.user.id) ringAnew(context, call);
    return {};
  }
  const call = ownCall(context, caseId, callId);
  // Any signal from the operator's page counts as a sign of life and allows another 120 seconds of
  // silence, not just "alive".
  confirmCall(context, call, "operator");
  // The visitor gets the original string, not the parsed object.
  if (type !== "alive") tellVisitor(context, call.visitorId, "call_signal", { call_id: call.id, signal });
  return {};
});

/** Reads a WebRTC signal. "alive" and "answering" are for the gateway only. */
export function readSignal(signal: string): { type?: string; data?: unknown } {
  try {
    // The text "null" is valid JSON, so it becomes an empty object that callers can still
    // destructure.
    return (JSON.parse(signal) ?? {}) as { type?: string };
  } catch {
    throw invalid("O sinal da chamada não é JSON.", "signal");
  }
}

// The channel with the company's telephone line.

export const phoneChannel = (context: Context) =>
  context
    .records(SupportChannelSchema)
    .list({ match: { type: "CHANNEL_PHONE" } })
    .find(isActive);

rule(method.startPhoneCall, async ({ caseId, phone = "", sdp = "" }, context) => {
  const channel = phoneChannel(context);
  if (!channel)
    throw invalid("Nenhuma linha telefônica está conectada. Crie um canal de telefone no atendimento.", "phone");
  demandConnection(context, channel);
  const digits = phoneDigits(phone);
  if (digits.length < 8) throw invalid("Confira o número: faltam algarismos.", "phone");
  // Looks the case up before dialling, so that a problem with it shows before any telephone rings.
  const given = caseId ? getCase(context, caseId) : undefined;
  // A transaction of its own, since the dialling below is awaited. The earlier rings therefore
  // stay cancelled even if dialling fails.
  context.transaction(() => dropOwnRings(context));
  // The id is made before the call exists, because the telephone and the stored call must share
  // it: callOnLine finds the call by it, and endCall uses it to tell the telephone that the call
  // is over.
  const line = newLine();
  const answer = await askTelephone("dial", {
    line,
    number: formatPhone(digits) || digits,
    company: channel.name ?? "",
    sdp,
  });
  // The call is stored only once the telephone has replied, so a failed dial leaves no call or new
  // case behind.
  return context.transaction(() => {
    const { id = "", name = "" } = context.user;
    const visitor = given ? undefined : callerOf(context, digits);
    const known = visitor && openCaseOf(context, { visitorId: visitor.id });
    // The case given by the user comes first, then an open case of the number's contact, then a
    // new one. The contact is missing only when a case was given, so newCase always receives one.
    let item = given ?? known ?? take(context, newCase(context, visitor!, channel), { id, name }, "");
    // A closed case can be called from too, but it is not assigned to anybody by that.
    if (isOpen(item) && !item.operatorId) item = take(context, item, { id, name });
    const call = beginCall(context, item, {
      kind: "phone",
      startedBy: "operator",
      operatorId: id,
      number: digits,
      line,
    });
    return { interaction: interactionOf(context, call), sdp: answer };
  });
});

rule(method.answerPhoneCall, async ({ caseId, callId, sdp = "" }, context) => {
  const ringing = findCall(context, caseId, callId);
  if (ringing.kind !== "phone") throw invalid("Esta não é uma ligação telefônica.", "callId");
  // Accept the call first, so that no colleague can accept it while the telephone connects.
  const call = acceptAsOperator(context, ringing);
  try {
    return { sdp: await askTelephone("answered", { line: call.line, sdp }), interaction: interactionOf(context, call) };
  } catch (error) {
    // The call is already accepted and cannot ring again, so a failed connection ends it for both
    // sides before the error reaches the operator.
    endCall(context, call, "ENDED");
    throw error;
  }
});

rule(method.logPhoneCall, ({ caseId, phone = "", app = "PHONE_CALL_APP_UNSPECIFIED" }, context) => {
  const digits = phoneDigits(phone);
  if (digits.length < 8) throw invalid("Confira o número: faltam algarismos.", "phone");
  const { id = "" } = context.user;
  // A logged call happened elsewhere, so it gets only a line in the conversation: no call state,
  // alarms or ringing. The app is named without its enum prefix, and left out if unspecified.
  const said = facts(
    { kind: "phone", startedBy: "operator", operatorId: id },
    {
      call_status: "LOGGED",
      call_number: digits,
      ...(app !== "PHONE_CALL_APP_UNSPECIFIED" && { call_app: app.replace("PHONE_CALL_APP_", "") }),
    },
  );
  return { interaction: addCallLine(context, getCase(context, caseId), said) };
});
