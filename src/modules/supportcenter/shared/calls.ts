/** Calls within conversations, and what the conversation says of them. */
import { formatPhone } from "@/core/format/text";
import { durationText } from "./callLength";

/**
 * Passed on so that users of the call texts can take the length format from here too.
 */
export { durationText };

export type CallKind = "audio" | "video" | "phone";

export interface CallRecord {
  id: string;
  kind: CallKind;
  status: string;
  startedBy: string;
  operatorId: string;
  answeredAt: string;
  endedAt: string;
  durationSeconds: number;
  number: string;
  app: string;
}

interface Names {
  visitorName?: string;
  operatorName?: string;
}

/**
 * Looks for the word anywhere and in any case, so a bare "phone" and a longer name that contains
 * "PHONE" both fit. Whatever names neither phone nor audio, an empty value included, counts as
 * video.
 */
function callKind(value = ""): CallKind {
  const text = value.toLowerCase();
  return text.includes("phone") ? "phone" : text.includes("audio") ? "audio" : "video";
}

export function callFromMetadata(facts: Record<string, string | undefined> | undefined, id: string): CallRecord | null {
  // The status marks a message as a call; without it the other facts are ignored and the caller
  // gets null.
  if (!facts?.call_status) return null;
  // Takes the key without its "call_" prefix and gives "" for a missing fact, so the text members
  // are never undefined.
  const text = (key: string) => facts[`call_${key}`] ?? "";
  return {
    id,
    kind: callKind(text("kind")),
    status: text("status"),
    startedBy: text("started_by"),
    operatorId: text("operator_id"),
    answeredAt: text("answered_at"),
    endedAt: text("ended_at"),
    durationSeconds: Number(text("duration_seconds")) || 0,
    number: text("number"),
    app: text("app"),
  };
}

/**
 * Keyed by the app's name without its "PHONE_CALL_APP_" prefix. An app that is not listed adds
 * nothing to the line, and the space left before it is trimmed.
 */
const apps: Record<string, string> = { WHATSAPP: "pelo WhatsApp", CELL_PHONE: "pelo celular" };

export function phoneCallEventText(call: CallRecord, { visitorName = "", operatorName = "" }: Names = {}): string {
  // Falls back to the number as it came when formatting yields nothing.
  const number = formatPhone(call.number) || call.number;
  // The contact's name goes before the number here, whereas the text for LOGGED puts the number
  // first.
  const other = visitorName || number || "o cliente";
  const byStatus: Record<string, string> = {
    RINGING:
      call.startedBy === "visitor"
        ? `${other} está ligando…`
        : `${operatorName || "A equipe"} está ligando para ${other}…`,
    ACCEPTED: "Ligação em andamento",
    ENDED: `Ligação (${durationText(call.durationSeconds)})`,
    MISSED: "Ligação não atendida",
    DECLINED: "Ligação recusada",
    CANCELLED: "Ligação cancelada",
    BUSY: "Ligação não completada (ocupado)",
    LOGGED: `Ligação para ${number || other} ${apps[call.app.replace(/^PHONE_CALL_APP_/, "")] ?? ""}`.trimEnd(),
  };
  // The status must match a key exactly, in capitals; any other gives the plain word.
  return byStatus[call.status] ?? "Ligação";
}

export function callEventText(call: CallRecord, names: Names = {}): string {
  // Phone calls have texts of their own, with BUSY and LOGGED besides; from here on the call is
  // audio or video.
  if (call.kind === "phone") return phoneCallEventText(call, names);
  const { visitorName, operatorName } = names;
  const name = call.kind === "audio" ? "Chamada de áudio" : "Chamada de vídeo";
  const byStatus: Record<string, string> = {
    RINGING:
      call.startedBy === "visitor"
        ? `${visitorName || "O cliente"} está chamando…`
        : `${operatorName || "A equipe"} está chamando ${visitorName || "o cliente"}…`,
    ACCEPTED: `${name} em andamento`,
    ENDED: `${name} (${durationText(call.durationSeconds)})`,
    MISSED: `${name} não atendida`,
    DECLINED: `${name} recusada`,
    CANCELLED: `${name} cancelada`,
  };
  // A status without a text still names the kind of call, such as "Chamada de áudio".
  return byStatus[call.status] ?? name;
}

interface VideoCallState {
  conversation?: { operatorId?: string; channelOrigin?: number; widgetConfigId?: string } | null;
  widgets?: Record<string, { allowVideoCalls?: boolean }>;
  naConversa?: boolean;
  encerrado?: boolean;
  emChamada?: boolean;
}

export function canStartVideoCall({
  conversation,
  widgets = {},
  naConversa,
  encerrado,
  emChamada,
}: VideoCallState): boolean {
  // An operator must have the case and `naConversa` must be set; a missing `encerrado` or
  // `emChamada` does not stand in the way.
  if (!conversation?.operatorId || encerrado || emChamada || !naConversa) return false;
  const { channelOrigin, widgetConfigId = "" } = conversation;
  // Channel 3 is the web, as in WEB_CHANNEL_TYPE. A case from another channel passes only if it
  // carries the id of a widget.
  if (channelOrigin !== 3 && !widgetConfigId) return false;
  return (
    Boolean(widgets[widgetConfigId]?.allowVideoCalls) ||
    Object.values(widgets).some(({ allowVideoCalls }) => allowVideoCalls)
  );
}
