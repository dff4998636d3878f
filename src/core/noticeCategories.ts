/** What notices are about, for client and gateway: each category with its look. */
export interface NoticeCategory {
  label: string;
  icon: string;
  /** A CSS variable of the theme. */
  color: string;
}

const table = {
  vendas: { label: "Vendas", icon: "ri-shopping-bag-3-line", color: "var(--success)" },
  financeiro: { label: "Financeiro", icon: "ri-money-dollar-circle-line", color: "var(--info)" },
  estoque: { label: "Estoque", icon: "ri-archive-2-line", color: "var(--warning)" },
  fiscal: { label: "Fiscal", icon: "ri-file-text-line", color: "var(--danger)" },
  atendimento: { label: "Atendimento", icon: "ri-chat-smile-2-line", color: "var(--info)" },
  crm: { label: "CRM", icon: "ri-user-heart-line", color: "var(--accent)" },
  marketing: { label: "Marketing", icon: "ri-mail-send-line", color: "var(--pending)" },
  portal: { label: "Portal do cliente", icon: "ri-user-shared-line", color: "var(--accent)" },
  contabilidade: { label: "Contabilidade", icon: "ri-calculator-line", color: "var(--info)" },
  relatorios: { label: "Relatórios", icon: "ri-bar-chart-2-line", color: "var(--success)" },
  comunicado: { label: "Comunicados", icon: "ri-megaphone-line", color: "var(--accent)" },
  sistema: { label: "Sistema", icon: "ri-settings-3-line", color: "var(--text-muted)" },
} satisfies Record<string, NoticeCategory>;

export type NoticeCategoryKey = keyof typeof table;
export const noticeCategories: Readonly<Record<string, NoticeCategory | undefined>> = table;

const keysByLabel = new Map(Object.entries(table).map(([key, { label }]) => [label, key]));

/** The category of a stored notice. Older notices hold the label instead of the key. */
export const noticeCategoryKey = (stored = ""): string => keysByLabel.get(stored) ?? stored;
