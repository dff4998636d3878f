/** How the history of a person writes what stands deeper inside it than its table of fields reaches. */
export const historyTexts: Record<string, string> = {
  at: "Em",
  plate: "Placa",
  uf: "UF",
  rntc: "RNTRC",
  value: "Nome",
  color: "Cor",
};
