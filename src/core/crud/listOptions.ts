import type { PopupEntry } from "@/core/kit/PopupMenu.vue";
import type { MenuOption } from "./host";

/** Commands of the options menu that the list runs itself. Any other is the screen's. */
export type ListCommand = "showReport" | "configColumns" | "showAuditHistory" | "showDeletedRecords";

interface ListOptionsSituation {
  /** Options of the screen, which come first. */
  own: readonly MenuOption[];
  hasReports: boolean;
  reportHint?: string;
  hasColumns: boolean;
  /** The records are stored on the server, which has their history too. */
  isStored: boolean;
  isOneSelected: boolean;
}

/** The options menu of a list. */
export function listOptions(situation: ListOptionsSituation, run: (command: string) => void): PopupEntry[] {
  const { own, hasReports, reportHint, hasColumns, isStored, isOneSelected } = situation;
  const entry = (
    text: string,
    iconClass: string,
    command: ListCommand,
    more: Partial<PopupEntry> = {},
  ): PopupEntry => ({
    text,
    iconClass,
    ...more,
    action: () => run(command),
  });
  const standard = [
    hasReports && entry("Relatórios", "ri-file-chart-line", "showReport", { hint: reportHint }),
    hasColumns && entry("Configurar colunas", "ri-layout-column-line", "configColumns"),
    isStored &&
      entry("Histórico de alterações", "ri-history-line", "showAuditHistory", {
        disabled: !isOneSelected,
        hint: isOneSelected ? undefined : "Escolha um registro na lista",
      }),
    isStored && entry("Registros excluídos", "ri-delete-bin-2-line", "showDeletedRecords"),
  ].filter((option) => option !== false);
  return [
    ...own.map(({ command, ...option }) => ({ ...option, action: () => command && run(command) })),
    ...standard.map((option, index) => ({ ...option, divided: index === 0 && own.length > 0 })),
  ];
}
