import type { ApprovalJson, DecisionChannelJson } from "#schema/approval/approval_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { toNumber } from "@/core/format/numbers";
import { formatCountdown, toEpochMillis } from "./durations";

export type Situation = "pending" | "granted" | "refused" | "expired";

const STATUS: Record<string, Situation> = {
  STATUS_PENDING: "pending",
  STATUS_GRANTED: "granted",
  STATUS_REFUSED: "refused",
};

export const situationCaptions: Record<Situation, string> = {
  pending: "Aguardando",
  granted: "Liberada",
  refused: "Recusada",
  expired: "Vencida",
};

const channelCaptions: Partial<Record<DecisionChannelJson, string>> = {
  DECISION_CHANNEL_SYSTEM: "pelo sistema",
  DECISION_CHANNEL_APP: "pelo aplicativo",
  DECISION_CHANNEL_EMAIL: "por e-mail",
  DECISION_CHANNEL_WHATSAPP: "pelo WhatsApp",
};

const isOver = ({ expiresAt }: ApprovalJson, now: number) => (toEpochMillis(expiresAt) ?? Infinity) <= now;

/** Where a request stands now; nothing for a state that this client does not know. */
export function situationOf(request: ApprovalJson, now: number): Situation | undefined {
  const situation = STATUS[request.status ?? "STATUS_PENDING"];
  return situation === "pending" && isOver(request, now) ? "expired" : situation;
}

export const mayDecide = (request: ApprovalJson, now: number): boolean =>
  Boolean(request.id && request.mayDecide) && situationOf(request, now) === "pending";

/** Milliseconds until a pending request runs out. */
export const timeLeft = (request: ApprovalJson, now: number): number | null => {
  const end = toEpochMillis(request.expiresAt);
  return end !== null && situationOf(request, now) === "pending" ? end - now : null;
};

const display = (date?: string) => formatDatetime(date, "DD/MM/YYYY HH:mm");

export interface Validity {
  label: string;
  date: string;
  left: string | null;
}

export function validityOf(request: ApprovalJson, now: number): Validity | undefined {
  if (!request.expiresAt) return undefined;
  const [running, over] =
    situationOf(request, now) === "granted" ? ["Vale até", "Valeu até"] : ["Vence em", "Venceu em"];
  const left = timeLeft(request, now);
  return {
    label: isOver(request, now) ? over : running,
    date: display(request.expiresAt),
    left: left === null ? null : formatCountdown(left),
  };
}

interface Headline {
  title: string;
  text: string;
}

export function headlineOf(request: ApprovalJson, now: number): Headline {
  const { approverName, decidedAt, decisionChannel } = request;
  const decision = [approverName, display(decidedAt), decisionChannel && channelCaptions[decisionChannel]]
    .filter(Boolean)
    .join(" · ");
  switch (situationOf(request, now)) {
    case "granted":
      return { title: "Liberação concedida", text: decision };
    case "refused":
      return { title: "Liberação recusada", text: decision };
    case "expired":
      return { title: "Solicitação vencida", text: "O prazo passou sem decisão" };
    default:
      return { title: "Aguardando decisão", text: "Nenhum usuário decidiu ainda" };
  }
}

const percent = (value: number) => value.toLocaleString("pt-BR", { maximumFractionDigits: 2 });

export interface PercentageBar {
  asked: string;
  limit: string;
  excess: string;
  /** Shares of the bar's width, from 0 to 1. */
  allowedShare: number;
  excessShare: number;
}

/** The requested percentage beside the user's own limit, if the request is about one. */
export function percentageOf({ scope }: ApprovalJson): PercentageBar | undefined {
  const [asked, limit] = [toNumber(scope?.percentual), toNumber(scope?.limite)];
  if (!asked || !limit) return undefined;
  const whole = Math.max(asked, limit);
  const excess = Math.max(asked - limit, 0);
  return {
    asked: `${percent(asked)}%`,
    limit: `${percent(limit)}%`,
    excess: excess ? `Excede o limite em ${percent(excess)} p.p.` : "",
    allowedShare: limit / whole,
    excessShare: excess / whole,
  };
}

/** The page of the record; an address that would leave the system is none. */
export const routeOf = ({ recordRoute }: ApprovalJson): string | undefined =>
  recordRoute && /^\/(?![/\\])/.test(recordRoute) ? recordRoute : undefined;

export const hasRecord = (request: ApprovalJson): boolean =>
  Boolean(request.recordRoute || request.recordFields?.length || request.recordTable?.rows?.length);
