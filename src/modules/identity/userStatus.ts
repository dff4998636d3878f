/*
 * Turns a user's status code into what people read: label, explanation, icon and colour, a badge
 * as HTML, and the wording for a change of status. Two constant tables keyed by the code hold the
 * texts, and both lookups fall back on a general entry, so an unknown code yields an object and
 * not undefined.
 */
import type { UserStatusJson } from "#schema/user/user_pb.js";
import { type BadgeKind, escapeHtml } from "@/core/format/html";

interface UserStatusInfo {
  label: string;
  description: string;
  icon: string;
  /**
   * Ends up in a CSS class name and, for the dot, in the name of a CSS variable, so a new kind
   * needs both in the styles.
   */
  kind: BadgeKind;
}

const statuses: Partial<Record<UserStatusJson, UserStatusInfo>> = {
  USER_STATUS_ACTIVE: {
    label: "ATIVO",
    description: "Usuário está ativo e pode acessar o sistema normalmente",
    icon: "ri-checkbox-circle-line",
    kind: "success",
  },
  USER_STATUS_INACTIVE: {
    label: "INATIVO",
    description: "Usuário temporariamente desativado",
    icon: "ri-close-circle-line",
    kind: "danger",
  },
  USER_STATUS_BLOCKED: {
    label: "BLOQUEADO",
    description: "Usuário bloqueado por violação de regras",
    icon: "ri-forbid-line",
    kind: "danger",
  },
  USER_STATUS_PENDING: {
    label: "PENDENTE",
    description: "Aguardando confirmação do convite",
    icon: "ri-time-line",
    kind: "warning",
  },
};

/** What a user's status in a company means. One that we do not know shows as it comes. */
export const userStatusInfo = (status: string): UserStatusInfo =>
  statuses[status as UserStatusJson] ?? {
    label: status,
    description: "Desconhecido",
    icon: "ri-question-line",
    kind: "default",
  };

/** The status as a pill with its icon, or as a coloured dot alone. */
export function userStatusBadgeHtml(status: string, onlyDot = false): string {
  const { label, description, icon, kind } = userStatusInfo(status);
  if (onlyDot) {
    // "danger" gives `var(--danger)`; "default" takes the muted text colour instead of a variable
    // of its own name.
    const color = kind === "default" ? "var(--text-muted)" : `var(--${kind})`;
    const style = `display:inline-block;width:20px;height:20px;border-radius:50%;background:${color}`;
    // The dot shows no words, so its tooltip carries the label as well as the description.
    return `<span style="${style}" title="${escapeHtml(`${label}: ${description}`)}"></span>`;
  }
  const mark = `<i class="${icon}" aria-hidden="true"></i>`;
  // An unknown status becomes its own label, so the label is escaped. Icon and kind come only from
  // the constants above and go in as they are.
  return `<span class="status-badge status-badge--${kind}" title="${escapeHtml(description)}">${mark}${escapeHtml(label)}</span>`;
}

interface StatusChange {
  verb: string;
  question: string;
}

/**
 * Pending has no entry: statusChange answers it with "Alterar status" and an empty question, which
 * a caller must be ready for.
 */
const changes: Partial<Record<UserStatusJson, StatusChange>> = {
  USER_STATUS_ACTIVE: {
    verb: "Ativar",
    question: "Tem certeza que deseja ativar este usuário? O usuário poderá acessar o sistema normalmente.",
  },
  USER_STATUS_INACTIVE: {
    verb: "Inativar",
    question: "Tem certeza que deseja inativar este usuário? O usuário não poderá acessar o sistema até ser reativado.",
  },
  USER_STATUS_BLOCKED: {
    verb: "Bloquear",
    question:
      "Tem certeza que deseja bloquear este usuário? O bloqueio é usado para violações de regras ou problemas de segurança " +
      "e requer intervenção administrativa para desbloquear.",
  },
};

export const statusChange = (status: string): StatusChange =>
  changes[status as UserStatusJson] ?? { verb: "Alterar status", question: "" };
