/** Who pays for the transport, as on fiscal notes. */
export const freightModes = [
  { value: "emi", text: "Por conta do emitente" },
  { value: "des", text: "Por conta do destinatário" },
  { value: "ter", text: "Por conta de terceiros" },
  { value: "sem", text: "Sem frete" },
];
