/**
 * Letters for goods of a sale without a name (`soTroca`) pay for the same model, such as in another size. For anything else
 * somebody has to release them, and then they are letters like all others.
 */
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { foldWords } from "../../../src/core/format/text.ts";
import { toCents, type Cents } from "../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { demandFree } from "../titles/shared/creditLetters.ts";

interface Exchange {
  letters: CartaCreditoJson[];
  /** What these letters pay beyond the products for which they were given. */
  beyond: Cents;
}

/**
 * Whether it is one model in another size or colour: shops that took their goods from a file have a product for each. Half of the name, price and
 * category are the same.
 */
function isSameModel(one: ProdutoJson, other: ProdutoJson): boolean {
  const [words, others] = [one, other].map(({ nome }) => foldWords(nome).split(" ")) as [string[], string[]];
  const differs = words.findIndex((word, place) => word !== others[place]);
  const common = differs < 0 ? words.length : differs;
  return (
    toCents(one.valorUnitario) === toCents(other.valorUnitario) &&
    (one.categoriaId ?? "") === (other.categoriaId ?? "") &&
    common * 2 >= Math.max(words.length, others.length)
  );
}

function exchangeOf(context: Context, order: PedidoJson): Exchange {
  const letters = context.records(CartaCreditoSchema);
  const paid = (order.pagamentos ?? []).filter(isEffective).flatMap((payment) => {
    const letter = payment.cartaCreditoId ? letters.find(payment.cartaCreditoId) : undefined;
    return letter?.soTroca ? [{ letter, cents: keptCents(order, payment) }] : [];
  });
  if (!paid.length) return { letters: [], beyond: 0 };
  const returned = paid.flatMap(
    ({ letter }) => context.records(DevolucaoSchema).find(letter.origemId!)?.produtos ?? [],
  );
  const products = context.records(ProdutoSchema);
  const models = returned.flatMap(({ produtoId = "" }) => products.find(produtoId) ?? []);
  const isExchange = (produtoId = "") => {
    const product = products.find(produtoId);
    return product !== undefined && models.some((model) => isSameModel(product, model));
  };
  const worth = (order.produtos ?? [])
    .filter(({ produtoId }) => isExchange(produtoId))
    .reduce((total, { valorTotal }) => total + toCents(valorTotal), 0);
  return {
    letters: paid.map(({ letter }) => letter),
    beyond: Math.max(0, paid.reduce((total, { cents }) => total + cents, 0) - worth),
  };
}

/** Whether such a letter has paid for the sale: then its goods bring no other one. */
export const isExchanged = (context: Context, order: PedidoJson): boolean =>
  exchangeOf(context, order).letters.length > 0;

joinSales("exchange", {
  check: (context, order) => {
    if (order.situacao === "CANCELADO") return;
    const { letters, beyond } = exchangeOf(context, order);
    const whole = letters.reduce((total, { saldo }) => total + toCents(saldo), 0);
    if (beyond) demandFree(context, letters[0]!, beyond, Math.max(beyond, whole));
  },
  stored: (context, order) => {
    if (order.situacao === "CANCELADO") return;
    const { letters, beyond } = exchangeOf(context, order);
    const records = context.records(CartaCreditoSchema);
    if (beyond) for (const { id } of letters) records.update(id!, { ...records.get(id!), soTroca: false });
  },
});
