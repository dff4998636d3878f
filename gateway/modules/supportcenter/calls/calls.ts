/**
 * Calls that ring or are in progress. Each has a line in its conversation with the result; the state here ends with the call. A side that sends
 * no sign of life has left, which ends the call.
 */
import { randomUUID } from "node:crypto";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { IceServerJson } from "#schema/supportcenter/case/calls_pb.js";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { durationText } from "../../../../src/modules/supportcenter/shared/callLength.ts";
import { shortName } from "../../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { guestsOn, publishToGuest } from "../../../core/realtime.ts";
import { clearAlarm, defineAlarm, setAlarm } from "../alarms.ts";
import {
  addMessage,
  casesOf,
  changeCase,
  changeMessage,
  findCase,
  getCase,
  getMessage,
  hasAsked,
  isOpen,
  messagesOf,
  now,
} from "../cases.ts";
import { isWithinHours } from "../config.ts";
import { tellOperator } from "../events.ts";
import { consoles, isAvailable } from "../presence.ts";
import { tellAbsent } from "../inbound.ts";
import { activeOperators, join, leaveUntaken, take } from "../routing.ts";
import { VISITOR } from "../shared/customerView.ts";

const KIND = "supportcenter.Call";
export const RING_SECONDS = 45;
/**
 * Heartbeat timeouts in milliseconds. A page sends the first one at once, then one every 20 seconds; browsers slow down hidden pages to one a
 * minute.
 */
const FIRST_SIGN = 15_000;
const NEXT_SIGN = 120_000;
/** How often to check for closed pages. Two checks in a row must fail, so that a short loss of the connection ends no call. */
const LOOK_EVERY = 12_000;

/** How long a telephone call waits until the operator who accepted it has opened his microphone. */
const CLAIM = 15_000;

export type Side = "operator" | "visitor";

export interface Call {
  id: string;
  caseId: string;
  visitorId: string;
  kind: "audio" | "video" | "phone";
  startedBy: Side;
  /** The operator who started or accepted the call. */
  operatorId: string;
  isAccepted: boolean;
  /** The operators for whom the call rings. */
  rung: string[];
  /** The operator who has accepted a telephone call, but whose microphone is not open yet. */
  claimedBy?: string;
  /** The id of the telephone at the other end. */
  line: string;
}

type CallStatus = "ENDED" | "MISSED" | "DECLINED" | "CANCELLED" | "BUSY";

export const callsOf = ({ store, orgId }: Context): Call[] =>
  store.list(KIND, orgId).map(({ data }) => data as unknown as Call);
const keep = ({ store, orgId }: Context, call: Call) =>
  store.put(KIND, orgId, { id: call.id, data: { ...call } as unknown as JsonObject });
const callById = ({ store, orgId }: Context, id: string): Call | undefined =>
  store.get(KIND, orgId, id)?.data as Call | undefined;
export const callOnLine = (context: Context, line: string): Call | undefined =>
  callsOf(context).find((call) => call.line === line);

export function findCall(context: Context, caseId = "", callId = ""): Call {
  const call = callById(context, callId);
  if (!call || getCase(context, call.caseId).id !== getCase(context, caseId).id)
    throw notFound("Esta chamada já terminou.");
  return call;
}

export const interactionOf = (context: Context, { id }: { id: string }): CaseInteractionJson =>
  messagesOf(context).get(id);

/** No STUN or TURN servers: the browsers run on this machine and connect directly. */
export const iceServers: IceServerJson[] = [];

const visitorsChannel = ({ orgId }: Context) => channelAddress("supportcenter-visitors-presence", { org: orgId });
/** Whether the visitor has a page of the company's sites open; replaced in tests. */
export const sites = {
  has: (context: Context, visitorId: string): boolean =>
    guestsOn(visitorsChannel(context)).some(({ user }) => user === visitorId),
};
export const isOnSite = (context: Context, visitorId: string): boolean => sites.has(context, visitorId);

/** Sends an event to the site's chat, in every page that the visitor has open. */
export function tellVisitor(context: Context, visitorId: string, event: string, data: object): void {
  if (visitorId) context.afterwards(() => publishToGuest(visitorsChannel(context), visitorId, event, data));
}

/** Tells the telephone when its call is accepted or ends. */
export const telephones: { tell: (line: string, event: string, data?: object) => void } = { tell: () => undefined };

export const facts = (
  call: Pick<Call, "kind" | "startedBy" | "operatorId">,
  more: Record<string, string> = {},
): Record<string, string> => ({
  signal: "true",
  call_kind: call.kind,
  call_started_by: call.startedBy,
  ...(call.operatorId && { call_operator_id: call.operatorId }),
  ...more,
});

export function addCallLine(
  context: Context,
  item: CaseJson,
  channelMetadata: Record<string, string>,
): CaseInteractionJson {
  return addMessage(context, item, {
    authorType: "CASE_AUTHOR_TYPE_SYSTEM",
    authorName: "Sistema",
    isSystem: true,
    isInternal: true,
    channel: item.channelOrigin,
    channelMetadata,
  }).message;
}

interface Beginning {
  kind: Call["kind"];
  startedBy: Side;
  /** Without it, the contact of the case. */
  visitorId?: string;
  operatorId?: string;
  number?: string;
  line?: string;
  rung?: string[];
}

export function beginCall(
  context: Context,
  item: CaseJson,
  { kind, startedBy, visitorId = item.visitorId ?? "", operatorId = "", number = "", line = "", rung = [] }: Beginning,
): Call {
  return context.transaction(() => {
    const { id = "" } = addCallLine(
      context,
      item,
      facts(
        { kind, startedBy, operatorId },
        {
          call_status: "RINGING",
          ...(number && { call_number: number }),
          ...(visitorId !== item.visitorId && { [VISITOR]: visitorId }),
        },
      ),
    );
    const call: Call = {
      id,
      caseId: item.id!,
      visitorId,
      kind,
      startedBy,
      operatorId,
      isAccepted: false,
      rung,
      line,
    };
    keep(context, call);
    limitRing(context, id);
    lookAfterCall(context, id, 0);
    if (kind !== "phone" || startedBy === "operator") expectSign(context, call, startedBy, FIRST_SIGN);
    return call;
  });
}

const limitRing = (context: Context, id: string) =>
  setAlarm(context, "call-ring", id, Date.now() + (RING_SECONDS + 2) * 1000, { id });
const lookAfterCall = (context: Context, id: string, misses: number) =>
  setAlarm(context, "call-look", id, Date.now() + LOOK_EVERY, { id, misses });

defineAlarm("call-look", (context, data) => {
  const { id, misses } = data as { id: string; misses: number };
  const call = callById(context, id);
  if (!call) return;
  const isOperatorHere = !call.operatorId || consoles.isOpen(context.orgId, call.operatorId);
  const isVisitorHere = call.kind === "phone" || isOnSite(context, call.visitorId);
  if (isOperatorHere && isVisitorHere) lookAfterCall(context, id, 0);
  else if (misses) endCall(context, call, statusAtEnd(call));
  else lookAfterCall(context, id, 1);
});

const expectSign = (context: Context, { id }: Call, side: Side, after: number) =>
  setAlarm(context, "call-sign", `${id} ${side}`, Date.now() + after, { id });

/** Records the heartbeat of one side's page. */
export const confirmCall = (context: Context, call: Call, side: Side): void =>
  expectSign(context, call, side, NEXT_SIGN);

/** The operators who are in a call. */
const talking = (context: Context): Set<string> =>
  new Set(
    callsOf(context)
      .filter(({ isAccepted, startedBy }) => isAccepted || startedBy === "operator")
      .map(({ operatorId }) => operatorId),
  );

/** The operators for whom an incoming call rings: the one who has the conversation, else all available ones. */
function ringFor(context: Context, item: CaseJson): string[] {
  const busy = talking(context);
  const isFree = (userId = "") => userId !== "" && !busy.has(userId) && isAvailable(context, userId);
  if (isFree(item.operatorId)) return [item.operatorId!];
  return isWithinHours(context)
    ? activeOperators(context)
        .map(({ userId = "" }) => userId)
        .filter(isFree)
    : [];
}

/** Receives a customer's call. It is missed at once if nobody is available. */
export function receiveCall(
  context: Context,
  item: CaseJson,
  beginning: Omit<Beginning, "startedBy" | "rung">,
): Call | undefined {
  const rung = ringFor(context, item);
  const call = beginCall(context, item, { ...beginning, startedBy: "visitor", rung });
  if (!rung.length) {
    endCall(context, call, "MISSED");
    return undefined;
  }
  tellRing(context, call);
  return call;
}

function tellRing(context: Context, call: Call, userIds = call.rung): void {
  const number = messagesOf(context).find(call.id)?.channelMetadata?.call_number ?? "";
  const name = casesOf(context).find(call.caseId)?.visitorName ?? "";
  const ring = {
    call_id: call.id,
    case_id: call.caseId,
    kind: call.kind,
    visitor_name: name,
    number,
    ring_timeout_seconds: RING_SECONDS,
  };
  for (const userId of userIds) tellOperator(context, userId, "call_ring", ring);
}

/** Rings the next waiting call at consoles that are free, or open, again: a console rings for one call at a time. */
export function ringNext(context: Context, userIds: readonly string[]): void {
  const waiting = callsOf(context).filter(
    ({ isAccepted, claimedBy, startedBy }) => !isAccepted && !claimedBy && startedBy === "visitor",
  );
  if (!waiting.length) return;
  // Whoever talks in one window is not called in another.
  const busy = talking(context);
  for (const userId of userIds) {
    const next = !busy.has(userId) && waiting.find(({ rung }) => rung.includes(userId));
    if (next) tellRing(context, next, [userId]);
  }
}

/** Stops the ring at the other consoles, and tells them who accepted the call. */
function tellTaken(context: Context, call: Call): void {
  const { id = "", name = "" } = context.user;
  for (const userId of call.rung)
    tellOperator(context, userId, "call_ended", {
      call_id: call.id,
      case_id: call.caseId,
      reason: "answered",
      by: shortName(name),
      operator_id: id,
    });
  ringNext(
    context,
    call.rung.filter((userId) => userId !== id),
  );
}

function refuseTaken(context: Context, { isAccepted, operatorId, claimedBy }: Call): void {
  const taker = isAccepted ? operatorId : claimedBy;
  if (!taker || (taker === context.user.id && !isAccepted)) return;
  throw invalid(
    taker === context.user.id
      ? "Você já atendeu esta chamada em outra janela."
      : `${context.users.find(taker)?.name ?? "Outra pessoa"} já atendeu esta chamada.`,
    "callId",
  );
}

/** An operator has accepted the call. Until his microphone is open it rings on for the customer, but not for colleagues. */
export function claimCall(context: Context, call: Call): void {
  const { id = "" } = context.user;
  if (call.isAccepted && call.operatorId === id) return;
  refuseTaken(context, call);
  if (call.claimedBy || call.startedBy === "operator") return;
  context.transaction(() => {
    keep(context, { ...call, claimedBy: id });
    clearAlarm(context, "call-ring", call.id);
    setAlarm(context, "call-claim", call.id, Date.now() + CLAIM, { id: call.id });
    tellTaken(context, call);
  });
}

/** Rings again for everybody because the operator could not take the call, such as without a microphone. He may plug it in. */
export function ringAnew(context: Context, call: Call): void {
  if (call.isAccepted || !call.claimedBy) return;
  context.transaction(() => {
    const free = { ...call, claimedBy: "" };
    keep(context, free);
    clearAlarm(context, "call-claim", call.id);
    limitRing(context, call.id);
    tellRing(context, free);
  });
}

/** An operator declines the call; it rings on for the others. */
export function declineCall(context: Context, call: Call): void {
  const { id = "" } = context.user;
  if (call.isAccepted || !call.rung.includes(id)) return;
  const left = { ...call, rung: call.rung.filter((userId) => userId !== id) };
  if (!left.rung.length) return endCall(context, call, "DECLINED");
  keep(context, left);
  if (call.claimedBy === id) ringAnew(context, left);
  ringNext(context, [id]);
}

defineAlarm("call-claim", (context, { id }) => {
  const call = callById(context, String(id));
  if (call) ringAnew(context, call);
});

/** The first operator who accepts has the call, and joins its conversation. */
export function acceptAsOperator(context: Context, call: Call): Call {
  return context.transaction(() => {
    const { id = "", name = "" } = context.user;
    refuseTaken(context, call);
    if (call.startedBy === "operator") throw invalid("Esta chamada é da equipe: quem atende é o cliente.", "callId");
    const item = getCase(context, call.caseId);
    if (!item.operatorId) take(context, item, { id, name });
    else if (!item.participantIds?.includes(id)) join(context, item, { id, name });
    const accepted = accept(context, { ...call, operatorId: id });
    expectSign(context, accepted, "operator", FIRST_SIGN);
    if (!call.claimedBy) tellTaken(context, call);
    tellVisitor(context, call.visitorId, "call_accepted", { call_id: call.id, operator_name: name });
    return accepted;
  });
}

export function accept(context: Context, call: Call): Call {
  const accepted = { ...call, isAccepted: true };
  keep(context, accepted);
  for (const name of ["call-ring", "call-claim"]) clearAlarm(context, name, call.id);
  changeFacts(context, call, { call_status: "ACCEPTED", call_answered_at: now(), call_operator_id: call.operatorId });
  return accepted;
}

function changeFacts(context: Context, { id, caseId }: Call, changes: Record<string, string>): CaseInteractionJson {
  const message = getMessage(context, messagesOf(context).find(id)?.caseId ?? caseId, id);
  return changeMessage(context, message, { channelMetadata: { ...message.channelMetadata, ...changes } });
}

/** Ends the call on both sides, in whatever state it is. Ending it twice changes nothing. */
export function endCall(context: Context, call: Call, status: CallStatus): void {
  if (!callById(context, call.id)) return;
  context.transaction(() => {
    context.store.remove(KIND, context.orgId, call.id);
    for (const name of ["call-ring", "call-claim", "call-look"]) clearAlarm(context, name, call.id);
    for (const side of ["operator", "visitor"]) clearAlarm(context, "call-sign", `${call.id} ${side}`);
    const answered = messagesOf(context).find(call.id)?.channelMetadata?.call_answered_at;
    const seconds = answered ? Math.round((Date.now() - Date.parse(answered)) / 1000) : 0;
    changeFacts(context, call, {
      call_status: status,
      call_ended_at: now(),
      ...(seconds && { call_duration_seconds: String(seconds) }),
    });
    const told = { call_id: call.id, case_id: call.caseId, status };
    const listeners = [...new Set([call.operatorId, ...(call.isAccepted ? [] : call.rung)])].filter(Boolean);
    for (const userId of listeners) tellOperator(context, userId, "call_ended", told);
    ringNext(context, listeners);
    tellVisitor(context, call.visitorId, "call_ended", told);
    if (call.line) telephones.tell(call.line, "over", { status });
    if (call.isAccepted) noteTalk(context, call, seconds);
    else if (call.startedBy === "visitor") noteMissed(context, call);
  });
}

const names = { audio: "Chamada de áudio", video: "Chamada de vídeo", phone: "Ligação" };

/** Records a finished call as an answer to the customer. */
function noteTalk(context: Context, call: Call, seconds: number): void {
  const item = findCase(context, call.caseId);
  if (!item) return;
  const at = now();
  const begun = new Date(Date.parse(at) - seconds * 1000).toISOString();
  const preview = `${names[call.kind]} (${durationText(seconds)})`;
  changeCase(context, item.id!, {
    lastActivityAt: at,
    lastAnswerAt: at,
    firstResponseAt: item.firstResponseAt ?? (call.startedBy === "visitor" || hasAsked(item) ? begun : item.createdAt),
    waitingSince: undefined,
    unreadCount: 0,
    rescuing: false,
    autoRepliedAt: undefined,
    lastMessagePreview: preview,
    lastMessageInteractionId: call.id,
  });
}

/** Records a missed call as a message that waits for an answer. */
function noteMissed(context: Context, call: Call): void {
  const item = findCase(context, call.caseId);
  if (!item) return;
  const at = now();
  const preview = `${names[call.kind]} não atendida`;
  const missed = changeCase(context, item.id!, {
    // Reopen the case if it was closed while the call rang.
    ...(!isOpen(item) && {
      status: item.operatorId ? "CASE_STATUS_IN_SERVICE" : "CASE_STATUS_WAITING",
      resolvedAt: undefined,
      closedAt: undefined,
      csatAskedAt: undefined,
    }),
    lastActivityAt: at,
    waitingSince: item.waitingSince ?? at,
    unreadCount: (item.unreadCount ?? 0) + 1,
    lastMessagePreview: preview,
    lastMessageInteractionId: call.id,
  });
  if (missed.operatorId) tellAbsent(context, missed);
  else leaveUntaken(context, missed.id!, call.rung);
}

export const statusAtEnd = ({ isAccepted }: Call, reason = ""): CallStatus =>
  isAccepted ? "ENDED" : reason === "no_answer" ? "MISSED" : "CANCELLED";

defineAlarm("call-ring", (context, { id }) => {
  const call = callById(context, String(id));
  if (call && !call.isAccepted) endCall(context, call, "MISSED");
});

defineAlarm("call-sign", (context, { id }) => {
  const call = callById(context, String(id));
  if (call) endCall(context, call, statusAtEnd(call));
});

export const newLine = (): string => randomUUID();
