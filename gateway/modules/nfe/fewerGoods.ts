/** Goods that enter stock as fewer, or as cheaper ones, than the supplier has sent are missed by no count. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { toCents, type Cents } from "../../../src/core/money/money.ts";
import { itemSemEstoque } from "../../../src/modules/nfe/shared/codes.ts";
import { stockQuantity, unitCost } from "../../../src/modules/nfe/shared/unitCost.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { labelOf } from "./shared/notes.ts";

const event = defineEvent({
  key: "estoque.entrada.mais_cara",
  name: "Mercadorias de notas que entram a menos",
  description:
    "Quem deixou fora do estoque itens de notas de fornecedores, ou os vinculou a menos unidades ou a um produto mais barato: só no resumo da semana",
  group: "estoque",
  permission: "vendas.pedido.estorno",
});

/** Prices rarely double from one purchase to the next. */
const FAR = 2;

function beyondLast(context: Context, item: NfeProdutoJson): Cents {
  const { precoUltimaCompra = 0 } = context.records(ProdutoSchema).find(productIdOf(item)) ?? {};
  const cost = unitCost(item);
  return precoUltimaCompra && cost >= FAR * precoUltimaCompra
    ? toCents((cost - precoUltimaCompra) * stockQuantity(item))
    : 0;
}

/** What the supplier has sent in the product's own unit, or the company sells, and does not enter stock all the same. */
function leftOut(context: Context, note: NfeJson, item: NfeProdutoJson): Cents {
  const { un, valorUnitario } = context.records(ProdutoSchema).find(productIdOf(item)) ?? {};
  if (valorUnitario && itemSemEstoque(item, note.naturezaOperacao)) return toCents(item.total);
  const isSameUnit = Boolean(un) && un === item.un?.trim().toUpperCase();
  return isSameUnit ? toCents(Number(item.total) * Math.max(0, 1 - (Number(item.conversaoFator) || 1))) : 0;
}

/** Tells of what somebody has typed into an item. */
export function tellFewer(context: Context, note: NfeJson, item: NfeProdutoJson, before: NfeProdutoJson): void {
  const [now, was] = [item, before].map((one) => Math.max(beyondLast(context, one), leftOut(context, note, one)));
  tellOfDay(context, event, "em mercadorias de notas que não entram no estoque, ou pelo dobro da última compra", {
    what: labelOf(note),
    amount: now! - was!,
    actionUrl: "/nfe-entrada",
    words: item.produtoNomeNfe,
    callsNobody: true,
  });
}
