/** How people call what moved, and why. */
export const movementKinds = [
  { value: "ENTRADA", text: "Entradas" },
  { value: "SAIDA", text: "Saídas" },
];

export const movementOrigins = [
  { value: "VENDA", text: "Vendas" },
  { value: "DEVOLUCAO", text: "Devoluções" },
  { value: "NFE", text: "Notas emitidas" },
  { value: "NFE_ENTRADA", text: "Notas de entrada" },
  { value: "COMPRA", text: "Compras" },
  { value: "MANUAL", text: "Entradas e saídas manuais" },
  { value: "AJUSTE", text: "Ajustes" },
  { value: "CORRECAO", text: "Correções" },
  { value: "VENCIMENTO", text: "Baixas de lote" },
  { value: "PRODUCAO", text: "Produção" },
];

const names: Record<string, string> = {
  ENTRADA: "Entrada", SAIDA: "Saída", VENDA: "Venda", DEVOLUCAO: "Devolução", NFE: "Nota emitida", NFE_ENTRADA: "Nota de entrada", COMPRA: "Compra",
  MANUAL: "Manual", AJUSTE: "Ajuste", CORRECAO: "Correção", VENCIMENTO: "Baixa de lote", PRODUCAO: "Produção", LOTE: "Lote",
};
export const movementWord = (code = ""): string => names[code] ?? code;
