/** How the review of a reseller's brand shows. */
import type { WhiteLabelStatusJson } from "#schema/org/white_label_pb.js";

type Shown = Partial<Record<WhiteLabelStatusJson, { text: string; stateClass: string; icon: string }>>;

const badges: Shown = {
  WHITE_LABEL_STATUS_PENDING_APPROVAL: {
    text: "Pendente de aprovação",
    stateClass: "wl-badge--pending",
    icon: "ri-time-line",
  },
  WHITE_LABEL_STATUS_ACTIVE: { text: "Ativo", stateClass: "wl-badge--ok", icon: "ri-checkbox-circle-line" },
  WHITE_LABEL_STATUS_REJECTED: { text: "Rejeitado", stateClass: "wl-badge--bad", icon: "ri-close-circle-line" },
  WHITE_LABEL_STATUS_SUSPENDED: { text: "Suspenso", stateClass: "wl-badge--warn", icon: "ri-pause-circle-line" },
  WHITE_LABEL_STATUS_INACTIVE: { text: "Inativo", stateClass: "wl-badge--muted", icon: "ri-circle-line" },
};
const notConfigured = { text: "Não configurado", stateClass: "wl-badge--muted", icon: "ri-circle-line" };

export const whiteLabelBadge = (status: string) => badges[status as WhiteLabelStatusJson] ?? notConfigured;

interface ReviewAlert {
  stateClass: string;
  icon: string;
  title: string;
  note?: string;
  action?: string;
}

const good = "whitelabel-card__review--ok";
const bad = "whitelabel-card__review--bad";

/** What the reseller should know of the last decision; nothing when there is none. */
export function whiteLabelReviewAlert({
  status = "",
  reviewNote: note = "",
  activeSystemName = "",
}): ReviewAlert | undefined {
  switch (status) {
    case "WHITE_LABEL_STATUS_PENDING_APPROVAL":
      if (!activeSystemName) return undefined;
      return {
        stateClass: good,
        icon: "ri-time-line",
        title: `Sua marca “${activeSystemName}” continua ativa`,
        action: "Esta edição está em revisão pela Tavensa; suas empresas seguem com a marca atual até a aprovação.",
      };
    case "WHITE_LABEL_STATUS_ACTIVE":
      return { stateClass: good, icon: "ri-checkbox-circle-line", title: "Marca aprovada e ativa nas suas empresas." };
    case "WHITE_LABEL_STATUS_REJECTED":
      return {
        stateClass: bad,
        icon: "ri-close-circle-line",
        title: "Solicitação rejeitada pela Tavensa",
        note,
        action: "Ajuste os pontos indicados e clique em “Enviar para aprovação” para uma nova avaliação.",
      };
    case "WHITE_LABEL_STATUS_SUSPENDED":
      return {
        stateClass: bad,
        icon: "ri-pause-circle-line",
        title: "Marca suspensa pela Tavensa",
        note,
        action: "Suas empresas voltaram à marca padrão. Ajuste o necessário e reenvie para aprovação para reativar.",
      };
    default:
      return undefined;
  }
}
