/** Why a renter pays more than the car and its extras. */
export const chargeTypeOptions = [
  { value: "DAMAGE", text: "Dano" },
  { value: "FUEL", text: "Combustível" },
  { value: "LATE_RETURN", text: "Atraso na Devolução" },
  { value: "CLEANING", text: "Limpeza" },
  { value: "TRAFFIC_VIOLATION", text: "Multa de Trânsito" },
  { value: "OTHER", text: "Outros" },
] as const;
