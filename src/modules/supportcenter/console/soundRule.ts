/** Which new messages are heard. */
import type { ChatMessage } from "../shared/chatMessage";

const SILENCE_MS = 2000;

export interface SoundContext {
  caseId: string;
  userId: string;
  /** Who has the case, and who joined it. */
  operatorId: string;
  joinedOperatorIds: readonly string[];
  withAi: boolean;
  alertTeamOnAiCases: boolean;
  openCaseId: string;
  inView: boolean;
  /** Messages that were considered already; this one joins them. */
  seen: Set<string>;
  lastSound: number;
  now: number;
  minimumSilence?: number;
}

export function shouldSound(message: ChatMessage | undefined, context: SoundContext): boolean {
  const { caseId, userId, operatorId, joinedOperatorIds, seen } = context;
  if (!message || message.isBot || message.signal || (message.isSystem && !message.isNote)) return false;
  // A note needs a sender other than the user; anything else must come from the visitor.
  if (message.isNote ? !message.senderId || message.senderId === userId : message.senderType !== "visitor")
    return false;
  const key = `${caseId} ${message.id}`;
  if (seen.has(key)) return false;
  // Marked before the checks below, so a message they silence stays silent when it comes again.
  seen.add(key);
  if (context.withAi && !context.alertTeamOnAiCases) return false;
  const hasJoined = joinedOperatorIds.includes(userId);
  // With an operator, only he and those who joined hear it. Without one, a visitor's message is
  // heard by everybody, a note only by those who joined.
  if (operatorId ? operatorId !== userId && !hasJoined : message.isNote && !hasJoined) return false;
  if (context.openCaseId === caseId && context.inView) return false;
  // With the default, 1500 ms is too soon and exactly 2000 is enough.
  return context.now - context.lastSound >= (context.minimumSilence ?? SILENCE_MS);
}
