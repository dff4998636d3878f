/** Codes of controlled medicines: prescriptions, movements and what became of the files. */
export const prescriptionTypes = [
  { value: 1, text: "Receita de controle especial em 2 vias (branca)" },
  { value: 2, text: "Notificação B (azul)" },
  { value: 3, text: "Notificação especial (branca)" },
  { value: 4, text: "Notificação A (amarela)" },
  { value: 5, text: "Receita antimicrobiana em 2 vias" },
];

export const councils = ["CRM", "CRO", "CRMV"];

export const movementKinds = [
  { value: "COMPRA", text: "Compra de fornecedor" },
  { value: "VENDA", text: "Venda ao consumidor" },
  { value: "TRANSFERENCIA", text: "Transferência a outra empresa" },
  { value: "PERDA", text: "Perda" },
];

export const units = [
  { value: 1, text: "Caixa" },
  { value: 2, text: "Frasco" },
];

interface Status {
  value: string;
  label: string;
  isRefused?: boolean;
}

export const statuses: Status[] = [
  { value: "GERADO", label: "Gerado" },
  { value: "TRANSMITIDO", label: "Transmitido" },
  { value: "VALIDADO", label: "Validado" },
  { value: "REJEITADO", label: "Rejeitado", isRefused: true },
  { value: "INVALIDO", label: "Inválido", isRefused: true },
];

export const isRefused = (status?: string): boolean => statuses.some(({ value, isRefused }) => value === status && isRefused);
export const rotuloStatus = (status = ""): string => statuses.find(({ value }) => value === status)?.label ?? status;
