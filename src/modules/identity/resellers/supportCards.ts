/** How a support access shows to both sides. */
import type { SupportAccessJson } from "#schema/org/support_access_pb.js";
import { formatDatetime } from "@/core/format/dates";

/**
 * Three states have a badge of their own. Any other status, a missing one included, falls to the
 * muted default.
 */
export function accessBadge({ status, answeredAt }: SupportAccessJson): { text: string; stateClass: string } {
  switch (status) {
    case "SUPPORT_ACCESS_STATUS_ACTIVE":
      return { text: "Em andamento", stateClass: "ac__badge--live" };
    case "SUPPORT_ACCESS_STATUS_PENDING":
      return { text: "Aguarda resposta", stateClass: "ac__badge--wait" };
    case "SUPPORT_ACCESS_STATUS_DENIED":
      return { text: "Recusado", stateClass: "ac__badge--bad" };
    default:
      // The same leftover status reads two ways: with an answer time the access was answered and
      // is now over, without one nobody ever replied.
      return { text: answeredAt ? "Encerrado" : "Sem resposta", stateClass: "ac__badge--muted" };
  }
}

const moment = (date?: string) => formatDatetime(date, "DD/MM/YYYY HH:mm");

interface AccessDetail {
  label: string;
  value: string;
  hint?: string;
  isBad?: boolean;
}

/** Who, when, and with whose word. */
export function accessDetails(access: SupportAccessJson): AccessDetail[] {
  const {
    userName = "",
    supportOrgName,
    enteredAt,
    createdAt,
    expiresAt,
    targetUserName,
    waiver,
    status,
    answeredAt,
  } = access;
  const isActive = status === "SUPPORT_ACCESS_STATUS_ACTIVE";
  // The entry time wins over the request time. An access asked for at 10:00 and entered at 10:05
  // shows "Entrou em" with 10:05.
  const when = enteredAt
    ? { label: "Entrou em", value: moment(enteredAt) }
    : { label: "Pediu em", value: moment(createdAt) };
  // A refusal also carries an answer, so the time alone doesn't prove consent. Denied and
  // unanswered requests both keep the label "Pedido a".
  const isGranted = answeredAt && status !== "SUPPORT_ACCESS_STATUS_DENIED";
  return [
    { label: enteredAt ? "Quem entrou" : "Quem pediu", value: userName, hint: supportOrgName },
    { ...when, hint: isActive ? `até ${formatDatetime(expiresAt, "HH:mm")}` : undefined },
    waiver
      ? { label: "Autorização", value: "Entrou sem autorização", isBad: true }
      : { label: isGranted ? "Autorizado por" : "Pedido a", value: targetUserName ?? "" },
  ];
}
