/** What is owed of a sale on credit. */
import type { PagamentoParcelaJson, PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import { isCard } from "../../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../../core/context.ts";
import { titles } from "../../titles/shared/titles.ts";

/** Origin of the titles of sales. */
export const SALE = "PEDIDO";

/** By it an instalment finds its title. */
export const titleKey = ({ id }: PedidoPagamentoJson, { numero }: PagamentoParcelaJson): string => `${id}-${numero}`;

/** By the customer himself; cards are owed by the acquirer. */
export function owedByCustomer(context: Context, { pagamentos = [] }: PedidoJson): number {
  const onCredit = pagamentos.filter((payment) => isEffective(payment) && !isCard(payment.tipoPagamento));
  const keys = onCredit.flatMap((payment) => (payment.parcelas ?? []).map((part) => titleKey(payment, part)));
  return keys.length ? titles(context).sum("valorAberto", { match: { origem: SALE, origemId: keys, situacao: "PENDENTE" } }) : 0;
}
