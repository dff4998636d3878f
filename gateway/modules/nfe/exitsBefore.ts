/** What was taken out of stock by hand, such as when the car was loaded or a vase broke, does not leave it again with its note. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { isChargedApart } from "../../../src/modules/nfe/shared/codes.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import type { StockSource } from "../../../src/modules/stock/shared/sources.ts";
import { sellsGoods } from "../../../src/modules/tax/shared/cfops.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { movedBy } from "../stock/shared/sameGoods.ts";
import { orders } from "../orders/shared/orders.ts";
import { linkToSale } from "./saleLink.ts";
import { bearerOf } from "./shared/bearing.ts";
import { hasSales } from "./shared/noteSales.ts";
import { mayChange, notes } from "./shared/notes.ts";

/** Asks whether an exit or a sale has taken out the note's goods, and then lets the note move none. */
export function besideExits(context: Context, note: NfeJson, isSame?: boolean): void {
  const { id = "", tipo, tipoOperacao, finalidadeEmissao = "nor", pessoa, produtos = [] } = note;
  const isOwnExit = tipo === "nfe" && tipoOperacao !== "e" && finalidadeEmissao === "nor" && !hasSales(note);
  if (isSame === false || !isOwnExit || note.estoquePeloPedido || !mayChange(note)) return;
  const lines = produtos
    .filter((item) => item.produtoId && !item.skipStockDecrease && !isChargedApart(item))
    .map((item) => ({
      lineId: item.id!,
      produtoId: item.produtoId!,
      variationProductId: item.variationProductId,
      quantidade: -stockQuantity(item),
    }));
  const exits = context.records(StockMovementSchema);
  // The note of an exit may have been cancelled, and this one is in its place.
  const isOpen = (exit: string) => {
    const { situacao = "CANCELADA" } = notes(context).find(exits.find(exit)?.notaId ?? "") ?? {};
    return situacao === "CANCELADA";
  };
  const saleOf = (sale: string) => orders(context).find(sale);
  // At the till many buy the same: only the customer's own sale may be meant, and only while it has no note.
  const isHis = (sale: PedidoJson) => pessoa?.id && sale.pessoa?.id === pessoa.id && !bearerOf(context, sale);
  const kinds: StockSource[] = produtos.every(({ cfop }) => sellsGoods(cfop)) ? ["MANUAL", "VENDA"] : ["MANUAL"];
  const found = movedBy(context, { origemId: id, pessoaId: pessoa?.id }, lines, kinds, (document) => {
    const sale = saleOf(document);
    return sale ? Boolean(isHis(sale)) : isOpen(document);
  });
  if (!found) return;
  if (!isSame) throw new Refusal(409, "JA_MOVIDO", `Estas mercadorias já saíram do estoque ${found.name}?`);
  const sale = saleOf(found.id);
  if (sale) return context.transaction(() => linkToSale(context, sale, note));
  context.transaction(() => {
    exits.update(found.id, { ...exits.get(found.id), notaId: id }, { version: false });
    notes(context).update(id, { ...note, estoquePeloPedido: true });
  });
}
