/** The buttons by which the selectors show a choice. */
export const previewButtons = [
  { caption: "Incluir", icon: "add", type: "primary" },
  { caption: "Abrir", icon: "edit", type: "default" },
  { caption: "Excluir", icon: "trash", type: "danger" },
] as const;
