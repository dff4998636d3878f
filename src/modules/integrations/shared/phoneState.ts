/** How a phone with WhatsApp stands to its connection, as both sides tell it. */
import type { WhatsAppWebStatusResponseJson } from "#schema/integrations/integrations_pb.js";

/** How fast bulk messages leave where nobody has said otherwise. */
export const usualPace = { dailySendLimit: 200, sendDelayMinSeconds: 20, sendDelayMaxSeconds: 60 } as const;

/** Somebody has taken this system off the phone's list of devices. */
export const UNLINKED = "o aparelho foi desvinculado no celular";

export type PhoneOutcome = "qr" | "expired" | "refused" | "unlinked" | "none";

/** What an answer means while the phone is not connected, given what the screen waits for. */
export function phoneOutcome(
  {
    qr_code: code,
    last_disconnect_reason: reason,
  }: Pick<WhatsAppWebStatusResponseJson, "qr_code" | "last_disconnect_reason">,
  { hasCode, isReconnecting }: { hasCode: boolean; isReconnecting: boolean },
): PhoneOutcome {
  if (reason === UNLINKED) return "unlinked";
  if (isReconnecting) return reason ? "refused" : "none";
  if (code) return "qr";
  return hasCode ? "expired" : "none";
}
