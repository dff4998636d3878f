/** Items that may go back, in the note's unit or in that of the stock. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { ItemDevolucaoJson } from "#schema/nfe/service_pb.js";

export interface ReturnRow extends ItemDevolucaoJson {
  unOrigem?: string;
  conversaoUn?: string;
  conversaoFator?: number;
  valorUnitarioOrigem: number;
  quantidadeOrigem: number;
  /** What is left to return, in the note's unit. */
  resta: number;
}

/** What is left to return, in the unit that was chosen. */
export const restaNaUnidade = ({ resta, un, conversaoUn, unOrigem, conversaoFator }: ReturnRow): number =>
  resta * (un === conversaoUn && un !== unOrigem ? conversaoFator || 1 : 1);

/** At first everything goes back that has not done so already. */
export const returnRow = (
  { id, codigo, produtoNomeNfe, valorUnitario, quantidade, un, conversaoUn, conversaoFator }: NfeProdutoJson,
  resta = Number(quantidade ?? 0),
): ReturnRow => ({
  id,
  codigo,
  produtoNomeNfe,
  valorUnitario,
  quantidade,
  un,
  resta,
  quantidadeDevolver: resta,
  unOrigem: un,
  conversaoUn,
  conversaoFator: Number(conversaoFator ?? 0),
  valorUnitarioOrigem: Number(valorUnitario ?? 0),
  quantidadeOrigem: Number(quantidade ?? 0),
});

/** What is to go back stays as typed, but never more than there is. */
export function trocaUnidade(row: ReturnRow, unit: string): void {
  if (!unit || unit === row.un) return;
  const factor = unit === row.conversaoUn ? row.conversaoFator || 1 : 1;
  row.quantidade = row.quantidadeOrigem * factor;
  row.valorUnitario = row.valorUnitarioOrigem / factor;
  row.un = unit;
  row.quantidadeDevolver = Math.min(Number(row.quantidadeDevolver), row.quantidade);
}
