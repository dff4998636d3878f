/** Items that may go back, in the note's unit or in that of the stock. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { ItemDevolucaoJson } from "#schema/nfe/service_pb.js";
import { round } from "@/core/money/money";
import { leftToReturn } from "@/modules/nfe/shared/leftToReturn";
import { piecesIn } from "@/modules/nfe/shared/unitCost";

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
  round(resta * (un === conversaoUn && un !== unOrigem ? conversaoFator || 1 : 1), 3);

/** At first everything goes back that has not done so already. */
export function returnRow(item: NfeProdutoJson, resta = Number(item.quantidade ?? 0)): ReturnRow {
  const { id, codigo, produtoNomeNfe, un, conversaoUn, conversaoFator } = item;
  const [price, quantity] = [Number(item.valorUnitario ?? 0), Number(item.quantidade ?? 0)];
  const left = leftToReturn(item, resta);
  return {
    id,
    codigo,
    produtoNomeNfe,
    valorUnitario: price / left.factor,
    quantidade: quantity * left.factor,
    un: left.un,
    resta,
    quantidadeDevolver: left.quantidade,
    unOrigem: un,
    conversaoUn,
    conversaoFator: Number(conversaoFator) ? piecesIn(item) : 0,
    valorUnitarioOrigem: price,
    quantidadeOrigem: quantity,
  };
}

/** What is to go back stays as typed, but never more than there is. */
export function trocaUnidade(row: ReturnRow, unit: string): void {
  if (!unit || unit === row.un) return;
  const factor = unit === row.conversaoUn ? row.conversaoFator || 1 : 1;
  row.quantidade = round(row.quantidadeOrigem * factor, 6);
  row.valorUnitario = row.valorUnitarioOrigem / factor;
  row.un = unit;
  row.quantidadeDevolver = Math.min(Number(row.quantidadeDevolver), row.quantidade);
}
