/** Goods that enter stock as fewer, or as cheaper ones, than the supplier has sent are missed by no count. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { toCents, type Cents } from "../../../src/core/money/money.ts";
import { stockQuantity, unitCost } from "../../../src/modules/nfe/shared/unitCost.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { labelOf } from "./shared/notes.ts";

const event = defineEvent({
  key: "estoque.entrada.mais_cara",
  name: "Mercadorias que entram pelo dobro do custo",
  description:
    "Quem vinculou itens de notas de fornecedores a outro produto ou a menos unidades, que assim custam o dobro da última compra ou mais: só no resumo da semana",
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

/** Tells of what somebody has typed into an item. */
export function tellFewer(context: Context, note: NfeJson, item: NfeProdutoJson, before: NfeProdutoJson): void {
  if (beyondLast(context, before)) return;
  tellOfDay(context, event, "em mercadorias de notas que entram pelo dobro da última compra", {
    what: labelOf(note),
    amount: beyondLast(context, item),
    actionUrl: "/nfe-entrada",
    words: item.produtoNomeNfe,
    callsNobody: true,
  });
}
