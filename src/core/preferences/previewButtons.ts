/** Sample buttons with which the preferences show a choice. */
export const previewButtons = [
  { caption: "Incluir", icon: "add", type: "primary" },
  { caption: "Abrir", icon: "edit", type: "default" },
  { caption: "Excluir", icon: "trash", type: "danger" },
] as const;
