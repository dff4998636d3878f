/** A case as the screens hold it: its states as numbers, and every member there, so that a newer one clears what is gone. */
import type { CaseAiSuggestionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { channelNumber } from "./channelKinds";
import { priorityNumber, statuses, statusNumber } from "./states";

/**
 * Members taken out of the server's type, because CaseRow declares them anew; a type that extends
 * another could not turn their names into numbers otherwise.
 */
type Coded = "status" | "channelOrigin" | "lastMessageChannel" | "priority" | "aiSuggestion";

export interface CaseRow extends Omit<CaseJson, Coded> {
  id: string;
  status: number;
  /**
   * 0 where the server names no channel or an unknown one, by way of channelNumber.
   */
  channelOrigin: number;
  lastMessageChannel: number;
  priority: number;
  /**
   * Worked out from `status` in toRow and not kept in step afterwards: whoever changes the status
   * of a row must renew this with statusLabel.
   */
  statusLabel: string;
  avatarUrl: string;
  updatedAtFormatted: string;
  /** Other open cases of the contact. */
  sameContactCount: number;
  aiSuggestion?: CaseAiSuggestionJson;
  // From the visitor, once his record has loaded.
  company?: string;
  description?: string;
  personName?: string;
  city?: string;
  region?: string;
  country?: string;
  ip?: string;
  currentPage?: string;
  currentPageTitle?: string;
  visitorBlocked?: boolean;
  visitorSkipTriageAndCsat?: boolean;
}

/** Default values of a case, which the server leaves out. */
const silent = {
  visitorId: "",
  visitorName: "",
  visitorEmail: "",
  visitorCompany: "",
  visitorPhone: "",
  personId: "",
  operatorId: "",
  operatorName: "",
  departmentId: "",
  departmentName: "",
  customFields: {},
  tags: [] as string[],
  unreadCount: 0,
  interactionCount: 0,
  lastMessagePreview: "",
  lastMessageInteractionId: "",
  lastMessageDeliveryStatus: "",
  widgetConfigId: "",
  botActive: false,
  triageMode: false,
  botAgentId: "",
  botAgentName: "",
  mergedIntoCaseId: "",
  participantIds: [] as string[],
  integrationId: "",
  channelId: "",
  title: "",
  csatRating: 0,
  csatComment: "",
  ringOperatorId: "",
  pendingOperatorId: "",
  pendingDepartmentId: "",
  transferredById: "",
  transferredByName: "",
  transferReason: "",
  spam: false,
  suspect: false,
  suspectReason: "",
  number: "0",
  joinedOperators: [],
  rescuing: false,
  linkedCases: [],
  dismissedSuggestionIds: [] as string[],
  aiSuggestionOff: false,
  protocol: "",
  reopenCount: 0,
  visitorEmailVerified: false,
  visitorAvatarUrl: "",
  resolutionNote: "",
  closeReason: "",
  ringExpiresAt: undefined,
  firstResponseAt: undefined,
  waitingSince: undefined,
  resolvedAt: undefined,
  closedAt: undefined,
  lastActivityAt: undefined,
  lastVisitorMessageAt: undefined,
  lastAnswerAt: undefined,
} satisfies CaseJson;

/**
 * Gives "" for a number that is not among the known statuses.
 */
export const statusLabel = (status: number): string => statuses.find(({ value }) => value === status)?.text ?? "";

/**
 * The order of the spreads matters: defaults first, then what the server sent, then the converted
 * members, which would otherwise be overwritten by their names. A case that arrives without
 * `operatorId` gets "", so laying its row over an older one removes the former operator. The copy
 * is shallow: rows without tags share the one empty array in `silent`, so replace such lists
 * instead of changing them in place.
 */
export function toRow(item: CaseJson, sameContactCount = 0): CaseRow {
  // Converted once, so that the number and its label come from the same value.
  const status = statusNumber(item.status);
  return {
    ...silent,
    ...item,
    id: item.id ?? "",
    status,
    channelOrigin: channelNumber(item.channelOrigin),
    lastMessageChannel: channelNumber(item.lastMessageChannel),
    priority: priorityNumber(item.priority),
    statusLabel: statusLabel(status),
    avatarUrl: item.visitorAvatarUrl ?? "",
    updatedAtFormatted: item.updatedAt ? formatDatetime(item.updatedAt, "DD/MM/YYYY HH:mm") : "",
    sameContactCount,
  };
}

/** "#4821"; a case without a number has none. */
export const caseLabel = ({ number }: Pick<CaseJson, "number">): string =>
  Number(number) ? `#${BigInt(number!)}` : "";
