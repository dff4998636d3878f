/** By what accountants see whether a client works with the system. For client and gateway. */
export const recordKinds = [
  { codigo: "vendas", rotulo: "Vendas" },
  { codigo: "contas", rotulo: "Contas" },
  { codigo: "caixa", rotulo: "Caixa" },
  { codigo: "produtos", rotulo: "Produtos" },
  { codigo: "pessoas", rotulo: "Pessoas" },
] as const;

export type RecordKind = (typeof recordKinds)[number]["codigo"];
