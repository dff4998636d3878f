/** What a sale may charge by: the products' own price lists, and the tables that nobody gets by himself. */
import { useAppStore } from "@/core/stores/app";
import { TabelaPrecoService } from "./TabelaPrecoService";

export const priceLists = [
  { value: "avista", text: "À vista" },
  { value: "aprazo", text: "A prazo" },
  { value: "atacado", text: "Atacado" },
];

/** Whoever may not see the tables still has the lists. */
export async function choosablePrices(): Promise<{ value: string; text: string }[]> {
  if (!useAppStore().hasPermission("estoque.tabela_preco.consulta")) return priceLists;
  const conditions = [{ fieldName: "aplicacao", value: "APLICACAO_MANUAL" }];
  const tables = await new TabelaPrecoService().crudList({ conditions, limit: 200 });
  return [
    ...priceLists,
    ...tables.filter(({ inativa }) => !inativa).map(({ id = "", nome = "" }) => ({ value: id, text: nome })),
  ];
}
