/** Weekly orders are copies of copies: what replaced broken goods once would be given away for ever, and a Sunday's surcharge asked each week. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { withoutShare } from "./shared/discounts.ts";
import { ownDiscount } from "./shared/documents.ts";
import { orders } from "./shared/orders.ts";

type Line = PedidoProdutoJson | PedidoServicoJson;

const isGift = (line: Line): boolean =>
  line.valorUnitario
    ? Boolean(withoutShare(line).descontoValor)
    : Boolean(line.valorUnitarioOriginal) && !("comodato" in line && line.comodato);

const sold = (line: Line): string =>
  ("servicoId" in line ? line.servicoId : (line as PedidoProdutoJson).produtoId) ?? "";

/** What somebody gave away or added by hand: the place where it stands, and what it was. */
function giftsIn(order: PedidoJson): { at: string; what: string }[] {
  const whole = [ownDiscount(order) && "descontoValor", order.acrescimoValor && "acrescimoValor"];
  const lines = [...(order.produtos ?? []), ...(order.servicos ?? [])].filter(isGift);
  return [
    ...whole.flatMap((at) => (at ? [{ at, what: at }] : [])),
    ...lines.map((line) => ({ at: line.id!, what: sold(line) })),
  ];
}

/** What a copied sale had and its customer's purchase before it had not. What he gets or pays each time is agreed. */
export function givenOnce(context: Context, original: PedidoJson, copy: PedidoJson): string[] {
  const { tipo, createdAt = "", pessoa } = original;
  const gifts = pessoa?.id && !documentType(tipo).isOffer ? giftsIn(copy) : [];
  if (!gifts.length) return [];
  const [before] = orders(context).list({
    match: { tipo, "pessoa.id": pessoa!.id, situacao: ["PENDENTE", "FECHADO"] },
    conditions: [{ fieldName: "createdAt", operator: "LT", value: createdAt }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 1,
  });
  const usual = new Set(giftsIn(before ?? {}).map(({ what }) => what));
  return gifts.filter(({ what }) => !usual.has(what)).map(({ at }) => at);
}
