/** Colours that stay apart from each other in a list, also for most people who see fewer of them. */
export const presetColors = [
  { value: "#64748b", title: "Cinza" },
  { value: "#dc2626", title: "Vermelho" },
  { value: "#ea580c", title: "Laranja" },
  { value: "#eab308", title: "Amarelo" },
  { value: "#16a34a", title: "Verde" },
  { value: "#0891b2", title: "Ciano" },
  { value: "#2563eb", title: "Azul" },
  { value: "#7c3aed", title: "Roxo" },
  { value: "#db2777", title: "Rosa" },
  { value: "#78350f", title: "Marrom" },
];
